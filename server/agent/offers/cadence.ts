/*
 * Decides from the conversation, the fan's past offers and the catalogue whether an offer may be
 * made now, whether it is due, and which scripts qualify. The messages are cut down to the current
 * session, and those after the last offer are counted. Refusal and the state of an open offer are
 * settled first, since the reading of price objections needs them; that reading then narrows the
 * scripts, and all of it feeds canOffer. The time comes from the input rather than from a clock.
 */
import { parseInstant } from '../../base/clock.ts';
import type { PpvOfferRow } from '../../store/rows.ts';
import type { ChatMessage, OndiConversationTempo } from '../conversation/tempo.ts';
import type { OndiCatalogScript } from './catalog.ts';
import { type PriceObjections, priceObjections } from './price-objections.ts';
import { refuses } from './refusals.ts';

const hour = 3_600_000;
/**
 * Also the threshold of a cool chat, and of one without a tempo.
 */
const repliesBeforeOffer = 4;

export interface OndiSalesCadence extends PriceObjections {
  sessionOutboundCount: number;
  sessionInboundCount: number;
  /**
   * Counted within the session and after the newest time on any offer; with no offer, the whole
   * session counts.
   */
  outboundSinceLastOffer: number;
  inboundSinceLastOffer: number;
  maxCreatorRepliesBeforeOffer: number;
  regularRepliesRemainingBeforeOffer: number;
  /**
   * Softer than offerDueNow; neither is true without canOffer.
   */
  preferOfferNow: boolean;
  offerDueNow: boolean;
  canOffer: boolean;
  openRecentOffer: boolean;
  refusal: boolean;
  purchaseFollowup: boolean;
  /**
   * The first eligible script, set even when canOffer is false.
   */
  recommendedScriptId: number | null;
  eligibleScriptIds: number[];
}

export type RecentOffer = Pick<
  PpvOfferRow,
  'script_id' | 'price_cents' | 'status' | 'sent_at' | 'purchased_at' | 'created_at'
>;

export interface PurchaseTrigger {
  eventId: number;
  amountCents: number;
  purchasedAt: string;
  purchasedScriptId: number | null;
}

export interface CadenceInput {
  messages: readonly ChatMessage[];
  /** The fan's offers, newest first. */
  recentOffers: readonly RecentOffer[];
  tempo: Pick<OndiConversationTempo, 'level' | 'buyingSignal'> | null;
  scripts: readonly OndiCatalogScript[];
  sourceBody: string;
  /** The fan has asked to be left alone with offers, whenever that was. */
  offersDeclined: boolean;
  /**
   * Its presence waives the need for a text from the fan since the last offer, but overrides
   * neither a refusal nor an open offer.
   */
  purchaseTrigger?: PurchaseTrigger;
  blockedMediaKeys: ReadonlySet<string>;
  now: number;
}

/** What the fan may be offered now, and whether an offer is due. */
export function ondiSalesCadence(input: CadenceInput): OndiSalesCadence {
  const { recentOffers, tempo, sourceBody, purchaseTrigger, now } = input;
  const session = currentSession(input.messages);
  // A purchase moves this time forward too. Unreadable times must go, as one NaN would make
  // Math.max return NaN and every comparison with it false.
  const lastOfferAt = Math.max(
    -Infinity,
    ...recentOffers
      .flatMap((offer) => [offer.sent_at, offer.purchased_at, offer.created_at])
      .map(parseInstant)
      .filter((time) => !Number.isNaN(time)),
  );
  const sinceOffer = session.filter(({ time }) => time > lastOfferAt);
  const count = (messages: typeof session, direction: string) =>
    messages.filter((message) => message.direction === direction).length;
  const outboundSinceLastOffer = count(sinceOffer, 'outbound');
  const inboundSinceLastOffer = count(sinceOffer, 'inbound');

  const refusal = refuses(sourceBody) || input.offersDeclined;
  // The creation time stands in while sent_at is null. At exactly 24 hours the offer no longer
  // holds back a new one.
  const openRecentOffer = recentOffers.some(
    (offer) => isOpen(offer) && now - parseInstant(offer.sent_at ?? offer.created_at) < 24 * hour,
  );
  // Without an earlier offer there is no price the past texts could object to, so none are passed.
  const price = priceObjections(
    sourceBody,
    lastOfferAt > -Infinity
      ? sinceOffer.filter(({ direction }) => direction === 'inbound').map(({ body }) => body)
      : [],
    openRecentOffer && !refusal,
  );

  const eligible = eligibleScripts(input, price);
  const canOffer =
    !refusal &&
    !price.priceObjectionExhausted &&
    (!openRecentOffer || price.priceAlternativeDue) &&
    (purchaseTrigger !== undefined || inboundSinceLastOffer > 0) &&
    eligible.length > 0;
  const offerDueNow = canOffer && outboundSinceLastOffer >= repliesBeforeOffer;
  // Creator replies after which an offer is preferred, though not yet due: one in a hot chat, two
  // in an active one.
  const earlyThreshold = { hot: 1, active: 2, warm: 3, cool: repliesBeforeOffer }[tempo?.level ?? 'cool'];
  return {
    sessionOutboundCount: count(session, 'outbound'),
    sessionInboundCount: count(session, 'inbound'),
    outboundSinceLastOffer,
    inboundSinceLastOffer,
    maxCreatorRepliesBeforeOffer: 5,
    regularRepliesRemainingBeforeOffer: Math.max(0, repliesBeforeOffer - outboundSinceLastOffer),
    preferOfferNow:
      canOffer &&
      (purchaseTrigger !== undefined ||
        price.priceAlternativeDue ||
        offerDueNow ||
        tempo?.buyingSignal === true ||
        outboundSinceLastOffer >= earlyThreshold),
    offerDueNow,
    canOffer,
    openRecentOffer,
    refusal,
    ...price,
    purchaseFollowup: purchaseTrigger !== undefined,
    recommendedScriptId: eligible[0]?.id ?? null,
    eligibleScriptIds: eligible.map(({ id }) => id),
  };
}

const isOpen = ({ status }: RecentOffer) => status === 'prepared' || status === 'sent';

/** The newest messages without a pause of six hours between them, and of one day at most. */
function currentSession(messages: readonly ChatMessage[]): (ChatMessage & { time: number })[] {
  // The map builds a new array, so the sort leaves the caller's order alone; equal times fall back
  // to the id.
  const sorted = messages
    .map((message) => ({ ...message, time: parseInstant(message.created_at) }))
    .filter(({ time }) => !Number.isNaN(time))
    .sort((a, b) => a.time - b.time || a.id - b.id);
  const newest = sorted.at(-1);
  if (!newest) return [];
  let start = sorted.length - 1;
  // Both limits are inclusive: messages exactly six hours apart reach back to the one 24 hours
  // before the newest, five in all.
  while (
    start > 0 &&
    sorted[start]!.time - sorted[start - 1]!.time <= 6 * hour &&
    newest.time - sorted[start - 1]!.time <= 24 * hour
  )
    start--;
  return sorted.slice(start);
}

/** The scripts that the fan neither has nor was offered, narrowed by what was just bought or is too dear. */
function eligibleScripts(input: CadenceInput, price: PriceObjections): OndiCatalogScript[] {
  const { recentOffers, purchaseTrigger } = input;
  // An offer counts here whatever its status or age.
  const offered = new Set(recentOffers.map((offer) => offer.script_id));
  const scripts = input.scripts.filter(
    (script) => !offered.has(script.id) && !script.mediaKeys.some((key) => input.blockedMediaKeys.has(key)),
  );
  // A purchase decides before any price objection does.
  if (purchaseTrigger) {
    const dearer = (script: OndiCatalogScript) => script.price_cents > purchaseTrigger.amountCents;
    // The mix is left out of the test but kept in the result. After a purchase of 2000 cents, a
    // script at 2500 stays and one at 1500 goes; if no stored script is dearer, all stay.
    return scripts.some((script) => !script.isCustomMix && dearer(script))
      ? scripts.filter((script) => script.isCustomMix || dearer(script))
      : scripts;
  }
  if (!price.priceAlternativeDue) return scripts;
  // Dearest first, so the recommended script comes closest to the budget: with 2550 cents, one at
  // 2500 leads those at 1500.
  if (price.budgetCents > 0) {
    return scripts
      .filter((script) => script.price_cents <= price.budgetCents)
      .sort((a, b) => b.price_cents - a.price_cents);
  }
  // The list runs newest first, so this is the price of the newest sent offer; with none, nothing
  // is narrowed.
  const lastPrice = recentOffers.find(({ status }) => status === 'sent')?.price_cents ?? 0;
  return lastPrice > 0 ? scripts.filter((script) => script.price_cents < lastPrice) : scripts;
}

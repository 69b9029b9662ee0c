import { parseInstant } from '../../base/clock.ts';

/** An offer takes a purchase that comes up to 14 days after it, or a minute before it when clocks disagree. */
export const offerLifeMs = 14 * 86_400_000;
export const clockSlackMs = 60_000;

export interface OfferCandidate {
  id: number;
  status: string;
  sent_at: string | null;
  created_at: string | null;
  price_cents: number;
  /** Every identity of the offer's paid media. */
  mediaIds: readonly (string | number)[];
  /** The numbers of what its message carried. Fansly gives one to each copy of a medium, made for one message alone. */
  attachmentIds?: readonly string[];
}

export interface MatchablePurchase {
  amountCents?: number;
  createdAt?: string | null;
  mediaIds?: readonly (string | number)[];
}

export interface OfferMatch<Offer> {
  offer: Offer;
  confidence: 'exact' | 'high' | 'medium';
  reason: 'media' | 'fan_amount_time';
  /** Fansly's number of the very copy that was sold: there is no doubt. */
  isCopy: boolean;
}

/**
 * The offer that a purchase belongs to, or none: it never guesses between offers that are equally plausible. The
 * sent copy outranks the same media, that the same price, and the same price every difference in age.
 */
export function findOfferMatch<Offer extends OfferCandidate>(
  offers: readonly Offer[],
  { amountCents = 0, createdAt, mediaIds = [] }: MatchablePurchase,
  now = Date.now(),
): OfferMatch<Offer> | null {
  const boughtAt = createdAt ? parseInstant(createdAt) : now;
  const bought = new Set(mediaIds.filter(Boolean).map(String));
  const namesCopy = [...bought].some(isFanslyId);
  const ranked = offers
    .map((offer) => {
      const { attachmentIds = [] } = offer;
      const isCopy = attachmentIds.some((id) => bought.has(id));
      const age = boughtAt - parseInstant(offer.sent_at || offer.created_at);
      const hasMedia = isCopy || offer.mediaIds.some((id) => bought.has(String(id)));
      const hasPrice = amountCents > 0 && offer.price_cents === amountCents;
      const recency = Math.max(0, 12 - Math.max(0, age) / 3_600_000 / 12);
      return {
        offer,
        age,
        isCopy,
        /** Its message carried something else than what was bought. */
        isOther: namesCopy && !isCopy && attachmentIds.length > 0,
        hasMedia,
        hasPrice,
        score: (isCopy ? 1_000 : 0) + (hasMedia ? 100 : 0) + (hasPrice ? 35 : 0) + recency,
        distance: amountCents > 0 ? Math.abs(offer.price_cents - amountCents) : 0,
      };
    })
    // An unreadable time gives NaN, which is in no range.
    .filter(
      ({ offer, age, isCopy, isOther }) =>
        !isOther &&
        ['prepared', 'sent'].includes(offer.status) &&
        (isCopy || (age >= -clockSlackMs && age <= offerLifeMs)),
    )
    .sort((a, b) => b.score - a.score || a.distance - b.distance || b.offer.id - a.offer.id);

  const best = ranked[0];
  if (!best) return null;
  const { offer, isCopy } = best;
  if (best.hasMedia) return { offer, confidence: best.hasPrice ? 'exact' : 'high', reason: 'media', isCopy };
  const rivals = ranked.filter(({ hasPrice, score }) => hasPrice && best.score - score < 1);
  return best.hasPrice && rivals.length === 1
    ? { offer, confidence: 'medium', reason: 'fan_amount_time', isCopy }
    : null;
}

const isFanslyId = (id: string) => /^\d{10,}$/.test(id);

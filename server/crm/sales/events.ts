import { withoutPictures } from '../../../shared/pictures.ts';
import { type Clock, parseInstant } from '../../base/clock.ts';
import type { FreshState } from '../../base/ports.ts';
import { type JsonObject, isRecord, parseJsonArray, recordOf, toText } from '../../base/values.ts';
import type { Book, Booking } from '../../store/booking.ts';
import type { Writer } from '../../store/database.ts';
import type { CreatorRow, EventRow, FanRow } from '../../store/rows.ts';
import { resolveCreator } from '../creators/creators.ts';
import { type FanDetails, fanDetails } from '../fans/fan-reads.ts';
import { removeEmptyNamesakes, upsertFan } from '../fans/fans.ts';
import { attributePurchaseToPpv, type PpvAttribution } from './attribution.ts';
import { giveTo, isVerified, joinTwin, savePayload } from './purchases-twin.ts';
import {
  findByToast,
  findEvent,
  findInNextMinute,
  findOldToast,
  nameByNumber,
  withFreeHash,
} from './booked-before.ts';
import { type IncomingEvent, readEvent } from './incoming-event.ts';
import type { TipCount, ToldTip } from './tip-ledger.ts';
import { countToldTips, joinToldTip } from './told-tips.ts';
import { withdrawalBooking } from './unproven.ts';
import { addSpend } from '../fans/fan-spend.ts';
import { applyRevenueDelta } from '../revenue/revenue-ledger.ts';
import { normalizeRevenueType } from '../revenue/revenue-values.ts';

export interface RegisterEventResult {
  ok: true;
  /** The event was new, and its money is booked. */
  inserted: boolean;
  mediaSaleInserted: boolean;
  ppvAttribution: PpvAttribution | null;
  creator: CreatorRow;
  fan: FanDetails | null;
}

export interface EventIntake {
  /**
   * Takes in a purchase or tip. `payload` comes from a trusted reporter and names, in `creatorId`, a creator that
   * the caller has found in the agency; it carries no `creator` record. Safe to repeat.
   */
  registerEvent(payload: JsonObject, agencyId: number): RegisterEventResult;
  /**
   * Takes in what Fansly's ledger tells of a fan's tips: those that nobody has booked are booked, and those that were
   * booked under the fan's name become the fan's. Answers how many that were.
   */
  registerToldTips(report: { creatorId: number; fan: JsonObject; tips: ToldTip[] }, agencyId: number): number;
  /** Takes back sales that only a text has told of, and Fansly's ledger doesn't have. */
  withdraw(creatorId: number, sourceHashes: string[], agencyId: number): void;
}

export function createEventIntake(deps: {
  db: Writer;
  clock: Clock;
  book: Book;
  freshState: FreshState;
}): EventIntake {
  const { db, clock, freshState } = deps;
  return {
    registerEvent(reported, agencyId) {
      const payload = withoutRepetitions(withoutPictures(reported));
      // All of it or nothing: a retry after a half-stored event would pass for a repetition, its money never booked.
      const { event, creator, fan, ...result } = deps.book(eventBooking, Number(payload.creatorId), {
        payload,
        agencyId,
        now: clock.now(),
      });
      if (result.inserted && isWorthAnnouncing(payload, event, clock.millis())) {
        freshState.emitPurchase(agencyId, announcement(payload, event, creator, fan));
      }
      freshState.emitState({ agencyId, fanId: fan?.id, creatorId: creator.id });
      return { ok: true, ...result, creator, fan: fan && fanDetails(db, fan.id, agencyId) };
    },
    withdraw(creatorId, sourceHashes, agencyId) {
      if (sourceHashes.length === 0) return;
      deps.book(withdrawalBooking, creatorId, { sourceHashes });
      freshState.emitState({ agencyId, creatorId });
    },
    registerToldTips({ creatorId, fan, tips }, agencyId) {
      const now = clock.now();
      const changesOf = ({ lost, found }: TipCount<unknown>) => lost.length + found.length;
      // The ledger is read every minute, and seldom has news.
      const changes = changesOf(countToldTips(db, creatorId, fan, tips, parseInstant(now)));
      if (changes === 0) return 0;
      const { fanId } = deps.book(tipsBooking, creatorId, { fan, tips, agencyId, now });
      freshState.emitState({ agencyId, fanId, creatorId });
      return changes;
    },
  };
}

/** What a report says twice, each of the agency's machines would carry twice with every change. */
function withoutRepetitions({ mediaThumbnailUrl, messageText, ...payload }: JsonObject): JsonObject {
  const items = parseJsonArray(payload.mediaItems).map(recordOf);
  const isListed = items.some(({ thumbnailUrl }) => thumbnailUrl === mediaThumbnailUrl);
  return {
    ...payload,
    ...(!isListed && { mediaThumbnailUrl }),
    ...(messageText !== payload.ppvCaption && { messageText }),
  };
}

interface EventReport {
  payload: JsonObject;
  agencyId: number;
  now: string;
}

export const eventBooking = {
  name: 'event',
  work: (db: Writer, creatorId: number, { payload, agencyId, now }: EventReport) =>
    storeEvent(db, { ...payload, creatorId }, agencyId, now),
  // Of a sale that is read again in the fan's chat, the first time and the last details count.
  together(later, earlier) {
    const [name, before] = [later, earlier].map(({ payload: { sourceHash, fan } }) => {
      const { platformFanId } = recordOf(fan);
      return sourceHash && platformFanId ? `${toText(sourceHash)} ${toText(platformFanId)}` : undefined;
    });
    return name && name === before ? { ...later, now: earlier.now } : undefined;
  },
} satisfies Booking<EventReport>;

interface TipReport {
  fan: JsonObject;
  tips: ToldTip[];
  agencyId: number;
  now: string;
}

export const tipsBooking = {
  name: 'told tips',
  work: storeToldTips,
} satisfies Booking<TipReport>;

function storeToldTips(db: Writer, creatorId: number, { fan, tips, agencyId, now }: TipReport) {
  const { lost, found } = countToldTips(db, creatorId, fan, tips, parseInstant(now));
  const buyer = upsertFan(db, fan, creatorId, now);
  for (const { event } of found) giveTo(db, event, buyer.id);
  for (const { type, amountCents, paidAt, sourceHash } of lost) {
    const createdAt = new Date(paidAt).toISOString();
    storeEvent(
      db,
      { creatorId, type, amountCents, sourceHash, createdAt, fan, receivedAt: now },
      agencyId,
      now,
    );
  }
  removeEmptyNamesakes(db, buyer);
  return { fanId: buyer.id };
}

function storeEvent(db: Writer, payload: JsonObject, agencyId: number, now: string) {
  const creator = resolveCreator(db, payload, agencyId, now);
  const fan = isRecord(payload.fan) ? upsertFan(db, payload.fan, creator.id, now) : null;
  const reported = readEvent(db, payload, creator.id, fan, now);
  const isMedia = reported.revenueType === 'media';
  const isPaidMedia = isMedia && reported.amountCents > 0;

  const numbered = nameByNumber(db, payload, reported, fan);
  const repeated =
    numbered ??
    findEvent(db, reported) ??
    findByToast(db, reported) ??
    findInNextMinute(db, reported) ??
    (fan && payload.mayBeOld === true ? findOldToast(db, reported, fan) : undefined);
  if (repeated) addDetails(db, payload, reported, repeated);
  if (repeated && fan && payload.isBuyerProven === true) giveTo(db, repeated, fan.id);
  const event = repeated ? reported : withFreeHash(db, reported);
  const purchase = !repeated && fan && event.amountCents > 0 ? { ...event, fan, payload } : undefined;
  const joined = purchase && ((isMedia && joinTwin(db, purchase, now)) || joinToldTip(db, purchase));
  const inserted = !repeated && !joined;
  const stored = repeated ?? joined ?? insertEvent(db, event);

  const mediaSaleInserted =
    fan !== null &&
    isMedia &&
    normalizeRevenueType(stored.type) === 'media' &&
    insertMediaSale(db, event, stored, stored.fan_id ?? fan.id);
  if (inserted && fan && event.amountCents > 0) {
    db.run('UPDATE fans SET updated_at = ? WHERE id = ?', [now, fan.id]);
    addSpend(db, fan.id, event.amountCents, event.createdAt);
    applyRevenueDelta(db, {
      ...event,
      fanId: fan.id,
      eventType: event.revenueType,
      rawPayload: isVerified(event.sourceHash) ? { ...payload, receivedAt: now } : payload,
    });
  }
  const buyer = inserted ? fan : settleBuyer(db, stored, fan);
  // A verified purchase names its medium, which may settle what the live report left open.
  const tellsOfOffer = inserted || numbered || mediaSaleInserted || (joined && isVerified(event.sourceHash));
  const ppvAttribution =
    buyer && isPaidMedia && tellsOfOffer
      ? attributePurchaseToPpv(db, {
          creatorId: creator.id,
          fanId: buyer.id,
          eventId: stored.id,
          at: stored.created_at,
        })
      : null;
  return { event: stored, inserted, mediaSaleInserted, ppvAttribution, creator, fan: buyer };
}

/** Two reports of one sale show whom the buyer's name in the notice meant. */
function settleBuyer(db: Writer, event: EventRow, reported: FanRow | null): FanRow | null {
  const buyer = db.get<FanRow>('SELECT * FROM fans WHERE id = ?', [event.fan_id]);
  if (buyer) removeEmptyNamesakes(db, buyer);
  return buyer ?? reported;
}

const insertEvent = (db: Writer, event: IncomingEvent): EventRow =>
  db.get<EventRow>(
    `INSERT INTO events (creator_id, fan_id, platform, type, amount_cents, currency, media_id, source_hash,
       raw_text, created_at)
     VALUES (@creatorId, @fanId, @platform, @type, @amountCents, @currency, @vaultItemId, @sourceHash,
       NULLIF(@rawText, ''), @createdAt)
     RETURNING *`,
    event,
  )!;

const detailNames = ['mediaTitle', 'mediaThumbnailUrl', 'mediaItemCount', 'mediaItems', 'ppvCaption'];

/** A repeated report may know more about what was bought than the first one did. */
function addDetails(db: Writer, payload: JsonObject, event: IncomingEvent, stored: EventRow): void {
  const knowsMore = payload.sourceHash && detailNames.some((name) => payload[name]);
  const knowsLess = isVerified(stored.source_hash) && !isVerified(event.sourceHash);
  if (!knowsMore || knowsLess) return;
  savePayload(
    db,
    event.creatorId,
    stored.source_hash!,
    ({ receivedAt, liveSourceHash, live, toastHash }) => ({
      toastHash,
      ...payload,
      receivedAt,
      liveSourceHash,
      live,
    }),
  );
}

/** One sale for each event, under the event's own hash. */
function insertMediaSale(db: Writer, event: IncomingEvent, stored: EventRow, fanId: number): boolean {
  if (!event.fanslyMediaId) return false;
  const { changes } = db.run(
    `INSERT INTO media_sales (creator_id, fan_id, vault_item_id, fansly_media_id, amount_cents, currency,
       source_hash, raw_text, sold_at)
     SELECT @creatorId, @fanId, @vaultItemId, @fanslyMediaId, @amountCents, @currency, @storedHash,
       NULLIF(@rawText, ''), @soldAt
     WHERE NOT EXISTS (
       SELECT 1 FROM media_sales WHERE creator_id = @creatorId AND fan_id = @fanId AND source_hash = @storedHash)`,
    { ...event, fanId, storedHash: stored.source_hash, soldAt: stored.created_at },
  );
  return changes > 0;
}

const announcedTypes = ['tip', 'unlock', 'purchase', 'media_unlock'];
const currentMs = 120_000;

function isWorthAnnouncing(payload: JsonObject, event: EventRow, now: number): boolean {
  const isCurrent =
    payload.emitLiveNotification === true ||
    Math.abs(now - parseInstant(toText(payload.createdAt))) <= currentMs;
  return (
    payload.suppressNotification !== true &&
    isCurrent &&
    event.amount_cents > 0 &&
    announcedTypes.includes(event.type.toLowerCase())
  );
}

/** The window hands this on to the shell, which knows by the fingerprint what it has announced already. */
function announcement(payload: JsonObject, event: EventRow, creator: CreatorRow, fan: FanRow | null) {
  const named = recordOf(payload.fan);
  const sourceHash = toText(payload.sourceHash) || event.source_hash;
  return {
    amountCents: event.amount_cents,
    currency: event.currency,
    buyer: fan?.display_name || fan?.handle || toText(named.displayName) || toText(named.handle) || 'En kund',
    creatorName: creator.display_name || creator.handle || 'Fansly',
    creatorId: creator.id,
    kind: event.type.toLowerCase() === 'tip' ? 'tip' : 'purchase',
    rawText: event.raw_text ?? '',
    sourceHash,
    fingerprint: sourceHash,
    detectedAt: event.created_at,
  };
}

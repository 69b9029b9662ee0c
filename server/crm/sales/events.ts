import { withoutPictures } from '../../../shared/pictures.ts';
import { type Clock, parseInstant, readInstant } from '../../base/clock.ts';
import type { FreshState } from '../../base/ports.ts';
import {
  cents,
  type JsonObject,
  isRecord,
  parseJsonArray,
  recordOf,
  toNumber,
  toText,
} from '../../base/values.ts';
import type { Book, Booking } from '../../store/booking.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { CreatorRow, EventRow, FanRow } from '../../store/rows.ts';
import { resolveCreator } from '../creators/creators.ts';
import { type FanDetails, fanDetails } from '../fans/fan-reads.ts';
import { fansOfName, possibleFans } from '../fans/fan-identity.ts';
import { LIVE_SOURCE_HASH } from '../../store/crm-tables.ts';
import { removeEmptyNamesakes, upsertFan } from '../fans/fans.ts';
import { attributePurchaseToPpv, type PpvAttribution } from './attribution.ts';
import { findJoinedEvent, giveTo, isVerified, joinTwin, savePayload } from './purchases-twin.ts';
import type { TipCount, ToldTip } from './tip-ledger.ts';
import { countToldTips, joinToldTip } from './told-tips.ts';
import { withdrawalBooking } from './unproven.ts';
import { applyRevenueDelta } from '../revenue/revenue-ledger.ts';
import { normalizeRevenueType } from '../revenue/revenue-values.ts';
import { findVaultItem } from '../vault/vault-lookup.ts';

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
    db.run('UPDATE fans SET total_spend_cents = total_spend_cents + ?, updated_at = ? WHERE id = ?', [
      event.amountCents,
      now,
      fan.id,
    ]);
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

type IncomingEvent = ReturnType<typeof readEvent>;

function readEvent(db: Writer, payload: JsonObject, creatorId: number, fan: FanRow | null, now: string) {
  const { type } = payload;
  const amountCents = toNumber(payload.amountCents, NaN);
  const reportedAt = toText(payload.createdAt);
  const rawText = toText(payload.rawText);
  const fanslyMediaId = toText(payload.fanslyMediaId).trim();
  const item = findVaultItem(db, creatorId, {
    vault_item_id: payload.mediaId || payload.media_id || payload.vaultItemId,
    fansly_media_id: fanslyMediaId,
    // What is sold in a chat is a copy with a number of its own.
    media_id: payload.fanslyFileId || onlyItem(payload)?.mediaId,
  });
  return {
    creatorId,
    fanId: fan?.id ?? null,
    platform: toText(payload.platform) || 'fansly',
    type: toText(type) || 'event',
    revenueType: normalizeRevenueType(type || payload.eventType),
    amountCents: Number.isSafeInteger(amountCents) ? amountCents : cents(payload.amount),
    currency: toText(payload.currency) || 'USD',
    sourceHash:
      toText(payload.sourceHash) ||
      [toText(type), creatorId, fan?.id ?? 'none', rawText, reportedAt || now].join(':'),
    rawText,
    createdAt: readInstant(reportedAt, now),
    fanslyMediaId,
    vaultItemId: item?.id ?? null,
  };
}

const onlyItem = ({ mediaItems }: JsonObject): JsonObject | undefined => {
  const items = parseJsonArray(mediaItems).filter(isRecord);
  return items.length === 1 ? items[0] : undefined;
};

const findEvent = (db: Writer, event: IncomingEvent): EventRow | undefined =>
  [event, withOwnHash(event)]
    .map(
      ({ creatorId, platform, sourceHash }) =>
        db.get<EventRow>('SELECT * FROM events WHERE creator_id = ? AND platform = ? AND source_hash = ?', [
          creatorId,
          platform,
          sourceHash,
        ]) ?? findJoinedEvent(db, { creatorId, platform, sourceHash }),
    )
    .find(Boolean);

const isNumbered = (sourceHash: string | null): boolean => /^fansly:\d{10,}$/.test(sourceHash ?? '');

/**
 * Fansly's own number of a sale may come after its toast has been booked, as older builds do. From then on the sale goes by
 * it, as it does on every other machine that has seen it.
 */
function nameByNumber(
  db: Writer,
  payload: JsonObject,
  event: IncomingEvent,
  fan: FanRow | null,
): EventRow | undefined {
  const toastHash = toText(payload.toastHash);
  if (toastHash === event.sourceHash || findEvent(db, event)) return undefined;
  const toast = findToast(db, event, toastHash) ?? (fan && findToastOf(db, event, fan));
  // A purchase that was read from its message meanwhile has a surer name already.
  if (!toast) return findByToast(db, event, toastHash);
  const { creatorId } = event;
  const change = {
    creatorId,
    sourceHash: withFreeHash(db, event).sourceHash,
    replacedHash: toast.source_hash,
  };
  const named = db.get<EventRow>(
    'UPDATE events SET source_hash = ?, media_id = COALESCE(media_id, ?) WHERE id = ? RETURNING *',
    [change.sourceHash, event.vaultItemId, toast.id],
  );
  for (const table of ['revenue_events', 'media_sales']) {
    db.run(
      `UPDATE ${table} SET source_hash = @sourceHash WHERE creator_id = @creatorId AND source_hash = @replacedHash`,
      change,
    );
  }
  savePayload(db, creatorId, change.sourceHash, (stored) => ({ ...stored, ...payload }));
  return named;
}

const findToast = (db: Reader, event: IncomingEvent, toastHash: string): EventRow | undefined =>
  toastHash
    ? db.get<EventRow>(
        'SELECT * FROM events WHERE creator_id = @creatorId AND platform = @platform AND source_hash = @toastHash',
        { ...event, toastHash },
      )
    : undefined;

/** An older build on another machine may have booked the toast to whoever has the name, by a clock of its own. */
const findToastOf = (db: Reader, event: IncomingEvent, fan: FanRow): EventRow | undefined =>
  isNumbered(event.sourceHash)
    ? db.get<EventRow>(
        `SELECT * FROM events
         WHERE fan_id IN (SELECT value FROM json_each(@fans)) AND creator_id = @creatorId
           AND amount_cents = @amountCents AND currency = @currency AND source_hash LIKE 'fansly-toast:%'
           AND created_at BETWEEN @from AND @until
         ORDER BY created_at LIMIT 1`,
        {
          ...event,
          fans: JSON.stringify(fansOfName(db, fan)),
          ...around(event.createdAt, CLOCKS_MS),
        },
      )
    : undefined;

/** As far as a machine's clock may be off. */
const CLOCKS_MS = 3 * 60_000;

/**
 * The sale of a toast that was booked under a surer name, perhaps by another machine. `hash` is the toast's.
 */
const findByToast = (db: Reader, event: IncomingEvent, hash = event.sourceHash): EventRow | undefined =>
  hash.startsWith('fansly-toast:')
    ? db
        .all<EventRow & { live_hash: string | null }>(
          `SELECT e.*, ${LIVE_SOURCE_HASH} AS live_hash FROM events e JOIN revenue_events r ON r.source_hash = e.source_hash
         WHERE e.creator_id = @creatorId AND e.platform = @platform
           AND e.created_at BETWEEN date(@createdAt, '-1 day') AND date(@createdAt, '+2 days')
           AND r.creator_id = e.creator_id
           AND CASE WHEN json_valid(r.raw_payload) THEN r.raw_payload ->> '$.toastHash' END = @hash`,
          { ...event, hash },
        )
        // Two numbers are two sales, however equal their toasts.
        .find(
          ({ source_hash: stored, live_hash: live }) =>
            !isNumbered(event.sourceHash) || !(isNumbered(stored) || isNumbered(live)),
        )
    : undefined;

/** A toast's name ends with its minute, and two machines may see it on either side of the full one. */
const findInNextMinute = (db: Reader, event: IncomingEvent): EventRow | undefined => {
  const [toast, sale, minute] = /^(fansly-toast:\w+:)(.{16})/.exec(event.sourceHash) ?? [];
  return toast
    ? db.get<EventRow>(
        `SELECT * FROM events
         WHERE creator_id = @creatorId AND platform = @platform
           AND created_at BETWEEN @from AND @until
           AND source_hash LIKE @sale || '%' AND source_hash NOT LIKE @sale || @minute || '%'`,
        { ...event, sale: sale!, minute: minute!, ...around(event.createdAt, SAME_TOAST_MS) },
      )
    : undefined;
};

const SAME_TOAST_MS = 2_000;
const around = (instant: string, ms: number) => ({
  from: new Date(Date.parse(instant) - ms).toISOString(),
  until: new Date(Date.parse(instant) + ms).toISOString(),
});

/** A toast that a page drew again as it loaded, of a sale that was booked by an earlier run of the shell. */
const findOldToast = (db: Reader, event: IncomingEvent, fan: FanRow): EventRow | undefined =>
  db.get<EventRow>(
    `SELECT * FROM events
     WHERE fan_id IN (SELECT value FROM json_each(@fans)) AND creator_id = @creatorId
       AND amount_cents = @amountCents AND currency = @currency
       AND ABS(julianday(created_at) - julianday(@createdAt)) < 1
     ORDER BY created_at DESC LIMIT 1`,
    { ...event, fans: JSON.stringify(possibleFans(db, fan)) },
  );

const withOwnHash = (event: IncomingEvent): IncomingEvent => ({
  ...event,
  sourceHash: `${event.sourceHash}:creator-${event.creatorId}`,
});

/**
 * The ledger holds each hash once over all creators, and a live one is often made from the notice's text. So a fan
 * who buys from two creators at one price may bring the same hash twice; the second sale gets one of its own.
 */
const withFreeHash = (db: Writer, event: IncomingEvent): IncomingEvent =>
  db.get('SELECT 1 FROM revenue_events WHERE source_hash = ? AND creator_id <> ?', [
    event.sourceHash,
    event.creatorId,
  ])
    ? withOwnHash(event)
    : event;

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

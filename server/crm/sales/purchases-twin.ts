import { clockSlackMs, offerLifeMs } from './offer-match.ts';
import { parseInstant } from '../../base/clock.ts';
import { type JsonObject, isRecord, recordOf, safeJson, safeJsonArray, toText } from '../../base/values.ts';
import { LIVE_SOURCE_HASH } from '../../store/crm-tables.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { EventRow, FanRow } from '../../store/rows.ts';
import { handleKey } from '../fans/fan-identity.ts';
import { normalizeRevenueType } from '../revenue/revenue-values.ts';

/**
 * One sale reaches the service up to twice, under two hashes: live, as the buyer pays, and verified, when its
 * message is read from the chat. The two are joined one to one, so a sale counts once and two sales stay two. The
 * joined event goes by the verified hash, and its item in the ledger remembers the live one.
 *
 * A verified purchase carries the time of its message, not of the payment. So the live one comes later, by days at
 * times. Within three days the same fan and amount are enough; the same medium joins them for as long as an offer
 * lives.
 */
const closeMs = 3 * 86_400_000;

export interface Purchase {
  creatorId: number;
  platform: string;
  fan: FanRow;
  amountCents: number;
  currency: string;
  createdAt: string;
  sourceHash: string;
  vaultItemId: number | null;
  fanslyMediaId: string;
  payload: JsonObject;
}

export const isVerified = (sourceHash: string | null): boolean => /^fansly-ppv:/i.test(sourceHash ?? '');

/** The verified event that a live purchase of this hash has been joined to. */
export const findJoinedEvent = (
  db: Reader,
  { creatorId, platform, sourceHash }: Pick<Purchase, 'creatorId' | 'platform' | 'sourceHash'>,
): EventRow | undefined =>
  db.get<EventRow>(
    `SELECT * FROM events WHERE creator_id = @creatorId AND platform = @platform AND source_hash = (
       SELECT source_hash FROM revenue_events
       WHERE creator_id = @creatorId AND ${LIVE_SOURCE_HASH} = @sourceHash LIMIT 1)`,
    { creatorId, platform, sourceHash },
  );

/** Joins a purchase that is new to the service with the event of the same sale, if that has come already. */
export function joinTwin(db: Writer, purchase: Purchase, now: string): EventRow | undefined {
  const twin = findTwin(db, purchase);
  if (!twin) return undefined;
  if (isVerified(purchase.sourceHash)) verifyEvent(db, twin, purchase, now);
  else {
    savePayload(db, purchase.creatorId, twin.source_hash!, (payload) => ({
      ...payload,
      liveSourceHash: purchase.sourceHash,
    }));
  }
  return db.get<EventRow>('SELECT * FROM events WHERE id = ?', [twin.id]);
}

type Candidate = EventRow & { raw_payload: string | null };

/** The event that is most likely the same sale. */
function findTwin(db: Reader, purchase: Purchase): Candidate | undefined {
  return candidates(db, purchase)
    .map((event) => ({ event, ...compare(purchase, event) }))
    .filter(({ isPossible }) => isPossible)
    .sort(
      (a, b) =>
        Number(b.isSameMedium) - Number(a.isSameMedium) ||
        Number(b.isSameFan) - Number(a.isSameFan) ||
        Math.abs(a.lag) - Math.abs(b.lag),
    )[0]?.event;
}

/** The buyer's purchases at this price, within an offer's life, that were reported the other way. */
function candidates(db: Reader, purchase: Purchase): Candidate[] {
  const { creatorId, amountCents, currency, platform, sourceHash } = purchase;
  const at = parseInstant(purchase.createdAt);
  const day = (millis: number) => new Date(millis).toISOString().slice(0, 10);
  return db
    .all<Candidate>(
      `SELECT e.*, r.raw_payload FROM events e
       JOIN revenue_events r ON r.source_hash = e.source_hash AND r.creator_id = e.creator_id
       WHERE e.fan_id IN (SELECT value FROM json_each(@fans)) AND e.creator_id = @creatorId
         AND e.created_at >= @from AND e.created_at < @to
         AND e.amount_cents = @amountCents AND e.currency = @currency AND e.platform = @platform`,
      {
        fans: JSON.stringify(fansOf(db, purchase)),
        creatorId,
        amountCents,
        currency,
        platform,
        from: day(at - offerLifeMs),
        to: day(at + offerLifeMs + 86_400_000),
      },
    )
    .filter(
      (event) =>
        isVerified(event.source_hash) !== isVerified(sourceHash) &&
        normalizeRevenueType(event.type) === 'media',
    );
}

function compare(purchase: Purchase, event: Candidate) {
  const stored = readPayload(event.raw_payload);
  const isMessage = isVerified(purchase.sourceHash);
  const at = parseInstant(purchase.createdAt);
  const eventAt = parseInstant(event.created_at);
  /** From the message to the payment. */
  const lag = isMessage ? eventAt - at : at - eventAt;
  // Without its message's time, a verified purchase has that of its arrival, which is after the payment.
  const message = isMessage ? purchase.payload : stored;
  const isUndated = Number.isNaN(parseInstant(toText(message.createdAt)));
  // A sale can't be verified before it was paid, so a payment after the verification is another sale.
  const knownSince = isMessage ? Infinity : parseInstant(toText(stored.receivedAt)) + clockSlackMs;
  const media = mediaOf(purchase.payload);
  const isSameMedium = mediaOf(stored).some((id) => media.includes(id));
  return {
    lag,
    isSameMedium,
    isSameFan: event.fan_id === purchase.fan.id,
    isPossible:
      !stored.liveSourceHash &&
      lag >= -(isUndated ? closeMs : clockSlackMs) &&
      lag <= (isSameMedium ? offerLifeMs : closeMs) &&
      at <= knownSince,
  };
}

/**
 * A live purchase may know the buyer only by the name in its notice, which is the handle or the display name. Then it
 * stands on a fan of its own.
 */
function fansOf(db: Reader, { creatorId, platform, fan, sourceHash }: Purchase): number[] {
  if (!isVerified(sourceHash)) return [fan.id];
  const names = [fan.handle, fan.display_name].map(handleKey).filter(Boolean);
  const namesakes = db.all<{ id: number }>(
    `SELECT id FROM fans WHERE creator_id = ? AND platform = ?
       AND platform_fan_id IN (SELECT 'handle:' || value FROM json_each(?))`,
    [creatorId, platform, JSON.stringify(names)],
  );
  return [fan.id, ...namesakes.map(({ id }) => id)];
}

/** Turns a live event into the verified purchase that it was, buyer included. Amount, time and totals stand. */
function verifyEvent(db: Writer, event: Candidate, purchase: Purchase, now: string): void {
  const { creatorId, fan, amountCents, sourceHash, vaultItemId, fanslyMediaId, payload } = purchase;
  const change = { creatorId, fanId: fan.id, sourceHash, liveHash: event.source_hash };
  db.run('UPDATE events SET source_hash = ?, fan_id = ?, media_id = COALESCE(?, media_id) WHERE id = ?', [
    sourceHash,
    fan.id,
    vaultItemId,
    event.id,
  ]);
  db.run(
    `UPDATE revenue_events SET source_hash = @sourceHash, fan_id = @fanId
     WHERE creator_id = @creatorId AND source_hash = @liveHash`,
    change,
  );
  savePayload(db, creatorId, sourceHash, () => ({
    ...payload,
    receivedAt: now,
    liveSourceHash: event.source_hash,
  }));
  db.run(
    `UPDATE media_sales SET source_hash = @sourceHash, fan_id = @fanId,
       vault_item_id = COALESCE(@vaultItemId, vault_item_id),
       fansly_media_id = COALESCE(NULLIF(@fanslyMediaId, ''), fansly_media_id)
     WHERE creator_id = @creatorId AND fan_id = @liveFanId AND source_hash = @liveHash`,
    { ...change, liveFanId: event.fan_id, vaultItemId, fanslyMediaId },
  );
  if (event.fan_id !== fan.id) {
    db.run('UPDATE fans SET total_spend_cents = total_spend_cents - ? WHERE id = ?', [
      amountCents,
      event.fan_id,
    ]);
    db.run('UPDATE fans SET total_spend_cents = total_spend_cents + ? WHERE id = ?', [amountCents, fan.id]);
  }
}

/** Replaces the details that the ledger keeps of a purchase. */
export function savePayload(
  db: Writer,
  creatorId: number,
  sourceHash: string,
  change: (stored: JsonObject) => JsonObject,
): void {
  const item = db.get<{ id: number; raw_payload: string | null }>(
    'SELECT id, raw_payload FROM revenue_events WHERE creator_id = ? AND source_hash = ?',
    [creatorId, sourceHash],
  );
  if (!item) return;
  db.run('UPDATE revenue_events SET raw_payload = ? WHERE id = ?', [
    JSON.stringify(change(readPayload(item.raw_payload))),
    item.id,
  ]);
}

const readPayload = (text: string | null): JsonObject => recordOf(safeJson(text));

/** Every name that a purchase gives its media on Fansly. */
function mediaOf({ fanslyMediaId, mediaItems }: JsonObject): string[] {
  const items = (Array.isArray(mediaItems) ? mediaItems : safeJsonArray(mediaItems)).filter(isRecord);
  return [fanslyMediaId, ...items.flatMap(({ accountMediaId, mediaId }) => [accountMediaId, mediaId])]
    .map((id) => toText(id).trim())
    .filter(Boolean);
}

import { creatorCalendar } from '../../store/calendars.ts';
import type { Writer } from '../../store/database.ts';
import type { RevenueEventRow } from '../../store/rows.ts';
import { type Bucket, bucketOf } from '../../store/revenue-buckets.ts';
import { createRevenueSourceHash, normalizeJson, type RevenueType, toIsoDay } from './revenue-values.ts';
import { type ToldPeriod, hasToldDay, hasToldInstant, lastDay } from './told-days.ts';

export interface RevenueDelta {
  creatorId: number;
  fanId?: number | null;
  eventType: RevenueType;
  amountCents: number;
  currency: string;
  createdAt: string;
  /** The item's key; without one it is made from the item itself. */
  sourceHash?: string;
  rawPayload?: object;
  platform?: string;
  /** Where the day isn't that of `createdAt`. */
  day?: string;
}

/**
 * Books one item of income: the item itself, and its amount in the totals of its day. An item whose hash is known
 * changes nothing, so a repeated delivery never counts twice, and a time that Fansly has told keeps Fansly's totals.
 * Answers whether the item was new.
 */
export function applyRevenueDelta(db: Writer, delta: RevenueDelta): boolean {
  const { creatorId, fanId = null, eventType, amountCents, currency, createdAt, platform = 'fansly' } = delta;
  if (!(amountCents > 0)) return false;
  const day = delta.day ?? toIsoDay(createdAt, creatorCalendar(db, creatorId), Date.parse(createdAt));
  const rawPayload = normalizeJson(delta.rawPayload);
  const sourceHash =
    delta.sourceHash ||
    createRevenueSourceHash({ creatorId, fanId, day, eventType, normalizedAmount: amountCents, rawPayload });
  return db.transaction(() => {
    const isNew =
      db.run(
        `INSERT INTO revenue_events (creator_id, fan_id, platform, event_type, amount_cents, currency,
           source_hash, raw_payload, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (source_hash) DO NOTHING`,
        [
          creatorId,
          fanId,
          platform,
          eventType,
          amountCents,
          currency,
          sourceHash,
          rawPayload || null,
          createdAt,
        ],
      ).changes > 0;
    const isTold = delta.day ? hasToldDay(db, creatorId, day) : hasToldInstant(db, creatorId, createdAt);
    if (isNew && !(isTold && currency === 'USD'))
      addToDay(db, { creatorId, day, currency, bucket: bucketOf[eventType], amountCents, createdAt });
    return isNew;
  });
}

/** Removes an item that was none, and its amount from its day, unless Fansly has told that day's totals since. */
export function takeBackRevenue(db: Writer, creatorId: number, sourceHash: string): void {
  const item = db.get<RevenueEventRow>(
    'DELETE FROM revenue_events WHERE creator_id = ? AND source_hash = ? RETURNING *',
    [creatorId, sourceHash],
  );
  if (!item) return;
  const { event_type, amount_cents, currency, created_at: createdAt } = item;
  if (currency === 'USD' && hasToldInstant(db, creatorId, createdAt)) return;
  const day = toIsoDay(createdAt, creatorCalendar(db, creatorId), Date.parse(createdAt));
  const bucket = bucketOf[event_type as RevenueType];
  addToDay(db, { creatorId, day, currency, bucket, amountCents: -amount_cents, createdAt });
}

/** Adds what was sold on the period's last day after its history was read: the day that this has filled lacks it. */
export function addLaterSales(db: Writer, creatorId: number, period: ToldPeriod): void {
  const day = lastDay(period);
  const calendar = creatorCalendar(db, creatorId);
  const items = db.all<RevenueEventRow>(
    `SELECT * FROM revenue_events WHERE creator_id = ? AND created_at > ? AND currency = 'USD'`,
    [creatorId, period.until],
  );
  for (const { event_type, amount_cents: amountCents, currency, created_at: createdAt } of items) {
    if (toIsoDay(createdAt, calendar, Date.parse(createdAt)) !== day) continue;
    const bucket = bucketOf[event_type as RevenueType];
    addToDay(db, { creatorId, day, currency, bucket, amountCents, createdAt });
  }
}

function addToDay(
  db: Writer,
  row: {
    creatorId: number;
    day: string;
    currency: string;
    bucket: Bucket;
    amountCents: number;
    createdAt: string;
  },
): void {
  const { bucket, ...values } = row;
  db.run(
    `INSERT INTO daily_stats (creator_id, day, currency, total_cents, ${bucket}, updated_at)
     VALUES (@creatorId, @day, @currency, @amountCents, @amountCents, @createdAt)
     ON CONFLICT (creator_id, day, currency) DO UPDATE SET
       total_cents = total_cents + excluded.total_cents,
       ${bucket} = ${bucket} + excluded.${bucket},
       updated_at = excluded.updated_at`,
    values,
  );
}

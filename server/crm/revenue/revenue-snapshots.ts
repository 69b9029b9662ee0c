import { type Calendar, monthOf } from '../../../shared/calendar.ts';
import { type JsonObject, isRecord, toNumber, toText } from '../../base/values.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { DailyStatRow } from '../../store/rows.ts';
import { type Bucket, bucketOf } from '../../store/revenue-buckets.ts';
import { applyRevenueDelta } from './revenue-ledger.ts';
import { createRevenueSourceHash, type RevenueType, toCents, toIsoDay } from './revenue-values.ts';
import { hasToldDay, hasToldSince } from './told-days.ts';

// A snapshot states a creator's income of one day. Applied absolutely it replaces the day; as a difference it books
// what has grown since the last one, for figures that are read many times a day.

/** Names that carry cents, then names that carry currency units. The first that is present counts, 0 included. */
const figureNames = {
  totalCents: [['totalCents', 'total_cents'], ['total']],
  subscriptionCents: [['subscriptionCents', 'subscription_cents'], ['subscription']],
  mediaCents: [['mediaCents', 'media_cents'], ['media']],
  tipCents: [
    ['tipCents', 'tip_cents', 'tipsCents', 'tips_cents'],
    ['tip', 'tips'],
  ],
  liveCents: [['liveCents', 'live_cents'], ['live']],
  lockedTextCents: [
    ['lockedTextCents', 'locked_text_cents'],
    ['lockedText', 'locked_text'],
  ],
  adjustedCents: [['adjustedCents', 'adjusted_cents'], ['adjusted']],
} satisfies Record<string, [cents: string[], units: string[]]>;

type Figure = keyof typeof figureNames;
type BucketFigure = Exclude<Figure, 'totalCents'>;
export type RevenueFigures = Record<Figure, number>;
export type BucketFigures = Record<BucketFigure, number>;

export interface RevenueSnapshot {
  day: string;
  currency: string;
  totals: RevenueFigures;
  /** The total in thousandths of a dollar, as Fansly counts, where it is known. */
  units?: number;
}

export function parseRevenueSnapshotPayload(
  payload: JsonObject,
  calendar: Calendar,
  now: number,
): RevenueSnapshot {
  const source = isRecord(payload.totals) ? payload.totals : payload;
  const present = (names: string[]) =>
    names.map((name) => source[name]).find((value) => value !== undefined && value !== null && value !== '');
  const totals = Object.fromEntries(
    Object.entries(figureNames).map(([figure, [cents, units]]) => [
      figure,
      toCents(present(cents) ?? toNumber(present(units)) * 100),
    ]),
  ) as RevenueFigures;
  return {
    day: toIsoDay(payload.day || payload.date, calendar, now),
    currency: toText(payload.currency).toUpperCase().slice(0, 8) || 'USD',
    totals,
    ...(Number.isInteger(payload.units) && { units: payload.units as number }),
  };
}

export interface AppliedSnapshot {
  deltaSummary: BucketFigures;
  appliedCount: number;
}

/** The buckets in the order in which their growth is booked, with the name that the booked item gives them. */
const buckets: [figure: BucketFigure, type: RevenueType, name: string][] = [
  ['subscriptionCents', 'subscription', 'subscription'],
  ['mediaCents', 'media', 'media'],
  ['tipCents', 'tip', 'tip'],
  ['liveCents', 'live', 'live'],
  ['lockedTextCents', 'locked_text', 'locked_text'],
  ['adjustedCents', 'other', 'adjusted'],
];

const perBucket = (value: (figure: BucketFigure, column: Bucket) => number): BucketFigures =>
  Object.fromEntries(
    buckets.map(([figure, type]) => [figure, value(figure, bucketOf[type])]),
  ) as BucketFigures;

const sum = (figures: BucketFigures) => Object.values(figures).reduce((total, value) => total + value, 0);

/** Replaces the day's figures by the snapshot's. The ledger's single items stay as they are. */
export function applyRevenueSnapshotAbsolute(
  db: Writer,
  creatorId: number,
  snapshot: RevenueSnapshot,
  now: string,
): AppliedSnapshot {
  db.transaction(() => {
    storeDay(db, creatorId, snapshot, now);
    stampSync(db, creatorId, now);
  });
  return { deltaSummary: perBucket((figure) => snapshot.totals[figure]), appliedCount: 1 };
}

/** The same without a word of the sync. A history has hundreds of days. */
export function storeDay(
  db: Writer,
  creatorId: number,
  { day, currency, totals, units }: RevenueSnapshot,
  now: string,
): void {
  const { totalCents: told, ...kinds } = totals;
  const totalCents = told || sum(kinds);
  db.run(
    `INSERT INTO daily_stats (creator_id, day, currency, total_cents, subscription_cents, media_cents,
         tip_cents, live_cents, locked_text_cents, adjusted_cents, remainder, updated_at)
       VALUES (@creatorId, @day, @currency, @totalCents, @subscriptionCents, @mediaCents,
         @tipCents, @liveCents, @lockedTextCents, @adjustedCents, @remainder, @now)
       ON CONFLICT (creator_id, day, currency) DO UPDATE SET
         total_cents = excluded.total_cents,
         subscription_cents = excluded.subscription_cents,
         media_cents = excluded.media_cents,
         tip_cents = excluded.tip_cents,
         live_cents = excluded.live_cents,
         locked_text_cents = excluded.locked_text_cents,
         adjusted_cents = excluded.adjusted_cents,
         remainder = excluded.remainder,
         updated_at = excluded.updated_at`,
    {
      ...kinds,
      totalCents,
      remainder: units === undefined ? 0 : units - totalCents * 10,
      creatorId,
      day,
      currency,
      now,
    },
  );
}

/**
 * Books the growth of each bucket since the stored figures, and what the total has grown beyond that as one more
 * item. A bucket that fell books nothing.
 */
export function applyRevenueSnapshotDiff(
  db: Writer,
  creatorId: number,
  { day, currency, totals }: RevenueSnapshot,
  now: string,
): AppliedSnapshot {
  return db.transaction(() => {
    const stored = storedDay(db, creatorId, day, currency);
    const growth = perBucket((figure, column) => Math.max(0, totals[figure] - (stored?.[column] ?? 0)));
    const book = (eventType: RevenueType, delta: number, bucket: string, more = {}) =>
      applyRevenueDelta(db, {
        creatorId,
        eventType,
        amountCents: delta,
        currency,
        createdAt: `${day}T00:00:00.000Z`,
        day,
        sourceHash: createRevenueSourceHash({ creatorId, currency, eventType, day, delta }),
        rawPayload: { source: 'sync-engine', bucket, snapshotDay: day, ...more },
      });

    const booked = buckets.map(([figure, type, name]) => book(type, growth[figure], name));
    const beyond = totals.totalCents - (stored?.total_cents ?? 0) - sum(growth);
    if (sum(growth) > 0) {
      booked.push(book('other', beyond, 'total_adjustment', { incomingTotal: totals.totalCents }));
    }
    stampSync(db, creatorId, now);
    return { deltaSummary: growth, appliedCount: booked.filter(Boolean).length };
  });
}

const storedDay = (db: Reader, creatorId: number, day: string, currency: string) =>
  db.get<DailyStatRow>('SELECT * FROM daily_stats WHERE creator_id = ? AND day = ? AND currency = ?', [
    creatorId,
    day,
    currency,
  ]);

export const stampSync = (db: Writer, creatorId: number, now: string) =>
  db.run('UPDATE creators SET last_sync_at = ? WHERE id = ?', [now, creatorId]);

/** A page that shows the whole month reports it as its first day. */
export function isMonthAmongKnownDays(
  db: Reader,
  creatorId: number,
  { day, currency, totals }: RevenueSnapshot,
  today: string,
): boolean {
  const { monthStart, monthEnd } = monthOf(today);
  if (day !== monthStart) return false;
  if (hasToldSince(db, creatorId, day)) return true;
  if (isSplit(totals)) return false;
  // A bare total leaves the days standing that sales have filled, unless it is less than they hold.
  const known = db.value<number | null>(
    `SELECT SUM(total_cents) FROM daily_stats WHERE creator_id = ? AND currency = ? AND day > ? AND day < ?`,
    [creatorId, currency, monthStart, monthEnd],
  );
  return totals.totalCents >= (known ?? 0);
}

/** Whether figures tell of what they consist, which a total alone doesn't. */
const isSplit = (figures: BucketFigures) =>
  buckets.some(([figure]) => figure !== 'adjustedCents' && figures[figure] > 0);

/**
 * The month's total among days that are known one by one. Fansly's months aren't the workspace's to the hour, so what it
 * has beyond them may be another month's, and today is left alone. Only where the month's beginning isn't known yet, the
 * rest stands in for that.
 */
export function applyRestOfMonth(
  db: Writer,
  creatorId: number,
  { currency, totals }: RevenueSnapshot,
  today: string,
  now: string,
): AppliedSnapshot {
  const { monthStart, monthEnd } = monthOf(today);
  if (monthStart === today || hasToldDay(db, creatorId, monthStart)) {
    return { deltaSummary: perBucket(() => 0), appliedCount: 0 };
  }
  const days = db.all<DailyStatRow>(
    `SELECT * FROM daily_stats
     WHERE creator_id = ? AND currency = ? AND day > ? AND day < ?`,
    [creatorId, currency, monthStart, monthEnd],
  );
  const rest = (cents: number, column: Bucket | 'total_cents') =>
    cents - days.reduce((sum, day) => sum + day[column], 0);
  const stored = storedDay(db, creatorId, monthStart, currency);
  const known = perBucket((_, column) => stored?.[column] ?? 0);
  // A bare total says nothing of the kinds that are known.
  const totalCents = rest(totals.totalCents, 'total_cents');
  const kinds = isSplit(totals)
    ? perBucket((figure, column) => rest(totals[figure], column))
    : perBucket((figure) => (totalCents > 0 ? known[figure] : 0));
  return applyRevenueSnapshotAbsolute(
    db,
    creatorId,
    {
      day: monthStart,
      currency,
      totals: { ...kinds, totalCents },
    },
    now,
  );
}

/** Clears the creator's days of the month that it is now, whatever month the figures to come are of. */
export function clearCreatorMonthStats(db: Writer, creatorId: number, today: string): void {
  const { monthStart, monthEnd } = monthOf(today);
  db.run('DELETE FROM daily_stats WHERE creator_id = ? AND day >= ? AND day < ?', [
    creatorId,
    monthStart,
    monthEnd,
  ]);
}

/** Fansly's answers about a creator's own income: one row for each month, or one for each earning. */
import { localDay } from '../../shared/clock.ts';
import { type FanEarningType, fanEarningType, fanslyTimestampToIso } from '../../shared/fansly/earnings.ts';
import { type FanslyRecord, recordOf, recordsOf } from '../../shared/fansly/records.ts';
import { isUpToNow } from '../../shared/fansly/revenue-address.ts';
import { noRevenue, type RevenueBucket, type RevenueTotals } from '../../shared/fansly/revenue-totals.ts';

export interface DayRevenue {
  /** On this machine's calendar. A month's revenue stands on its first day. */
  day: string;
  totals: RevenueTotals;
}

const bucketOf: Record<FanEarningType, RevenueBucket> = {
  subscription: 'subscription',
  media: 'media',
  media_set: 'media',
  tip: 'tips',
  live: 'live',
  other: 'adjusted',
};

const rowsOf = (answer: unknown) => recordsOf(recordOf(answer).response);

/** Fansly counts thousandths of a dollar. Of what was refunded it may tell the price still, beside a net income of 0. */
function walletUnits({ totalNet, totalGross }: FanslyRecord): number {
  const units = Number((totalNet ?? '') === '' ? totalGross : totalNet);
  return Number.isFinite(units) ? units : 0;
}

export const monthStartDay = (now: Date): string => `${localDay(now).slice(0, 8)}01`;

/** Every month that Fansly names, the oldest first. Refunds may have left nothing of its income, or less. */
export function monthsIn(answer: unknown): DayRevenue[] {
  return rowsOf(answer)
    .flatMap((row) => {
      const [year, month, units] = [Number(row.year), Number(row.month), walletUnits(row)];
      if (!year || !(month >= 1 && month <= 12)) return [];
      const day = `${year}-${String(month).padStart(2, '0')}-01`;
      return { day, totals: { ...noRevenue, total: units / 1000, hasExplicitTotal: true } };
    })
    .sort((a, b) => a.day.localeCompare(b.day));
}

export const parseFanslyMonthlyStatsHistory = (answer: unknown): DayRevenue[] =>
  monthsIn(answer).filter(({ totals }) => totals.total);

export const parseFanslyMonthlyStats = (answer: unknown, now: Date): RevenueTotals | null =>
  parseFanslyMonthlyStatsHistory(answer).find(({ day }) => day === monthStartDay(now))?.totals ?? null;

/** Every day with income, the oldest first. */
export function parseFanslyEarningsDailyRows(answer: unknown): DayRevenue[] {
  const days = new Map<string, FanslyRecord[]>();
  for (const row of rowsOf(answer)) {
    const timestamp = Number(row.timestamp);
    if (!timestamp || Number.isNaN(new Date(timestamp).getTime()) || !walletUnits(row)) continue;
    const day = localDay(timestamp);
    const others = days.get(day);
    if (others) others.push(row);
    else days.set(day, [row]);
  }
  return [...days]
    .map(([day, rows]) => ({ day, totals: sumRows(rows) }))
    .sort((a, b) => a.day.localeCompare(b.day));
}

/** Whole thousandths are added up, for sums of dollars lose some. */
function sumRows(rows: readonly FanslyRecord[]): RevenueTotals {
  const sum = (counted: readonly FanslyRecord[]) =>
    counted.reduce((units, row) => units + walletUnits(row), 0) / 1000;
  const inBucket = (bucket: RevenueBucket) =>
    sum(rows.filter(({ type }) => bucketOf[fanEarningType(type)] === bucket));
  return {
    total: sum(rows),
    subscription: inBucket('subscription'),
    media: inBucket('media'),
    tips: inBucket('tips'),
    live: inBucket('live'),
    lockedText: inBucket('lockedText'),
    adjusted: inBucket('adjusted'),
    hasExplicitTotal: true,
  };
}

/** What a list of earnings tells of: whole days, and today up to now. */
export interface ToldPeriod {
  fromDay: string;
  until: string;
}

/** Days with income, and the period of which they are all. */
export interface Earnings {
  days: DayRevenue[];
  told: ToldPeriod;
}

/**
 * Whether the list goes on after this page of it. Fansly may send fewer rows than were asked for, but what it limits
 * itself to is a round number.
 */
export function hasNextPage(answer: unknown, url: string): boolean {
  const { length } = rowsOf(answer);
  const limit = Number(URL.parse(url)?.searchParams.get('limit')) || Infinity;
  return length > 0 && (length >= limit || length % 100 === 0);
}

/** What a list says that begins where its address does, or null when it holds no whole day. */
export function earningsIn(answer: unknown, url: string, now: Date, hasMore: boolean): Earnings | null {
  const oldest = rowsOf(answer).reduce((time, { timestamp }) => Math.min(time, Number(timestamp)), Infinity);
  if (hasMore && !Number.isFinite(oldest)) return null;
  const told = toldPeriod(url, now, hasMore ? oldest + 1 : 0);
  // Of a day at the edge only a part was asked for.
  return told && { days: parseFanslyEarningsDailyRows(answer).filter(({ day }) => isTold(told, day)), told };
}

/**
 * The address says between which times the earnings were asked for, and `since` from when on they came. Null when that
 * holds no whole day.
 */
export function toldPeriod(url: string, now: Date, since = 0): ToldPeriod | null {
  const query = URL.parse(url)?.searchParams;
  const time = (name: string) => Date.parse(fanslyTimestampToIso(query?.get(name)));
  const [after, before] = [Math.max(time('after') || 0, since), time('before')];
  const fromDay = after > 0 ? firstWholeDay(after) : '1970-01-01';
  const until = isUpToNow(url, now.getTime())
    ? Math.min(before || Infinity, now.getTime())
    : startOfDay(before + 1);
  return localDay(until - 1) < fromDay ? null : { fromDay, until: new Date(until).toISOString() };
}

export const isTold = ({ fromDay, until }: ToldPeriod, day: string): boolean =>
  day >= fromDay && day <= localDay(Date.parse(until) - 1);

const startOfDay = (time: number) => new Date(time).setHours(0, 0, 0, 0);

function firstWholeDay(after: number): string {
  const start = startOfDay(after);
  return localDay(start === after ? start : new Date(start).setDate(new Date(start).getDate() + 1));
}

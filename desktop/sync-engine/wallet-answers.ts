/** Fansly's answers about a creator's own income: one row for each month, or one for each earning. */
import { addDays, type Calendar, calendarOf, monthStartOf } from '../../shared/calendar.ts';
import { type FanEarningType, fanEarningType, fanslyTimestampToIso } from '../../shared/fansly/earnings.ts';
import { type FanslyRecord, recordOf, recordsOf } from '../../shared/fansly/records.ts';
import { isUpToNow } from '../../shared/fansly/revenue-address.ts';
import { noRevenue, type RevenueBucket, type RevenueTotals } from '../../shared/fansly/revenue-totals.ts';

export interface DayRevenue {
  /** Of the workspace's calendar. A month's revenue stands on its first day. */
  day: string;
  totals: RevenueTotals;
  /** In dollars before Fansly's fee, of months alone. */
  gross?: number;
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

/** Every month that Fansly names, the oldest first. Refunds may have left nothing of its income, or less. */
export function monthsIn(answer: unknown): DayRevenue[] {
  return rowsOf(answer)
    .flatMap((row) => {
      const [year, month, units] = [Number(row.year), Number(row.month), walletUnits(row)];
      if (!year || !(month >= 1 && month <= 12)) return [];
      const day = `${year}-${String(month).padStart(2, '0')}-01`;
      const gross = (Number(row.totalGross) || units) / 1000;
      return { day, totals: { ...noRevenue, total: units / 1000, hasExplicitTotal: true }, gross };
    })
    .sort((a, b) => a.day.localeCompare(b.day));
}

export const parseFanslyMonthlyStatsHistory = (answer: unknown): DayRevenue[] =>
  monthsIn(answer).filter(({ totals }) => totals.total);

export const parseFanslyMonthlyStats = (answer: unknown, today: string): RevenueTotals | null =>
  parseFanslyMonthlyStatsHistory(answer).find(({ day }) => day === monthStartOf(today))?.totals ?? null;

/** Every day with income, the oldest first. */
export function parseFanslyEarningsDailyRows(answer: unknown, calendar: Calendar): DayRevenue[] {
  const days = new Map<string, FanslyRecord[]>();
  for (const row of rowsOf(answer)) {
    const timestamp = Number(row.timestamp);
    if (!timestamp || Number.isNaN(new Date(timestamp).getTime()) || !walletUnits(row)) continue;
    const day = calendar.dayOf(timestamp);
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
  /** In which its days were counted. */
  timeZone: string;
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
export function earningsIn(
  answer: unknown,
  url: string,
  { now, calendar, hasMore }: { now: number; calendar: Calendar; hasMore: boolean },
): Earnings | null {
  const oldest = rowsOf(answer).reduce((time, { timestamp }) => Math.min(time, Number(timestamp)), Infinity);
  if (hasMore && !Number.isFinite(oldest)) return null;
  const told = toldPeriod(url, now, calendar, hasMore ? oldest + 1 : 0);
  // Of a day at the edge only a part was asked for.
  return (
    told && {
      days: parseFanslyEarningsDailyRows(answer, calendar).filter(({ day }) => isTold(told, day)),
      told,
    }
  );
}

/**
 * The address says between which times the earnings were asked for, and `since` from when on they came. Null when that
 * holds no whole day.
 */
export function toldPeriod(url: string, now: number, calendar: Calendar, since = 0): ToldPeriod | null {
  const query = URL.parse(url)?.searchParams;
  const time = (name: string) => Date.parse(fanslyTimestampToIso(query?.get(name)));
  const [after, before] = [Math.max(time('after') || 0, since), time('before')];
  const fromDay = after > 0 ? firstWholeDay(after, calendar) : '1970-01-01';
  const until = isUpToNow(url, now)
    ? Math.min(before || Infinity, now)
    : calendar.startOf(calendar.dayOf(before + 1));
  if (calendar.dayOf(until - 1) < fromDay) return null;
  return { fromDay, until: new Date(until).toISOString(), timeZone: calendar.timeZone };
}

export const isTold = (period: ToldPeriod, day: string): boolean =>
  day >= period.fromDay && day <= lastDayOf(period);

export const lastDayOf = ({ until, timeZone }: ToldPeriod): string =>
  calendarOf(timeZone).dayOf(Date.parse(until) - 1);

function firstWholeDay(after: number, calendar: Calendar): string {
  const day = calendar.dayOf(after);
  return calendar.startOf(day) === after ? day : addDays(day, 1);
}

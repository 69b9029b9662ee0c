/*
 * Turns income into one row per day, with amounts in cents. Day totals and single events take
 * separate paths, but both filter by creator, add up in a map keyed by date and come out sorted.
 * Those rows leave out days without income; a last step lays them over the whole month and adds
 * what a chart needs.
 */
import type { DailyRevenueRow, DailyStat, RevenueEvent } from '../../../shared/dashboard.ts';
import type { Calendar } from '../../../shared/calendar.ts';
import { monthDays } from '../../shell/calendar.ts';

/** The amounts of one day. */
export type DaySeriesRow = Pick<
  DailyRevenueRow,
  | 'date'
  | 'amount_cents'
  | 'subscription_cents'
  | 'tip_cents'
  | 'media_cents'
  | 'live_cents'
  | 'locked_text_cents'
  | 'adjusted_cents'
> & { count?: number; currency?: string };

/**
 * Makes a new object on each call, since the sums below change their rows in place.
 */
const emptyDay = (date: string) => ({
  date,
  amount_cents: 0,
  subscription_cents: 0,
  tip_cents: 0,
  media_cents: 0,
  live_cents: 0,
  locked_text_cents: 0,
  adjusted_cents: 0,
});

/**
 * An empty scope counts as "all". Ids are numbers and the scope is text, hence the conversion.
 */
const inScope = (scope: string) => (row: { creator_id: number }) =>
  !scope || scope === 'all' || String(row.creator_id) === scope;

/**
 * Dates written year first and zero-padded sort in time order as text. They come from map keys, so
 * no two are equal.
 */
const byDate = (rows: Iterable<DaySeriesRow>): DaySeriesRow[] =>
  [...rows].sort((a, b) => (a.date < b.date ? -1 : 1));

/** The ledger's days, summed over creators and currencies. The rows carry no number of sales. */
export function dailySeriesFromStats(stats: readonly DailyStat[], scope = 'all'): DaySeriesRow[] {
  const days = new Map<string, DaySeriesRow>();
  for (const stat of stats.filter(inScope(scope))) {
    const date = stat.day.trim();
    if (!date) continue;
    const row = days.get(date) ?? { ...emptyDay(date), count: 0 };
    // The map holds the same object that the lines below add to, so storing it first is enough.
    days.set(date, row);
    row.amount_cents += stat.total_cents;
    row.subscription_cents += stat.subscription_cents;
    row.tip_cents += stat.tip_cents;
    row.media_cents += stat.media_cents;
    row.live_cents += stat.live_cents;
    row.locked_text_cents += stat.locked_text_cents;
    row.adjusted_cents += stat.adjusted_cents;
  }
  return byDate(days.values());
}

/** By the first word that the type holds. */
const buckets = [
  [/sub/, 'subscription_cents'],
  [/media|ppv|unlock/, 'media_cents'],
  [/tip/, 'tip_cents'],
  [/live/, 'live_cents'],
  [/locked|text/, 'locked_text_cents'],
  [/(?:)/, 'adjusted_cents'],
] as const;

/** Days made of single items of income, for a month whose day totals haven't come yet. */
export function dailySeriesFromEvents(
  events: readonly RevenueEvent[],
  scope: string,
  calendar: Calendar,
): DaySeriesRow[] {
  const days = new Map<string, DaySeriesRow>();
  for (const event of events.filter(inScope(scope))) {
    const instant = Date.parse(event.created_at);
    if (Number.isNaN(instant)) continue;
    // The day is the calendar's, not UTC's: 23:30 UTC on 3 March falls on 4 March in Stockholm.
    const date = calendar.dayOf(instant);
    const row = days.get(date) ?? { ...emptyDay(date), count: 0, currency: event.currency || 'USD' };
    days.set(date, row);
    row.amount_cents += event.amount_cents;
    row.count! += 1;
    const type = (event.eventType || '').toLowerCase();
    // The order of the buckets decides: "locked_text_unlock" holds "unlock" and so counts as
    // media. The last pattern matches any text, so a bucket is always found.
    row[buckets.find(([word]) => word.test(type))![1]] += event.amount_cents;
  }
  return byDate(days.values());
}

/** Every day of the current month, those without income too. */
export function fillMonthRevenueDays(series: readonly DaySeriesRow[], today: string) {
  const days = new Map(series.map((row) => [row.date, row]));
  // Walks the month of the given day, so rows from other months drop out.
  return monthDays(today).map(({ iso, day }) => {
    const row = days.get(iso) ?? { ...emptyDay(iso), currency: 'USD' };
    return { ...row, dateLabel: String(day), amount: row.amount_cents / 100 };
  });
}

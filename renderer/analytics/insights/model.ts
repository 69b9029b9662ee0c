import type { DailyRevenueRow } from '../../../shared/dashboard.ts';
import type { Dashboard } from '../data/dashboard-data.ts';
import { buildTopSpenders } from '../data/top-spenders.ts';
import { addDays, daysBetween, daysUpTo } from '../days.ts';
import { shownOfDay, sum, validChange } from '../figures.ts';
import { highestDay } from '../overview/day-figures.ts';
import { comparisonOf, holds, isSpan, periodOf, type Period, type PeriodChoice } from './period.ts';
import { buildMonthWeekRows } from './weeks.ts';

type Row = Partial<DailyRevenueRow> & { date: string; amount_cents: number };
type Pair = readonly [english: string, swedish: string];

export interface Source {
  key: 'media' | 'subscription' | 'tip' | 'locked_text' | 'live' | 'other' | 'refund';
  label: Pair;
  amount: number;
  accent: 'pink' | 'blue' | 'rose' | 'gold' | 'cyan';
}

export interface InsightsPoint extends Row {
  tick: string;
  /** Dollars. */
  amount: number;
  previous: number;
}

export type InsightsModel = ReturnType<typeof insightsModel>;

/** Every figure of the insights screen, from the dashboard and what the user has chosen. */
export function insightsModel(dashboard: Dashboard, choice: PeriodChoice, scope: string, today: string) {
  const rows = dailyRows(dashboard);
  const period = periodOf(choice, today);
  const periodRows = rows.filter(({ date }) => holds(period, date));
  const comparison = comparisonOf(choice, period);
  const comparisonRows = rows.filter(({ date }) => isSpan(comparison) && holds(comparison, date));

  // With no history at all there is nothing to tell; with one, a day that it lacks earned nothing.
  const days = rows.length ? everyDay(periodRows, period, today) : [];

  const total = sum(periodRows, ({ amount_cents }) => amount_cents);
  const comparisonTotal = sum(comparisonRows, ({ amount_cents }) => amount_cents);
  const { sources, mixTotal } = revenueMix(periodRows, total);
  const isCounted = periodRows.every(({ sales }) => typeof sales === 'number');
  const transactions = isCounted ? sum(periodRows, ({ sales }) => sales ?? 0) : null;
  return {
    period,
    periodRows,
    /** Each day of the period that has begun, also those without income. */
    days,
    comparison,
    comparisonRows,
    total,
    comparisonTotal,
    change: validChange(total, comparisonTotal),
    sources,
    mixTotal,
    highest: highestDay(periodRows),
    dailyAverage: Math.round(total / period.calendarDays),
    transactions,
    averageOrder: transactions ? Math.round(total / transactions) : null,
    /** The period's days one by one, for the small lines beside the amounts. */
    trendOf: (key: keyof typeof amountOf) => trend(periodRows, period, key),
    points: chartPoints(days, period.from, comparisonRows, comparison.from),
    whales: buildTopSpenders({ dashboard, creatorParam: scope, thresholdDollars: 100 }),
    month: monthFigures(rows, choice.month, today, dashboard.allTimeFollowersTotal),
  };
}

/** The whole history where there is one, else the month; the earliest day first. */
function dailyRows({ allTimeDailyRevenue, dailyRevenue }: Dashboard): Row[] {
  const source: Partial<DailyRevenueRow>[] = allTimeDailyRevenue.length ? allTimeDailyRevenue : dailyRevenue;
  return source
    .map((row) => ({
      ...row,
      date: (row.date ?? '').slice(0, 10),
      amount_cents: row.amount_cents || Math.round((row.amount ?? 0) * 100),
    }))
    .sort((a, b) => (a.date < b.date ? -1 : 1));
}

/** Nobody has a longer history, but a year that is being typed may begin in the distant past. */
const mostDays = 3_660;

function everyDay(rows: readonly Row[], { from, to }: Period, today: string): Row[] {
  const last = to < today ? to : today;
  const known = new Map(rows.map((row) => [row.date, row]));
  const count = Math.min(mostDays, daysBetween(from, last) + 1) || 0;
  return daysUpTo(last, Math.max(0, count)).map(
    (date) => known.get(date) ?? { date, amount_cents: 0, sales: 0 },
  );
}

const amountOf = {
  total: (row: Partial<Row>) => row.amount_cents ?? 0,
  // Older rows keep bundles apart.
  media: (row: Partial<Row>) =>
    (row.media_cents ?? 0) + ((row as { media_set_cents?: number }).media_set_cents ?? 0),
  subscription: (row: Partial<Row>) => row.subscription_cents ?? 0,
  tip: (row: Partial<Row>) => row.tip_cents ?? 0,
  locked_text: (row: Partial<Row>) => row.locked_text_cents ?? 0,
  live: (row: Partial<Row>) => row.live_cents ?? 0,
  other: (row: Partial<Row>) => Math.max(0, row.adjusted_cents ?? 0),
  refund: (row: Partial<Row>) => Math.min(0, row.adjusted_cents ?? 0),
};
const kinds = ['media', 'subscription', 'tip', 'locked_text', 'live'] as const;

/** What a day's kinds of income leave open of its total. Below 0 it was paid back. */
export const restOfDay = (row: Partial<DailyRevenueRow>): number =>
  kinds.reduce((rest, kind) => rest - amountOf[kind](row), row.amount_cents ?? 0);

/** More points than the small lines can show. */
const trendLength = 120;

/** The amounts over the period's calendar days, where a day without a row earned nothing. Long periods in larger steps. */
function trend(rows: readonly Row[], { from, calendarDays }: Period, key: keyof typeof amountOf): number[] {
  const amounts = Array<number>(Math.min(calendarDays, trendLength)).fill(0);
  for (const row of rows) {
    const step = Math.floor((daysBetween(from, row.date) * amounts.length) / calendarDays);
    if (step < amounts.length) amounts[step]! += amountOf[key](row);
  }
  return amounts;
}

/** What the period's revenue is made of: the parts add up to it. What no source explains is "other", or was paid back. */
function revenueMix(rows: readonly Row[], total: number): { sources: Source[]; mixTotal: number } {
  const amounts = {
    media: sum(rows, amountOf.media),
    subscription: sum(rows, amountOf.subscription),
    tip: sum(rows, amountOf.tip),
    locked_text: sum(rows, amountOf.locked_text),
    live: sum(rows, amountOf.live),
  };
  const rests = rows.map(restOfDay);
  const other = sum(rests, (rest) => Math.max(0, rest));
  const refunds = sum(rests, (rest) => Math.min(0, rest));
  const sources: Source[] = [
    { key: 'media', label: ['Media sales', 'Medieförsäljning'], amount: amounts.media, accent: 'pink' },
    {
      key: 'subscription',
      label: ['Subscriptions', 'Prenumerationer'],
      amount: amounts.subscription,
      accent: 'blue',
    },
    { key: 'tip', label: ['Tips', 'Dricks'], amount: amounts.tip, accent: 'rose' },
    { key: 'locked_text', label: ['Locked text', 'Låst text'], amount: amounts.locked_text, accent: 'gold' },
    { key: 'live', label: ['Lives', 'Livesändningar'], amount: amounts.live, accent: 'cyan' },
  ];
  if (other > 0) sources.push({ key: 'other', label: ['Other', 'Övrigt'], amount: other, accent: 'blue' });
  if (refunds < 0)
    sources.push({ key: 'refund', label: ['Refunds', 'Återbetalningar'], amount: refunds, accent: 'rose' });
  return { sources, mixTotal: Math.max(total, total - refunds) };
}

/** Each day beside the one at the same place of the comparison; a missing day shifts nothing. */
function chartPoints(
  rows: readonly Row[],
  from: string,
  comparisonRows: readonly Row[],
  comparisonFrom: string,
): InsightsPoint[] {
  const before = new Map(comparisonRows.map(({ date, amount_cents }) => [date, amount_cents]));
  return rows.map((row) => ({
    ...row,
    tick: row.date.slice(5),
    amount: shownOfDay(row.amount_cents) / 100,
    previous: shownOfDay(before.get(addDays(comparisonFrom, daysBetween(from, row.date)))) / 100,
  }));
}

function monthFigures(rows: readonly Row[], month: string, today: string, allTimeFollowers: number) {
  const ofMonth = rows.filter(({ date }) => date.startsWith(month) && date <= today);
  const weeks = buildMonthWeekRows(rows, month, today);
  const total = sum(ofMonth, ({ amount_cents }) => amount_cents);
  return {
    weeks,
    total,
    followerChange: sum(ofMonth, ({ new_followers }) => new_followers),
    followers:
      rows.findLast(({ followers_count = 0 }) => followers_count > 0)?.followers_count ?? allTimeFollowers,
    snapshots: ofMonth.filter(({ followers_count = 0 }) => followers_count > 0).length,
    media: sum(ofMonth, ({ media_cents }) => media_cents),
    subscriptions: sum(ofMonth, ({ subscription_cents }) => subscription_cents),
    tips: sum(ofMonth, ({ tip_cents }) => tip_cents),
    weeklyAverage: weeks.length ? Math.round(total / weeks.length) : 0,
  };
}

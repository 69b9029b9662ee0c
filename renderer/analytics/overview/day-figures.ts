import type { DailyRevenueRow } from '../../../shared/dashboard.ts';
import { formatDayLabel } from '../../shell/calendar.ts';
import type { Language } from '../../shell/texts/texts.tsx';
import type { Dashboard } from '../data/dashboard-data.ts';
import { addDays, daysBetween, daysUpTo } from '../days.ts';
import { percentChange, shownOfDay, sum } from '../figures.ts';

export const ranges = { today: 1, '7d': 7, '30d': 30 } as const;
export type Range = keyof typeof ranges;

export const buckets = ['subscription_cents', 'media_cents', 'tip_cents', 'locked_text_cents'] as const;
export type Bucket = (typeof buckets)[number];

/** The income of one calendar day. */
export type DayRow = { date: string; amount_cents: number; sales: number | null } & Record<Bucket, number>;
export type Days = ReadonlyMap<string, DayRow>;

/** Every day with a row, the earliest first. What the whole history lacks of a day, the month's rows add. */
export function dayRows({
  allTimeDailyRevenue,
  dailyRevenue,
}: Pick<Dashboard, 'allTimeDailyRevenue' | 'dailyRevenue'>): Days {
  const month = new Map(dailyRevenue.map((row) => [row.date.slice(0, 10), row]));
  const source: Partial<DailyRevenueRow>[] = allTimeDailyRevenue.length ? allTimeDailyRevenue : dailyRevenue;
  const rows = source.map((row): [string, DayRow] => {
    const date = row.date?.slice(0, 10) ?? '';
    const inMonth = month.get(date);
    const bucket = (name: Bucket) => row[name] ?? inMonth?.[name] ?? 0;
    return [
      date,
      {
        date,
        amount_cents: row.amount_cents || Math.round((row.amount ?? 0) * 100),
        sales: row.sales ?? null,
        subscription_cents: bucket('subscription_cents'),
        media_cents: bucket('media_cents'),
        tip_cents: bucket('tip_cents'),
        locked_text_cents: bucket('locked_text_cents'),
      },
    ];
  });
  return new Map(rows.filter(([date]) => date).sort(([a], [b]) => (a < b ? -1 : 1)));
}

/** The day as it shows by itself. */
const shownDay = (row: DayRow): DayRow => ({
  ...row,
  amount_cents: shownOfDay(row.amount_cents),
  subscription_cents: shownOfDay(row.subscription_cents),
  media_cents: shownOfDay(row.media_cents),
  tip_cents: shownOfDay(row.tip_cents),
  locked_text_cents: shownOfDay(row.locked_text_cents),
});

const emptyDay = (date: string): DayRow => ({
  date,
  amount_cents: 0,
  sales: 0,
  subscription_cents: 0,
  media_cents: 0,
  tip_cents: 0,
  locked_text_cents: 0,
});

export interface OverviewPoint extends DayRow {
  tick: string;
  /** Dollars, as each day shows. The cents keep their sign for sums. */
  amount: number;
  previous: number;
  previous_cents: number;
}

/** The window's days up to the chosen one, each beside the day one window earlier. */
export function chartPoints(days: Days, day: string, range: Range, language: Language): OverviewPoint[] {
  const length = ranges[range];
  const today = language === 'sv' ? 'Idag' : 'Today';
  return daysUpTo(day, length).map((date) => {
    const row = days.get(date) ?? emptyDay(date);
    const previous_cents = shownOfDay(days.get(addDays(date, -length))?.amount_cents);
    return {
      ...row,
      amount: shownOfDay(row.amount_cents) / 100,
      previous: previous_cents / 100,
      previous_cents,
      tick: range === 'today' ? today : formatDayLabel(date, language),
    };
  });
}

/** A fifteenth more than the window's mean, but never less than what has come in already. */
const hopedFor = 1.15;

/** What the overview tells of the chosen day. */
export function dayFigures(days: Days, day: string, points: readonly OverviewPoint[]) {
  const row = shownDay(days.get(day) ?? emptyDay(day));
  const dayBefore = days.get(addDays(day, -1));
  const before = dayBefore && shownDay(dayBefore);
  const mean = Math.round(sum(points, ({ amount_cents }) => amount_cents) / Math.max(points.length, 1));
  const forecastCents = Math.max(Math.round(mean * hopedFor), row.amount_cents);
  return {
    isSynced: days.has(day),
    row,
    before,
    change: percentChange(row.amount_cents, before?.amount_cents ?? 0),
    bucketChange: (bucket: Bucket) => percentChange(row[bucket], before?.[bucket] ?? 0),
    forecastCents,
    progress: forecastCents ? Math.min(100, Math.round((row.amount_cents / forecastCents) * 100)) : 0,
  };
}

/** The mean over all days from the first income or refund to the last, those without any included. */
export function allTimeDailyAverage(days: Days): number {
  const earning = [...days.values()].filter(({ amount_cents }) => amount_cents !== 0);
  const [first, last] = [earning[0], earning.at(-1)];
  if (!first || !last) return 0;
  return Math.round(
    sum(earning, ({ amount_cents }) => amount_cents) / (daysBetween(first.date, last.date) + 1),
  );
}

/** The earliest of the highest days; none without income. */
export const highestDay = <Row extends { amount_cents: number }>(rows: readonly Row[]): Row | undefined =>
  rows.reduce<Row | undefined>(
    (best, row) => (row.amount_cents > (best?.amount_cents ?? 0) ? row : best),
    undefined,
  );

/** In whole hundreds of dollars. */
export const chartTop = (points: readonly OverviewPoint[]): number =>
  Math.ceil(Math.max(1, ...points.map(({ amount }) => amount)) / 100) * 100;

/*
 * Checks the figures behind the insights screen: periods and their comparisons, the model built
 * from daily rows, the weeks of a month and the exported table. Today is fixed at 20 March 2026,
 * and choice and row supply the defaults, so each case names only what it is about. Amounts in
 * rows are cents, while the chart's points are dollars.
 */
import { describe, expect, test } from 'vitest';
import type { DailyRevenueRow } from '../../../shared/dashboard.ts';
import { emptyDashboard } from '../data/dashboard-data.ts';
import { addDays, daysBetween, daysUpTo } from '../days.ts';
import { insightsCsv } from './export.ts';
import { insightsModel } from './model.ts';
import { comparisonOf, periodOf, type PeriodChoice } from './period.ts';
import { buildMonthWeekRows } from './weeks.ts';

const today = '2026-03-20';
/**
 * A period of seven days ending today, compared with the seven before it, unless a case says
 * otherwise.
 */
const choice = (more: Partial<PeriodChoice> = {}): PeriodChoice => ({
  range: '7d',
  endDay: today,
  month: '2026-03',
  custom: { from: '2026-01-01', to: '2026-01-10' },
  compareMode: 'previous',
  customComparison: { from: '', to: '' },
  ...more,
});
/**
 * The cast lets a row leave fields out, which the model has to cope with anyway.
 */
const row = (date: string, amount_cents: number, more: Partial<DailyRevenueRow> = {}) =>
  ({ date, amount_cents, ...more }) as DailyRevenueRow;

test('years that nobody lived in cost no time', () => {
  // A year that is still being typed can look like this. The period then spans some two thousand
  // years, of which the model may walk only a bounded number of days.
  const ancient = choice({ range: 'custom', custom: { from: '0002-12-25', to: today }, month: '0002-12' });
  const dashboard = { ...emptyDashboard, allTimeDailyRevenue: [row(today, 500)] };
  const model = insightsModel(dashboard, ancient, 'all', today);
  // The line has 120 steps however long the period is, and the row of today still counts in the
  // total.
  expect([model.total, model.trendOf('total').length, model.month.weeks.length]).toEqual([500, 120, 6]);
});

describe('a period', () => {
  // A running month keeps its last day as its end but counts only the 20 days that have begun. Its
  // comparison is the whole month before, whatever that month's length, while the custom ten days
  // are compared with the ten days before them.
  test.each([
    [{ range: 'today' }, '2026-03-20', '2026-03-20', 1, '2026-03-19', '2026-03-19'],
    [{}, '2026-03-14', '2026-03-20', 7, '2026-03-07', '2026-03-13'],
    [{ compareMode: 'weekday' }, '2026-03-14', '2026-03-20', 7, '2026-03-07', '2026-03-13'],
    [{ range: '30d', compareMode: 'month' }, '2026-02-19', '2026-03-20', 30, '2026-01-20', '2026-02-18'],
    [{ range: 'month' }, '2026-03-01', '2026-03-31', 20, '2026-02-01', '2026-02-28'],
    [{ range: 'month', month: '2026-01' }, '2026-01-01', '2026-01-31', 31, '2025-12-01', '2025-12-31'],
    [{ range: 'custom' }, '2026-01-01', '2026-01-10', 10, '2025-12-22', '2025-12-31'],
  ] as const)('%j', (more, from, to, calendarDays, comparedFrom, comparedTo) => {
    const chosen = choice(more);
    const period = periodOf(chosen, today);
    expect(period).toEqual({ from, to, calendarDays });
    expect(comparisonOf(chosen, period)).toEqual({ from: comparedFrom, to: comparedTo });
  });

  // The last two cases leave out the first and last day, which then arrive as undefined: no days
  // are expected.
  test.each([
    ['a month that runs', { range: 'month' }, '2026-03-01', '2026-03-20'],
    ['no income', { range: '7d', endDay: '2026-03-13' }, '2026-03-07', '2026-03-13'],
    ['its end before its beginning', { range: 'custom', custom: { from: today, to: '2026-03-01' } }],
    ['days to come alone', { range: 'custom', custom: { from: '2026-04-01', to: '2026-04-02' } }],
  ] as const)('with %s shows each day that has begun', (_name, more, first?: string, last?: string) => {
    // One row is enough to make a history. In the "no income" case it lies outside the period,
    // whose seven days must appear all the same.
    const dashboard = { ...emptyDashboard, allTimeDailyRevenue: [row('2026-03-16', 100)] };
    const { days, points } = insightsModel(dashboard, choice(more), 'all', today);
    expect([days[0]?.date, days.at(-1)?.date]).toEqual([first, last]);
    // Both ends count, hence the 1: from 7 to 13 March are 6 steps but 7 days.
    expect(points).toHaveLength(first ? daysBetween(first, last!) + 1 : 0);
    // Without any history, the same periods yield no points at all, rather than a line of zeros.
    expect(insightsModel(emptyDashboard, choice(more), 'all', today).points).toEqual([]);
  });

  test('with missing days is still compared place by place, and the whole mix is explained', () => {
    // 8 and 15 March have no rows. Pairing rows by their index would still go wrong once the gaps
    // differ, so the days are paired by their distance from the start.
    const rows = [
      row('2026-03-07', 100),
      row('2026-03-09', 300),
      row('2026-03-14', 500, { media_cents: 400, sales: 2 }),
      row('2026-03-16', 100, { sales: 1 }),
    ];
    const model = insightsModel({ ...emptyDashboard, allTimeDailyRevenue: rows }, choice(), 'all', today);
    // 16 March is the third day of its period and meets 9 March, the third of the other: 1 dollar
    // beside 3.
    expect(model.points.map(({ tick, amount, previous }) => [tick, amount, previous])).toEqual([
      ['03-14', 5, 1],
      ['03-15', 0, 0],
      ['03-16', 1, 3],
      ['03-17', 0, 0],
      ['03-18', 0, 0],
      ['03-19', 0, 0],
      ['03-20', 0, 0],
    ]);
    // 600 against 400 is 50 percent more, and 600 cents over 3 sales average 200.
    expect(model).toMatchObject({
      total: 600,
      comparisonTotal: 400,
      change: 50,
      transactions: 3,
      averageOrder: 200,
    });
    // The small lines are in cents. The 100 of 16 March has no media share, so its place stays 0.
    expect(model.trendOf('media')).toEqual([400, 0, 0, 0, 0, 0, 0]);
    // One day with an unknown number of sales makes the count for the whole period unknown, and
    // the average with it. The total still grows by 900.
    const told = [...rows, row('2026-03-17', 900, { sales: null })];
    expect(
      insightsModel({ ...emptyDashboard, allTimeDailyRevenue: told }, choice(), 'all', today),
    ).toMatchObject({ total: 1500, transactions: null, averageOrder: null });
    // The rows leave 500 - 400 and 100 unexplained, together the 200 under "other".
    expect(model.sources.map(({ key, amount }) => [key, amount])).toEqual([
      ['media', 400],
      ['subscription', 0],
      ['tip', 0],
      ['locked_text', 0],
      ['live', 0],
      ['other', 200],
    ]);
    // That day's rest is -25,000 - 400 = -25,400. It stands as a refund of its own and isn't set
    // off against the 200 of other days, so the parts still add up: 400 + 400 + 200 - 25,400 =
    // -24,400.
    const refunded = [...rows, row('2026-03-18', -25_000, { tip_cents: 400, adjusted_cents: -25_400 })];
    const less = insightsModel({ ...emptyDashboard, allTimeDailyRevenue: refunded }, choice(), 'all', today);
    expect(less.sources.at(-1)).toMatchObject({ key: 'refund', amount: -25_400 });
    expect(less.sources.reduce((all, { amount }) => all + amount, 0)).toBe(less.total);
    const reversed = choice({
      compareMode: 'custom',
      customComparison: { from: '2026-03-10', to: '2026-03-01' },
    });
    // A comparison that ends before it begins selects no rows, and the change is null because
    // there is nothing to measure against.
    const none = insightsModel({ ...emptyDashboard, allTimeDailyRevenue: rows }, reversed, 'all', today);
    expect([none.comparisonRows, none.change]).toEqual([[], null]);
  });
});

describe('the weeks of a month', () => {
  // 40 days reach from 20 February to 31 March, so there are rows both before the month and after
  // the day used as today; neither may slip into the weeks.
  const earned = daysUpTo('2026-03-31', 40).map((date, index) =>
    row(date, 100 + index, { new_followers: 1 }),
  );

  test('end with the week that holds today, and only whole ones are compared', () => {
    // March 2026 begins on a Sunday.
    const weeks = buildMonthWeekRows(earned, '2026-03', '2026-03-18');
    // Weeks run from Monday to Sunday and are cut at the month's edges, so 1 March stands alone in
    // week 9. The week of 18 March ends there, not on the 22nd.
    expect(weeks.map(({ week, start, end, partial }) => [week, start, end, partial])).toEqual([
      [9, '2026-03-01', '2026-03-01', true],
      [10, '2026-03-02', '2026-03-08', false],
      [11, '2026-03-09', '2026-03-15', false],
      [12, '2026-03-16', '2026-03-18', true],
    ]);
    // Week 10 is whole but follows a cut one, and week 12 is still running. Only week 11 has a
    // whole week on both sides of the comparison.
    expect(weeks.map(({ change }) => change === null)).toEqual([true, true, false, true]);
    expect(weeks[1]).toMatchObject({ followers: 7, activeDays: 7, fullWeekEnd: '2026-03-08' });
  });

  // A month that hasn't begun, one without its leading zero and an empty one must give no weeks
  // instead of failing.
  test.each(['2026-05', '2025-1', ''])('there are none in "%s"', (month) => {
    expect(buildMonthWeekRows(earned, month, today)).toEqual([]);
  });
});

test('the export has a line for each day, and amounts that a spreadsheet reads', () => {
  // Returns the second text, so the head shows that the Swedish names are used, apart from the
  // locale that governs the numbers.
  const say = (_english: string, swedish: string) => swedish;
  const rows = [
    row('2026-03-01', 1250, { tip_cents: 250 }),
    row('2026-03-02', -2000, { tip_cents: 300, live_cents: 200 }),
  ];
  expect(insightsCsv(rows, say, 'en-US').split('\n')).toEqual([
    'Datum,Total intäkt,Prenumerationer,Medieförsäljning,Dricks,Låst text,Livesändningar,Övrigt,Återbetalningar',
    '2026-03-01,12.50,0.00,0.00,2.50,0.00,0.00,10.00,0.00',
    '2026-03-02,-20.00,0.00,0.00,3.00,0.00,2.00,0.00,-25.00',
  ]);
  // Swedish amounts have a decimal comma, so the cells must be parted by a semicolon.
  expect(insightsCsv(rows, say, 'sv-SE').split('\n')[1]).toBe(
    '2026-03-01;12,50;0,00;0,00;2,50;0,00;0,00;10,00;0,00',
  );
});

test('days are added on the calendar', () => {
  // The first step crosses 29 March, when clocks change in much of Europe, and the second lands on
  // a leap day. Text that is no date gives an empty string.
  expect([addDays('2026-03-28', 2), addDays('2028-02-28', 1), addDays('soon', 1)]).toEqual([
    '2026-03-30',
    '2028-02-29',
    '',
  ]);
});

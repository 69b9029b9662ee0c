/*
 * Holds the hand-written example totals to the sums of their parts, and the generated daily rows
 * to known cents. The month is fixed by passing a date, so the result does not depend on the day
 * of the run.
 */
import { expect, test } from 'vitest';
import { buildPreviewDailyRevenue, previewDashboard } from './dashboard.ts';

const sum = (rows: { amount_cents: number }[]) => rows.reduce((total, row) => total + row.amount_cents, 0);

test('the example figures agree with each other, whatever the month', () => {
  const { monthlyTotal, monthlyEventTotals, monthlyCreatorRevenue, allTimeTotal, allTimeEventTotals } =
    previewDashboard;
  expect([sum(monthlyEventTotals), sum(monthlyCreatorRevenue)]).toEqual([
    monthlyTotal.amount_cents,
    monthlyTotal.amount_cents,
  ]);
  expect(sum(allTimeEventTotals)).toBe(allTimeTotal.amount_cents);
  expect(previewDashboard.monthlyFollowersTotal).toBe(8043);

  // A leap year, asked for in mid-month, shows that the whole month is built.
  const february = buildPreviewDailyRevenue('2028-02-10');
  expect(february).toHaveLength(29);
  // Index 0 gets the lowest shares, such as 44,000 × 0.26 = 11,440. Live is what remains after
  // 3,080 for locked text as well.
  expect(february[0]).toMatchObject({
    date: '2028-02-01',
    amount_cents: 44_000,
    subscription_cents: 11_440,
    media_cents: 17_160,
    tip_cents: 7_920,
    live_cents: 4_400,
  });
});

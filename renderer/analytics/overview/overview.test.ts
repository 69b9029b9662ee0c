import { describe, expect, test } from 'vitest';
import type { DailyRevenueRow } from '../../../shared/dashboard.ts';
import { changeText, percentChange } from '../figures.ts';
import { sparklinePath } from '../parts/sparkline.tsx';
import {
  allTimeDailyAverage,
  chartPoints,
  chartTop,
  dayFigures,
  dayRows,
  highestDay,
  type Range,
} from './day-figures.ts';
import { eventTypeLabel } from './event-types.ts';
import { goalForm, targetCents } from './goal-form.ts';

const row = (date: string, cents: number, more: Partial<DailyRevenueRow> = {}) =>
  ({ date, amount_cents: cents, ...more }) as DailyRevenueRow;

const overview = (rows: DailyRevenueRow[], day: string, range: Range = '7d') => {
  const days = dayRows({ allTimeDailyRevenue: rows, dailyRevenue: [] });
  const points = chartPoints(days, day, range, 'en');
  return { days, points, figures: dayFigures(days, day, points) };
};

describe('a day', () => {
  test.each([
    ['alone', 'today', [row('2026-03-10', 10_000)], 11_500, 87],
    ['in a strong week', '7d', [row('2026-03-10', 5000), row('2026-03-09', 65_000)], 11_500, 43],
    ['far above its week', '7d', [row('2026-03-10', 90_000)], 90_000, 100],
    ['without anything', '7d', [], 0, 0],
  ] as const)('%s is measured against what was to be expected', (_name, range, rows, forecast, progress) => {
    const { figures } = overview([...rows], '2026-03-10', range);
    expect([figures.forecastCents, figures.progress]).toEqual([forecast, progress]);
  });

  test('is compared with the day before, and its window with the one before', () => {
    // The clocks change on 29 March.
    const rows = [
      row('2026-03-24', 100),
      row('2026-03-30', 3000),
      row('2026-03-31', 1500, { tip_cents: 500 }),
    ];
    const { figures, points } = overview(rows, '2026-03-31');
    expect(figures.change).toBe(-50);
    expect(figures.bucketChange('tip_cents')).toBeNull();
    expect(points.map(({ date }) => date)).toEqual([
      '2026-03-25',
      '2026-03-26',
      '2026-03-27',
      '2026-03-28',
      '2026-03-29',
      '2026-03-30',
      '2026-03-31',
    ]);
    expect(points.at(-1)!.previous_cents).toBe(100);
  });

  test('takes from the month what the whole history lacks', () => {
    const days = dayRows({
      allTimeDailyRevenue: [{ date: '2026-03-01T00:00', amount: 12.5 } as DailyRevenueRow],
      dailyRevenue: [row('2026-03-01', 1250, { tip_cents: 250 })],
    });
    expect(days.get('2026-03-01')).toMatchObject({ amount_cents: 1250, tip_cents: 250, sales: null });
  });
});

test('all-time figures count the days between the first and the last income', () => {
  const { days, points } = overview(
    [row('2026-03-01', 900), row('2026-03-03', 0), row('2026-03-09', 900)],
    '2026-03-09',
  );
  expect(allTimeDailyAverage(days)).toBe(200);
  expect(highestDay([...days.values()])?.date).toBe('2026-03-01');
  expect(highestDay([row('2026-03-03', 0)])).toBeUndefined();
  expect(chartTop(points)).toBe(100);
  expect(chartTop(overview([row('2026-03-09', 25_000)], '2026-03-09').points)).toBe(300);
});

test.each([
  [150, 100, 50],
  [50, 100, -50],
  [5, 0, null],
  [0, 0, 0],
  [5, -10, 150],
])('from %i after %i it is %s percent', (current, previous, change) => {
  expect(percentChange(current, previous)).toBe(change);
});

test('a fall has its own arrow', () => expect([0, -12.34].map(changeText)).toEqual(['↑ 0.0%', '↓ 12.3%']));

test.each([
  [[0, 5, 10], 'M0.0 31.0 L58.0 18.0 L116.0 5.0'],
  [[7], 'M0.0 5.0'],
  [[], ''],
])('the line through %j', (values, path) => expect(sparklinePath(values)).toBe(path));

test.each([
  [' PPV-Unlock ', 'PPV purchase', 'PPV-köp'],
  ['', 'Activity', 'Aktivitet'],
  ['gift_card', 'Gift card', 'Gift card'],
])('"%s" is called "%s"', (type, english, swedish) => {
  expect([eventTypeLabel(type), eventTypeLabel(type, 'sv')]).toEqual([english, swedish]);
});

test('a goal may be typed with a comma, and starts with the month', () => {
  expect(['5000', '49,90', '49.9', '1.000,50', 'much', '0'].map(targetCents)).toEqual([
    500_000,
    4990,
    4990,
    100_050,
    NaN,
    NaN,
  ]);
  expect(goalForm(null, '2026-03-10')).toEqual({
    target: '',
    startDay: '2026-03-01',
    targetDay: '2026-03-10',
  });
});

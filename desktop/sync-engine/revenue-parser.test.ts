/*
 * Checks how revenue is read from Fansly's API answers and from the text of the earnings page,
 * with a fixed time and a fixed zone so that the results don't depend on the machine. The first
 * group covers lists of months and earnings and the period that a query tells of. The two tables
 * after it cover answers of no fixed shape and the page's text. Units differ between them: the
 * wallet lists count in thousandths, so 5_000 is 5, while the search takes a bare 2500 as cents
 * and 99 as it stands.
 */
import { describe, expect, test } from 'vitest';
import { calendarOf } from '../../shared/calendar.ts';
import { parseDomRevenueSnapshot, parseNetworkRevenuePayload } from './revenue-parser.ts';
import { deepFindEarnings } from './revenue-search.ts';
import {
  parseFanslyEarningsDailyRows,
  parseFanslyMonthlyStatsHistory,
  toldPeriod,
} from './wallet-answers.ts';

// Ahead of UTC, so that an evening lies on the day after its UTC day, wherever this machine stands.
const auckland = calendarOf('Pacific/Auckland');
/**
 * Auckland is 13 hours ahead in December, so this is 14:00 on the 15th there and the date is the
 * same in both zones.
 */
const now = Date.parse('2026-12-15T01:00:00.000Z');
const today = '2026-12-15';
const api = 'https://apiv3.fansly.com/api/v1/account/wallets/earnings';
const earningsPage = 'https://fansly.com/creator/earnings/statistics';

describe("Fansly's own answers", () => {
  // February shows the fallback to the whole amount, 5_000 giving 5. March has a net of 0, which
  // is an answer and not a gap, so it must be left out instead of counting its gross. Month 0 is
  // no month. The result is in order of date, though the answer isn't.
  test('months count what is left after the fee, else the whole, and skip those without any', () => {
    const answer = {
      response: [
        { year: 2026, month: 12, totalNet: 1_234_567, totalGross: 2_000_000 },
        { year: 2026, month: 2, totalGross: 5_000 },
        // Refunded.
        { year: 2026, month: 3, totalNet: 0, totalGross: 5_000 },
        { year: 2026, month: 0, totalNet: 9_000 },
      ],
    };
    const months = parseFanslyMonthlyStatsHistory(answer);
    expect(months.map(({ day, totals }) => [day, totals.total])).toEqual([
      ['2026-02-01', 5],
      ['2026-12-01', 1234.567],
    ]);
    // The same answer read as a snapshot gives the current month's total alone, not the sum of the
    // months.
    expect(parseNetworkRevenuePayload(answer, `${api}/monthlystats`, now, auckland)?.totals.total).toBe(
      1234.567,
    );
  });

  test('earnings come together on their local days, each in its bucket', () => {
    const row = (time: string, type: number, totalNet: number) => ({
      timestamp: Date.parse(time),
      type,
      totalNet,
    });
    // Local midnight falls at 11:00 UTC. So 12:00 on the 1st and 10:59 on the 2nd both belong to
    // the 2nd, and 12:00 on the 2nd already to the 3rd.
    const days = parseFanslyEarningsDailyRows(
      {
        response: [
          row('2026-12-02T12:00:00Z', 2110, 10_000),
          row('2026-12-01T12:00:00Z', 15001, 100),
          row('2026-12-02T10:59:00Z', 2116, 5_000),
          row('2026-12-02T09:00:00Z', 7101, 200),
          row('2026-12-02T09:00:00Z', 42, 100),
          { timestamp: 0, type: 2110, totalNet: 9_000 },
          row('2026-12-02T09:00:00Z', 2110, 0),
        ],
      },
      auckland,
    );
    // For the 2nd, 0.1 + 5 + 0.2 + 0.1 makes 5.4, and the unknown type 42 lands in adjusted. The
    // arrays must be equally long, so the rows without a time or an amount may not add a day.
    expect(days).toMatchObject([
      { day: '2026-12-02', totals: { total: 5.4, subscription: 0.1, media: 5, tips: 0.2, adjusted: 0.1 } },
      { day: '2026-12-03', totals: { total: 10, media: 10 } },
    ]);
  });

  // Without a query the period runs from 1970 until now. An end within today is kept to the
  // second, whereas an end within an earlier day moves back to that day's start. In the last case
  // the end is a millisecond before midnight, which still counts the 3rd as whole.
  test.each([
    ['', '1970-01-01', new Date(now).toISOString()],
    [`?before=${now - 2_000}&after=0`, '1970-01-01', '2026-12-15T00:59:58.000Z'],
    // From noon on the 3rd to noon on the 5th only the 4th is whole.
    [
      `?before=${Date.parse('2026-12-04T23:00Z')}&after=${Date.parse('2026-12-02T23:00Z')}`,
      '2026-12-04',
      '2026-12-04T11:00:00.000Z',
    ],
    [
      `?before=${Date.parse('2026-12-03T10:59:59.999Z')}&after=${Date.parse('2026-12-02T11:00Z')}`,
      '2026-12-03',
      '2026-12-03T11:00:00.000Z',
    ],
  ])('the query "%s" tells the days from %s until %s', (query, fromDay, until) => {
    expect(toldPeriod(`${api}/stats${query}`, now, auckland)).toEqual({
      fromDay,
      until,
      timeZone: 'Pacific/Auckland',
    });
  });

  // These hours run from 14:00 to 19:00 on the 3rd in Auckland, so no day is covered from start to
  // end.
  test('a few hours tell no day', () => {
    const query = `?before=${Date.parse('2026-12-03T06:00Z')}&after=${Date.parse('2026-12-03T01:00Z')}`;
    expect(toldPeriod(`${api}/stats${query}`, now, auckland)).toBeNull();
  });
});

// A row named after the current month wins over an earlier one, and without periods the first row
// is taken. Parts that exceed the total, 60 + 60 against 100.5, leave the total as it is.
test.each([
  [{ total: 2500 }, 25],
  [{ total: 99 }, 99],
  [{ total: 25.5 }, 25.5],
  [{ total: { cents: 1999 } }, 19.99],
  [{ total: null, amount: 300 }, 3],
  [{ live: 5 }, 5],
  [
    {
      response: [
        { period: 'November', total: 1 },
        { period: 'December 2026', total: 2 },
      ],
    },
    2,
  ],
  [{ response: [{ total: 1 }, { total: 2 }] }, 1],
  [{ response: [{ total: 100.5, media: 60, tips: 60 }] }, 100.5],
  [{ response: [] }, undefined],
  ['text', undefined],
])('in %j a total of %s is found', (answer, total) => {
  expect(deepFindEarnings(answer, today)?.total).toBe(total);
});

// Media and media sets are added up, 100 + 50 giving 150. Parts that exceed the total, 53 + 53
// against 100, are dropped and the whole goes to adjusted. A current month with a zero or negative
// total gives null, and neither another month's figures nor the net income above may stand in for
// it.
test.each([
  [
    'Statements\nDecember 2026\nTotal\n$1,234.56\nSubscriptions\nPending',
    { total: 1234.56, subscription: 0 },
  ],
  [
    'Net income $500.00 Subscriptions $200.00 Media $100.00 Media sets $50.00 Tips $150.00',
    { total: 500, subscription: 200, media: 150, tips: 150 },
  ],
  [
    'Statements\nDecember 2026\nTotal\n$500.00\nMedia $100.00\nMedia sets\n$50.00\nLive income $40.00\nNovember 2026\nTotal\n$900.00\nMedia $700.00',
    { total: 500, media: 150, live: 40 },
  ],
  ['Total $100.00\nMedia $53.00\nTips $53.00', { total: 100, media: 0, tips: 0, adjusted: 100 }],
  ['Statements\nNothing yet', null],
  // Only another month's.
  ['Statements\nOctober 2026\nTotal\n$3,000.00', null],
  ['October 2026, $3,000.00\nTotal revenue $3,000.00', null],
  ['Statements October 2026 Total earnings $3,000.00', null],
  ['Net income $900.00\nStatements\nDecember 2026\nTotal\n$0.00\nMedia\n$20.00', null],
  ['Statements\nDecember 2026\nTotal\n-$30.00\nNovember 2026\nTotal revenue\n$900.00', null],
])('the page %j shows %j', (text, totals) => {
  const snapshot = parseDomRevenueSnapshot({ text, pageUrl: earningsPage }, today);
  if (totals) expect(snapshot).toMatchObject({ day: '2026-12-01', totals });
  else expect(snapshot).toBeNull();
  // Each text is tried under another address too, where even a readable report must give null.
  expect(parseDomRevenueSnapshot({ text, pageUrl: 'https://fansly.com/home' }, today)).toBeNull();
});

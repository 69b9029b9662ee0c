/*
 * Checks which reports of a sale count as news when several sources tell of the same or of similar
 * sales. Each case is a timeline of short tuples, which `newsAmong` turns into alerts and feeds,
 * in order, to one fresh `createAnnouncedSales` on a fake clock. The verdicts depend on earlier
 * reports, so rows cannot be reordered or judged alone.
 */
import { expect, it, test } from 'vitest';
import { fakeClock } from '../../testing/fake-clock.ts';
import { createAnnouncedSales } from './announced-sales.ts';
import { normalizePurchaseAlert } from './purchase-alert.ts';

type Report = [second: number, source: string, cents: number, buyer?: string, fields?: object];

/** Tells which of the reports are news. */
function newsAmong(reports: Report[]): boolean[] {
  const clock = fakeClock();
  const start = clock.millis();
  const sales = createAnnouncedSales(clock);
  return reports.map(([second, source, amountCents, buyer, fields], index) => {
    // Seconds count from the start, not from the previous row: after a row at 2, one at 290
    // advances the clock by 288 seconds. Rows therefore stand in order of time.
    clock.advance(start + second * 1_000 - clock.millis());
    const transport = source.split(' ')[0]!;
    const fingerprint = `${index}`;
    // The index gives each report its own fingerprint, so matches must come from the other values.
    // `fields` is spread last and can override any of them.
    const input = { creatorId: 7, amountCents, buyer, transport, fingerprint, ...fields };
    const alert = normalizePurchaseAlert(input, clock.now());
    // Only a row that brings its own `detectedAt` claims to know when the sale happened.
    const happenedAt = fields && 'detectedAt' in fields ? Date.parse(alert.detectedAt) : undefined;
    return sales.take({ alert, source, happenedAt, takenAt: clock.millis() }).isNews;
  });
}

/**
 * Counts from a fixed instant, while the rows count from the fake clock's start; both must be the
 * same moment for the cases to make sense.
 */
const at = (second: number) => ({
  detectedAt: new Date(Date.parse('2026-03-10T12:00:00Z') + second * 1_000).toISOString(),
});

// The booleans pair with the reports by position. With two equal sales, the websocket's report at
// 5 is news because that source told of the price at 0, while the toast at 6 belongs to it.
test.each<[string, Report[], boolean[]]>([
  [
    'one sale, told in every way',
    [
      [0, 'websocket', 1_500],
      [0.1, 'dom-toast page 1', 1_500, 'Sam', { kind: 'tip' }],
      [0.1, 'dom-toast page 2', 1_500, '@sam', { kind: 'tip' }],
      [0.7, 'header-revenue page 1', 1_500],
      [0.8, 'header-revenue page 2', 1_500],
      [2, 'notification-api', 1_500],
      [290, 'revenue-delta', 1_200],
    ],
    [true, false, false, false, false, false, false],
  ],
  [
    'two fans at one price',
    [
      [0, 'dom-toast page 1', 500, 'Sam'],
      [1, 'dom-toast page 2', 500, 'Ada'],
    ],
    [true, true],
  ],
  [
    'two equal sales within seconds, on two sources',
    [
      [0, 'websocket', 500],
      [1, 'dom-toast page 1', 500, 'Sam'],
      [5, 'websocket', 500],
      [6, 'dom-toast page 1', 500, 'Sam'],
      [60, 'websocket', 500],
    ],
    [true, false, true, false, true],
  ],
  [
    'a list of notifications that comes a minute late',
    [
      [0, 'dom-toast page 1', 500, 'Sam'],
      [55, 'notification-api', 500, '', at(0)],
      [56, 'notification-api', 500, '', at(40)],
    ],
    [true, false, true],
  ],
  [
    'a toast long after a list that had a sale',
    [
      [5, 'notification-api', 500, '', at(2)],
      [15, 'dom-toast page 1', 500, 'Sam'],
    ],
    [true, true],
  ],
  [
    'a risen total before the sale itself',
    [
      [0, 'header-revenue page 1', 500],
      [25, 'websocket', 500],
      [26, 'websocket', 700],
    ],
    [true, false, true],
  ],
  [
    'risen totals alone',
    [
      [0, 'header-revenue page 1', 500],
      [4, 'header-revenue page 2', 500],
      [5, 'revenue-delta', 2_900],
      [90, 'header-revenue page 1', 500],
      [300, 'header-revenue page 2', 500],
    ],
    [true, false, true, true, false],
  ],
  [
    'a rise that no announced sale explains',
    [
      [0, 'websocket', 500],
      [20, 'header-revenue page 1', 9_900],
      [31, 'revenue-delta', 9_900],
      [32, 'header-revenue page 1', 500],
    ],
    [true, false, true, true],
  ],
  [
    'several sales in one late rise',
    [
      [0, 'websocket', 500],
      [40, 'websocket', 1_000],
      [300, 'revenue-delta', 1_200],
      [330, 'revenue-delta', 1_200],
    ],
    [true, true, false, true],
  ],
])('%s', (_case, reports, news) => expect(newsAmong(reports)).toEqual(news));

it('knows a fingerprint for a day, and without a creator nothing else', () => {
  const day = 24 * 3_600;
  // Creator 0 stands for none. The third report lacks this shared fingerprint, so its equal price
  // and buyer do not make it a repeat.
  const again = { fingerprint: 'x', creatorId: 0 };
  expect(
    newsAmong([
      [0, 'window', 500, 'Sam', again],
      [day - 1, 'window', 500, 'Sam', again],
      [day, 'page 1', 500, 'Sam', { creatorId: 0 }],
      [2 * day, 'window', 500, 'Sam', again],
    ]),
  ).toEqual([true, false, true, true]);
});

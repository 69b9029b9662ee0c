/*
 * Plays short series of statistics answers through the income reader and checks what each answer
 * yields. Every case lists its answers beside the results expected in the same order, and each
 * answer is judged against the one before it, so their order matters. Lists with timestamps and
 * months without them take different ways to a rise.
 */
import { expect, test } from 'vitest';
import { fakeClock } from '../../../testing/fake-clock.ts';
import { recordOf, recordsOf } from '../../../shared/fansly/records.ts';
import { createIncomeRises } from './income-rises.ts';

const statistics = 'https://apiv3.fansly.com/api/v1/account/wallets/earnings/stats?after=0&before=9';
const months = 'https://apiv3.fansly.com/api/v1/account/wallets/earnings/monthlystats';

/**
 * Counts in thousandths of a dollar: 5000 gives 5 dollars, which the reader turns into 500 cents.
 */
const dollars = (payload: unknown) =>
  recordsOf(recordOf(payload).response).reduce((sum, { totalNet }) => sum + Number(totalNet) / 1_000, 0);

const clock = fakeClock();
/** A sale of so many dollars, so many minutes from now on. */
const row = (minute: number, amount: number) => ({
  timestamp: clock.millis() + minute * 60_000,
  totalNet: amount * 1_000,
});
/**
 * Has no timestamp, so a rise is the difference of two totals, and only if both were asked for the
 * same range.
 */
const month = (amount: number) => ({ year: 2026, month: 3, totalNet: amount * 1_000 });

type Answer = [url: string, rows: object[]];

// The last month rises by 100,001 dollars, just over the largest rise that is believed, hence
// null.
test.each<[string, Answer[], (number | 'same' | null)[]]>([
  [
    'a new entry',
    [
      [statistics, [row(-9, 20)]],
      [statistics, [row(-9, 20)]],
      [statistics, [row(1, 5), row(-9, 20)]],
    ],
    [null, 'same', 500],
  ],
  [
    "a new creator's first sale",
    [
      [statistics, []],
      [statistics, [row(1, 5)]],
    ],
    [null, 500],
  ],
  [
    'a longer time, with and without a new entry',
    [
      [statistics, [row(-9, 20)]],
      [statistics, [row(-9, 20), row(-99, 70)]],
      [statistics, [row(-9, 20)]],
      [statistics, [row(1, 5), row(-9, 20), row(-99, 70)]],
    ],
    [null, null, null, 500],
  ],
  [
    'a full list, in which a sale takes the place of a larger one, then of an equal one',
    [
      [statistics, [row(-9, 20), row(-99, 70)]],
      [statistics, [row(1, 5), row(-9, 20)]],
      [statistics, [row(2, 20), row(1, 5)]],
    ],
    [null, 500, 2000],
  ],
  [
    'a month that grows, is looked at in part, and again as a whole',
    [
      [months, [month(20)]],
      [months, [month(25)]],
      [`${months}?after=5`, [month(10)]],
      [months, [month(25)]],
      [months, [month(100_026)]],
    ],
    [null, 500, null, null, null],
  ],
])('%s', (_case, answers, rises) => {
  const income = createIncomeRises(dollars, clock);
  const read = ([url, response]: Answer) => {
    // The path without its query is the key, so a partial month replaces the whole one as the
    // answer before.
    const { isNew, rise } = income.read(new URL(url).pathname, url, { success: true, response });
    return isNew ? (rise?.amountCents ?? null) : 'same';
  };
  expect(answers.map(read)).toEqual(rises);
});

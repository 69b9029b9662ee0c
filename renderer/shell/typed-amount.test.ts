/*
 * Checks how typed dollar sums turn into whole cents, with 0 for nothing typed and null for text
 * that isn't one clear sum.
 */
import { expect, test } from 'vitest';
import { readTypedCents } from './typed-amount.ts';

// '20 30' is null because a space is dropped just before a group of exactly three digits.
test.each([
  [2_000, ['20', '$20', '20 $', 'US$ 20', '20 usd', '20.', '20,00']],
  [1_250, ['12,5', '12.50', '$12.5']],
  [50, ['.5', '0,5']],
  [11, ['0.105']],
  [100_000, ['1,000', '1.000', ' 1 000 ', "1'000", '1,000.00', '1.000,00', '1\u00a0000']],
  [123_456_750, ['1,234,567.50', '1.234.567,5']],
  [0, ['', ' ', '.', '0', '0.00']],
  [null, ['abc', '$', '-3', '€20', '20 30', '1,00,000', '1.2.3', '15-20', '1e3', '20 each']],
])('%s cents are read from each of %j', (cents, typed) =>
  expect(typed.map(readTypedCents)).toEqual(typed.map(() => cents)),
);

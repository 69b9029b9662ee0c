import { expect, test } from 'vitest';
import { otherPriceIn } from './named-price.ts';

test.each([
  ['just $1,000 for all of it', 100_000, ''],
  ['just $1,500 for all of it', 100_000, '$1,500'],
  ['bara 12,50 babe', 1_250, ''],
  ['only 25 kr', 2_500, '25 kr'],
  ['$25 for 2 vids', 2_500, ''],
])('beside an offer, "%s" at %i cents names another price: "%s"', (text, cents, named) => {
  expect(otherPriceIn(text, cents)).toBe(named);
});

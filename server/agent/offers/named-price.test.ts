import { expect, test } from 'vitest';
import { otherPriceIn } from './named-price.ts';

test.each([
  ['just $1,000 for all of it', 100_000, ''],
  ['just $1,500 for all of it', 100_000, '$1,500'],
  ['bara 12,50 babe', 1_250, ''],
  ['only 25 kr', 2_500, '25 kr'],
  ['$25 for 2 vids', 2_500, ''],
  ['for 20 babe', 2_500, '20'],
  ['it’s just like 20 for you', 2_500, '20'],
  ['kostar 200 men värt det', 2_500, '200'],
  ['100% worth it, i think about you 24/7', 2_500, ''],
  ['my 3rd video, in 4k', 2_500, ''],
  ['min 3:e video, bara 3 kvar', 2_500, ''],
  ['just 100% me for 24/7 fun, only 4k', 2_500, ''],
  ['shot it at 7 with my iphone 15, rate me 1-10', 2_500, ''],
  ['for 10 whole minutes', 2_500, ''],
])('beside an offer, "%s" at %i cents names another price: "%s"', (text, cents, named) => {
  expect(otherPriceIn(text, cents)).toBe(named);
});

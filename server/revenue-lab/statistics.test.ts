/*
 * Checks the pure statistics functions against fixed numbers, with rows placed on both sides of a
 * threshold, so that a shifted bound or changed weight fails.
 */
import { describe, expect, test } from 'vitest';
import {
  confidenceLabel,
  nextPriceSuggestion,
  performanceScore,
  priceBand,
  wilsonInterval,
  wilsonLowerBound,
} from './statistics.ts';

// More successes than trials count as a rate of 1: 12 of 10 gives 1 / 1.38416 = 0.7225 as the low
// end.
test.each([
  [0, 1, 0, 0.7935],
  [1, 1, 0.2065, 1],
  [1, 10, 0.0179, 0.4042],
  [3, 7, 0.1582, 0.7495],
  [7, 20, 0.1812, 0.5671],
  [12, 10, 0.7225, 1],
])('%i of %i lie between %f and %f', (successes, trials, low, high) => {
  const interval = wilsonInterval(successes, trials);
  expect(interval.low).toBeCloseTo(low, 4);
  expect(interval.high).toBeCloseTo(high, 4);
});

test('nothing counted gives no interval and no score', () => {
  expect(wilsonInterval()).toEqual({ low: null, high: null });
  expect(wilsonLowerBound()).toBe(0);
  // Offers default to 0, which returns before revenue is divided by them.
  expect(performanceScore({ purchases: 3, revenueCents: 900 })).toBe(0);
});

describe('labels and prices change exactly at their bounds', () => {
  test.each([
    [6, 'limited'],
    [7, 'growing'],
    [19, 'growing'],
    [20, 'strong'],
  ])('%i samples are %s', (samples, label) => expect(confidenceLabel(samples)).toBe(label));

  test.each([
    [0, 'entry'],
    [1999, 'entry'],
    [2000, 'warm'],
    [4000, 'growth'],
    [9999, 'premium'],
    [10_000, 'vip'],
  ])('%i cents are %s', (cents, band) => expect(priceBand(cents).id).toBe(band));

  // The step is added before rounding up to 500: 2999 + 1500 gives 4500, but 3000 + 2000 gives
  // 5000.
  test.each([
    [0, 1500],
    [1, 2000],
    [1000, 2500],
    [2999, 4500],
    [3000, 5000],
    [6999, 9000],
    [7000, 9500],
    [12_345, 15_000],
  ])('after %i cents come %i', (highest, next) => expect(nextPriceSuggestion(highest)).toBe(next));

  // Exact comparison works because scores are rounded to five decimals. In the last row 200
  // dollars per offer hits the cap: 0.72 × 0.72246 + 0.28 = 0.80017.
  test.each([
    [{ purchases: 3, offers: 10, revenueCents: 6000 }, 0.18517],
    [{ purchases: 1, offers: 1, revenueCents: 2500 }, 0.3288],
    [{ purchases: 10, offers: 10, revenueCents: 200_000 }, 0.80017],
  ])('%j scores %f', (group, score) => expect(performanceScore(group)).toBe(score));
});

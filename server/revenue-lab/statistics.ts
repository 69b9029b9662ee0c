import type { Interval, SampleConfidence } from '../../shared/revenue-lab.ts';

/** The normal distribution's quantile for 95 %, both sides. */
const z95 = 1.96;

/** Between which rates the true one lies with 95 % certainty (Wilson's score interval). */
export function wilsonInterval(successes = 0, trials = 0, z = z95): Interval {
  if (trials <= 0) return { low: null, high: null };
  const rate = Math.min(1, Math.max(0, successes / trials));
  const denominator = 1 + z ** 2 / trials;
  const center = rate + z ** 2 / (2 * trials);
  const margin = z * Math.sqrt((rate * (1 - rate) + z ** 2 / (4 * trials)) / trials);
  return {
    low: Math.max(0, (center - margin) / denominator),
    high: Math.min(1, (center + margin) / denominator),
  };
}

export const wilsonLowerBound = (successes = 0, trials = 0, z = z95): number =>
  wilsonInterval(successes, trials, z).low ?? 0;

export function confidenceLabel(samples = 0): SampleConfidence {
  if (samples >= 20) return 'strong';
  return samples >= 7 ? 'growing' : 'limited';
}

const priceBands = [
  { id: 'entry', label: '$0–19', order: 1, belowCents: 2000 },
  { id: 'warm', label: '$20–39', order: 2, belowCents: 4000 },
  { id: 'growth', label: '$40–69', order: 3, belowCents: 7000 },
  { id: 'premium', label: '$70–99', order: 4, belowCents: 10_000 },
  { id: 'vip', label: '$100+', order: 5, belowCents: Infinity },
];

export function priceBand(priceCents = 0): { id: string; label: string; order: number } {
  const { id, label, order } = priceBands.find(({ belowCents }) => priceCents < belowCents)!;
  return { id, label, order };
}

export const priceLabel = (cents: number): string => `${Math.round(cents / 100)} USD`;

/**
 * Ranks groups of offers: mostly by a rate that they surely reach, so that one lucky sale doesn't win, and for the
 * rest by revenue per offer, which counts in full from about 157 dollars.
 */
export function performanceScore({ purchases = 0, offers = 0, revenueCents = 0 } = {}): number {
  if (offers <= 0) return 0;
  const revenuePerOffer = Math.max(0, revenueCents) / offers / 100;
  const score =
    0.72 * wilsonLowerBound(purchases, offers) + 0.28 * Math.min(1, Math.log10(1 + revenuePerOffer) / 2.2);
  return Math.round(score * 1e5) / 1e5;
}

/** The price of a fan's next offer, a step above the most that the fan has paid. */
export function nextPriceSuggestion(highestPurchaseCents = 0): number {
  const highest = Math.max(0, highestPurchaseCents);
  if (highest === 0) return 1500;
  const step = highest < 3000 ? 1500 : highest < 7000 ? 2000 : 2500;
  return Math.ceil((highest + step) / 500) * 500;
}

/** A rate of two counts, 0 when nothing was counted. */
export const ratio = (part: number, whole: number): number => (whole > 0 ? part / whole : 0);

/** The middle value; of an even number the upper of the two. */
export const upperMedian = (values: readonly number[]): number | undefined =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];

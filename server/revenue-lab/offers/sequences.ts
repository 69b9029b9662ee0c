/*
 * Counts how offers sold by their place in a fan's series and by the wait since the fan's previous
 * offer. `placeInSequence` supplies both facts, oldest offer first, and one loop adds each offer
 * to its stage and, if there was an earlier one, to its bucket as well.
 */
import type { RevenueLabFunnelStage, RevenueLabPacingBucket } from '../../../shared/revenue-lab.ts';
import { placeInSequence, stepOf, waitingTime } from '../fan-sequences.ts';
import { ratio } from '../statistics.ts';
import type { Offer } from './rows.ts';

/**
 * Has to stay in ascending order, because `waitingTime` takes the first limit that lies above the
 * pause: exactly 60 minutes falls under "1–24 h". Infinity at the end makes sure that a pause
 * finds a bucket.
 */
const pauses = [
  { id: 'under_5m', label: '< 5 min', belowMinutes: 5 },
  { id: '5_15m', label: '5–15 min', belowMinutes: 15 },
  { id: '15_60m', label: '15–60 min', belowMinutes: 60 },
  { id: '1_24h', label: '1–24 h', belowMinutes: 1440 },
  { id: 'over_24h', label: '> 24 h', belowMinutes: Infinity },
];

/** How offers did by their place in the series that a fan got, and by the pause since the one before. */
export function offerSequences(offers: readonly Offer[]): {
  funnel: RevenueLabFunnelStage[];
  pacing: RevenueLabPacingBucket[];
} {
  // Filled on demand. A fan's second offer comes after a first, so the insertion order is already
  // "1", "2", "3", "4+".
  const stages = new Map<string, { offers: number; purchases: number }>();
  const buckets = new Map(pauses.map(({ id }) => [id, { offers: 0, purchases: 0 }]));
  for (const { moment, position, minutesSincePrevious } of placeInSequence(offers)) {
    const step = stepOf(position, 4);
    const stage = stages.get(step) ?? { offers: 0, purchases: 0 };
    stages.set(step, stage);
    // Holds the same objects as the maps, so adding below updates both tallies.
    const counts = [stage];
    // Tests for undefined, since a pause of 0 minutes is a real one.
    if (minutesSincePrevious !== undefined) {
      counts.push(buckets.get(waitingTime(pauses, minutesSincePrevious).id)!);
    }
    for (const count of counts) {
      count.offers += 1;
      if (moment.isPurchased) count.purchases += 1;
    }
  }
  return {
    funnel: [...stages].map(([step, { offers, purchases }]) => ({
      step,
      offers,
      purchases,
      customers: offers,
      conversionRate: ratio(purchases, offers),
    })),
    pacing: pauses
      .map(({ id, label }) => ({ id, label, ...buckets.get(id)! }))
      .filter(({ offers }) => offers > 0)
      .map((bucket) => ({ ...bucket, conversionRate: ratio(bucket.purchases, bucket.offers) })),
  };
}

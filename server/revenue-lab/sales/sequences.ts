/*
 * Shows how customers move from a first purchase to later ones. Each sale is placed in its fan's
 * sequence, then counted in one pass under its step and, if it is a repeat, under the time waited.
 * dropoffStages takes the finished steps and compares each with the one before it, so it needs
 * them in purchase order.
 */
import type {
  RevenueLabDropoffStage,
  RevenueLabPurchaseStep,
  RevenueLabRepeatTimingBucket,
} from '../../../shared/revenue-lab.ts';
import { placeInSequence, stepOf, waitingTime } from '../fan-sequences.ts';
import { ratio } from '../statistics.ts';
import type { RevenueLabSale } from './rows.ts';

/**
 * The ids are also the keys of the buckets. The last band has no upper limit, so that even the
 * longest wait finds a place.
 */
const pauses = [
  { id: 'under_15m', label: '< 15 min', belowMinutes: 15 },
  { id: '15_60m', label: '15–60 min', belowMinutes: 60 },
  { id: '1_24h', label: '1–24 h', belowMinutes: 1440 },
  { id: '1_7d', label: '1–7 days', belowMinutes: 10_080 },
  { id: 'over_7d', label: '> 7 days', belowMinutes: Infinity },
];

/** How many customers buy again, and how soon. */
export function purchaseSequences(sales: readonly RevenueLabSale[]): {
  purchaseSteps: RevenueLabPurchaseStep[];
  repeatTiming: RevenueLabRepeatTimingBucket[];
} {
  // A Map keeps its keys in the order they were first added, and the steps are returned in that
  // order.
  const steps = new Map<string, { purchases: number; revenueCents: number; fans: Set<number> }>();
  const buckets = new Map(pauses.map(({ id }) => [id, { purchases: 0, revenueCents: 0 }]));
  for (const { moment, position, minutesSincePrevious } of placeInSequence(sales)) {
    const name = stepOf(position, 5);
    const step = steps.get(name) ?? { purchases: 0, revenueCents: 0, fans: new Set() };
    steps.set(name, step);
    step.fans.add(moment.fanId);
    // One sale can count twice, once by step and once by wait. A fan who pays 1000 and, 20 minutes
    // later, 1500 adds both to their steps but only the 1500 to '15_60m'.
    const counts: { purchases: number; revenueCents: number }[] = [step];
    // Compared with undefined because a wait of 0 minutes is a real one.
    if (minutesSincePrevious !== undefined) {
      counts.push(buckets.get(waitingTime(pauses, minutesSincePrevious).id)!);
    }
    for (const count of counts) {
      count.purchases += 1;
      count.revenueCents += moment.amountCents;
    }
  }
  // Stays 0 only when there is no first step to compare with.
  const firstBuyers = steps.get('1')?.fans.size ?? 0;
  return {
    purchaseSteps: [...steps].map(([step, { purchases, revenueCents, fans }]) => ({
      step,
      purchases,
      revenueCents,
      totalPriceCents: revenueCents,
      buyers: fans.size,
      averagePriceCents: Math.round(revenueCents / purchases),
      reachRate: ratio(fans.size, firstBuyers),
    })),
    repeatTiming: pauses
      .map(({ id, label }) => ({ id, label, ...buckets.get(id)! }))
      .filter(({ purchases }) => purchases > 0),
  };
}

/** How many customers are lost from one purchase to the next. */
export const dropoffStages = (steps: readonly RevenueLabPurchaseStep[]): RevenueLabDropoffStage[] =>
  steps.map(({ step, buyers, averagePriceCents, revenueCents }, index) => {
    // The first stage is compared with itself and so loses nobody. With 40 buyers and then 10, the
    // second stage has lost 30, a rate of 0.75.
    const previousBuyers = steps[index - 1]?.buyers ?? buyers;
    const lostBuyers = Math.max(0, previousBuyers - buyers);
    return {
      step,
      buyers,
      previousBuyers,
      lostBuyers,
      dropoffRate: ratio(lostBuyers, previousBuyers),
      averagePriceCents,
      revenueCents,
    };
  });

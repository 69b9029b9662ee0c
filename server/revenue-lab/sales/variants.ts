/*
 * Groups sales into variants, one for each content key, and then groups the variants by bundle to
 * compare their copy. summary reduces a group of sales to its prices, times and buyers.
 * copyExperiments works on these summaries and not on the sales, so it needs the whole list of
 * variants: a cut one would miss copy that sold less.
 */
import type { RevenueLabCopyExperiment, RevenueLabPurchasedVariant } from '../../../shared/revenue-lab.ts';
import { groupBy } from '../group-by.ts';
import { confidenceLabel, upperMedian } from '../statistics.ts';
import type { RevenueLabSale } from './rows.ts';
import { countBuyers } from './totals.ts';

/** Sales of the same media with the same copy, by revenue. Takes the sales newest first. */
export function purchasedVariants(sales: readonly RevenueLabSale[]): RevenueLabPurchasedVariant[] {
  // A group exists only because a sale fell into it, so summary never gets an empty list.
  return [...groupBy(sales, ({ content }) => content.key).values()]
    .map(summary)
    .sort((a, b) => b.revenueCents - a.revenueCents || b.purchases - a.purchases);
}

function summary(sales: RevenueLabSale[]): RevenueLabPurchasedVariant {
  // Title, copy and creator come from the newest sale. Picture and media come from the newest sale
  // that has any, as a later one may lack them.
  const newest = sales[0]!;
  const prices = sales.map(({ amountCents }) => amountCents);
  const revenueCents = prices.reduce((sum, price) => sum + price, 0);
  // Sorted as text, which is the order in time as long as the timestamps share one ISO format.
  const times = sales.map(({ soldAt }) => soldAt).sort();
  const [mostCommonPriceCents, mostCommonPriceSales] = mostCommon(prices);
  return {
    id: newest.content.key,
    bundleKey: newest.content.bundleKey,
    matchLevel: newest.content.matchLevel,
    fanslyMediaId: newest.fanslyMediaId,
    title: newest.mediaTitle,
    thumbnailUrl: sales.find(({ thumbnailUrl }) => thumbnailUrl)?.thumbnailUrl ?? '',
    creatorName: newest.creatorName,
    messageText: newest.messageText,
    caption: newest.messageText,
    mediaItems: sales.find(({ mediaItems }) => mediaItems.length)?.mediaItems ?? [],
    itemCount: sales.reduce((most, { itemCount }) => Math.max(most, itemCount), 1),
    purchases: sales.length,
    revenueCents,
    buyers: countBuyers(sales),
    averagePriceCents: Math.round(revenueCents / sales.length),
    medianPriceCents: upperMedian(prices)!,
    mostCommonPriceCents,
    mostCommonPriceSales,
    minimumPriceCents: prices.reduce((a, b) => Math.min(a, b)),
    maximumPriceCents: prices.reduce((a, b) => Math.max(a, b)),
    firstSoldAt: times[0]!,
    lastSoldAt: times.at(-1)!,
    confidence: confidenceLabel(sales.length),
  };
}

/** The price with the most sales, and their number; of several the highest. */
function mostCommon(prices: readonly number[]): [price: number, sales: number] {
  // For prices 1000, 1500, 1000, 1500 and 800 the counts are 2, 2 and 1. The tie goes to the
  // higher price, so the result is 1500 with 2 sales. An empty list has no result, so callers must
  // pass at least one price.
  const counts = new Map<number, number>();
  for (const price of prices) counts.set(price, (counts.get(price) ?? 0) + 1);
  return [...counts].sort(([priceA, a], [priceB, b]) => b - a || priceB - priceA)[0]!;
}

/** The same bundles sold with different copy. */
export function copyExperiments(variants: readonly RevenueLabPurchasedVariant[]): RevenueLabCopyExperiment[] {
  // Needs two variants of a bundle, since a single copy has nothing to be compared with.
  return [...groupBy(variants, ({ bundleKey }) => bundleKey)]
    .filter(([, sold]) => sold.length > 1)
    .map(([id, sold]) => {
      // Confidence rests on the sales of all variants together: 4 and 2 sales are judged as 6,
      // while each variant keeps its own label.
      const verifiedSales = sold.reduce((sum, { purchases }) => sum + purchases, 0);
      return {
        id,
        mediaItems: sold.reduce(
          (most, { mediaItems }) => (mediaItems.length > most.length ? mediaItems : most),
          sold[0]!.mediaItems,
        ),
        variants: sold
          .toSorted((a, b) => b.purchases - a.purchases || b.revenueCents - a.revenueCents)
          .map(({ id, caption, purchases, buyers, revenueCents, averagePriceCents, confidence }) => ({
            id,
            caption,
            purchases,
            buyers,
            revenueCents,
            averagePriceCents,
            confidence,
          })),
        verifiedSales,
        confidence: confidenceLabel(verifiedSales),
      };
    })
    .sort((a, b) => b.verifiedSales - a.verifiedSales);
}

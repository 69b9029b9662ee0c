/*
 * Groups offers that were alike in script, price and media, and ranks these variants by how they
 * sold. The key that `variantKey` builds serves both for the grouping and as the variant's id.
 * `summary` takes the descriptive fields from the first offer in a group, so with the newest first
 * a variant shows its latest text.
 */
import type { RevenueLabPpvVariant } from '../../../shared/revenue-lab.ts';
import { parseInstant } from '../../base/clock.ts';
import { groupBy } from '../group-by.ts';
import { confidenceLabel, performanceScore, ratio, upperMedian } from '../statistics.ts';
import { type Offer, publicMedium } from './rows.ts';

/** The same script at the same price with the same media. */
function variantKey({ scriptId, title, priceCents, media }: Offer): string {
  // Follows the order of the media, so the same media in another order make another variant.
  const identities = media.map(
    (medium) => medium.vaultItemId || medium.fanslyMediaId || publicMedium(medium).title,
  );
  // An offer without a script id gets a key such as "Beach:2000:a.mp4|b.mp4".
  return [scriptId ?? title, priceCents, identities.join('|')].join(':');
}

/** Offers of the same script, price and media, the best first. Takes the offers newest first. */
export function ppvVariants(offers: readonly Offer[]): RevenueLabPpvVariant[] {
  return [...groupBy(offers, variantKey)]
    .map(([id, sent]) => summary(id, sent))
    .sort((a, b) => b.score - a.score || b.purchases - a.purchases || b.offers - a.offers);
}

function summary(id: string, sent: Offer[]): RevenueLabPpvVariant {
  const { scriptId, title, body, priceCents, media } = sent[0]!;
  const sold = sent.filter(({ isPurchased }) => isPurchased);
  // A purchase dated before its sending is dropped here but still counts as a sale, so this list
  // can be shorter than `purchases`.
  const purchaseDelaysMinutes = sold
    .map(({ at, purchasedAt }) => (parseInstant(purchasedAt) - at) / 60_000)
    .filter((delay) => delay >= 0);
  // Undefined without any delay, which becomes null below. Delays of 10 and 30 minutes give 30,
  // not 20.
  const median = upperMedian(purchaseDelaysMinutes);
  const counts = {
    offers: sent.length,
    purchases: sold.length,
    revenueCents: sold.reduce((sum, { purchaseCents }) => sum + purchaseCents, 0),
  };
  return {
    id,
    scriptId,
    title,
    body,
    priceCents,
    ...counts,
    purchaseDelaysMinutes,
    media: media.map(publicMedium),
    conversionRate: ratio(counts.purchases, counts.offers),
    revenuePerOfferCents: Math.round(ratio(counts.revenueCents, counts.offers)),
    medianPurchaseMinutes: median === undefined ? null : Math.round(median),
    confidence: confidenceLabel(counts.offers),
    score: performanceScore(counts),
  };
}

import type { RevenueLabPpvVariant } from '../../../shared/revenue-lab.ts';
import { parseInstant } from '../../base/clock.ts';
import { confidenceLabel, performanceScore, ratio, upperMedian } from '../statistics.ts';
import { type Offer, publicMedium } from './rows.ts';

/** Offers of the same script, price and media, the best first. Takes the offers newest first. */
export function ppvVariants(offers: readonly Offer[]): RevenueLabPpvVariant[] {
  const variants = new Map<string, Offer[]>();
  for (const offer of offers) {
    const media = offer.media.map(
      ({ vaultItemId, fanslyMediaId, title }) => vaultItemId || fanslyMediaId || title,
    );
    const id = [offer.scriptId ?? offer.title, offer.priceCents, media.join('|')].join(':');
    const sameVariant = variants.get(id);
    if (sameVariant) sameVariant.push(offer);
    else variants.set(id, [offer]);
  }
  return [...variants]
    .map(([id, sent]) => summary(id, sent))
    .sort((a, b) => b.score - a.score || b.purchases - a.purchases || b.offers - a.offers);
}

function summary(id: string, sent: Offer[]): RevenueLabPpvVariant {
  const { scriptId, title, body, priceCents, media } = sent[0]!;
  const sold = sent.filter(({ isPurchased }) => isPurchased);
  const purchaseDelaysMinutes = sold
    .map(({ at, purchasedAt }) => (parseInstant(purchasedAt) - at) / 60_000)
    .filter((delay) => delay >= 0);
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

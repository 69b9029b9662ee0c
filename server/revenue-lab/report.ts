/*
 * Turns the offers and sales of one period into the finished report. The offers are narrowed
 * twice, to tracked ones and then to those with a known fan, and the offer analyses run on the
 * narrowest list, while the sale analyses take all sales. Some results feed later ones: scripts go
 * into the fan recommendations, purchase steps into the drop-off, and the offer metrics into the
 * sale metrics, the data quality and the insights. Neither the database nor the clock is read
 * here; the rows and the current time come from the caller.
 */
import type { RevenueLabRecentOffer, RevenueLabReport } from '../../shared/revenue-lab.ts';
import { insights, recommendations } from './advice.ts';
import { fanRecommendations } from './offers/fan-recommendations.ts';
import { byMedium, byPrice, byPriceBand, byScript } from './offers/groups.ts';
import { type Offer, publicMedium } from './offers/rows.ts';
import { offerSequences } from './offers/sequences.ts';
import { ppvVariants } from './offers/variants.ts';
import type { PeriodRows } from './rows.ts';
import { isComplete, type RevenueLabSale } from './sales/rows.ts';
import { dropoffStages, purchaseSequences } from './sales/sequences.ts';
import { countBuyers, mediaAsset, purchasePricePoints, rankedMedia } from './sales/totals.ts';
import { copyExperiments, purchasedVariants } from './sales/variants.ts';
import { ratio } from './statistics.ts';

/** How long an offer counts as open in the list of recent ones. */
const openMs = 72 * 3_600_000;

/**
 * Makes the report of a period's rows. The analyses see whole lists; only here are they cut to what is shown. Pauses
 * after each analysis.
 */
export function* buildReport(
  rows: PeriodRows,
  periodDays: number,
  now: number,
): Generator<void, RevenueLabReport> {
  const { offers, sales } = rows;
  // Offers that are only prepared never count in a rate; offerMetrics takes their number from the
  // full list instead.
  const tracked = offers.filter(({ status }) => status === 'sent' || status === 'purchased');
  // Without a fan an offer cannot be tied to a buyer, so it counts only as anonymous. Of 10 offers
  // with 2 prepared and 3 sent to no known fan, 8 are tracked, 5 identified and 3 anonymous.
  const identified = tracked.filter(({ fanId }) => fanId !== null);

  const scripts = byScript(identified);
  yield;
  const media = byMedium(identified);
  yield;
  const pricePoints = byPrice(identified);
  yield;
  const ppvs = ppvVariants(identified);
  yield;
  const sequences = offerSequences(identified);
  yield;
  // Gets the whole list of scripts, not the 12 that are shown.
  const forFans = fanRecommendations(identified, scripts);
  yield;
  const purchasedMedia = purchasedVariants(sales);
  yield;
  const { purchaseSteps, repeatTiming } = purchaseSequences(sales);
  yield;
  const soldMedia = rankedMedia(sales);
  yield;

  // The offer metrics come first because saleMetrics copies its matched offers and coverage from
  // them.
  const metrics = offerMetrics(rows, tracked, identified);
  const verifiedMetrics = saleMetrics(sales, metrics);
  // This part runs without a pause. The recent lists are plain slices, so they are right only
  // while the rows arrive newest first. Recent offers come from the full list, prepared and
  // anonymous ones included.
  return {
    periodDays,
    generatedAt: new Date(now).toISOString(),
    scanProgress: rows.scanProgress,
    metrics,
    verifiedMetrics,
    scripts: scripts.slice(0, 12),
    media: media.slice(0, 12),
    priceBands: byPriceBand(identified),
    pricePoints,
    ppvs: ppvs.slice(0, 12),
    ...sequences,
    purchasedMedia: purchasedMedia.slice(0, 20),
    purchasePricePoints: purchasePricePoints(sales),
    purchaseSteps,
    repeatTiming,
    dropoffStages: dropoffStages(purchaseSteps),
    captionExperiments: copyExperiments(purchasedMedia).slice(0, 10),
    mediaAssetPerformance: soldMedia.slice(0, 20).map(mediaAsset),
    optimizationRecommendations: recommendations(purchasedMedia, pricePoints),
    recentVerifiedPurchases: sales.slice(0, 20).map(recentPurchase),
    dataQuality: dataQuality(metrics, sales),
    fanRecommendations: forFans,
    insights: insights(metrics, verifiedMetrics, ppvs),
    recentOffers: offers.slice(0, 20).map((offer) => recentOffer(offer, now)),
  };
}

/**
 * Rates are over identified offers, not all tracked ones: 2 purchases among 5 identified offers
 * give 0.4, however many anonymous sends there were. With no identified offers the conversion rate
 * is null, not 0. Coverage compares two separate counts, so it is capped: 6 matched purchases
 * against 4 events would be 1.5 and become 1.
 */
function offerMetrics(
  { offers, purchaseEvents }: PeriodRows,
  tracked: Offer[],
  identified: Offer[],
): RevenueLabReport['metrics'] {
  const purchased = identified.filter(({ isPurchased }) => isPurchased);
  const attributedRevenueCents = purchased.reduce((sum, { purchaseCents }) => sum + purchaseCents, 0);
  return {
    offers: tracked.length,
    identifiedOffers: identified.length,
    anonymousOffers: tracked.length - identified.length,
    prepared: offers.filter(({ status }) => status === 'prepared').length,
    purchases: purchased.length,
    conversionRate: share(purchased.length, identified.length),
    attributedRevenueCents,
    revenuePerOfferCents: Math.round(ratio(attributedRevenueCents, identified.length)),
    uniqueFans: new Set(identified.map(({ fanId }) => fanId)).size,
    purchaseEvents,
    attributionCoverage: Math.min(1, ratio(purchased.length, purchaseEvents)),
  };
}

function saleMetrics(
  sales: RevenueLabSale[],
  { purchases: matchedOffers, attributionCoverage }: RevenueLabReport['metrics'],
): RevenueLabReport['verifiedMetrics'] {
  // Sums what the sales brought in, whether or not an offer matches them, so it can differ from
  // the attributed revenue of the offers.
  const revenueCents = sales.reduce((sum, { amountCents }) => sum + amountCents, 0);
  return {
    purchases: sales.length,
    revenueCents,
    buyers: countBuyers(sales),
    averageOrderCents: Math.round(ratio(revenueCents, sales.length)),
    matchedOffers,
    attributionCoverage,
  };
}

function dataQuality(
  { offers, identifiedOffers, anonymousOffers, purchases }: RevenueLabReport['metrics'],
  sales: RevenueLabSale[],
): RevenueLabReport['dataQuality'] {
  // Counts sales with both copy and a full bundle; 3 such sales among 4 give a detail coverage of
  // 0.75, and no sales at all give null.
  const complete = sales.filter(isComplete).length;
  return {
    ready: sales.length > 0,
    importedPurchasesAnalyzed: sales.length,
    purchaseAnalysisCoverage: share(sales.length, sales.length),
    purchasesWithCompleteDetails: complete,
    purchaseDetailCoverage: share(complete, sales.length),
    offerIdentityCoverage: share(identifiedOffers, offers),
    identityCoverage: ratio(identifiedOffers, offers),
    anonymousOffers,
    identifiedOffers,
    message: anonymousOffers
      ? `${anonymousOffers} of ${offers} tracked sends are missing customer identity.`
      : purchases
        ? 'Customer identity and verified purchase matching are active.'
        : 'Customer identity is active; waiting for verified purchase matches.',
  };
}

/** A rate that is unknown when nothing was counted. */
const share = (part: number, whole: number): number | null => (whole > 0 ? part / whole : null);

/**
 * Copies fields by name, so the fan's id, the source hash and the content signature of the sale
 * stay out of this list.
 */
const recentPurchase = (sale: RevenueLabSale): RevenueLabReport['recentVerifiedPurchases'][number] => ({
  id: sale.id,
  fanName: sale.fanName,
  creatorName: sale.creatorName,
  title: sale.mediaTitle,
  thumbnailUrl: sale.thumbnailUrl,
  itemCount: sale.itemCount,
  mediaItems: sale.mediaItems,
  caption: sale.messageText,
  amountCents: sale.amountCents,
  soldAt: sale.soldAt,
});

/**
 * Expiry is worked out on reading and stored nowhere. An unpurchased offer is expired after more
 * than 72 hours, whatever its status; at exactly 72 hours it still keeps it. A purchased one never
 * expires.
 */
const recentOffer = (offer: Offer, now: number): RevenueLabRecentOffer => ({
  id: offer.id,
  title: offer.title,
  fanName: offer.fanName || 'Unverified fan',
  creatorName: offer.creatorName || 'Creator',
  priceCents: offer.priceCents,
  purchaseAmountCents: offer.purchaseCents,
  status: !offer.isPurchased && now - offer.at > openMs ? 'expired' : offer.status,
  confidence: offer.confidence,
  sentAt: offer.sentAt,
  media: offer.media.map(publicMedium),
});

/** The Revenue Lab's report on one scope and period. Amounts are cents, rates are fractions. */
export interface RevenueLabReport {
  periodDays: number;
  generatedAt: string;
  /**
   * Each entry names its creator, so one report can carry the progress of several.
   */
  scanProgress: RevenueLabScanProgress[];
  metrics: {
    offers: number;
    identifiedOffers: number;
    anonymousOffers: number;
    prepared: number;
    purchases: number;
    /**
     * A fraction, so 0.25 is 25 %. Unlike the rate of a `RevenueLabGroup` it may be null, and a
     * reader must tell that from a rate of 0 before formatting or comparing it.
     */
    conversionRate: number | null;
    attributedRevenueCents: number;
    revenuePerOfferCents: number;
    uniqueFans: number;
    purchaseEvents: number;
    attributionCoverage: number;
  };
  /**
   * Has `purchases` and `attributionCoverage` in common with `metrics` by name alone. Nothing in
   * the types makes the two agree, so don't swap one for the other.
   */
  verifiedMetrics: {
    purchases: number;
    revenueCents: number;
    buyers: number;
    averageOrderCents: number;
    matchedOffers: number;
    attributionCoverage: number;
  };
  scripts: RevenueLabScript[];
  media: RevenueLabMedia[];
  priceBands: RevenueLabPriceBand[];
  pricePoints: RevenueLabPricePoint[];
  ppvs: RevenueLabPpvVariant[];
  funnel: RevenueLabFunnelStage[];
  pacing: RevenueLabPacingBucket[];
  purchasedMedia: RevenueLabPurchasedVariant[];
  purchasePricePoints: RevenueLabPurchasePricePoint[];
  purchaseSteps: RevenueLabPurchaseStep[];
  repeatTiming: RevenueLabRepeatTimingBucket[];
  dropoffStages: RevenueLabDropoffStage[];
  captionExperiments: RevenueLabCopyExperiment[];
  mediaAssetPerformance: RevenueLabMediaAsset[];
  optimizationRecommendations: RevenueLabRecommendation[];
  recentVerifiedPurchases: RevenueLabVerifiedPurchase[];
  dataQuality: {
    ready: boolean;
    importedPurchasesAnalyzed: number;
    /**
     * Null is not 0 here: falling back to 0 would show a figure that is absent as a coverage of
     * nothing. `identityCoverage` below is always a number.
     */
    purchaseAnalysisCoverage: number | null;
    purchasesWithCompleteDetails: number;
    purchaseDetailCoverage: number | null;
    offerIdentityCoverage: number | null;
    identityCoverage: number;
    anonymousOffers: number;
    identifiedOffers: number;
    message: string;
  };
  fanRecommendations: RevenueLabFanRecommendation[];
  insights: RevenueLabInsight[];
  recentOffers: RevenueLabRecentOffer[];
}

/** How many samples stand behind a figure. */
export type SampleConfidence = 'strong' | 'growing' | 'limited';
/** How a purchase was attributed to an offer. */
export type MatchConfidence = 'exact' | 'high' | 'medium';

/** The bounds between which a rate lies with 95 % certainty; null when nothing was counted. */
export interface Interval {
  /**
   * Fractions as well: 0.1 and 0.3 mean between 10 % and 30 %. The compiler wants each bound
   * checked for null by itself.
   */
  low: number | null;
  high: number | null;
}

export interface RevenueLabScanProgress {
  creatorId: number;
  nextGroupOffset: number;
  groupsScanned: number;
  historyComplete: boolean;
  lastScannedAt: string;
}

/**
 * Scripts, media, price bands and price points extend this, so a field added here is demanded of
 * all four. `RevenueLabPpvVariant` repeats most of the names without extending it and has no
 * interval, so a change here doesn't reach it.
 */
export interface RevenueLabGroup {
  offers: number;
  purchases: number;
  revenueCents: number;
  conversionRate: number;
  revenuePerOfferCents: number;
  conversionInterval95: Interval;
  confidence: SampleConfidence;
  score: number;
}

export interface RevenueLabScript extends RevenueLabGroup {
  /**
   * May be null, so it can't serve as the key of a row: two entries without a script would share
   * it.
   */
  scriptId: number | null;
  title: string;
  body: string;
  priceCents: number;
}

export interface RevenueLabMedia extends RevenueLabGroup {
  vaultItemId: number | null;
  fanslyMediaId: string;
  title: string;
  thumbnailUrl: string;
  mimetype: string;
  mediaType: number | null;
}

export interface RevenueLabPriceBand extends RevenueLabGroup {
  id: string;
  label: string;
  /**
   * Sorting by the label instead would go wrong, since as text "$100" comes before "$20".
   */
  order: number;
}

export interface RevenueLabPricePoint extends RevenueLabGroup {
  id: string;
  label: string;
  /**
   * The figure to calculate with, 1500 for a price of 15.00; the label is only text.
   */
  priceCents: number;
}

export interface RevenueLabOfferMedia {
  vaultItemId: number | null;
  fanslyMediaId: string;
  title: string;
  thumbnailUrl: string;
  mimetype: string;
  mediaType: number | null;
  /**
   * The one field that `RevenueLabMedia` lacks; the other six are the same there.
   */
  position: number;
}

/** The same script at the same price with the same media. */
export interface RevenueLabPpvVariant {
  id: string;
  scriptId: number | null;
  title: string;
  body: string;
  priceCents: number;
  offers: number;
  purchases: number;
  revenueCents: number;
  purchaseDelaysMinutes: number[];
  media: RevenueLabOfferMedia[];
  conversionRate: number;
  revenuePerOfferCents: number;
  /**
   * An empty list of delays has no median, and null can say so where a number couldn't. For delays
   * of 5, 20 and 200 minutes the median is 20, while their mean would be 75.
   */
  medianPurchaseMinutes: number | null;
  confidence: SampleConfidence;
  score: number;
}

export interface RevenueLabFunnelStage {
  /**
   * A text, even if it holds a number: sorted as text, "10" would come before "2".
   */
  step: string;
  offers: number;
  purchases: number;
  customers: number;
  conversionRate: number;
}

export interface RevenueLabPacingBucket {
  id: string;
  label: string;
  offers: number;
  purchases: number;
  conversionRate: number;
}

export interface RevenueLabRecentOffer {
  id: number;
  title: string;
  fanName: string;
  creatorName: string;
  priceCents: number;
  purchaseAmountCents: number;
  status: string;
  /**
   * Tells how the purchase was matched, not how many samples there are as `confidence` does in the
   * other types. The two sets of words share no member, so the compiler catches a mix-up.
   */
  confidence: MatchConfidence | null;
  sentAt: string;
  media: RevenueLabOfferMedia[];
}

export interface RevenueLabFanRecommendation {
  fanId: number;
  fanName: string;
  creatorName: string;
  offers: number;
  purchases: number;
  highestPurchaseCents: number;
  lastOfferAt: string;
  nextPriceCents: number;
  /**
   * Null is allowed although `scriptTitle` is always a text, so check the id before looking up a
   * script by it.
   */
  scriptId: number | null;
  scriptTitle: string;
  mediaTitle: string;
  confidence: SampleConfidence;
  reason: string;
}

/** One medium of a sold PPV, as the Fansly page reported it. */
export interface SaleMediaItem {
  /**
   * All fields here are required texts, so something unknown can only show as an empty or odd
   * text, never as null. Media of offers differ: their `vaultItemId` and `mediaType` may be null.
   */
  accountMediaId: string;
  mediaId: string;
  title: string;
  thumbnailUrl: string;
  mimetype: string;
  kind: string;
}

/** How surely sales were recognised as the same content; a `transaction` stands for itself alone. */
export type ContentMatchLevel = 'exact' | 'likely' | 'transaction';

/** The same media bundle sold with the same copy. */
export interface RevenueLabPurchasedVariant {
  id: string;
  bundleKey: string;
  /**
   * With `transaction` the row is a single sale that was not recognised as the same content as
   * another, so its prices show no pattern.
   */
  matchLevel: ContentMatchLevel;
  fanslyMediaId: string;
  title: string;
  thumbnailUrl: string;
  creatorName: string;
  messageText: string;
  caption: string;
  mediaItems: SaleMediaItem[];
  itemCount: number;
  purchases: number;
  revenueCents: number;
  buyers: number;
  /**
   * For sales at 1000, 1000 and 4000 cents the average is 2000, while the median and the most
   * common price are both 1000, the latter with 2 sales.
   */
  averagePriceCents: number;
  medianPriceCents: number;
  mostCommonPriceCents: number;
  mostCommonPriceSales: number;
  minimumPriceCents: number;
  maximumPriceCents: number;
  firstSoldAt: string;
  lastSoldAt: string;
  confidence: SampleConfidence;
}

export interface RevenueLabPurchasePricePoint {
  priceCents: number;
  label: string;
  purchases: number;
  revenueCents: number;
  buyers: number;
}

export interface RevenueLabPurchaseStep {
  step: string;
  purchases: number;
  revenueCents: number;
  totalPriceCents: number;
  buyers: number;
  averagePriceCents: number;
  reachRate: number;
}

export interface RevenueLabRepeatTimingBucket {
  id: string;
  label: string;
  purchases: number;
  revenueCents: number;
}

export interface RevenueLabDropoffStage {
  step: string;
  buyers: number;
  previousBuyers: number;
  lostBuyers: number;
  /**
   * A fraction like the other rates, to be multiplied by 100 for showing it as per cent.
   */
  dropoffRate: number;
  averagePriceCents: number;
  revenueCents: number;
}

/** One bundle sold with different copy. */
export interface RevenueLabCopyExperiment {
  id: string;
  mediaItems: SaleMediaItem[];
  /**
   * Picked by name, so renaming one of these fields in `RevenueLabPurchasedVariant` breaks the
   * build here. The media are left out because the variants share those of the experiment.
   */
  variants: Pick<
    RevenueLabPurchasedVariant,
    'id' | 'caption' | 'purchases' | 'buyers' | 'revenueCents' | 'averagePriceCents' | 'confidence'
  >[];
  verifiedSales: number;
  confidence: SampleConfidence;
}

/** Each medium of a bundle carries the bundle's whole amount, so amounts of different media must not be added up. */
export interface RevenueLabMediaAsset {
  id: string;
  title: string;
  thumbnailUrl: string;
  kind: string;
  purchases: number;
  /**
   * A bundle of two media sold once for 2000 cents puts 2000 on both. Adding them up would give
   * 4000, twice what was paid.
   */
  bundledRevenueCents: number;
  captions: string[];
  buyers: number;
  confidence: SampleConfidence;
}

export interface RevenueLabVerifiedPurchase {
  id: number;
  fanName: string;
  creatorName: string;
  title: string;
  thumbnailUrl: string;
  itemCount: number;
  mediaItems: SaleMediaItem[];
  caption: string;
  amountCents: number;
  soldAt: string;
}

/** The figures of a text, from which other languages word their own. */
export type TextFigures = Record<string, string | number>;

export interface RevenueLabRecommendation {
  id: 'content' | 'price';
  title: string;
  body: string;
  evidence: string;
  /**
   * Required here but optional in `RevenueLabInsight`, so code that words both must cope with an
   * insight without figures.
   */
  data: TextFigures;
  confidence: SampleConfidence;
}

export interface RevenueLabInsight {
  /**
   * Any text is allowed, unlike the two fixed ids of a recommendation, so the compiler won't point
   * out a code that a reader doesn't know.
   */
  code: string;
  tone: 'info' | 'positive' | 'warning';
  title: string;
  body: string;
  data?: TextFigures;
}

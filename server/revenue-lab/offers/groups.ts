/*
 * Sums up offers by script, medium, price band and exact price. The exported functions differ in
 * the key that puts rows together and in the descriptive fields, the seed, that a group takes from
 * its first row; `aggregate` does the counting and scoring for them. Media pass through a
 * generator that turns an offer into one row per medium. Price groups are sorted again afterwards,
 * by price instead of score.
 */
import type {
  RevenueLabGroup,
  RevenueLabMedia,
  RevenueLabPriceBand,
  RevenueLabPricePoint,
  RevenueLabScript,
} from '../../../shared/revenue-lab.ts';
import {
  confidenceLabel,
  performanceScore,
  priceBand,
  priceLabel,
  ratio,
  wilsonInterval,
} from '../statistics.ts';
import type { Offer, OfferMedium } from './rows.ts';

/**
 * The two fields that counting needs, so that whole offers and single media can share `aggregate`.
 */
type Counted = Pick<Offer, 'isPurchased' | 'purchaseCents'>;

/** Groups offers, or the media in them, and ranks the groups. A row without a key is left out. */
function aggregate<Row extends Counted, Seed>(
  rows: Iterable<Row>,
  keyFor: (row: Row) => string,
  seedFor: (row: Row) => Seed,
): (Seed & RevenueLabGroup)[] {
  const groups = new Map<string, { seed: Seed; offers: number; purchases: number; revenueCents: number }>();
  for (const row of rows) {
    const key = keyFor(row);
    // An empty key means that nothing identifies the row, so it counts nowhere.
    if (!key) continue;
    let group = groups.get(key);
    // The seed comes from the first row with this key, so the order of the rows decides which
    // title, text or price a group shows.
    if (!group) groups.set(key, (group = { seed: seedFor(row), offers: 0, purchases: 0, revenueCents: 0 }));
    group.offers += 1;
    if (row.isPurchased) {
      group.purchases += 1;
      group.revenueCents += row.purchaseCents;
    }
  }
  return [...groups.values()]
    .map(({ seed, ...counts }) => ({
      ...seed,
      ...counts,
      conversionRate: ratio(counts.purchases, counts.offers),
      revenuePerOfferCents: Math.round(ratio(counts.revenueCents, counts.offers)),
      conversionInterval95: wilsonInterval(counts.purchases, counts.offers),
      confidence: confidenceLabel(counts.offers),
      score: performanceScore(counts),
    }))
    .sort((a, b) => b.score - a.score || b.offers - a.offers);
}

/**
 * The prefix keeps a script without an id apart from one with an id, even if its title is a
 * number. Offers at several prices share a group, which shows the price of the first.
 */
export const byScript = (offers: readonly Offer[]): RevenueLabScript[] =>
  aggregate(
    offers,
    ({ scriptId, title }) => (scriptId === null ? `snapshot:${title}` : String(scriptId)),
    ({ scriptId, title, body, priceCents }) => ({ scriptId, title, body, priceCents }),
  );

interface SentMedium extends Counted {
  medium: OfferMedium;
}

/** Each medium as its offer fared, the oldest offer's first: a medium goes by the first name that it was sent under. */
function* mediaOf(offers: readonly Offer[]): Generator<SentMedium> {
  // `toSorted` copies, so the caller's order survives.
  for (const { media, isPurchased, purchaseCents } of offers.toSorted((a, b) => a.id - b.id)) {
    for (const medium of media) yield { medium, isPurchased, purchaseCents };
  }
}

/**
 * Falls through null, 0 and empty text to the next identity. Media known just by the same stored
 * title count as one, and an empty title gives the empty key that `aggregate` skips.
 */
const mediumKey = ({ medium }: SentMedium) =>
  String(medium.vaultItemId || medium.fanslyMediaId || medium.storedTitle);

/** A sold bundle's whole price stands beside each of its media. */
export const byMedium = (offers: readonly Offer[]): RevenueLabMedia[] =>
  aggregate(
    mediaOf(offers),
    mediumKey,
    ({ medium: { vaultItemId, fanslyMediaId, title, thumbnailUrl, mimetype, mediaType } }) => ({
      vaultItemId,
      fanslyMediaId,
      title: title || 'Untitled media',
      thumbnailUrl,
      mimetype,
      mediaType,
    }),
  );

/** The title of the medium that sold best with a script. */
export const bestMediumOf = (offers: readonly Offer[], scriptId: number): string | undefined =>
  aggregate(
    mediaOf(offers.filter((offer) => offer.scriptId === scriptId)),
    mediumKey,
    ({ medium: { storedTitle } }) => ({
      title: storedTitle || 'Untitled media',
    }),
  )[0]?.title;

/**
 * The bands go in their own order, which replaces the ranking by score.
 */
export const byPriceBand = (offers: readonly Offer[]): RevenueLabPriceBand[] =>
  aggregate(
    offers,
    ({ priceCents }) => priceBand(priceCents).id,
    ({ priceCents }) => priceBand(priceCents),
  ).sort((a, b) => a.order - b.order);

/**
 * Keyed by the exact cents, not the label: 1950 and 2000 stay two points although both read "20
 * USD".
 */
export const byPrice = (offers: readonly Offer[]): RevenueLabPricePoint[] =>
  aggregate(
    offers,
    ({ priceCents }) => String(priceCents),
    ({ priceCents }) => ({ id: String(priceCents), label: priceLabel(priceCents), priceCents }),
  ).sort((a, b) => a.priceCents - b.priceCents);

/*
 * Adds up sales by buyer, by exact price and by single medium. For media, each sale is first split
 * into its items, which are grouped and ranked by rankedMedia; mediaAsset then turns a group into
 * its shown form, so that costlier step can wait until the list is cut.
 */
import type {
  RevenueLabMediaAsset,
  RevenueLabPurchasePricePoint,
  SaleMediaItem,
} from '../../../shared/revenue-lab.ts';
import { groupBy } from '../group-by.ts';
import { confidenceLabel, priceLabel } from '../statistics.ts';
import type { RevenueLabSale } from './rows.ts';

export const countBuyers = (sales: readonly RevenueLabSale[]): number =>
  new Set(sales.map(({ fanId }) => fanId)).size;

/** What was earned at each exact price. */
export const purchasePricePoints = (sales: readonly RevenueLabSale[]): RevenueLabPurchasePricePoint[] =>
  [...groupBy(sales, ({ amountCents }) => amountCents)]
    .map(([priceCents, sold]) => ({
      priceCents,
      label: priceLabel(priceCents),
      purchases: sold.length,
      revenueCents: priceCents * sold.length,
      buyers: countBuyers(sold),
    }))
    .sort((a, b) => b.revenueCents - a.revenueCents);

/** A medium with every sale that it was part of. */
interface SoldMedium {
  /**
   * The account media id, else the media id, else the trimmed title.
   */
  id: string;
  parts: { item: SaleMediaItem; sale: RevenueLabSale }[];
  /**
   * The full price of each sale, not a share: a bundle sold for 2000 adds 2000 to both of its
   * media, so these sums must not be added together.
   */
  revenueCents: number;
}

/** The media that were part of the most sales come first. Takes the sales newest first. */
export function rankedMedia(sales: readonly RevenueLabSale[]): SoldMedium[] {
  const parts = sales.flatMap((sale) => sale.mediaItems.map((item) => ({ item, sale })));
  const media = groupBy(parts, ({ item }) => item.accountMediaId || item.mediaId || item.title.trim());
  // Media with neither id nor title share the empty key and would otherwise appear as one medium.
  media.delete('');
  return [...media]
    .map(([id, parts]) => ({
      id,
      parts,
      revenueCents: parts.reduce((sum, { sale }) => sum + sale.amountCents, 0),
    }))
    .sort((a, b) => b.parts.length - a.parts.length || b.revenueCents - a.revenueCents);
}

/**
 * The title and kind are those of the newest sale, but the picture is the first one found.
 * Captions are distinct, at most three, without empty ones.
 */
export function mediaAsset({ id, parts, revenueCents }: SoldMedium): RevenueLabMediaAsset {
  const texts = new Set(parts.map(({ sale }) => sale.messageText).filter(Boolean));
  return {
    id,
    title: parts[0]!.item.title || 'PPV media',
    thumbnailUrl: parts.find(({ item }) => item.thumbnailUrl)?.item.thumbnailUrl ?? '',
    kind: parts[0]!.item.kind || 'media',
    purchases: parts.length,
    bundledRevenueCents: revenueCents,
    captions: [...texts].slice(0, 3),
    buyers: countBuyers(parts.map(({ sale }) => sale)),
    confidence: confidenceLabel(parts.length),
  };
}

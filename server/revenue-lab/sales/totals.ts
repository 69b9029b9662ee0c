import type { RevenueLabMediaAsset, RevenueLabPurchasePricePoint } from '../../../shared/revenue-lab.ts';
import { confidenceLabel, priceLabel } from '../statistics.ts';
import type { RevenueLabSale } from './rows.ts';

/** What was earned at each exact price. */
export function purchasePricePoints(sales: readonly RevenueLabSale[]): RevenueLabPurchasePricePoint[] {
  const points = new Map<number, { purchases: number; fans: Set<number> }>();
  for (const { amountCents, fanId } of sales) {
    const point = points.get(amountCents) ?? { purchases: 0, fans: new Set() };
    points.set(amountCents, point);
    point.purchases += 1;
    point.fans.add(fanId);
  }
  return [...points]
    .map(([priceCents, { purchases, fans }]) => ({
      priceCents,
      label: priceLabel(priceCents),
      purchases,
      revenueCents: priceCents * purchases,
      buyers: fans.size,
    }))
    .sort((a, b) => b.revenueCents - a.revenueCents);
}

/** The media that were part of the most sales. Takes the sales newest first. */
export function mediaAssets(sales: readonly RevenueLabSale[]): RevenueLabMediaAsset[] {
  type Asset = RevenueLabMediaAsset & { fans: Set<number> };
  const assets = new Map<string, Asset>();
  for (const { mediaItems, messageText, amountCents, fanId } of sales) {
    for (const { accountMediaId, mediaId, title, thumbnailUrl, kind } of mediaItems) {
      const id = accountMediaId || mediaId || title.trim();
      if (!id) continue;
      let asset = assets.get(id);
      if (!asset) {
        asset = {
          id,
          title: title || 'PPV media',
          thumbnailUrl,
          kind: kind || 'media',
          purchases: 0,
          bundledRevenueCents: 0,
          captions: [],
          buyers: 0,
          confidence: 'limited',
          fans: new Set(),
        };
        assets.set(id, asset);
      }
      asset.purchases += 1;
      asset.bundledRevenueCents += amountCents;
      asset.fans.add(fanId);
      asset.thumbnailUrl ||= thumbnailUrl;
      if (messageText && asset.captions.length < 3 && !asset.captions.includes(messageText)) {
        asset.captions.push(messageText);
      }
    }
  }
  return [...assets.values()]
    .map(({ fans, ...asset }) => ({
      ...asset,
      buyers: fans.size,
      confidence: confidenceLabel(asset.purchases),
    }))
    .sort((a, b) => b.purchases - a.purchases || b.bundledRevenueCents - a.bundledRevenueCents);
}

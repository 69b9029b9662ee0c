/*
 * Suggests for each of the most recently addressed fans a next price and a script to go with it.
 * The fan's own purchases set the price, and that price then weighs in the choice among the
 * scripts, which were ranked over the whole period. The offers have to come newest first, since
 * the first of a fan's group is taken as the latest.
 */
import type { RevenueLabFanRecommendation, RevenueLabScript } from '../../../shared/revenue-lab.ts';
import { groupBy } from '../group-by.ts';
import { nextPriceSuggestion, priceLabel } from '../statistics.ts';
import { bestMediumOf } from './groups.ts';
import type { Offer } from './rows.ts';

const fansShown = 8;

/** The next price and script for the fans who got an offer last. Takes the offers newest first. */
export function fanRecommendations(
  offers: readonly Offer[],
  scripts: readonly RevenueLabScript[],
): RevenueLabFanRecommendation[] {
  // The `!` assumes that offers without a fan were taken out beforehand.
  return [...groupBy(offers, ({ fanId }) => fanId!)]
    .sort(([, [a]], [, [b]]) => b!.at - a!.at)
    .slice(0, fansShown)
    .map(([fanId, history]) => {
      const newest = history[0]!;
      const bought = history.filter(({ isPurchased }) => isPurchased);
      // The leading 0 keeps `Math.max` from giving -Infinity for a fan who bought nothing. A
      // purchase with no amount recorded counts at the offer's price.
      const highest = Math.max(
        0,
        ...bought.map(({ purchaseCents, priceCents }) => purchaseCents || priceCents),
      );
      const nextPriceCents = nextPriceSuggestion(highest);
      const script = scriptToTry(scripts, new Set(bought.map(({ scriptId }) => scriptId)), nextPriceCents);
      // "growing" takes both three purchases by the fan and seven offers of the script. The medium
      // is the best over all the offers passed in, not just this fan's.
      return {
        fanId,
        fanName: newest.fanName || 'Fansly customer',
        creatorName: newest.creatorName || 'Creator',
        offers: history.length,
        purchases: bought.length,
        highestPurchaseCents: highest,
        lastOfferAt: newest.sentAt,
        nextPriceCents,
        scriptId: script?.scriptId ?? null,
        scriptTitle: script?.title ?? '',
        mediaTitle: (script?.scriptId && bestMediumOf(offers, script.scriptId)) || '',
        confidence: bought.length >= 3 && (script?.offers ?? 0) >= 7 ? 'growing' : 'limited',
        reason:
          highest > 0
            ? `Highest verified unlock: ${priceLabel(highest)}`
            : 'No verified PPV purchase yet — begin with the entry step',
      };
    });
}

/** The best script that the fan hasn't bought, the nearer to the price the better. */
function scriptToTry(
  scripts: readonly RevenueLabScript[],
  bought: ReadonlySet<number | null>,
  priceCents: number,
): RevenueLabScript | undefined {
  // A script without an id can't be matched with a purchase, so it stays in the choice.
  const fresh = scripts.filter(({ scriptId }) => scriptId === null || !bought.has(scriptId));
  // The distance counts relative to the price: for 4000, a script at 2000 loses 0.18 × 2000 / 4000
  // = 0.09. The lower bound of 1 avoids a division by zero.
  const rating = (script: RevenueLabScript) =>
    script.score - (0.18 * Math.abs(script.priceCents - priceCents)) / Math.max(priceCents, 1);
  // A fan who bought every script gets the whole list again; without scripts the result is
  // undefined.
  return (fresh.length ? fresh : scripts).toSorted((a, b) => rating(b) - rating(a))[0];
}

/*
 * Turns computed figures into English sentences: what to send next, and what the numbers say so
 * far. `recommendations` takes the first usable purchase variant and the strongest price and gives
 * at most one entry for each. `insights` first looks for states in which comparing offers makes no
 * sense and answers those with a single entry; past them it collects a verdict on the best variant
 * and adds warnings. One threshold for enough offers serves both.
 */
import type {
  RevenueLabInsight,
  RevenueLabPpvVariant,
  RevenueLabPricePoint,
  RevenueLabPurchasedVariant,
  RevenueLabRecommendation,
  RevenueLabReport,
} from '../../shared/revenue-lab.ts';
import { unnamedSale } from './sales/rows.ts';

/** From how many offers on a difference counts. */
const enoughOffers = 7;
/**
 * Gives a string with two decimals, for use in sentences: 571 becomes "5.71".
 */
const dollars = (cents: number) => (cents / 100).toFixed(2);

/** What to send next, and at which price to test. */
export function recommendations(
  variants: readonly RevenueLabPurchasedVariant[],
  pricePoints: readonly RevenueLabPricePoint[],
): RevenueLabRecommendation[] {
  // Relies on the variants coming best first. One without a caption that bears just the
  // placeholder title has nothing to quote, so the search passes it by. If none qualifies the
  // first still serves, and an empty list gives undefined.
  const bestSeller = variants.find(({ caption, title }) => caption || title !== unnamedSale) ?? variants[0];
  // `filter` makes a new array, so the sort leaves the caller's order alone. Equal scores go to
  // the higher revenue per offer, then to the lower price.
  const [bestPrice] = pricePoints
    .filter(({ offers }) => offers >= enoughOffers)
    .sort(
      (a, b) =>
        b.score - a.score || b.revenuePerOfferCents - a.revenuePerOfferCents || a.priceCents - b.priceCents,
    );
  // Either part may be missing, so the result has zero to two entries, the content before the
  // price.
  return [...(bestSeller ? [reuse(bestSeller)] : []), ...(bestPrice ? [testPrice(bestPrice)] : [])];
}

function reuse(variant: RevenueLabPurchasedVariant): RevenueLabRecommendation {
  const { caption, title, purchases, medianPriceCents, buyers, itemCount, confidence } = variant;
  const subject = (caption || title).slice(0, 70);
  // Whole dollars here, unlike `dollars`: 2550 cents become 26.
  const medianPriceUsd = Math.round(medianPriceCents / 100);
  return {
    id: 'content',
    title: `Reuse the structure behind “${subject}”`,
    body: `${purchases} verified sale${purchases === 1 ? '' : 's'} at a ${medianPriceUsd} USD median price. Keep the bundle intact while testing new copy.`,
    evidence: `${buyers} buyers · ${itemCount} media`,
    data: { subject, purchases, medianPriceUsd, buyers, itemCount },
    confidence,
  };
}

function testPrice(point: RevenueLabPricePoint): RevenueLabRecommendation {
  const { label, purchases, offers, revenuePerOfferCents, confidence } = point;
  // The word "seven" in the body is fixed text that mirrors `enoughOffers`; the two have to change
  // together.
  return {
    id: 'price',
    title: `Test around ${label}, the strongest tracked price signal`,
    body: 'This price led on conversion and revenue per identified offer among price points with at least seven exposures. It is a test anchor, not a causal optimum.',
    evidence: `${purchases}/${offers} purchases · ${dollars(revenuePerOfferCents)} USD per offer`,
    data: { label, purchases, offers, revenuePerOfferCents },
    confidence,
  };
}

/** What the figures say first, the most important at the top. */
export function insights(
  {
    offers,
    identifiedOffers,
    anonymousOffers,
    attributionCoverage,
    purchaseEvents,
  }: RevenueLabReport['metrics'],
  verified: RevenueLabReport['verifiedMetrics'],
  [best]: readonly RevenueLabPpvVariant[],
): RevenueLabInsight[] {
  // The order of these guards matters: no offers also means no identified ones, so this case has
  // to come before those that test `identifiedOffers`.
  if (offers === 0) {
    return [
      {
        code: 'start_clean_data',
        tone: 'info',
        title: 'Start collecting clean PPV data',
        body: 'Send priced scripts from Dovra. Revenue Lab will link future verified purchases without guessing.',
      },
    ];
  }
  if (identifiedOffers === 0 && verified.purchases > 0) {
    const { purchases, buyers } = verified;
    const revenueUsd = dollars(verified.revenueCents);
    return [
      {
        code: 'recovered_purchases',
        tone: 'positive',
        title: `${purchases} verified PPV purchases recovered`,
        body: `${buyers} paying customers generated ${revenueUsd} USD. Historical script attribution remains separate until an exact offer match exists.`,
        data: { purchases, buyers, revenueUsd },
      },
    ];
  }
  // Reached when there are no verified purchases either, so nothing can be said about customers.
  if (identifiedOffers === 0) {
    return [
      {
        code: 'identity_missing',
        tone: 'warning',
        title: 'Customer identity is missing',
        body: `${anonymousOffers} sends were captured, but none can be tied to a customer yet. Run the Fansly scan to recover verified purchase history.`,
        data: { anonymousOffers },
      },
    ];
  }
  // The optional chaining covers both an empty list and a first variant that sold nothing.
  const found = [best?.purchases ? winner(best) : noWinner(identifiedOffers)];
  // With no purchase events there is nothing to attribute, so a low coverage alone raises no
  // warning.
  if (attributionCoverage < 0.6 && purchaseEvents > 0) {
    found.push({
      code: 'attribution_learning',
      tone: 'warning',
      title: 'Attribution is still learning',
      body: 'Some purchases happened outside tracked Dovra PPV offers. Recommendations only use matches that pass the safety rules.',
    });
  }
  // Six offers add this hint, seven don't.
  if (offers < enoughOffers) {
    found.push({
      code: 'early_signal',
      tone: 'info',
      title: 'Early signal',
      body: 'Collect at least 7 prepared offers per script before treating conversion differences as meaningful.',
    });
  }
  return found;
}

function winner({ title, purchases, offers, revenuePerOfferCents }: RevenueLabPpvVariant): RevenueLabInsight {
  const revenuePerOfferUsd = dollars(revenuePerOfferCents);
  return {
    code: 'best_verified_ppv',
    tone: 'positive',
    title: `Best verified PPV: ${title}`,
    body: `${purchases}/${offers} purchases · ${revenuePerOfferUsd} USD per identified send.`,
    data: { title, purchases, offers, revenuePerOfferUsd },
  };
}

const noWinner = (identifiedOffers: number): RevenueLabInsight => ({
  code: 'no_verified_winner',
  tone: 'info',
  title: 'No verified winner yet',
  body: `${identifiedOffers} customer-linked sends are tracked, but no purchase has been matched safely. Dovra will not label a winner from zero sales.`,
  data: { identifiedOffers },
});

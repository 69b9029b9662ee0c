import { parseInstant } from '../../base/clock.ts';

/** An offer takes a purchase that comes up to 14 days after it, or a minute before it when clocks disagree. */
export const offerLifeMs = 14 * 86_400_000;
export const clockSlackMs = 60_000;

export interface OfferCandidate {
  id: number;
  status: string;
  sent_at: string | null;
  created_at: string | null;
  price_cents: number;
  /** Every identity of the offer's paid media. */
  mediaIds: readonly (string | number)[];
}

export interface MatchablePurchase {
  amountCents?: number;
  createdAt?: string | null;
  mediaIds?: readonly (string | number)[];
}

export interface OfferMatch<Offer> {
  offer: Offer;
  confidence: 'exact' | 'high' | 'medium';
  reason: 'media' | 'fan_amount_time';
}

/**
 * The offer that a purchase belongs to, or none: it never guesses between offers that are equally plausible. The
 * same media outranks the same price, and the same price outranks every difference in age.
 */
export function findOfferMatch<Offer extends OfferCandidate>(
  offers: readonly Offer[],
  { amountCents = 0, createdAt, mediaIds = [] }: MatchablePurchase,
  now = Date.now(),
): OfferMatch<Offer> | null {
  const boughtAt = createdAt ? parseInstant(createdAt) : now;
  const bought = new Set(mediaIds.filter(Boolean).map(String));
  const ranked = offers
    .map((offer) => {
      const age = boughtAt - parseInstant(offer.sent_at || offer.created_at);
      const hasMedia = offer.mediaIds.some((id) => bought.has(String(id)));
      const hasPrice = amountCents > 0 && offer.price_cents === amountCents;
      const recency = Math.max(0, 12 - Math.max(0, age) / 3_600_000 / 12);
      return {
        offer,
        age,
        hasMedia,
        hasPrice,
        score: (hasMedia ? 100 : 0) + (hasPrice ? 35 : 0) + recency,
        distance: amountCents > 0 ? Math.abs(offer.price_cents - amountCents) : 0,
      };
    })
    // An unreadable time gives NaN, which is in no range.
    .filter(
      ({ offer, age }) =>
        ['prepared', 'sent'].includes(offer.status) && age >= -clockSlackMs && age <= offerLifeMs,
    )
    .sort((a, b) => b.score - a.score || a.distance - b.distance || b.offer.id - a.offer.id);

  const best = ranked[0];
  if (!best) return null;
  if (best.hasMedia) {
    return { offer: best.offer, confidence: best.hasPrice ? 'exact' : 'high', reason: 'media' };
  }
  const rivals = ranked.filter(({ hasPrice, score }) => hasPrice && best.score - score < 1);
  return best.hasPrice && rivals.length === 1
    ? { offer: best.offer, confidence: 'medium', reason: 'fan_amount_time' }
    : null;
}

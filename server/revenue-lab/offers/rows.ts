/*
 * Reads a creator's offers of the period, with their paid media, into plain objects for the other
 * calculations. Two queries with the same condition fetch media and offers, and a map by offer id
 * joins them in memory. No list of ids is bound, so the number of offers can't exceed what a
 * statement takes as parameters. `publicMedium` cuts a medium down to the shared shape.
 */
import type { MatchConfidence, RevenueLabOfferMedia } from '../../../shared/revenue-lab.ts';
import { parseInstant } from '../../base/clock.ts';
import { type CreatorPeriod, sinceStart } from '../period.ts';

/** A priced message that was sent, or prepared, in the period. */
export interface Offer {
  id: number;
  /**
   * Null when the offer can't be tied to a fan.
   */
  fanId: number | null;
  /**
   * Null when no script is linked; the grouping then goes by the title.
   */
  scriptId: number | null;
  title: string;
  body: string;
  priceCents: number;
  status: string;
  /**
   * Comes from the status, not from `purchasedAt`.
   */
  isPurchased: boolean;
  purchaseCents: number;
  confidence: MatchConfidence | null;
  sentAt: string;
  /** The same in milliseconds. */
  at: number;
  purchasedAt: string | null;
  fanName: string | null;
  creatorName: string | null;
  /**
   * In the order of their position; empty when the offer has no paid ones.
   */
  media: OfferMedium[];
}

/** A paid medium of an offer. */
export interface OfferMedium extends RevenueLabOfferMedia {
  offerId: number;
  /** The name that the offer kept, for when the vault has the medium no more. */
  storedTitle: string;
}

export function readOffers(period: CreatorPeriod): Offer[] {
  const media = new Map<number, OfferMedium[]>();
  // The left join keeps media that the vault no longer has: the stored title then stands in, and
  // path and type become empty text. A custom file name wins over the stored title unless it is
  // empty.
  for (const medium of period.all<OfferMedium>(
    `SELECT m.offer_id AS offerId, m.vault_item_id AS vaultItemId, COALESCE(m.fansly_media_id, '') AS fanslyMediaId,
            m.media_title AS storedTitle, COALESCE(NULLIF(v.custom_filename, ''), m.media_title) AS title,
            COALESCE(v.local_path, '') AS thumbnailUrl, COALESCE(v.mimetype, '') AS mimetype,
            v.media_type AS mediaType, m.position
     FROM ppv_offers o JOIN ppv_offer_media m ON m.offer_id = o.id LEFT JOIN vault_items v ON v.id = m.vault_item_id
     WHERE o.creator_id = @creatorId AND ${sinceStart('o.sent_at')} AND m.role = 'paid'
     ORDER BY m.offer_id, m.position`,
  )) {
    const ofOffer = media.get(medium.offerId);
    if (ofOffer) ofOffer.push(medium);
    else media.set(medium.offerId, [medium]);
  }
  // The left join keeps offers without a fan. No order is asked for, so whoever needs the newest
  // first has to sort.
  return period
    .all<Omit<Offer, 'isPurchased' | 'at' | 'media'>>(
      `SELECT o.id, o.fan_id AS fanId, o.script_id AS scriptId, o.script_title AS title, o.script_body AS body,
              o.price_cents AS priceCents, o.status, o.attribution_confidence AS confidence,
              o.purchase_amount_cents AS purchaseCents, o.sent_at AS sentAt, o.purchased_at AS purchasedAt,
              COALESCE(NULLIF(f.display_name, ''), f.handle) AS fanName,
              COALESCE(NULLIF(c.display_name, ''), c.handle) AS creatorName
       FROM ppv_offers o JOIN creators c ON c.id = o.creator_id LEFT JOIN fans f ON f.id = o.fan_id
       WHERE o.creator_id = @creatorId AND ${sinceStart('o.sent_at')}`,
    )
    .map((row) =>
      // Not a copy: there may be a hundred thousand.
      Object.assign(row, {
        isPurchased: row.status === 'purchased',
        at: parseInstant(row.sentAt),
        media: media.get(row.id) ?? [],
      }),
    );
}

/**
 * Picks the fields by name, so `offerId` and `storedTitle` stay inside the server.
 */
export const publicMedium = (medium: OfferMedium): RevenueLabOfferMedia => {
  const { vaultItemId, fanslyMediaId, title, thumbnailUrl, mimetype, mediaType, position } = medium;
  return {
    vaultItemId,
    fanslyMediaId,
    title: title || 'PPV media',
    thumbnailUrl,
    mimetype,
    mediaType,
    position,
  };
};

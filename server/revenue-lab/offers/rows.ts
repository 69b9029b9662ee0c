import type { MatchConfidence, RevenueLabOfferMedia } from '../../../shared/revenue-lab.ts';
import { parseInstant } from '../../base/clock.ts';
import type { FrozenReader } from '../../store/database.ts';
import { type Period, sinceStart } from '../period.ts';

/** What the analyses count of an offer, and of each medium in it. */
export interface Counted {
  isPurchased: boolean;
  purchaseCents: number;
}

/** A priced message that was sent, or prepared, in the period. */
export interface Offer extends Counted {
  id: number;
  fanId: number | null;
  scriptId: number | null;
  title: string;
  body: string;
  priceCents: number;
  status: string;
  confidence: MatchConfidence | null;
  sentAt: string;
  /** The same in milliseconds. */
  at: number;
  purchasedAt: string | null;
  fanName: string | null;
  creatorName: string | null;
  media: OfferMedium[];
}

/** A paid medium of an offer. */
export interface OfferMedium extends RevenueLabOfferMedia, Counted {
  offer: Offer;
  /** The file's own name in the vault, and the name that the offer kept of it. */
  filename: string | null;
  storedTitle: string;
}

type OfferRow = Omit<Offer, 'isPurchased' | 'at' | 'media'>;
type MediumRow = Pick<OfferMedium, 'vaultItemId' | 'mediaType' | 'position' | 'filename' | 'storedTitle'> & {
  offerId: number;
  fanslyMediaId: string | null;
  thumbnailUrl: string | null;
  mimetype: string | null;
};

const inPeriod = `o.agency_id = @agencyId AND (@creatorId IS NULL OR o.creator_id = @creatorId)
  AND ${sinceStart('o.sent_at')}`;

/** Reads the period's offers, newest first, with their paid media. Pauses after each row. */
export function* readOffers(db: FrozenReader, period: Period): Generator<void, Offer[]> {
  const offers = new Map<number, Offer>();
  const rows = db.each<OfferRow>(
    `SELECT o.id, o.fan_id AS fanId, o.script_id AS scriptId, o.script_title AS title, o.script_body AS body,
            o.price_cents AS priceCents, o.status, o.attribution_confidence AS confidence,
            o.purchase_amount_cents AS purchaseCents, o.sent_at AS sentAt, o.purchased_at AS purchasedAt,
            COALESCE(NULLIF(f.display_name, ''), f.handle) AS fanName,
            COALESCE(NULLIF(c.display_name, ''), c.handle) AS creatorName
     FROM ppv_offers o JOIN creators c ON c.id = o.creator_id LEFT JOIN fans f ON f.id = o.fan_id
     WHERE ${inPeriod} ORDER BY o.sent_at DESC, o.id DESC`,
    period.params,
  );
  for (const row of rows) {
    const { status, sentAt } = row;
    offers.set(row.id, { ...row, isPurchased: status === 'purchased', at: parseInstant(sentAt), media: [] });
    yield;
  }
  const media = db.each<MediumRow>(
    `SELECT m.offer_id AS offerId, m.vault_item_id AS vaultItemId, m.fansly_media_id AS fanslyMediaId,
            m.media_title AS storedTitle, m.position, v.custom_filename AS filename, v.local_path AS thumbnailUrl,
            v.mimetype, v.media_type AS mediaType
     FROM ppv_offers o JOIN ppv_offer_media m ON m.offer_id = o.id LEFT JOIN vault_items v ON v.id = m.vault_item_id
     WHERE ${inPeriod} AND m.role = 'paid' ORDER BY o.sent_at DESC, o.id DESC, m.position`,
    period.params,
  );
  for (const { offerId, ...medium } of media) {
    const offer = offers.get(offerId)!;
    offer.media.push({
      ...medium,
      fanslyMediaId: medium.fanslyMediaId ?? '',
      title: medium.filename || medium.storedTitle || 'PPV media',
      thumbnailUrl: medium.thumbnailUrl ?? '',
      mimetype: medium.mimetype ?? '',
      offer,
      isPurchased: offer.isPurchased,
      purchaseCents: offer.purchaseCents,
    });
    yield;
  }
  return [...offers.values()];
}

export const publicMedium = (medium: OfferMedium): RevenueLabOfferMedia => {
  const { vaultItemId, fanslyMediaId, title, thumbnailUrl, mimetype, mediaType, position } = medium;
  return { vaultItemId, fanslyMediaId, title, thumbnailUrl, mimetype, mediaType, position };
};

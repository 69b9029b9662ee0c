import { clockSlackMs, findOfferMatch, offerLifeMs } from './offer-match.ts';
import { parseInstant } from '../../base/clock.ts';
import { type JsonObject, toNullableText, toText } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import type { PpvOfferRow } from '../../store/rows.ts';
import { findVaultItem } from '../vault/vault-lookup.ts';

// A priced message to one fan: prepared in the composer, sent once the message is seen in the chat, purchased once a
// purchase is attributed to it. An offer takes at most one purchase.

export interface NewOffer {
  agencyId: number;
  creatorId: number;
  fanId: number | null;
  /** None for an offer that was put together for this fan alone. */
  scriptId: number | null;
  scriptTitle: string;
  body: string;
  priceCents: number;
  currency: string;
  /** The media as the caller lists them, paid ones and previews. */
  media: JsonObject[];
}

export function recordPreparedOffer(db: Writer, offer: NewOffer, now: string): PpvOfferRow {
  const { media, ...values } = offer;
  return db.transaction(() => {
    const row = db.get<PpvOfferRow>(
      `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_id, script_title, script_body, price_cents,
         currency, created_at)
       VALUES (@agencyId, @creatorId, @fanId, @scriptId, @scriptTitle, @body, @priceCents, @currency, @now)
       RETURNING *`,
      { ...values, now },
    )!;
    media.forEach((item, position) => {
      db.run(
        `INSERT INTO ppv_offer_media (offer_id, vault_item_id, fansly_media_id, media_title, role, position)
         VALUES (?, ?, ?, ?, ?, ?)`,
        [
          row.id,
          findVaultItem(db, offer.creatorId, item)?.id ?? null,
          toNullableText(item.fansly_media_id) ??
            toNullableText(item.account_media_id) ??
            toNullableText(item.media_id),
          toText(item.title) || toText(item.custom_filename),
          item.role === 'preview' ? 'preview' : 'paid',
          position,
        ],
      );
    });
    return row;
  });
}

/** An offer that the agent has sent itself. */
export function recordSentOffer(db: Writer, offer: NewOffer, sentAt: string): void {
  db.transaction(() => markAsSent(db, recordPreparedOffer(db, offer, sentAt), sentAt, 'ondi'));
}

function markAsSent(
  db: Writer,
  offer: Pick<PpvOfferRow, 'id' | 'script_id'>,
  sentAt: string,
  deliverySource: 'message_sync' | 'ondi',
): void {
  db.run(`UPDATE ppv_offers SET status = 'sent', delivery_source = ?, sent_at = ? WHERE id = ?`, [
    deliverySource,
    sentAt,
    offer.id,
  ]);
  db.run('UPDATE scripts SET use_count = use_count + 1 WHERE id = ?', [offer.script_id]);
}

const oneDayMs = 86_400_000;
const collapsed = (text: string) => text.replace(/\s+/g, ' ').trim();

/**
 * Marks the newest prepared offer with this text as sent and counts a use of its script; answers the offer's id.
 * Call it once for each newly stored outbound message, with the message's own time, in the message's transaction.
 */
export function confirmPreparedPpvFromMessage(
  db: Writer,
  creatorId: number,
  fanId: number,
  body: string,
  sentAt: string,
): number | null {
  const text = collapsed(body);
  if (!text) return null;
  const offer = db
    .all<Pick<PpvOfferRow, 'id' | 'script_id' | 'script_body'>>(
      `SELECT id, script_id, script_body FROM ppv_offers
       WHERE fan_id = ? AND creator_id = ? AND status = 'prepared' AND julianday(created_at) >= julianday(?)
       ORDER BY julianday(created_at) DESC, id DESC LIMIT 12`,
      [fanId, creatorId, isoOf(parseInstant(sentAt) - oneDayMs)],
    )
    .find(({ script_body }) => collapsed(script_body) === text);
  if (!offer) return null;
  db.transaction(() => markAsSent(db, offer, sentAt, 'message_sync'));
  return offer.id;
}

export interface AttributablePurchase {
  agencyId: number;
  creatorId: number;
  fanId: number;
  eventId: number;
  amountCents: number;
  createdAt: string;
  vaultItemId: number | null;
  fanslyMediaId: string;
}

export interface PpvAttribution {
  offerId: number;
  confidence: string;
  reason: string;
}

/**
 * Marks the sent offer that this purchase belongs to as purchased and counts the sale for its script. A purchase that
 * has an offer already leaves it only for one with the very medium that was bought.
 */
export function attributePurchaseToPpv(db: Writer, purchase: AttributablePurchase): PpvAttribution | null {
  const { amountCents, createdAt, vaultItemId, fanslyMediaId } = purchase;
  const present = db.get<PpvOfferRow>('SELECT * FROM ppv_offers WHERE purchase_event_id = ?', [
    purchase.eventId,
  ]);
  if (present && present.attribution_confidence !== 'medium') return null;
  return db.transaction(() => {
    if (present) returnOffer(db, present);
    const match = findOfferMatch(candidateOffers(db, purchase), {
      amountCents,
      createdAt,
      mediaIds: [vaultItemId ?? '', fanslyMediaId],
    });
    if (present && match?.reason !== 'media') {
      takeOffer(db, purchase, present, 'medium');
      return null;
    }
    if (!match) return null;
    const { offer, confidence, reason } = match;
    takeOffer(db, purchase, offer, confidence);
    return { offerId: offer.id, confidence, reason };
  });
}

function takeOffer(db: Writer, purchase: AttributablePurchase, offer: PpvOfferRow, confidence: string): void {
  db.run(
    `UPDATE ppv_offers SET status = 'purchased', fan_id = COALESCE(fan_id, @fanId),
       attribution_confidence = @confidence, purchase_event_id = @eventId,
       purchase_amount_cents = @amountCents, purchased_at = @createdAt
     WHERE id = @offerId`,
    { ...purchase, confidence, offerId: offer.id },
  );
  countSale(db, offer, 1, purchase.amountCents);
}

function returnOffer(db: Writer, offer: PpvOfferRow): void {
  db.run(
    `UPDATE ppv_offers SET status = 'sent', attribution_confidence = NULL, purchase_event_id = NULL,
       purchase_amount_cents = 0, purchased_at = NULL
     WHERE id = ?`,
    [offer.id],
  );
  countSale(db, offer, -1, -offer.purchase_amount_cents);
}

const countSale = (db: Writer, offer: PpvOfferRow, sales: number, cents: number) =>
  db.run(
    `UPDATE scripts SET sale_count = sale_count + ?, revenue_cents = revenue_cents + ?
     WHERE id = ? AND agency_id = ?`,
    [sales, cents, offer.script_id, offer.agency_id],
  );

/**
 * The newest offers that the purchase may belong to: those to the fan, and those whose fan is unknown. Stored times
 * have two text forms, so instants are compared; both forms begin with the UTC day, by which the index cuts the
 * history down first.
 */
function candidateOffers(db: Writer, { agencyId, creatorId, fanId, createdAt }: AttributablePurchase) {
  const boughtAt = parseInstant(createdAt);
  const [from, to] = [boughtAt - offerLifeMs, boughtAt + clockSlackMs];
  const current = `creator_id = @creatorId AND status IN ('prepared', 'sent')
    AND sent_at >= @fromDay AND sent_at < @toDay`;
  return db
    .all<PpvOfferRow & { media: string }>(
      `SELECT *, (
         SELECT json_group_array(json_array(vault_item_id, fansly_media_id)) FROM ppv_offer_media
         WHERE offer_id = offers.id AND role = 'paid') AS media
       FROM (SELECT * FROM ppv_offers WHERE fan_id = @fanId AND ${current}
             UNION ALL SELECT * FROM ppv_offers WHERE fan_id IS NULL AND ${current}) AS offers
       WHERE +agency_id = @agencyId AND julianday(sent_at) BETWEEN julianday(@from) AND julianday(@to)
       ORDER BY julianday(sent_at) DESC, id DESC LIMIT 40`,
      {
        agencyId,
        creatorId,
        fanId,
        from: isoOf(from),
        to: isoOf(to),
        fromDay: isoOf(from - oneDayMs).slice(0, 10),
        toDay: isoOf(to + 2 * oneDayMs).slice(0, 10),
      },
    )
    .map((offer) => {
      const media = JSON.parse(offer.media) as (string | number | null)[][];
      return { ...offer, mediaIds: media.flat().filter((id) => id !== null) };
    });
}

const isoOf = (millis: number) => new Date(millis).toISOString();

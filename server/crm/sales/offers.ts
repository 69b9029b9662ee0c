import { parseInstant } from '../../base/clock.ts';
import { type JsonObject, parseJsonArray, toNullableText, toText } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import type { PpvOfferRow } from '../../store/rows.ts';
import { storedBody } from '../chats/stored-body.ts';
import { findVaultItem } from '../vault/vault-lookup.ts';
import { settleOffers } from './attribution.ts';
import { clockSlackMs } from './offer-match.ts';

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
  /** Fansly's numbers of what the message carried, where its sender has told them. */
  attachmentIds?: unknown;
}

export function recordPreparedOffer(db: Writer, offer: NewOffer, now: string): PpvOfferRow {
  const { media, attachmentIds, ...values } = offer;
  return db.transaction(() => {
    const row = db.get<PpvOfferRow>(
      `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_id, script_title, script_body, price_cents,
         currency, created_at, attachment_ids)
       VALUES (@agencyId, @creatorId, @fanId, @scriptId, @scriptTitle, @body, @priceCents, @currency, @now,
         @attachmentIds)
       RETURNING *`,
      { ...values, now, attachmentIds: JSON.stringify(idsIn(attachmentIds)) },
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

const idsIn = (attachmentIds: unknown): string[] =>
  parseJsonArray(attachmentIds).map(toText).filter(Boolean).slice(0, 50);

/** The fan may have bought it before anybody told that it was sent. */
function markAsSent(
  db: Writer,
  offer: Pick<PpvOfferRow, 'id' | 'script_id' | 'creator_id' | 'fan_id'>,
  sentAt: string,
  deliverySource: 'message_sync' | 'ondi',
): void {
  db.run(`UPDATE ppv_offers SET status = 'sent', delivery_source = ?, sent_at = ? WHERE id = ?`, [
    deliverySource,
    sentAt,
    offer.id,
  ]);
  db.run('UPDATE scripts SET use_count = use_count + 1 WHERE id = ?', [offer.script_id]);
  const { creator_id: creatorId, fan_id: fanId } = offer;
  if (fanId !== null) settleOffers(db, { creatorId, fanId, at: sentAt });
}

const oneDayMs = 86_400_000;
const collapsed = (text: string) => text.replace(/\s+/g, ' ').trim();

/**
 * Marks the newest prepared offer with this text as sent and counts a use of its script; answers the offer's id.
 * Call it once for each newly stored outbound message, with the message's own time, in the message's transaction.
 * `attachmentIds` are Fansly's numbers of what it carries, where the reader knows them.
 */
export function confirmPreparedPpvFromMessage(
  db: Writer,
  creatorId: number,
  fanId: number,
  body: string,
  sentAt: string,
  attachmentIds?: unknown,
): number | null {
  const text = collapsed(body);
  if (!text) return null;
  const carried = idsIn(attachmentIds);
  if (isOfSentOffer(db, fanId, carried)) return null;
  const alike = db
    .all<PpvOfferRow>(
      `SELECT * FROM ppv_offers
       WHERE fan_id = ? AND creator_id = ? AND status = 'prepared' AND julianday(created_at) >= julianday(?)
       ORDER BY julianday(created_at) DESC, id DESC LIMIT 12`,
      [fanId, creatorId, new Date(parseInstant(sentAt) - oneDayMs).toISOString()],
    )
    .filter(({ script_body }) => collapsed(script_body) === text);
  const carries = (offer: PpvOfferRow) => idsIn(offer.attachment_ids);
  const offer =
    alike.find((one) => carries(one).some((id) => carried.includes(id))) ??
    alike.find((one) => carries(one).length === 0) ??
    alike[0];
  if (!offer) return null;
  db.transaction(() => {
    if (carried.length > 0 && carries(offer).length === 0) {
      db.run('UPDATE ppv_offers SET attachment_ids = ? WHERE id = ?', [JSON.stringify(carried), offer.id]);
    }
    markAsSent(db, offer, sentAt, 'message_sync');
  });
  return offer.id;
}

const isOfSentOffer = (db: Writer, fanId: number, carried: readonly string[]): boolean =>
  carried.length > 0 &&
  db.get(
    `SELECT 1 FROM ppv_offers o, json_each(o.attachment_ids) sent
     WHERE o.fan_id = ? AND o.status <> 'prepared' AND sent.value IN (SELECT value FROM json_each(?))`,
    [fanId, JSON.stringify(carried)],
  ) !== undefined;

/** How long before its offer is recorded a message may have been read from the chat. */
const recordedWithinMs = 10 * 60_000;

/**
 * What is known of an offer's message as the offer is recorded. Whoever names what it carried has had its delivery proved
 * by Fansly.
 */
export function confirmNewOffer(db: Writer, offer: PpvOfferRow): PpvOfferRow {
  if (idsIn(offer.attachment_ids).length === 0) return confirmFromStoredMessage(db, offer);
  markAsSent(db, offer, offer.created_at, 'message_sync');
  return db.get<PpvOfferRow>('SELECT * FROM ppv_offers WHERE id = ?', [offer.id])!;
}

/**
 * Marks an offer as sent whose message is stored already: the agent, or another machine, may read the chat before the
 * offer is recorded.
 */
export function confirmFromStoredMessage(db: Writer, offer: PpvOfferRow): PpvOfferRow {
  const recordedAt = parseInstant(offer.created_at);
  const iso = (millis: number) => new Date(millis).toISOString();
  const message = db
    .all<{ body: string; created_at: string }>(
      `SELECT body, created_at FROM messages m
       WHERE fan_id = @fan_id AND creator_id = @creator_id AND direction = 'outbound'
         AND created_at BETWEEN @from AND @to
         AND NOT EXISTS (
           SELECT 1 FROM ppv_offers o WHERE o.fan_id = m.fan_id AND o.sent_at = m.created_at AND o.id <> @id
             AND trim(o.script_body) = trim(@script_body))
       ORDER BY created_at DESC, id DESC`,
      { ...offer, from: iso(recordedAt - recordedWithinMs), to: iso(recordedAt + clockSlackMs) },
    )
    .find(({ body }) => collapsed(body) === collapsed(storedBody(offer.script_body)));
  if (!message) return offer;
  markAsSent(db, offer, message.created_at, 'message_sync');
  return db.get<PpvOfferRow>('SELECT * FROM ppv_offers WHERE id = ?', [offer.id])!;
}

import { parseInstant } from '../../base/clock.ts';
import { parseJsonArray, recordOf, safeJson, toText } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import type { EventRow, PpvOfferRow } from '../../store/rows.ts';
import { normalizeRevenueType } from '../revenue/revenue-values.ts';
import { clockSlackMs, findOfferMatch, type OfferMatch, offerLifeMs } from './offer-match.ts';
import { mediaOf } from './sale-reports.ts';

// Which offer a sale belongs to follows from all of a fan's offers and sales together. Either may be told of late, or
// first on another machine, so it is found anew whenever one comes: in every order the same scripts have the same sales.

export interface PpvAttribution {
  offerId: number;
  confidence: string;
  reason: string;
}

export interface SettledFan {
  creatorId: number;
  fanId: number;
  /** When what is new was sent or bought. Nothing that lies longer before or after than an offer lives is touched. */
  at: string;
}

type Offer = Omit<PpvOfferRow, 'attachment_ids'> & {
  mediaIds: (string | number)[];
  attachmentIds: string[];
};
interface Sale {
  event: EventRow;
  mediaIds: string[];
}
type Found = Pick<OfferMatch<Offer>, 'offer' | 'confidence' | 'reason'>;

/** Brings offers and sales together, and the counts of their scripts in line. Answers the sales that have moved. */
export function settleOffers(db: Writer, fan: SettledFan): Map<number, PpvAttribution> {
  const offers = readOffers(db, fan);
  if (offers.length === 0) return new Map();
  const sales = readSales(db, fan);
  const found = findOffers(offers, sales);
  const present = new Map(offers.map((offer) => [offer.purchase_event_id, offer]));
  const moved = sales.filter(({ event }) => present.get(event.id)?.id !== found.get(event.id)?.offer.id);
  const settled = new Set(sales.map(({ event }) => event.id));

  return db.transaction(() => {
    for (const offer of offers) {
      const eventId = offer.purchase_event_id;
      // What was given to another fan is none of this one's sales any more.
      const isLost = eventId !== null && !settled.has(eventId) && !isSoldTo(db, eventId, fan.fanId);
      if (isLost || moved.some(({ event }) => event.id === eventId)) returnOffer(db, offer);
    }
    return new Map(
      moved.flatMap(({ event }) => {
        const match = found.get(event.id);
        if (!match) return [];
        takeOffer(db, event, match);
        const { offer, confidence, reason } = match;
        return [[event.id, { offerId: offer.id, confidence, reason }]];
      }),
    );
  });
}

/** Finds the offer of a purchase that is new or better known by now; null when it has none, or has it already. */
export const attributePurchaseToPpv = (
  db: Writer,
  { eventId, ...purchase }: SettledFan & { eventId: number },
): PpvAttribution | null => settleOffers(db, purchase).get(eventId) ?? null;

/** The surest come first, so that a guess never takes what another sale proves to be its own. */
function findOffers(offers: readonly Offer[], sales: readonly Sale[]): Map<number, Found> {
  const found = new Map<number, Found>();
  const own = new Set(sales.map(({ event }) => event.id));
  const taken = new Set(
    offers.filter(
      ({ status, purchase_event_id: id }) => status === 'purchased' && (id === null || !own.has(id)),
    ),
  );
  const take = (eventId: number, match: Found) => {
    found.set(eventId, match);
    taken.add(match.offer);
  };
  const ranks: ((match: OfferMatch<Offer>) => boolean)[] = [
    ({ isCopy }) => isCopy,
    ({ reason }) => reason === 'media',
    () => true,
  ];
  for (const [rank, isSure] of ranks.entries()) {
    if (rank === 2) keepProven();
    for (const { event, mediaIds } of sales) {
      if (found.has(event.id)) continue;
      const free = offers.filter((offer) => !taken.has(offer)).map((offer) => ({ ...offer, status: 'sent' }));
      const purchase = { amountCents: event.amount_cents, createdAt: event.created_at, mediaIds };
      const match = findOfferMatch(free, purchase);
      if (match && isSure(match)) {
        take(event.id, { ...match, offer: offers.find(({ id }) => id === match.offer.id)! });
      }
    }
  }
  return found;

  /** The medium that has proved it may be gone from the vault since. */
  function keepProven() {
    for (const offer of offers) {
      const { purchase_event_id: eventId, attribution_confidence: confidence } = offer;
      const isProven = confidence === 'exact' || confidence === 'high';
      if (isProven && eventId !== null && own.has(eventId) && !found.has(eventId) && !taken.has(offer))
        take(eventId, { offer, confidence, reason: 'media' });
    }
  }
}

function takeOffer(db: Writer, event: EventRow, { offer, confidence }: Found): void {
  db.run(
    `UPDATE ppv_offers SET status = 'purchased', fan_id = COALESCE(fan_id, @fan_id),
       attribution_confidence = @confidence, purchase_event_id = @id,
       purchase_amount_cents = @amount_cents, purchased_at = @created_at
     WHERE id = @offerId`,
    { ...event, confidence, offerId: offer.id },
  );
  countSale(db, offer, 1, event.amount_cents);
}

function returnOffer(db: Writer, offer: Offer): void {
  db.run(
    `UPDATE ppv_offers SET status = 'sent', attribution_confidence = NULL, purchase_event_id = NULL,
       purchase_amount_cents = 0, purchased_at = NULL
     WHERE id = ?`,
    [offer.id],
  );
  countSale(db, offer, -1, -offer.purchase_amount_cents);
}

const countSale = (db: Writer, offer: Offer, sales: number, cents: number) =>
  db.run(
    `UPDATE scripts SET sale_count = sale_count + ?, revenue_cents = revenue_cents + ?
     WHERE id = ? AND agency_id = ?`,
    [sales, cents, offer.script_id, offer.agency_id],
  );

const isSoldTo = (db: Writer, eventId: number, fanId: number) =>
  db.get('SELECT 1 FROM events WHERE id = ? AND fan_id = ?', [eventId, fanId]) !== undefined;

/**
 * The offers that sales of that time may belong to: those to the fan, and open ones whose fan is unknown. Of what is
 * known by the number of its copy, a sale may come at any time. Stored times
 * have two text forms, so instants are compared; both forms begin with the UTC day, by which the index cuts the
 * history down first.
 */
function readOffers(db: Writer, { creatorId, fanId, at }: SettledFan): Offer[] {
  const time = parseInstant(at);
  if (Number.isNaN(time)) return [];
  const [from, to] = [time - 2 * offerLifeMs, time + offerLifeMs];
  const isNear = 'creator_id = @creatorId AND sent_at >= @fromDay AND sent_at < @toDay';
  const hasCopy = `attachment_ids <> '[]'`;
  return db
    .all<PpvOfferRow & { media: string }>(
      `SELECT *, (
         SELECT json_group_array(json_array(m.vault_item_id, m.fansly_media_id, v.account_media_id, v.media_id))
         FROM ppv_offer_media m LEFT JOIN vault_items v ON v.id = m.vault_item_id
         WHERE m.offer_id = offers.id AND m.role = 'paid') AS media
       FROM (SELECT * FROM ppv_offers
             WHERE fan_id = @fanId AND status IN ('sent', 'purchased') AND (${isNear} OR ${hasCopy})
             UNION ALL SELECT * FROM ppv_offers WHERE fan_id IS NULL AND status = 'sent' AND ${isNear}) AS offers
       WHERE ${hasCopy} OR julianday(sent_at) BETWEEN julianday(@from) AND julianday(@to)
       ORDER BY julianday(sent_at) DESC, id DESC`,
      {
        creatorId,
        fanId,
        from: isoOf(from),
        to: isoOf(to),
        fromDay: isoOf(from - oneDayMs).slice(0, 10),
        toDay: isoOf(to + 2 * oneDayMs).slice(0, 10),
      },
    )
    .map(({ media, attachment_ids: attachmentIds, ...offer }) => ({
      ...offer,
      mediaIds: (JSON.parse(media) as (string | number | null)[][]).flat().filter((id) => id !== null),
      attachmentIds: parseJsonArray(safeJson(attachmentIds)).map(toText),
    }));
}

/** The fan's sales whose offers are all among those that were read, the oldest first. */
function readSales(db: Writer, { creatorId, fanId, at }: SettledFan): Sale[] {
  const time = parseInstant(at);
  return db
    .all<EventRow & { fansly_media_id: string | null; raw_payload: string | null }>(
      `SELECT e.*, r.raw_payload, (
         SELECT fansly_media_id FROM media_sales s
         WHERE s.fan_id = e.fan_id AND s.creator_id = e.creator_id AND s.source_hash = e.source_hash) AS fansly_media_id
       FROM events e LEFT JOIN revenue_events r ON r.source_hash = e.source_hash AND r.creator_id = e.creator_id
       WHERE e.fan_id = @fanId AND e.creator_id = @creatorId AND e.amount_cents > 0
         AND e.created_at BETWEEN @from AND @to
       ORDER BY e.created_at, e.id`,
      {
        creatorId,
        fanId,
        from: isoOf(time - offerLifeMs - clockSlackMs),
        to: isoOf(time + offerLifeMs - clockSlackMs),
      },
    )
    .filter(({ type }) => normalizeRevenueType(type) === 'media')
    .map(({ fansly_media_id: mediaId, raw_payload: payload, ...event }) => {
      const { contents, files } = mediaOf(db, recordOf(safeJson(payload)), event.media_id);
      return { event, mediaIds: [mediaId ?? '', String(event.media_id ?? ''), ...contents, ...files] };
    });
}

const oneDayMs = 86_400_000;
const isoOf = (millis: number) => new Date(millis).toISOString();

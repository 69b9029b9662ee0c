import { announcesSale } from '../../../shared/fansly/purchase-text.ts';
import { parseInstant } from '../../base/clock.ts';
import type { Booking } from '../../store/booking.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { EventRow } from '../../store/rows.ts';
import { addSpend } from '../fans/fan-spend.ts';
import { removeEmptyFan } from '../fans/fans.ts';
import { takeBackRevenue } from '../revenue/revenue-ledger.ts';
import { settleOffers } from './attribution.ts';
import type { FanLedger } from './fan-ledger.ts';

// Older builds booked whatever read like a sale, people's names too. What Fansly's ledger doesn't confirm goes again, from
// the fan's spend, the days and the scripts. Only sales that nothing but a text has told of are ever touched.

/** The condition that nothing but a text has told of event `e`. */
const IS_TEXT = `(e.source_hash LIKE 'fansly-toast:%'
  OR e.source_hash LIKE 'fansly:%' AND substr(e.source_hash, 8) GLOB '*[^0-9]*')`;

/** By then the ledger has every sale. */
const LEDGER_DELAY = '-15 minutes';

/** Fansly's own words. Whoever has bought by that name may be somebody whom nobody here knows. */
const isNotice = (text: string) => announcesSale(text) || /\b(tipped you|sent you a tip)\b/i.test(text);
const MOST_UNPROVEN = 20;

/** Text sales of people of whom only a name is known, where the text may be a name too. */
export const unprovenSales = (db: Reader, creatorId: number, now: string): EventRow[] =>
  db
    .all<EventRow>(
      `SELECT e.* FROM events e JOIN fans f ON f.id = e.fan_id
     WHERE e.creator_id = ? AND f.platform_fan_id LIKE 'handle:%' AND ${IS_TEXT}
       AND julianday(e.created_at) < julianday(?, '${LEDGER_DELAY}')
     ORDER BY e.created_at DESC`,
      [creatorId, now],
    )
    .filter(({ raw_text: text }) => !isNotice(text ?? ''))
    .slice(0, MOST_UNPROVEN);

/** Fansly may sum up a day. */
const NEAR_MS = 86_400_000;

/**
 * The fan's text sales that Fansly's ledger surely doesn't have: no payment of their time may be theirs, and all that the
 * fan has paid is less than what is booked. In doubt a sale stays.
 */
export function unconfirmedSales(
  db: Reader,
  creatorId: number,
  { platformFanId, payments, until }: FanLedger,
): EventRow[] {
  const events = db.all<EventRow & { is_text: number }>(
    `SELECT e.*, ${IS_TEXT} AS is_text FROM events e JOIN fans f ON f.id = e.fan_id
     WHERE f.creator_id = ? AND f.platform = 'fansly' AND f.platform_fan_id = ? AND e.currency = 'USD'
       AND julianday(e.created_at) < julianday(?, '${LEDGER_DELAY}')
     ORDER BY e.created_at DESC`,
    [creatorId, platformFanId, until],
  );
  const sum = (some: readonly { amount_cents: number }[]) =>
    some.reduce((total, { amount_cents: cents }) => total + cents, 0);
  const paidCents = payments.reduce((total, { amountCents }) => total + amountCents, 0);
  // A ledger without what Fansly itself has recorded isn't the whole one.
  if (sum(events.filter((event) => !event.is_text)) > paidCents) return [];
  const isTold = ({ amount_cents: cents, created_at: createdAt }: EventRow) =>
    payments.some(
      ({ paidAt, amountCents }) =>
        amountCents >= cents && Math.abs(paidAt - parseInstant(createdAt)) <= NEAR_MS,
    );
  let excess = sum(events) - paidCents;
  return events.filter((event) => {
    const isTooMuch = event.is_text === 1 && event.amount_cents <= excess && !isTold(event);
    if (isTooMuch) excess -= event.amount_cents;
    return isTooMuch;
  });
}

interface Withdrawal {
  sourceHashes: string[];
}

export const withdrawalBooking = {
  name: 'withdrawn sales',
  work(db: Writer, creatorId: number, { sourceHashes }: Withdrawal) {
    for (const sourceHash of sourceHashes) {
      const event = db.get<EventRow>(
        `SELECT e.* FROM events e WHERE e.creator_id = ? AND e.source_hash = ? AND ${IS_TEXT}`,
        [creatorId, sourceHash],
      );
      if (event) withdraw(db, event);
    }
  },
} satisfies Booking<Withdrawal>;

function withdraw(db: Writer, event: EventRow): void {
  const { id, creator_id: creatorId, fan_id: fanId, source_hash: sourceHash, amount_cents: cents } = event;
  if (fanId !== null) {
    // The offer that it had used up is open again.
    db.run('UPDATE events SET fan_id = NULL WHERE id = ?', [id]);
    settleOffers(db, { creatorId, fanId, at: event.created_at });
    addSpend(db, fanId, -cents, event.created_at);
  }
  db.run('DELETE FROM media_sales WHERE creator_id = ? AND source_hash = ?', [creatorId, sourceHash]);
  takeBackRevenue(db, creatorId, sourceHash!);
  db.run('DELETE FROM events WHERE id = ?', [id]);
  if (fanId !== null) removeEmptyFan(db, fanId);
}

import type { Booking } from '../../store/booking.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { EventRow } from '../../store/rows.ts';
import { addSpend } from '../fans/fan-spend.ts';
import { removeEmptyFan } from '../fans/fans.ts';
import { takeBackRevenue } from '../revenue/revenue-ledger.ts';
import { settleOffers } from './attribution.ts';

// Older builds booked whatever read like a sale, people's names too. What Fansly's ledger doesn't confirm goes again, from
// the fan's spend, the days and the scripts. Only sales that nothing but a text has told of are ever touched.

/** The condition that nothing but a text has told of event `e`. */
const IS_TEXT = `(e.source_hash LIKE 'fansly-toast:%'
  OR e.source_hash LIKE 'fansly:%' AND substr(e.source_hash, 8) GLOB '*[^0-9]*')`;

/** By then the ledger has every sale. */
const LEDGER_DELAY = '-15 minutes';

/** Text sales of people of whom only a name is known, to be looked for in Fansly's ledger. */
export const unprovenSales = (db: Reader, creatorId: number, now: string): EventRow[] =>
  db.all<EventRow>(
    `SELECT e.* FROM events e JOIN fans f ON f.id = e.fan_id
     WHERE e.creator_id = ? AND f.platform_fan_id LIKE 'handle:%' AND ${IS_TEXT}
       AND julianday(e.created_at) < julianday(?, '${LEDGER_DELAY}')
     ORDER BY e.created_at DESC LIMIT 20`,
    [creatorId, now],
  );

/** All that Fansly says a fan has paid for media, tips and lives. */
export interface FanLedger {
  platformFanId: string;
  paidCents: number;
}

/** The fan's text sales that have no place in what Fansly says they have paid. */
export function unconfirmedSales(
  db: Reader,
  creatorId: number,
  { platformFanId, paidCents }: FanLedger,
  now: string,
): EventRow[] {
  const events = db.all<EventRow & { is_text: number }>(
    `SELECT e.*, ${IS_TEXT} AS is_text FROM events e JOIN fans f ON f.id = e.fan_id
     WHERE f.creator_id = ? AND f.platform = 'fansly' AND f.platform_fan_id = ? AND e.currency = 'USD'
       AND julianday(e.created_at) < julianday(?, '${LEDGER_DELAY}')
     ORDER BY e.created_at DESC`,
    [creatorId, platformFanId, now],
  );
  let excess = events.reduce((sum, { amount_cents }) => sum + amount_cents, 0) - paidCents;
  return events.filter(({ is_text: isText, amount_cents: cents }) => {
    const isTooMuch = isText === 1 && cents <= excess;
    if (isTooMuch) excess -= cents;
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

import type { Booking } from '../../store/booking.ts';
import type { Reader, Writer } from '../../store/database.ts';

// What a fan has spent is what Fansly's ledger tells of them once all of it was read, subscriptions included, with later
// sales on top. Until then it is what their sales here add up to.

interface ToldSpend {
  platformFanId: string;
  spentCents: number;
}

interface SpendReport extends ToldSpend {
  /** Up to when the ledger was read, by Fansly's time like the sales. */
  until: string;
}

export const spendBooking = {
  name: 'told spend',
  work(db: Writer, creatorId: number, { platformFanId, spentCents, until }: SpendReport) {
    db.run(
      `UPDATE fans SET spend_told_at = @until, total_spend_cents = @spentCents + (
         SELECT COALESCE(SUM(amount_cents), 0) FROM events e
         WHERE e.fan_id = fans.id AND julianday(e.created_at) > julianday(@until))
       WHERE creator_id = @creatorId AND platform = 'fansly' AND platform_fan_id = @platformFanId
         AND COALESCE(spend_told_at, '') <= @until`,
      { creatorId, platformFanId, spentCents, until },
    );
  },
  together: (later, earlier) => (later.platformFanId === earlier.platformFanId ? later : undefined),
} satisfies Booking<SpendReport>;

/** The panel reads the ledger again and again, and mostly nothing has changed. */
export const isKnownSpend = (
  db: Reader,
  creatorId: number,
  { platformFanId, spentCents }: ToldSpend,
): boolean =>
  db.get(
    `SELECT 1 FROM fans WHERE creator_id = ? AND platform = 'fansly' AND platform_fan_id = ?
       AND spend_told_at IS NOT NULL AND total_spend_cents = ?`,
    [creatorId, platformFanId, spentCents],
  ) !== undefined;

/** Adds a sale, or takes it away again. What the ledger has told holds it already. */
export function addSpend(db: Writer, fanId: number | null, amountCents: number, paidAt: string): void {
  db.run(
    `UPDATE fans SET total_spend_cents = total_spend_cents + ?
     WHERE id = ? AND (spend_told_at IS NULL OR julianday(?) > julianday(spend_told_at))`,
    [amountCents, fanId, paidAt],
  );
}

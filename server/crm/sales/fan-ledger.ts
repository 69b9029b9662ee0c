import { parseInstant } from '../../base/clock.ts';
import { isRecord, toNumber, toText } from '../../base/values.ts';
import type { Reader } from '../../store/database.ts';
import type { EventRow } from '../../store/rows.ts';
import { isSameTime, isSum } from './tip-ledger.ts';

/** One payment of a fan in Fansly's ledger, or the sum of an hour or a day. */
export interface Payment {
  paidAt: number;
  amountCents: number;
}

export interface FanLedger {
  platformFanId: string;
  payments: readonly Payment[];
  /** Up to when it was read. It lags behind by some minutes. */
  until: string;
}

/** All payments of a fan as the shell reports them; null where any is unknown. */
export function readPayments(value: unknown): Payment[] | null {
  if (!Array.isArray(value)) return null;
  const payments = value.filter(isRecord).map(({ paidAt, amountCents }) => ({
    paidAt: parseInstant(toText(paidAt)),
    amountCents: toNumber(amountCents, NaN),
  }));
  const isWhole = payments.every(({ paidAt, amountCents }) => !Number.isNaN(paidAt + amountCents));
  return isWhole && payments.length === value.length ? payments : null;
}

const LEDGER_DELAY_MS = 15 * 60_000;

/** What the fan has just paid and the ledger doesn't tell yet. */
export function untoldCents(
  db: Reader,
  creatorId: number,
  { platformFanId, payments, until }: FanLedger,
): number {
  const left = payments.map((payment) => ({ ...payment })).sort((a, b) => a.paidAt - b.paidAt);
  const events = db.all<EventRow>(
    `SELECT e.* FROM events e JOIN fans f ON f.id = e.fan_id
     WHERE f.creator_id = @creatorId AND f.platform = 'fansly' AND f.platform_fan_id = @platformFanId
       AND e.currency = 'USD' AND julianday(e.created_at) BETWEEN julianday(@until, '-1 day') AND julianday(@until)
     ORDER BY julianday(e.created_at)`,
    { creatorId, platformFanId, until },
  );
  const take = (sale: EventRow, fits: (payment: Payment) => boolean): boolean => {
    const told = left.find((payment) => fits(payment) && isSameTime(payment, parseInstant(sale.created_at)));
    if (told) told.amountCents -= sale.amount_cents;
    return told !== undefined;
  };
  // Equal amounts are paired first, or a cheap sale would use up the payment of a dear one. What is left may be the sum
  // of a day, of which the earlier sales take their part first.
  return events
    .filter((sale) => !take(sale, (payment) => !isSum(payment) && payment.amountCents === sale.amount_cents))
    .filter((sale) => !take(sale, (payment) => payment.amountCents >= sale.amount_cents))
    .filter((sale) => parseInstant(sale.created_at) > parseInstant(until) - LEDGER_DELAY_MS)
    .reduce((untold, sale) => untold + sale.amount_cents, 0);
}

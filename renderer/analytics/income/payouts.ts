/*
 * Turns the dashboard's loosely shaped payout fields into typed figures, and those into countdowns
 * and a table. readPayouts is the way in: it filters the entries by creator, reads each through
 * readPayout, sorts them, and then lets the newest payout fill in a missing method or account.
 * Figures of the scope that are absent stay null, so that callers can tell "not synced" from 0.
 * Functions that depend on the time take it as an argument.
 */
import type { Dashboard } from '../data/dashboard-data.ts';
import { csvMarks } from '../download.ts';

type Json = Record<string, unknown>;

/** A payout as Fansly tells of it. */
export interface Payout {
  id: string;
  /**
   * Whole cents. It may be negative, and is 0 where the entry has no readable amount.
   */
  amountCents: number;
  /**
   * Lower case, which the patterns of isProcessing and isRecentlyPending rely on; "unknown" where
   * the entry has none.
   */
  status: string;
  /**
   * The text as it came, not checked to be a date.
   */
  date: string | null;
  method: string | null;
  account: string | null;
}

/** Nothing brings these fields yet. Until something does, the screen says that they aren't synced. */
export interface Payouts {
  currency: string;
  minimumCents: number | null;
  holdDays: number | null;
  availableCents: number | null;
  nextAt: Date | null;
  nextCents: number | null;
  method: string | null;
  account: string | null;
  payouts: Payout[];
}

/**
 * The order of the names is their priority. Only null and undefined are passed over, so 0 and an
 * empty string count as found.
 */
const first = (record: Json, ...names: string[]): unknown =>
  names.map((name) => record[name]).find((value) => value !== undefined && value !== null);
/**
 * An empty string becomes null, but the number 0 becomes "0" and is kept.
 */
const textOf = (value: unknown): string | null =>
  typeof value === 'string' || typeof value === 'number' ? String(value) || null : null;

/** What the dashboard knows of a scope's payouts, the newest first. Names may come in two spellings. */
export function readPayouts(dashboard: Dashboard, scope: string): Payouts {
  const record = dashboard as unknown as Json;
  const amount = (...names: string[]) => {
    const value = first(record, ...names);
    // Absent stays null. A value that is present but negative or unreadable becomes 0: both -300
    // and "soon" do.
    return value === undefined ? null : Math.max(0, Number(value) || 0);
  };
  const payouts = (Array.isArray(record.payouts) ? (record.payouts as Json[]) : [])
    .filter((entry) => scope === 'all' || String(first(entry, 'creator_id', 'creatorId')) === scope)
    .map(readPayout)
    .sort((a, b) => timeOf(b.date) - timeOf(a.date));
  // NaN gives an invalid date, just as unreadable text does, so the one check below turns both
  // into null.
  const nextAt = new Date(textOf(first(record, 'nextAvailabilityAt', 'next_availability_at')) ?? NaN);
  return {
    currency: (textOf(record.currency) ?? 'USD').toUpperCase(),
    minimumCents: amount('payoutMinimumCents', 'payout_minimum_cents'),
    holdDays: amount('payoutHoldDays', 'payout_hold_days'),
    availableCents: amount('availableToWithdrawCents', 'available_to_withdraw_cents'),
    nextAt: Number.isNaN(nextAt.getTime()) ? null : nextAt,
    nextCents: amount('nextAvailabilityCents', 'next_availability_cents'),
    method: textOf(first(record, 'payoutMethod', 'payout_method')) ?? payouts[0]?.method ?? null,
    account:
      textOf(first(record, 'payoutAccountLast4', 'payout_account_last4')) ?? payouts[0]?.account ?? null,
    payouts,
  };
}

/**
 * A missing or unreadable date counts as 1970, which puts it last among the payouts and outside
 * the two weeks.
 */
const timeOf = (date: string | null) => Date.parse(date ?? '') || 0;

/**
 * The index is the place after filtering but before sorting. It keeps the made-up ids of entries
 * without their own apart, even when they share a date.
 */
const readPayout = (entry: Json, index: number): Payout => {
  const date = payoutDate(entry);
  return {
    id: textOf(entry.id) ?? `${date ?? 'payout'}-${index}`,
    amountCents: payoutAmountCents(entry),
    status: textOf(entry.status)?.toLowerCase() ?? 'unknown',
    date,
    method: textOf(first(entry, 'method', 'payout_method')),
    account: textOf(first(entry, 'account_last4', 'account', 'destination_last4')),
  };
};

/** Whole numbers above 100 are cents, all others dollars: the reports mix both under every name. */
export function payoutAmountCents(entry: Json): number {
  const value = Number(first(entry, 'amount_cents', 'net_cents', 'available_cents', 'amount', 'net') ?? 0);
  // Text such as "much" becomes NaN, which would otherwise spread into sums and the table.
  if (!Number.isFinite(value)) return 0;
  // 100 becomes 10000 but 101 stays 101, and "12.50" becomes 1250. The sign plays no part in the
  // choice, and rounding removes the fractions that multiplying can leave.
  return Number.isInteger(value) && Math.abs(value) > 100 ? value : Math.round(value * 100);
}

/**
 * The first name with a non-empty text wins, so an empty paid_at doesn't hide a filled created_at.
 */
export const payoutDate = (entry: Json): string | null =>
  ['processed_at', 'paid_at', 'created_at', 'date', 'timestamp']
    .map((name) => textOf(entry[name]))
    .find(Boolean) ?? null;

/**
 * Milliseconds. A payout exactly this old still counts as recent, and so does one dated in the
 * future.
 */
const twoWeeks = 14 * 86_400_000;

export const isProcessing = (status: string) => /pending|processing/.test(status);

/** Sent or on its way within the last two weeks. */
export const isRecentlyPending = ({ date, status }: Payout, now: number): boolean =>
  date !== null && timeOf(date) >= now - twoWeeks && (isProcessing(status) || /in[ _-]?transit/.test(status));

/** What is left until an instant; zeros once it has passed. */
export function countdownParts(target: Date, now: number | Date) {
  // Seconds from here on. 93,780 of them give 1 day, 26 % 24 = 2 hours and 1563 % 60 = 3 minutes.
  const left = Math.max(0, target.getTime() - Number(now)) / 1000;
  return {
    days: Math.floor(left / 86_400),
    hours: Math.floor(left / 3600) % 24,
    minutes: Math.floor(left / 60) % 60,
    seconds: Math.floor(left) % 60,
  };
}

/** "in 1d 6h" */
export function unlockCountdownText(target: Date, now: number, swedish = false): string {
  // Rounded up, so "0h" appears only once the instant has come, and 20 minutes before it the text
  // says 1h.
  const hours = Math.max(0, Math.ceil((target.getTime() - now) / 3_600_000));
  const [days, rest] = [Math.floor(hours / 24), hours % 24];
  if (days > 0) return swedish ? `om ${days} d ${rest} h` : `in ${days}d ${rest}h`;
  return swedish ? `om ${hours} h` : `in ${hours}h`;
}

/** The payouts as a table for a spreadsheet. */
export function payoutsCsv(
  { payouts, currency }: Payouts,
  dateText: (date: string | null) => string,
  locale: string,
): string {
  const { separator, amount } = csvMarks(locale);
  const rows = payouts.map(({ date, amountCents, method, status }) => [
    dateText(date),
    amount(amountCents),
    currency,
    method ?? '',
    status,
  ]);
  const head = ['Date', 'Amount', 'Currency', 'Method', 'Status'];
  // The head is fixed text and goes in as it is; the other cells pass through csvCell, since names
  // or amounts may hold separators, quotes or a leading sign.
  return [head, ...rows.map((row) => row.map(csvCell))].map((cells) => cells.join(separator)).join('\n');
}

/** A spreadsheet would run a text that begins like a formula. */
export const csvCell = (text: string): string =>
  `"${(/^[=+\-@\t\r]/.test(text) ? `'${text}` : text).replaceAll('"', '""')}"`;

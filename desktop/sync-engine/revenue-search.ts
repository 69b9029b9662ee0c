/** Finds a creator's revenue in an answer of unknown form: the part that looks most like the current month's. */
import { lineMatchesMonth } from '../../shared/fansly/months.ts';
import { type FanslyRecord, recordOf } from '../../shared/fansly/records.ts';
import { normalizeTotals, type RevenueTotals, toRevenueAmount } from '../../shared/fansly/revenue-totals.ts';

/**
 * Where a node carries several names of one kind, the first in the list that holds a value counts,
 * and 0 is a value: `{ total: 0, net: 5 }` has a total of 0.
 */
const names = {
  subscription: ['subscription', 'subscriptions', 'subscriptionCents', 'subscription_cents'],
  media: ['media', 'mediaCents', 'media_cents', 'ppv', 'ppvCents'],
  tips: ['tips', 'tip', 'tipCents', 'tip_cents'],
  live: ['live', 'liveCents', 'live_cents'],
  lockedText: ['lockedText', 'locked_text', 'lockedTextCents', 'locked_text_cents'],
  adjusted: ['adjusted', 'adjustedCents', 'adjusted_cents', 'other'],
  total: [
    ...['total', 'totalCents', 'total_cents', 'amount', 'amountCents', 'amount_cents'],
    ...['net', 'netCents', 'gross', 'grossCents'],
  ],
};
const valueNames = ['cents', 'amount_cents', 'amountCents', 'value', 'amount'];

/**
 * Weighs one likely summary first, then each object below the payload, parents before what they
 * contain. Only a higher score displaces the best so far, so that order settles a tie. Null means
 * that no candidate had money in it.
 */
export function deepFindEarnings(answer: unknown, today: string): RevenueTotals | null {
  if (typeof answer !== 'object' || answer === null) return null;
  const { totals, earnings, statistics, summary, response, data, result } = recordOf(answer);
  let best: { totals: RevenueTotals; score: number } | null = null;

  function consider(node: unknown) {
    const found = parseEarningsNode(recordOf(node));
    if (!found) return;
    const score = scoreEarningsCandidate(node, today) + (found.hasExplicitTotal ? 3 : 0);
    if (!best || score > best.score) best = { totals: found, score };
  }
  function walk(node: unknown) {
    if (typeof node !== 'object' || node === null) return;
    if (!Array.isArray(node)) consider(node);
    Object.values(node).forEach(walk);
  }
  consider(totals || earnings || statistics || summary || answer);
  walk(response || data || result || answer);
  return (best as { totals: RevenueTotals } | null)?.totals ?? null;
}

function parseEarningsNode(node: FanslyRecord): RevenueTotals | null {
  const totals = normalizeTotals(
    Object.fromEntries(Object.entries(names).map(([name, keys]) => [name, readBucketValue(node, keys)])),
  );
  // Zeros count as silence here, otherwise an object that tells of no money could become a
  // candidate. A negative total after refunds still counts.
  const says = totals && (totals.total || totals.subscription || totals.media || totals.tips);
  return says ? totals : null;
}

/** Whole numbers from 100 on are taken for cents, whatever their name says. */
function readBucketValue(node: FanslyRecord, keys: readonly string[]): number {
  const first = (of: FanslyRecord, among: readonly string[]) =>
    among.map((key) => of[key]).find((value) => value !== undefined && value !== null);
  const found = first(node, keys);
  const value = typeof found === 'object' ? first(recordOf(found), valueNames) : found;
  const number = Number(value);
  // 1234 and "1234" both become 12.34 and -250 becomes -2.5, while 99 and 12.5 are left to
  // `toRevenueAmount`.
  return Number.isInteger(number) && Math.abs(number) >= 100 ? number / 100 : toRevenueAmount(value);
}

/**
 * The text holds nested names and values too, so an object gets points for words that stand only
 * in its children. With the 3 for an explicit total, 10 is the most that a candidate can reach.
 */
function scoreEarningsCandidate(node: unknown, today: string): number {
  const text = JSON.stringify(node).toLowerCase();
  return (
    (lineMatchesMonth(text, today) ? 4 : 0) +
    (/month|current|period|statement/.test(text) ? 2 : 0) +
    (/total|subscription|media|tips/.test(text) ? 1 : 0)
  );
}

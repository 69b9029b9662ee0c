import { createHash } from 'node:crypto';
import { type FanslyRecord, firstText, recordOf } from '../../shared/fansly/records.ts';
import { type RevenueTotals, toRevenueAmount } from '../../shared/fansly/revenue-totals.ts';

/** The totals as they go to the service: whole cents. Refunds may take more from a day than it had. */
export type PostedTotals = Omit<RevenueTotals, 'hasExplicitTotal'>;

/** One reading of a creator's revenue, on its way to the service. */
export interface SyncSnapshot {
  /** A month's totals stand on its first day. */
  day: string;
  currency: string;
  pageUrl: string;
  totals: PostedTotals;
  /** Whether the totals stand as they are, or only their growth counts. */
  mode: 'absolute' | 'delta';
  /** As the page shows it, or empty. */
  profileHandle: string;
  hasExplicitTotal: boolean;
  /** The totals replace all that is known of the current month. */
  replaceMonth?: boolean;
}

export const sanitizeCurrency = (value: unknown): string =>
  firstText(value).toUpperCase().slice(0, 8) || 'USD';

/** Half a cent is rounded up, which plain arithmetic with dollars sometimes misses. */
export const dollarsToCents = (dollars: number): number => Math.round(dollarsToUnits(dollars) / 10) || 0;

/** Fansly's own thousandths of a dollar. */
export const dollarsToUnits = (dollars: number): number => Math.round(dollars * 1000) || 0;

export function normalizeSnapshotTotals(value: unknown): PostedTotals {
  const read = recordOf(value);
  const amount = (dollars: unknown) => dollarsToCents(toRevenueAmount(dollars)) / 100;
  const kinds = {
    subscription: amount(read.subscription),
    media: amount(read.media),
    tips: amount(read.tips ?? read.tip),
    live: amount(read.live),
    lockedText: amount(read.lockedText ?? read.locked_text),
    adjusted: amount(read.adjusted),
  };
  const total = amount(read.total);
  // The service would take a total of 0 for a missing one and add up the kinds, where refunds may have left nothing.
  const isNothing = read.hasExplicitTotal === true && total === 0;
  const sum = Object.values(kinds).reduce((all, dollars) => all + dollarsToCents(dollars), 0);
  if (!isNothing || sum === 0) return { total, ...kinds };
  return { total, subscription: 0, media: 0, tips: 0, live: 0, lockedText: 0, adjusted: 0 };
}

export const locationHrefFromSnapshot = ({ pageUrl, sourceUrl, url }: FanslyRecord): string =>
  firstText(pageUrl, sourceUrl, url);

/** Readings with the same key tell of the same thing. */
export const makeSnapshotCacheKey = (creatorId: number, { day, currency }: SyncSnapshot): string =>
  `${creatorId}|${day}|${currency}`;

export const snapshotHash = (creatorId: number, snapshot: SyncSnapshot): string =>
  createHash('sha256')
    .update(`${makeSnapshotCacheKey(creatorId, snapshot)}|${JSON.stringify(snapshot.totals)}`)
    .digest('hex');

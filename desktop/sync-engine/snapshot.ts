import { createHash } from 'node:crypto';
import { type FanslyRecord, firstText, recordOf } from '../../shared/fansly/records.ts';
import { noRevenue, type RevenueTotals, toRevenueAmount } from '../../shared/fansly/revenue-totals.ts';

/** The totals as they go to the service: never below 0, and whole cents. */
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
export const dollarsToCents = (dollars: number): number => Math.round(Math.round(dollars * 1000) / 10);

export function normalizeSnapshotTotals(value: unknown): PostedTotals {
  const read = recordOf(value);
  // Refunds may leave nothing. The service would take a total of 0 for a missing one and add up what was sold.
  const isNothing = read.hasExplicitTotal === true && toRevenueAmount(read.total) <= 0;
  const totals: FanslyRecord = isNothing ? { ...noRevenue } : read;
  const amount = (dollars: unknown) => dollarsToCents(Math.max(0, toRevenueAmount(dollars))) / 100;
  return {
    total: amount(totals.total),
    subscription: amount(totals.subscription),
    media: amount(totals.media),
    tips: amount(totals.tips ?? totals.tip),
    live: amount(totals.live),
    lockedText: amount(totals.lockedText ?? totals.locked_text),
    adjusted: amount(totals.adjusted),
  };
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

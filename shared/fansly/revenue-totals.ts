/** A creator's revenue of one period, in dollars. */
export interface RevenueTotals {
  total: number;
  subscription: number;
  media: number;
  tips: number;
  live: number;
  lockedText: number;
  /** All that fits nowhere else. */
  adjusted: number;
  /** Whether Fansly named the total itself; otherwise it is the sum of the rest. */
  hasExplicitTotal: boolean;
}

export type RevenueBucket = Exclude<keyof RevenueTotals, 'total' | 'hasExplicitTotal'>;

export const noRevenue: Readonly<RevenueTotals> = {
  total: 0,
  subscription: 0,
  media: 0,
  tips: 0,
  live: 0,
  lockedText: 0,
  adjusted: 0,
  hasExplicitTotal: false,
};

/** Dollars out of "$1,234.56"; 0 for what is no number. */
export function toRevenueAmount(value: unknown): number {
  if (typeof value === 'number') return Number.isFinite(value) ? value : 0;
  return typeof value === 'string' ? Number(value.replace(/[^\d.-]/g, '')) || 0 : 0;
}

/** Parts that add up to more than the total were read wrongly, and only the total counts. */
export function normalizeTotals(
  totals: Readonly<Record<string, unknown>>,
  { requireExplicitTotal = false } = {},
): RevenueTotals | null {
  const buckets: Record<RevenueBucket, number> = {
    subscription: toRevenueAmount(totals.subscription),
    media: toRevenueAmount(totals.media),
    tips: toRevenueAmount(totals.tips ?? totals.tip),
    live: toRevenueAmount(totals.live),
    lockedText: toRevenueAmount(totals.lockedText ?? totals.locked_text),
    adjusted: toRevenueAmount(totals.adjusted),
  };
  const total = toRevenueAmount(totals.total);
  const sum = Object.values(buckets).reduce((all, amount) => all + amount, 0);
  if (total <= 0) return requireExplicitTotal ? null : { ...buckets, total: sum, hasExplicitTotal: false };
  if (sum > total * 1.05) return { ...noRevenue, total, adjusted: total, hasExplicitTotal: true };
  return { ...buckets, total, hasExplicitTotal: true };
}

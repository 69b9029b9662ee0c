/** A month's revenue as the text of Fansly's earnings page shows it, in dollars. */
import { lineMatchesCurrentMonth } from './months.ts';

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

type Bucket = Exclude<keyof RevenueTotals, 'hasExplicitTotal'>;

const LABELS: readonly (readonly [Bucket, string])[] = [
  ['total', 'total revenue|total|net revenue|net earnings|net|gross revenue|gross earnings|gross'],
  ['subscription', 'subscription revenue|subscriptions?'],
  ['media', 'media revenue|media|ppv'],
  ['tips', 'tip revenue|tips?'],
  ['live', 'live revenue|lives?'],
  ['lockedText', 'locked text|locked messages?'],
  ['adjusted', 'adjustments?|adjusted'],
];
const AMOUNT = String.raw`\d[\d,]*(?:\.\d{2})?`;
const RULES = LABELS.map(([bucket, names]) => {
  const label = `(?:${names.replaceAll(' ', String.raw`\s*`)})`;
  return {
    bucket,
    withAmount: new RegExp(String.raw`^${label}\s*\$?\s*(${AMOUNT})`, 'i'),
    alone: new RegExp(`^${label}$`, 'i'),
  };
});

/** Dollars out of "$1,234.56"; 0 for what is no number. */
export function toRevenueAmount(value: unknown): number {
  if (typeof value === 'number') return Number.isFinite(value) ? value : 0;
  return typeof value === 'string' ? Number(value.replace(/[^\d.-]/g, '')) || 0 : 0;
}

/** The current month's totals; null when the text names no total. */
export function parseEarningsText(text: string, now: Date): RevenueTotals | null {
  const lines = currentMonthLines(text, now);
  const totals: RevenueTotals = {
    total: 0,
    subscription: 0,
    media: 0,
    tips: 0,
    live: 0,
    lockedText: 0,
    adjusted: 0,
    hasExplicitTotal: false,
  };
  lines.forEach((line, index) => {
    for (const { bucket, withAmount, alone } of RULES) {
      const amount = withAmount.exec(line)?.[1] ?? (alone.test(line) ? amountLine(lines[index + 1]) : null);
      if (amount === null) continue;
      totals[bucket] = toRevenueAmount(amount);
      if (bucket === 'total') totals.hasExplicitTotal = true;
    }
  });
  return trustedTotals(totals);
}

function currentMonthLines(text: string, now: Date): string[] {
  const lines = text.split(/[\r\n]+/).flatMap((line) => line.replace(/\s+/g, ' ').trim() || []);
  const start = lines.findIndex((line) => /statements/i.test(line));
  const scope = lines.slice(Math.max(0, start));
  const month = scope.findIndex((line) => lineMatchesCurrentMonth(line, now));
  if (month >= 0) return scope.slice(month, month + 24);
  return start >= 0 ? scope.slice(0, 40) : scope;
}

/** An amount on a line of its own, below its label. 0 says nothing. */
function amountLine(line = ''): string | null {
  return /^\$|^[\d,]+\.\d{2}$/.test(line) && toRevenueAmount(line) > 0 ? line : null;
}

/** Parts that add up to more than the total were read wrongly, and only the total counts. */
function trustedTotals(totals: RevenueTotals): RevenueTotals | null {
  const { total, subscription, media, tips, live, lockedText, adjusted } = totals;
  if (total <= 0) return null;
  if (subscription + media + tips + live + lockedText + adjusted <= total * 1.05) return totals;
  return { ...totals, subscription: 0, media: 0, tips: 0, live: 0, lockedText: 0, adjusted: total };
}

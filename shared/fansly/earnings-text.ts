/** A month's revenue as the text of Fansly's earnings page shows it, in dollars. */
import { lineMatchesMonth, startOfOtherMonth } from './months.ts';
import {
  normalizeTotals,
  noRevenue,
  type RevenueBucket,
  type RevenueTotals,
  toRevenueAmount,
} from './revenue-totals.ts';

const LABELS: readonly (readonly [RevenueBucket | 'total', string])[] = [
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

/** The totals of the month that it is on the day; null when the text names no total. */
export const parseEarningsText = (text: string, today: string): RevenueTotals | null =>
  normalizeTotals({ ...earningsInLines(currentMonthLines(text, today)) }, { requireExplicitTotal: true });

/** What stands in lines of their own, or below their labels. */
export function earningsInLines(lines: readonly string[]): RevenueTotals {
  const totals = { ...noRevenue };
  lines.forEach((line, index) => {
    for (const { bucket, withAmount, alone } of RULES) {
      const amount = withAmount.exec(line)?.[1] ?? (alone.test(line) ? amountLine(lines[index + 1]) : null);
      if (amount === null) continue;
      totals[bucket] = toRevenueAmount(amount);
    }
  });
  return totals;
}

/** Months stand below one another. */
const MONTH_HEADING = /^\p{L}+\.? \d{4}$/u;

export function currentMonthLines(text: string, today: string): string[] {
  const lines = text.split(/[\r\n]+/).flatMap((line) => line.replace(/\s+/g, ' ').trim() || []);
  const start = lines.findIndex((line) => /statements/i.test(line));
  const scope = lines.slice(Math.max(0, start));
  const month = scope.findIndex((line) => lineMatchesMonth(line, today));
  const shown = month >= 0 ? scope.slice(month, month + 24) : start >= 0 ? scope.slice(0, 40) : scope;
  const next = shown.findIndex(
    (line, index) =>
      (index > 0 || month < 0) && (MONTH_HEADING.test(line) || startOfOtherMonth(line, today) < line.length),
  );
  return next >= 0 ? shown.slice(0, next) : shown;
}

/** An amount on a line of its own, below its label. 0 says nothing. */
function amountLine(line = ''): string | null {
  return /^\$|^[\d,]+\.\d{2}$/.test(line) && toRevenueAmount(line) > 0 ? line : null;
}

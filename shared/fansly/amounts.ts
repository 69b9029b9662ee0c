/** Amounts of money as Fansly writes them: "$1,234.56", "12,50 €", "USD 5". */

export interface Money {
  amount: number;
  /** Three upper-case letters. */
  currency: string;
}

const SYMBOLS: Readonly<Record<string, string>> = { $: 'USD', '€': 'EUR', '£': 'GBP' };

// Three digits after a point or comma belong to the number's thousands, one or two are its fraction.
const NUMBER = String.raw`\d{1,3}(?:,\d{3})+(?:\.\d{1,2})?(?!\d)|\d{1,3}(?:\.\d{3})+(?:,\d{1,2})?(?!\d)|\d+(?:[.,]\d{1,2})?`;
const SYMBOL = '[$€£]';
const CODE = 'USD|EUR|GBP';
const AMOUNTS = new RegExp(
  [
    String.raw`(${SYMBOL})\s*(${NUMBER})`,
    String.raw`(${NUMBER})\s*(${SYMBOL})`,
    String.raw`\b(${CODE})\s*(${NUMBER})`,
    String.raw`(${NUMBER})\s*(${CODE})\b`,
  ].join('|'),
  'gi',
);

/** The last amount of the text: what was paid stands after what it was paid for. */
export function lastAmount(text: string): Money | null {
  const parts = [...text.matchAll(AMOUNTS)].at(-1)?.slice(1).filter(Boolean);
  const number = parts?.find((part) => /^\d/.test(part));
  const unit = parts?.find((part) => part !== number);
  if (!number || !unit) return null;
  return { amount: parseNumber(number), currency: SYMBOLS[unit] ?? unit.toUpperCase() };
}

/** What follows the last amount. */
export function textAfterAmount(text: string): string {
  const last = [...text.matchAll(AMOUNTS)].at(-1);
  return last ? text.slice(last.index + last[0].length) : text;
}

function parseNumber(text: string): number {
  const [, whole = '', fraction = '0'] = /^(.*?)(?:[.,](\d{1,2}))?$/.exec(text) ?? [];
  return Number(`${whole.replace(/[.,]/g, '')}.${fraction}`);
}

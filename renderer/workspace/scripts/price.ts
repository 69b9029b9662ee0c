/** Reads what people type as a price in dollars, "12,5" as well as "1 000". What is no price is 0 cents. */
export function parsePriceCents(text: string): number {
  const dollars = Number(text.replace(/\s/g, '').replace(',', '.'));
  return Number.isFinite(dollars) ? Math.max(0, Math.round(dollars * 100)) : 0;
}

export const formatPriceInput = (cents: number): string => (cents / 100).toFixed(2);

/** The step buttons stay within what the service takes. */
export const stepPrice = (cents: number, step: 1 | -1): number =>
  Math.max(0, Math.min(100_000, cents + step * 100));

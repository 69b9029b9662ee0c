export const formatPriceInput = (cents: number): string => (cents / 100).toFixed(2);

/** The step buttons stay within what the service takes. */
export const stepPrice = (cents: number, step: 1 | -1): number =>
  Math.max(0, Math.min(100_000, cents + step * 100));

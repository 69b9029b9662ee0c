/**
 * What a single day shows. Refunds may take more from it than it earned: it counts in every sum with its sign, but by
 * itself no day has less than nothing.
 */
export const shownOfDay = (cents: number | undefined): number => Math.max(0, cents ?? 0);

/** The change against an earlier amount, in percent. There is none to speak of when the first money comes in. */
export function percentChange(current: number, previous: number): number | null {
  if (previous) return ((current - previous) / Math.abs(previous)) * 100;
  return current > 0 ? null : 0;
}

/** The stricter change between periods: only with an amount above 0 is there something valid to compare with. */
export const validChange = (current: number, previous: number): number | null =>
  previous > 0 ? ((current - previous) / previous) * 100 : null;

/** "↑ 12.5%" */
export const changeText = (change: number) => `${change < 0 ? '↓' : '↑'} ${Math.abs(change).toFixed(1)}%`;

export const sum = <Row>(rows: readonly Row[], amountOf: (row: Row) => number | undefined): number =>
  rows.reduce((total, row) => total + (amountOf(row) ?? 0), 0);

/** A whole number with the language's digit grouping. */
export const groupedNumber = (value: number, language: 'en' | 'sv') =>
  new Intl.NumberFormat(language === 'sv' ? 'sv-SE' : 'en-US').format(value);

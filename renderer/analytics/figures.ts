/**
 * The change against an earlier amount, in percent. There is none to speak of when the first money ever comes in.
 * Two siblings judge comparisons more strictly: the insights' `validChange`, and the daily report's on the service.
 */
export function percentChange(current: number, previous: number): number | null {
  if (previous) return ((current - previous) / Math.abs(previous)) * 100;
  return current > 0 ? null : 0;
}

/** "↑ 12.5%" */
export const changeText = (change: number) => `${change < 0 ? '↓' : '↑'} ${Math.abs(change).toFixed(1)}%`;

export const sum = <Row>(rows: readonly Row[], amountOf: (row: Row) => number | undefined): number =>
  rows.reduce((total, row) => total + (amountOf(row) ?? 0), 0);

/** A whole number with the language's digit grouping. */
export const groupedNumber = (value: number, language: 'en' | 'sv') =>
  new Intl.NumberFormat(language === 'sv' ? 'sv-SE' : 'en-US').format(value);

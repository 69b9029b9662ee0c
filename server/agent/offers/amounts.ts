/** A number as people write amounts: "25", "12,50", "1,000", "1.000,50". */
export const writtenNumber = String.raw`(?:\d{1,3}(?:[.,]\d{3})+(?!\d)(?:[.,]\d{1,2}(?!\d))?|\d+(?:[.,]\d{1,2}(?!\d))?)`;

/**
 * A separator before three digits is dropped, then a comma becomes the decimal point: "1.000,50"
 * gives 100050.
 */
export const centsOf = (written: string): number =>
  Math.round(Number(written.replaceAll(/[.,](?=\d{3})/g, '').replace(',', '.')) * 100);

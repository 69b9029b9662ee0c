/** How Fansly's answers are read: nothing in them is sure. */

export type FanslyRecord = Readonly<Record<string, unknown>>;

export const recordOf = (value: unknown): FanslyRecord =>
  typeof value === 'object' && value !== null ? (value as FanslyRecord) : {};

export const recordsOf = (list: unknown): FanslyRecord[] => (Array.isArray(list) ? list.map(recordOf) : []);

/** The trimmed text of the first value that has one. Numbers count. */
export function firstText(...values: unknown[]): string {
  for (const value of values) {
    const text = typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
    if (text) return text;
  }
  return '';
}

/** A text of the page without what Fansly puts between names: button labels and the time of the last visit. */
export const cleanText = (value: unknown): string =>
  (typeof value === 'string' ? value : '')
    .replace(/\s+/g, ' ')
    .replace(/\bGallery\b/gi, '')
    .replace(/Last seen.*$/i, '')
    .trim();

/** A handle or name as it is compared. */
export const comparable = (name = ''): string =>
  name.trim().replace(/^@/, '').replace(/\s+/g, ' ').trim().toLowerCase();

/** The pattern of a count as pages write it: "7", "1,633", "1.633", "1633". Longer numbers are ids. */
export const COUNT = String.raw`\d{1,3}(?:[,.\u00a0\u202f]\d{3})+|\d{1,5}`;

export const countOf = (written = ''): number => Number(written.replace(/\D/g, ''));

/** The first count that stands alone; 0 without one. */
export const numberFromText = (text: string): number => countOf(firstCount.exec(text)?.[1]);
const firstCount = new RegExp(String.raw`\b(${COUNT})\b`);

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

/** The first number of one to three digits that stands alone; 0 without one. */
export const numberFromText = (text: string): number => Number(/\b(\d{1,3})\b\+?/.exec(text)?.[1] ?? 0);

import type { Language } from './texts/texts.tsx';

/** Money as the whole window writes it, whatever its language. */
export function formatCents(cents: number | null = 0, currency = 'USD') {
  const amount = Number.isFinite(cents) ? (cents ?? 0) / 100 : 0;
  return new Intl.NumberFormat('en-US', { style: 'currency', currency }).format(amount);
}

export const locales: Record<Language, string> = { en: 'en-US', sv: 'sv-SE' };

/** The time as the clock beside the reader shows it. */
export function localTime(instant: string, language: Language, { seconds = false } = {}) {
  // eslint-disable-next-line no-restricted-syntax -- a time, and no day
  return new Date(instant).toLocaleTimeString(locales[language], {
    hour: '2-digit',
    minute: '2-digit',
    ...(seconds && { second: '2-digit' }),
  });
}

export function localDateTime(instant: string, language: Language) {
  return new Date(instant).toLocaleString(locales[language], { dateStyle: 'medium', timeStyle: 'short' });
}

import { addDays, type Calendar, monthOf } from '../../shared/calendar.ts';
import { locales } from './format.ts';
import type { Language } from './texts/texts.tsx';

// Days are text here, and which one it is today the workspace's calendar tells (`useToday`).

/** A day's noon. An invalid date for what is no day. */
const noonOf = (day: string) => new Date(`${day.slice(0, 10)}T12:00:00Z`);

/** Every day of the month that holds the day. The labels are Swedish in both languages. */
export function monthDays(today: string) {
  const { monthStart, monthEnd } = monthOf(today);
  const days: { day: number; iso: string; label: string }[] = [];
  for (let iso = monthStart; iso && iso < monthEnd; iso = addDays(iso, 1)) {
    days.push({
      day: days.length + 1,
      iso,
      label: formatDayLabel(iso, 'sv', { day: '2-digit', month: 'short' }),
    });
  }
  return days;
}

/** "Mar 5". A text that is no day comes back as it is. */
export function formatDayLabel(
  day: string,
  language: Language = 'en',
  options: Intl.DateTimeFormatOptions = { month: 'short', day: 'numeric' },
) {
  const date = new Date(`${day}T12:00:00Z`);
  if (Number.isNaN(date.getTime())) return day;
  return new Intl.DateTimeFormat(locales[language], { ...options, timeZone: 'UTC' }).format(date);
}

/** An instant as the workspace's calendar has it, so that it stands on the day that counts it. Empty when it is none. */
export function formatInstant(
  instant: string | Date | null | undefined,
  { timeZone }: Pick<Calendar, 'timeZone'>,
  language: Language,
  options: Intl.DateTimeFormatOptions,
) {
  const date = new Date(instant ?? NaN);
  if (Number.isNaN(date.getTime())) return '';
  return new Intl.DateTimeFormat(locales[language], { ...options, timeZone }).format(date);
}

/** The last day of a month (`YYYY-MM`); empty for anything else. */
export function monthEndDay(month: string) {
  const [, year, number] = /^(\d{4})-(\d{2})$/.exec(month) ?? [];
  if (!year) return '';
  // The constructor would take the years before 100 for those of the last century.
  return new Date(new Date(0).setUTCFullYear(Number(year), Number(number), 0)).toISOString().slice(0, 10);
}

/** The Monday on or before the day; empty for what is no day. */
export const weekStartMonday = (day: string) =>
  addDays(day.slice(0, 10), -((noonOf(day).getUTCDay() + 6) % 7) || 0);

/** The week's number by ISO 8601: that of the year which holds its Thursday. 0 for what is no day. */
export function isoWeekNumber(day: string) {
  const thursday = noonOf(addDays(weekStartMonday(day), 3));
  if (Number.isNaN(thursday.getTime())) return 0;
  const dayOfYear = (thursday.getTime() - Date.UTC(thursday.getUTCFullYear(), 0, 1)) / 86_400_000;
  return Math.floor(dayOfYear / 7) + 1;
}

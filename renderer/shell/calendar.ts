import { localDay } from '../../shared/clock.ts';
import { locales } from './format.ts';
import type { Language } from './texts/texts.tsx';

/** The calendar day as this computer's clock shows it. */
export const localDayKey = (date = new Date()) => localDay(date);

/** Every day of the month that holds the date. The labels are Swedish in both languages. */
export function monthDays(date = new Date()) {
  const [year, month] = [date.getFullYear(), date.getMonth()];
  const length = new Date(year, month + 1, 0).getDate();
  return Array.from({ length }, (_, index) => {
    const day = new Date(year, month, index + 1);
    const label = day.toLocaleDateString('sv-SE', { day: '2-digit', month: 'short' });
    return { day: index + 1, iso: localDayKey(day), label };
  });
}

/** The local calendar day of an instant, empty when it is none. */
export function localDayKeyOrEmpty(instant: Date | number | string = new Date()) {
  const date = new Date(instant);
  return Number.isNaN(date.getTime()) ? '' : localDay(date);
}

/** Months count from 1. */
export function currentYearMonth(now = new Date()) {
  return { year: now.getFullYear(), month: now.getMonth() + 1 };
}

/** A day's noon, so that no change of the clocks moves it to its neighbour. An invalid date for what is no day. */
const noonOf = (day: string) => new Date(`${day.slice(0, 10)}T12:00:00`);

/** "Mar 5". A text that is no day comes back as it is. */
export function formatDayLabel(
  day: string,
  language: Language = 'en',
  options: Intl.DateTimeFormatOptions = { month: 'short', day: 'numeric' },
) {
  const date = new Date(`${day}T12:00:00`);
  return Number.isNaN(date.getTime()) ? day : date.toLocaleDateString(locales[language], options);
}

/** The last day of a month (`YYYY-MM`), or today for anything else. */
export function monthEndDay(month = '') {
  const [, year, number] = /^(\d{4})-(\d{2})$/.exec(month) ?? [];
  // The constructor would take the years before 100 for those of the last century.
  return year ? localDay(new Date(0).setFullYear(Number(year), Number(number), 0)) : localDayKey();
}

/** The Monday on or before the day; empty for what is no day. */
export function weekStartMonday(day: string) {
  const date = noonOf(day);
  date.setDate(date.getDate() - ((date.getDay() + 6) % 7));
  return localDayKeyOrEmpty(date);
}

/** The week's number by ISO 8601: that of the year which holds its Thursday. 0 for what is no day. */
export function isoWeekNumber(day: string) {
  const thursday = noonOf(day);
  if (Number.isNaN(thursday.getTime())) return 0;
  thursday.setDate(thursday.getDate() + 3 - ((thursday.getDay() + 6) % 7));
  const dayOfYear =
    (Date.UTC(thursday.getFullYear(), thursday.getMonth(), thursday.getDate()) -
      Date.UTC(thursday.getFullYear(), 0, 1)) /
    86_400_000;
  return Math.floor(dayOfYear / 7) + 1;
}

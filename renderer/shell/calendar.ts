import { localDay } from '../../shared/clock.ts';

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

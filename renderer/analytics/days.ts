import { addDays } from '../../shared/calendar.ts';

export { addDays, daysBetween } from '../../shared/calendar.ts';

/** So many days up to and with the last, the earliest first. */
export const daysUpTo = (last: string, count: number): string[] =>
  Array.from({ length: count }, (_, index) => addDays(last, index - count + 1));

export { systemClock, type Clock, type Timer } from '../../shared/clock.ts';

/** The calendar day (`YYYY-MM-DD`) of an instant on this machine's own calendar. */
export function localDay(instant: Date | number): string {
  const date = new Date(instant);
  const two = (part: number) => String(part).padStart(2, '0');
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

/**
 * Milliseconds of a stored instant, NaN when it is unreadable. Stored times come in two forms: ours (ISO-8601)
 * and the database's own default, `YYYY-MM-DD HH:MM:SS`, which is UTC without saying so.
 */
export function parseInstant(text: string | null | undefined): number {
  if (!text) return NaN;
  const databaseForm = /^(\d{4}-\d\d-\d\d) (\d\d:\d\d:\d\d(?:\.\d+)?)$/.exec(text);
  return Date.parse(databaseForm ? `${databaseForm[1]}T${databaseForm[2]}Z` : text);
}

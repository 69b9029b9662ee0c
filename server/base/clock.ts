import type { Clock } from '../../shared/clock.ts';

export { every, systemClock, type Clock, type Timer } from '../../shared/clock.ts';

/**
 * A time that a caller gives, in the form in which we store times, so that their texts sort; `now` when it gives none.
 * The platform reads dates leniently and takes a "5" for a day in May, so only texts that begin with a whole date
 * count. A bare date becomes an instant that lies on that day almost everywhere on earth.
 */
export function readInstant(value: unknown, now: string): string {
  const text = typeof value === 'string' ? value.trim() : '';
  if (!/^\d{4}-\d\d-\d\d/.test(text)) return now;
  const instant = parseInstant(text.length === 10 ? `${text}T10:30Z` : text);
  return Number.isNaN(instant) ? now : new Date(instant).toISOString();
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

export type StoppedClock = Pick<Clock, 'millis' | 'now'>;

/** The clock as it stood then, for work that is done again later. */
export const stoppedAt = (millis: number): StoppedClock => ({
  millis: () => millis,
  now: () => new Date(millis).toISOString(),
});

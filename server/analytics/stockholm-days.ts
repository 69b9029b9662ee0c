import type { Clock } from '../base/clock.ts';

// The dashboard's today and yesterday are Stockholm's, whatever the time zone of the computer. A day is calendar text,
// `YYYY-MM-DD`, and counted as such: no clock change makes it longer or shorter.

const zone = 'Europe/Stockholm';
const stockholmDate = new Intl.DateTimeFormat('sv-SE', {
  timeZone: zone,
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
});
const stockholmOffset = new Intl.DateTimeFormat('en-US', { timeZone: zone, timeZoneName: 'longOffset' });

/** Today in Stockholm as `YYYY-MM-DD`, or the day so many days from it. */
export const stockholmIsoDay = (clock: Clock, offsetDays = 0): string =>
  shiftDay(stockholmDate.format(clock.millis()), offsetDays);

/** A `YYYY-MM-DD` day moved on the calendar. */
export function shiftDay(day: string, days: number): string {
  const date = new Date(`${day}T00:00:00Z`);
  date.setUTCDate(date.getUTCDate() + days);
  return date.toISOString().slice(0, 10);
}

/** How many days the second is after the first; 0 when it is not, or no day of the calendar. */
export function daysUntil(day: string, later: string): number {
  const end = Date.parse(`${later}T00:00:00Z`);
  const isDay = !Number.isNaN(end) && new Date(end).toISOString().startsWith(later);
  return isDay ? Math.max(0, (end - Date.parse(`${day}T00:00:00Z`)) / 86_400_000) : 0;
}

/** The instants between which a day lasts in Stockholm: 23, 24 or 25 hours. The end is no part of it. */
export const stockholmDayUtcBounds = (day: string): { start: string; end: string } => ({
  start: stockholmMidnight(day),
  end: stockholmMidnight(shiftDay(day, 1)),
});

function stockholmMidnight(day: string): string {
  const nominal = Date.parse(`${day}T00:00:00Z`);
  // The offset is asked for twice, since the first answer is off on days when the clocks change.
  const guess = nominal - offsetMs(nominal);
  return new Date(nominal - offsetMs(guess)).toISOString();
}

function offsetMs(instant: number): number {
  const name =
    stockholmOffset.formatToParts(instant).find(({ type }) => type === 'timeZoneName')?.value ?? '';
  const [, sign, hours, minutes] = /GMT([+-])(\d\d):(\d\d)/.exec(name) ?? [];
  return (sign === '-' ? -1 : 1) * (Number(hours ?? 0) * 60 + Number(minutes ?? 0)) * 60_000;
}

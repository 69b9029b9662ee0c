import { type Clock, localDay } from '../base/clock.ts';

/** The dashboard's today and yesterday are Stockholm's, whatever the time zone of the computer. */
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

/** The first day of a month and of the next one. */
export function monthWindow(year: number, month: number): { monthStart: string; monthEnd: string } {
  const first = (monthIndex: number) => new Date(Date.UTC(year, monthIndex, 1)).toISOString().slice(0, 10);
  return { monthStart: first(month - 1), monthEnd: first(month) };
}

/** The calendar month on this machine's own clock. */
export function currentMonthWindow(clock: Clock) {
  const [year, month] = localDay(clock.millis()).split('-');
  return monthWindow(Number(year), Number(month));
}

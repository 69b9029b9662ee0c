import { type StoppedClock, localDay } from '../base/clock.ts';

// The ledger's months are those of this machine's own clock, unlike the days of reports and goals.

/** The first day of a month and of the next one. */
export function monthWindow(year: number, month: number): { monthStart: string; monthEnd: string } {
  const first = (monthIndex: number) => new Date(Date.UTC(year, monthIndex, 1)).toISOString().slice(0, 10);
  return { monthStart: first(month - 1), monthEnd: first(month) };
}

/** The calendar month on this machine's own clock. */
export function currentMonthWindow(clock: StoppedClock) {
  const [year, month] = localDay(clock.millis()).split('-');
  return monthWindow(Number(year), Number(month));
}

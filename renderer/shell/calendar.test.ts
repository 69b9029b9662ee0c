/*
 * Pins down the calendar helpers at their edges: weeks across a new year, month lengths,
 * languages, time zones and input that is no date.
 */
import { expect, test } from 'vitest';
import { formatDayLabel, formatInstant, isoWeekNumber, monthEndDay, weekStartMonday } from './calendar.ts';

// Weeks start on Monday, so Sunday 2021-01-03 still belongs to week 53 of 2020.
test.each([
  ['2026-03-01', '2026-02-23', 9],
  ['2026-03-08T23:00:00Z', '2026-03-02', 10],
  ['2026-01-01', '2025-12-29', 1],
  ['2025-12-29', '2025-12-29', 1],
  ['2026-12-31', '2026-12-28', 53],
  ['2021-01-03', '2020-12-28', 53],
  ['x', '', 0],
])('%s lies in the week of %s, number %i', (day, monday, week) => {
  expect([weekStartMonday(day), isoWeekNumber(day)]).toEqual([monday, week]);
});

test('a month ends on its last day, and what is no month never', () => {
  const months = ['2028-02', '2026-04', '2026-13', '2026-00'];
  // Only the shape is checked: month 13 rolls over into January 2027 and month 00 back to December
  // 2025, whereas "2026-4" gives an empty string.
  expect(months.map(monthEndDay)).toEqual(['2028-02-29', '2026-04-30', '2027-01-31', '2025-12-31']);
  expect(['2026-4', ''].map(monthEndDay)).toEqual(['', '']);
});

test('days are written in the window’s language, and what is no day as it is', () => {
  expect(formatDayLabel('2026-03-05')).toBe('Mar 5');
  expect(formatDayLabel('2026-03-05', 'sv')).toBe('5 mars');
  expect(formatDayLabel('soon')).toBe('soon');
  // Manila is eight hours ahead of UTC, so 17:00 on 5 January is already 01:00 on the 6th there.
  const inManila = (instant: string) =>
    formatInstant(instant, { timeZone: 'Asia/Manila' }, 'en', { month: 'short', day: 'numeric' });
  expect(['2026-01-05T17:00:00Z', 'never'].map(inManila)).toEqual(['Jan 6', '']);
});

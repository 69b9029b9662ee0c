import { expect, test } from 'vitest';
import { addDays, calendarOf, daysBetween, isDay, isTimeZone, monthOf } from './calendar.ts';

// The machine's own zone mustn't matter.
process.env.TZ = 'Pacific/Kiritimati';

test.each([
  ['Europe/Stockholm', '2026-03-29', '2026-03-28T23:00:00Z', 23],
  ['Europe/Stockholm', '2026-03-30', '2026-03-29T22:00:00Z', 24],
  ['Europe/Stockholm', '2026-10-25', '2026-10-24T22:00:00Z', 25],
  ['Asia/Manila', '2026-12-26', '2026-12-25T16:00:00Z', 24],
  ['America/New_York', '2026-11-01', '2026-11-01T04:00:00Z', 25],
  ['Asia/Kolkata', '2026-06-01', '2026-05-31T18:30:00Z', 24],
  ['Australia/Lord_Howe', '2026-10-04', '2026-10-03T13:30:00Z', 23.5],
  // Midnight itself is skipped, and comes twice.
  ['Africa/Cairo', '2026-04-24', '2026-04-23T22:00:00Z', 23],
  ['America/Havana', '2026-11-01', '2026-11-01T04:00:00Z', 25],
])('in %s, %s begins at %s and lasts %d hours', (zone, day, start, hours) => {
  const calendar = calendarOf(zone);
  const begin = Date.parse(start);
  expect(new Date(calendar.startOf(day)).toISOString()).toBe(new Date(begin).toISOString());
  expect((calendar.startOf(addDays(day, 1)) - begin) / 3_600_000).toBe(hours);
  expect(calendar.nextMidnight(begin)).toBe(calendar.startOf(addDays(day, 1)));
  expect([begin - 1, begin, begin + hours * 3_600_000 - 1].map(calendar.dayOf)).toEqual([
    addDays(day, -1),
    day,
    day,
  ]);
});

test('every hour of two years falls on the day that the platform tells', () => {
  for (const zone of ['Europe/Stockholm', 'America/New_York', 'Asia/Manila', 'Africa/Casablanca']) {
    const platform = new Intl.DateTimeFormat('sv-SE', { timeZone: zone });
    const calendar = calendarOf(zone);
    for (let time = Date.UTC(2025, 0, 1); time < Date.UTC(2027, 0, 1); time += 3_600_000) {
      const day = calendar.dayOf(time);
      if (day !== platform.format(time)) expect([zone, new Date(time), day]).toBe(platform.format(time));
    }
  }
});

test('a hundred thousand sales take their days in no time', () => {
  const { dayOf } = calendarOf('America/Chicago');
  const start = performance.now();
  for (let sale = 0; sale < 100_000; sale++) dayOf(Date.UTC(2026, 0, 1) + sale * 300_000);
  expect(performance.now() - start).toBeLessThan(1_000);
});

test('sums with days go by the calendar', () => {
  expect(monthOf('2026-12-31')).toEqual({ monthStart: '2026-12-01', monthEnd: '2027-01-01' });
  expect(monthOf('2028-02-10')).toEqual({ monthStart: '2028-02-01', monthEnd: '2028-03-01' });
  expect([addDays('2028-03-01', -1), addDays('never', 1)]).toEqual(['2028-02-29', '']);
  expect(daysBetween('2026-03-28', '2026-03-30')).toBe(2);
  expect(['2026-02-28', '2026-02-31', '5', ''].map(isDay)).toEqual([true, false, false, false]);
  expect(['Asia/Manila', 'Mars/Olympus', '', null].map(isTimeZone)).toEqual([true, false, false, false]);
});

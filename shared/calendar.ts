/**
 * The days by which a workspace counts its money. They are those of its own time zone, the same on every machine, so
 * nothing here looks at the computer's: whoever wants to know the day of an instant needs the workspace's calendar.
 *
 * A day is text, `YYYY-MM-DD`, and so are the sums with days below: no change of the clocks makes one longer or shorter.
 */
const dayMs = 86_400_000;

export interface Calendar {
  readonly timeZone: string;
  /** The day on which an instant falls. */
  dayOf: (instant: number | Date) => string;
  /** The day's first instant. Its end is the next day's: it may last 23 or 25 hours. */
  startOf: (day: string) => number;
  /** When the day after that of the instant begins. */
  nextMidnight: (instant: number | Date) => number;
}

/** How far the zone is from UTC in the course of one day of UTC's. */
interface Offsets {
  first: number;
  /** The instant from which on it is `then`. */
  changesAt: number;
  then: number;
}

const calendars = new Map<string, Calendar>();

/** Throws for what is no time zone. Months of history pass through it, so all that the zone's rules tell is kept. */
export function calendarOf(timeZone: string): Calendar {
  let calendar = calendars.get(timeZone);
  if (!calendar) calendars.set(timeZone, (calendar = createCalendar(timeZone)));
  return calendar;
}

function createCalendar(timeZone: string): Calendar {
  const format = new Intl.DateTimeFormat('en-US', {
    timeZone,
    hourCycle: 'h23',
    ...{ year: 'numeric', month: 'numeric', day: 'numeric' },
    ...{ hour: 'numeric', minute: 'numeric', second: 'numeric' },
  });
  const known = new Map<number, Offsets>();
  const texts = new Map<number, string>();

  function readOffset(instant: number): number {
    const parts = format.formatToParts(instant);
    const part = (name: string) => Number(parts.find(({ type }) => type === name)!.value);
    const wall = Date.UTC(part('year'), part('month') - 1, part('day'), part('hour'), part('minute'));
    return wall + part('second') * 1000 - Math.floor(instant / 1000) * 1000;
  }

  function readOffsets(from: number): Offsets {
    const [first, then] = [readOffset(from), readOffset(from + dayMs)];
    let [before, changesAt] = [from, from + dayMs];
    while (first !== then && changesAt - before > 1) {
      const middle = Math.floor((before + changesAt) / 2);
      if (readOffset(middle) === first) before = middle;
      else changesAt = middle;
    }
    return { first, changesAt, then };
  }

  function offsetAt(instant: number): number {
    const utcDay = Math.floor(instant / dayMs);
    let offsets = known.get(utcDay);
    if (!offsets) known.set(utcDay, (offsets = readOffsets(utcDay * dayMs)));
    return instant < offsets.changesAt ? offsets.first : offsets.then;
  }

  const numberOf = (instant: number) => Math.floor((instant + offsetAt(instant)) / dayMs);

  function startOfNumber(day: number): number {
    const midnight = day * dayMs;
    // Where the clocks change close by, only one of the two is the day's first instant.
    const candidates = [midnight - dayMs, midnight + dayMs].map((near) => midnight - offsetAt(near));
    return candidates.find((start) => numberOf(start) >= day && numberOf(start - 1) < day) ?? candidates[1]!;
  }

  return {
    timeZone,
    dayOf(instant) {
      const day = numberOf(Number(instant));
      let text = texts.get(day);
      if (text === undefined) texts.set(day, (text = new Date(day * dayMs).toISOString().slice(0, 10)));
      return text;
    },
    startOf: (day) => startOfNumber(Date.parse(day) / dayMs),
    nextMidnight: (instant) => startOfNumber(numberOf(Number(instant)) + 1),
  };
}

export function isTimeZone(name: unknown): name is string {
  if (typeof name !== 'string' || !name) return false;
  try {
    return Boolean(calendarOf(name));
  } catch {
    return false;
  }
}

/** The instants between which the days from one up to another lie, as times are stored. The last one is no part of it. */
export const instantsOf = (calendar: Calendar, from: string, until: string) => ({
  start: new Date(calendar.startOf(from)).toISOString(),
  end: new Date(calendar.startOf(until)).toISOString(),
});

/** What this computer is set to. Only a workspace that begins here takes it. */
export const machineTimeZone = (): string => new Intl.DateTimeFormat().resolvedOptions().timeZone;

/** Before a workspace has a zone of its own, all its machines count by this one: its days then agree from the start. */
export const firstTimeZone = 'Europe/Stockholm';

export const isDay = (text: string): boolean =>
  /^\d{4}-\d\d-\d\d$/.test(text) && !Number.isNaN(Date.parse(text)) && addDays(text, 0) === text;

/** A day so many days from another; empty for what is no day. */
export function addDays(day: string, days: number): string {
  const date = new Date(`${day}T00:00:00Z`);
  if (Number.isNaN(date.getTime())) return '';
  date.setUTCDate(date.getUTCDate() + days);
  return date.toISOString().slice(0, 10);
}

/** How many days the second comes after the first. */
export const daysBetween = (from: string, to: string): number =>
  (Date.parse(`${to}T00:00:00Z`) - Date.parse(`${from}T00:00:00Z`)) / dayMs;

export const monthStartOf = (day: string): string => `${day.slice(0, 7)}-01`;

/** The first day of the day's month and of the next one, which is no part of it. */
export function monthOf(day: string): { monthStart: string; monthEnd: string } {
  const monthStart = monthStartOf(day);
  return { monthStart, monthEnd: monthStartOf(addDays(monthStart, 31)) };
}

/**
 * Fansly's history of a creator's income tells every day of a period, also those without any: they are not in it. What
 * else is known of such a day, such as a purchase read from its message, is in Fansly's figure already or lies on the
 * day on which it was paid, so it adds nothing to the day.
 *
 * Days are only the same in one time zone. A period that was told in another, or by an older build that didn't note it,
 * counts as unknown: it is read again.
 */
import { calendarOf, isTimeZone } from '../../../shared/calendar.ts';
import { parseInstant } from '../../base/clock.ts';
import { isRecord, parseJsonArray, toText } from '../../base/values.ts';
import { creatorCalendar } from '../../store/calendars.ts';
import type { Reader, Writer } from '../../store/database.ts';

export interface ToldPeriod {
  /** The first day, from its beginning. */
  fromDay: string;
  /** The instant up to which the history goes. */
  until: string;
  /** In which its days were counted. */
  timeZone: string;
}

export function readToldPeriod(value: unknown): ToldPeriod | null {
  if (!isRecord(value)) return null;
  const until = parseInstant(toText(value.until));
  const { timeZone } = value;
  const fromDay = toText(value.fromDay);
  if (!/^\d{4}-\d\d-\d\d$/.test(fromDay) || Number.isNaN(until) || !isTimeZone(timeZone)) return null;
  return { fromDay, until: new Date(until).toISOString(), timeZone };
}

/** The periods that have been told, with gaps between them; the oldest first. */
export function toldPeriodsOf(db: Reader, creatorId: number): ToldPeriod[] {
  const periods = db.value<string>('SELECT periods FROM revenue_coverage WHERE creator_id = ?', [creatorId]);
  if (!periods) return [];
  const { timeZone } = creatorCalendar(db, creatorId);
  return parseJsonArray(periods)
    .flatMap((period) => readToldPeriod(period) ?? [])
    .filter((period) => period.timeZone === timeZone);
}

/** The last day of which the period tells anything. */
export const lastDay = ({ until, timeZone }: ToldPeriod) => calendarOf(timeZone).dayOf(Date.parse(until) - 1);

/** The day on which the period ends, of which it may tell nothing. */
const endDay = ({ until, timeZone }: ToldPeriod) => calendarOf(timeZone).dayOf(Date.parse(until));

/**
 * Empties the period's days but for `toldDays`, which the history fills itself, and remembers that it has told them.
 * Answers the day that isn't its own: where it ends in the middle of a day, another one may have told more of that day
 * already. Then this one comes late, or from another device.
 */
export function beginToldPeriod(
  db: Writer,
  creatorId: number,
  period: ToldPeriod,
  { toldDays, today }: { toldDays: readonly string[]; today: string },
): string | undefined {
  const known = toldPeriodsOf(db, creatorId);
  const last = lastDay(period);
  const endsWithin = endDay(period) === last;
  const isToldFurther =
    endsWithin && known.some(({ fromDay, until }) => until > period.until && fromDay <= last);
  const toldFurther = isToldFurther ? last : undefined;
  // Whoever counted in a zone further east has begun a day that isn't here yet.
  db.run(
    `DELETE FROM daily_stats
     WHERE creator_id = @creatorId AND currency = 'USD' AND (day BETWEEN @fromDay AND @last OR day > @today)
       AND day IS NOT @toldFurther AND day NOT IN (SELECT value FROM json_each(@toldDays))`,
    {
      creatorId,
      fromDay: period.fromDay,
      last,
      today,
      toldFurther: toldFurther ?? null,
      toldDays: JSON.stringify(toldDays),
    },
  );
  const periods = joinPeriods([...known, period]);
  const { fromDay, until } = periods.at(-1)!;
  db.run(
    'INSERT OR REPLACE INTO revenue_coverage (creator_id, from_day, until, periods) VALUES (?, ?, ?, ?)',
    [creatorId, fromDay, until, JSON.stringify(periods)],
  );
  return toldFurther;
}

/** Those that meet become one. */
function joinPeriods(periods: readonly ToldPeriod[]): ToldPeriod[] {
  const joined: ToldPeriod[] = [];
  for (const period of periods.toSorted((a, b) => a.fromDay.localeCompare(b.fromDay))) {
    const before = joined.at(-1);
    if (!before || endDay(before) < period.fromDay) joined.push({ ...period });
    else if (before.until < period.until) before.until = period.until;
  }
  return joined;
}

export function hasToldInstant(db: Reader, creatorId: number, instant: string): boolean {
  const time = parseInstant(instant);
  return toldPeriodsOf(db, creatorId).some(
    ({ fromDay, until, timeZone }) =>
      calendarOf(timeZone).dayOf(time) >= fromDay && time <= Date.parse(until),
  );
}

/** Whether the history has told anything of the time from the day on. */
export const hasToldSince = (db: Reader, creatorId: number, day: string): boolean =>
  toldPeriodsOf(db, creatorId).some((period) => lastDay(period) >= day);

/** Whether the history has told the day from its beginning to its end. */
export const hasToldDay = (db: Reader, creatorId: number, day: string): boolean =>
  toldPeriodsOf(db, creatorId).some((period) => day >= period.fromDay && day < endDay(period));

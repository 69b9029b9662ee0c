/**
 * Fansly's history of a creator's income tells every day of a period, also those without any: they are not in it. What
 * else is known of such a day, such as a purchase read from its message, is in Fansly's figure already or lies on the
 * day on which it was paid, so it adds nothing to the day.
 */
import { localDay, parseInstant } from '../../base/clock.ts';
import { isRecord, parseJsonArray, toText } from '../../base/values.ts';
import type { Reader, Writer } from '../../store/database.ts';

export interface ToldPeriod {
  /** The first day, from its beginning. */
  fromDay: string;
  /** The instant up to which the history goes. */
  until: string;
}

export function readToldPeriod(value: unknown): ToldPeriod | null {
  if (!isRecord(value)) return null;
  const until = parseInstant(toText(value.until));
  const fromDay = toText(value.fromDay);
  if (!/^\d{4}-\d\d-\d\d$/.test(fromDay) || Number.isNaN(until)) return null;
  return { fromDay, until: new Date(until).toISOString() };
}

/** The periods that have been told, with gaps between them; the oldest first. */
export function toldPeriodsOf(db: Reader, creatorId: number): ToldPeriod[] {
  const periods = db.value<string>('SELECT periods FROM revenue_coverage WHERE creator_id = ?', [creatorId]);
  return parseJsonArray(periods).flatMap((period) => readToldPeriod(period) ?? []);
}

/** The last day of which the period tells anything. */
export const lastDay = ({ until }: ToldPeriod) => localDay(Date.parse(until) - 1);

/**
 * Empties the period's days but for `toldDays`, which the history fills itself, and remembers that it has told them.
 * Answers the day that isn't its own: where it ends in the middle of a day, another one may have told more of that day
 * already. Then this one comes late, or from another device.
 */
export function beginToldPeriod(
  db: Writer,
  creatorId: number,
  period: ToldPeriod,
  toldDays: readonly string[],
): string | undefined {
  const known = toldPeriodsOf(db, creatorId);
  const last = lastDay(period);
  const endsWithin = localDay(Date.parse(period.until)) === last;
  const isToldFurther =
    endsWithin && known.some(({ fromDay, until }) => until > period.until && fromDay <= last);
  const toldFurther = isToldFurther ? last : undefined;
  db.run(
    `DELETE FROM daily_stats
     WHERE creator_id = ? AND currency = 'USD' AND day >= ? AND day <= ? AND day IS NOT ?
       AND day NOT IN (SELECT value FROM json_each(?))`,
    [creatorId, period.fromDay, last, toldFurther ?? null, JSON.stringify(toldDays)],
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
    if (!before || localDay(Date.parse(before.until)) < period.fromDay) joined.push({ ...period });
    else if (before.until < period.until) before.until = period.until;
  }
  return joined;
}

export function hasToldInstant(db: Reader, creatorId: number, instant: string): boolean {
  const time = parseInstant(instant);
  return toldPeriodsOf(db, creatorId).some(
    ({ fromDay, until }) => localDay(time) >= fromDay && time <= Date.parse(until),
  );
}

/** Whether the history has told anything of the time from the day on. */
export const hasToldSince = (db: Reader, creatorId: number, day: string): boolean =>
  toldPeriodsOf(db, creatorId).some((period) => lastDay(period) >= day);

/** Whether the history has told the day from its beginning to its end. */
export const hasToldDay = (db: Reader, creatorId: number, day: string): boolean =>
  toldPeriodsOf(db, creatorId).some(
    ({ fromDay, until }) => day >= fromDay && day < localDay(Date.parse(until)),
  );

/**
 * Fansly's history of a creator's income tells every day of a period, also those without any: they are not in it. What
 * else is known of such a day, such as a purchase read from its message, is in Fansly's figure already or lies on the
 * day on which it was paid, so it adds nothing to the day.
 */
import { localDay, parseInstant } from '../../base/clock.ts';
import { isRecord, toText } from '../../base/values.ts';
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

const periodOf = (db: Reader, creatorId: number): ToldPeriod | undefined =>
  db.get<ToldPeriod>('SELECT from_day AS fromDay, until FROM revenue_coverage WHERE creator_id = ?', [
    creatorId,
  ]);

/** The last day of which the period tells anything. */
export const lastDay = ({ until }: ToldPeriod) => localDay(Date.parse(until) - 1);

/**
 * Empties the period's days for the history to fill, and remembers that it has told them. Answers the day that isn't its
 * own: where it ends in the middle of a day, another one may have told more of that day already. Then this one comes
 * late, or from another device.
 */
export function beginToldPeriod(db: Writer, creatorId: number, period: ToldPeriod): string | undefined {
  const known = periodOf(db, creatorId);
  const last = lastDay(period);
  const endsWithin = localDay(Date.parse(period.until)) === last;
  const toldFurther =
    known && endsWithin && known.until > period.until && known.fromDay <= last ? last : undefined;
  db.run(
    `DELETE FROM daily_stats
     WHERE creator_id = ? AND currency = 'USD' AND day >= ? AND day <= ? AND day IS NOT ?`,
    [creatorId, period.fromDay, last, toldFurther ?? null],
  );
  const meets =
    known &&
    period.fromDay <= localDay(Date.parse(known.until)) &&
    known.fromDay <= localDay(Date.parse(period.until));
  // Of two periods with a gap between them the later one is worth more.
  if (known && !meets && known.until > period.until) return toldFurther;
  const [fromDay, until] = meets
    ? [[known.fromDay, period.fromDay].sort()[0]!, [known.until, period.until].sort()[1]!]
    : [period.fromDay, period.until];
  db.run('INSERT OR REPLACE INTO revenue_coverage (creator_id, from_day, until) VALUES (?, ?, ?)', [
    creatorId,
    fromDay,
    until,
  ]);
  return toldFurther;
}

export function hasToldInstant(db: Reader, creatorId: number, instant: string): boolean {
  const period = periodOf(db, creatorId);
  const time = parseInstant(instant);
  return period !== undefined && localDay(time) >= period.fromDay && time <= Date.parse(period.until);
}

/** Whether the history has told anything of the time from the day on. */
export function hasToldSince(db: Reader, creatorId: number, day: string): boolean {
  const period = periodOf(db, creatorId);
  return period !== undefined && lastDay(period) >= day;
}

/** Whether the history has told the day from its beginning to its end. */
export function hasToldDay(db: Reader, creatorId: number, day: string): boolean {
  const period = periodOf(db, creatorId);
  return period !== undefined && day >= period.fromDay && day < localDay(Date.parse(period.until));
}

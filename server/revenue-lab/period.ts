import type { Reader } from '../store/database.ts';

/** A reader of one creator's rows since the report's start. */
export interface CreatorPeriod {
  /** Runs a query that binds `@creatorId`, `@from` and `@fromDay`. */
  all<Row>(sql: string): Row[];
}

export function creatorPeriod(db: Reader, creatorId: number, start: number): CreatorPeriod {
  const from = new Date(start).toISOString();
  const params = { creatorId, from, fromDay: from.slice(0, 10) };
  return { all: (sql) => db.all(sql, params) };
}

/**
 * The condition that a stored time lies in the period. Times are stored in two text forms; both begin with the UTC
 * day, by which an index cuts the history down.
 */
export const sinceStart = (column: string): string =>
  `${column} >= @fromDay AND julianday(${column}) >= julianday(@from)`;

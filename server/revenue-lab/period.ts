import { toNullableInt } from '../base/values.ts';
import type { Scope } from '../auth/scope.ts';

/** Whose offers and sales a report covers, and since when. */
export interface Period {
  days: number;
  params: {
    agencyId: number;
    /** Null for all of the agency's creators, paused ones too: what they sold is as true. */
    creatorId: number | null;
    from: string;
    fromDay: string;
  };
}

export function reportPeriod(agencyId: number, scope: Scope, days: number, now: number): Period {
  const from = new Date(now - days * 86_400_000).toISOString();
  return { days, params: { agencyId, creatorId: toNullableInt(scope), from, fromDay: from.slice(0, 10) } };
}

/**
 * The condition that a stored time lies in the period. Times are stored in two text forms; both begin with the UTC
 * day, by which an index cuts the history down.
 */
export const sinceStart = (column: string): string =>
  `${column} >= @fromDay AND julianday(${column}) >= julianday(@from)`;

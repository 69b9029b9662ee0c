import type { Scope } from '../auth/scope.ts';
import type { Reader } from '../store/database.ts';
import type { FanRow } from '../store/rows.ts';
import { creatorWhere, scopeParams } from './fan-reads.ts';

const hour = 3_600_000;

/** Each list's fans and their order. Times are compared as instants, in the one form that fan_activity keeps. */
const smartListQueries = {
  whales: 'f.total_spend_cents >= 50000 ORDER BY f.total_spend_cents DESC',
  vip: 'f.total_spend_cents >= 10000 ORDER BY f.total_spend_cents DESC',
  cold: 'a.contact_at < @threeDaysAgo ORDER BY f.total_spend_cents DESC',
  newFans: `f.created_at >= substr(@weekAgo, 1, 10) AND julianday(f.created_at) > julianday(@weekAgo)
    ORDER BY julianday(f.created_at) DESC`,
  needsFollowUp: 'a.last_purchase_at < @dayAgo ORDER BY a.last_purchase_at',
};

export type SmartLists = Record<keyof typeof smartListQueries, FanRow[]>;

/** The fans of a scope who deserve attention: big spenders, silent ones, new ones, and buyers to thank. */
export function smartLists(db: Reader, scope: Scope, agencyId: number, now: number): SmartLists {
  const before = (ms: number) => new Date(now - ms).toISOString();
  const params = {
    ...scopeParams(scope, agencyId),
    dayAgo: before(24 * hour),
    threeDaysAgo: before(72 * hour),
    weekAgo: before(7 * 24 * hour),
  };
  const lists = Object.entries(smartListQueries).map(([name, condition]) => [
    name,
    db.all<FanRow>(
      `SELECT f.* FROM fans f JOIN fan_activity a ON a.fan_id = f.id
       WHERE ${creatorWhere(scope, 'a.creator_id')} AND ${condition}, f.id`,
      params,
    ),
  ]);
  return Object.fromEntries(lists) as SmartLists;
}

import type { SmartList } from '../../../shared/dashboard.ts';
import { creatorWhere, type Scope, scopeParams } from '../../auth/scope.ts';
import type { Reader } from '../../store/database.ts';
import type { FanRow } from '../../store/rows.ts';

const hour = 3_600_000;
/** More than anybody looks through at once; the counts tell how many there are. */
const listedFans = 100;

/**
 * The fans of a scope who deserve attention: big spenders, silent ones, new ones, and buyers to thank. They go out with
 * every push, and at a big agency most fans are silent, so each list holds its first fans and `smartListCounts` its length.
 */
export function smartLists(
  db: Reader,
  scope: Scope,
  agencyId: number,
  now: number,
): { smartLists: Record<SmartList, FanRow[]>; smartListCounts: Record<SmartList, number> } {
  const before = (ms: number) => new Date(now - ms).toISOString();
  const params = {
    ...scopeParams(scope, agencyId),
    dayAgo: before(24 * hour),
    threeDaysAgo: before(72 * hour),
    weekAgo: before(7 * 24 * hour),
    listedFans,
  };
  const inScope = creatorWhere(scope);
  // The first ids come from an index alone, and only their fans are read.
  const first = (ids: string) =>
    db.all<FanRow>(
      `SELECT f.* FROM json_each((SELECT json_group_array(id) FROM (${ids} LIMIT @listedFans))) listed
       CROSS JOIN fans f ON f.id = listed.value ORDER BY listed.key`,
      params,
    );
  const spenders = (cents: number) => `fans WHERE ${inScope} AND total_spend_cents >= ${cents}`;
  const bySpend = 'total_spend_cents DESC, updated_at DESC, id';
  // Both text forms of a time begin with its day, which is as far as the index can compare them.
  const newcomers = `fans WHERE ${inScope} AND created_at >= substr(@weekAgo, 1, 10)
    AND julianday(created_at) > julianday(@weekAgo)`;
  const buyers = `fan_activity WHERE ${inScope} AND last_purchase_at`;
  return {
    smartLists: {
      whales: first(`SELECT id FROM ${spenders(50_000)} ORDER BY ${bySpend}`),
      vip: first(`SELECT id FROM ${spenders(10_000)} ORDER BY ${bySpend}`),
      cold: first(
        `SELECT id FROM fans WHERE ${inScope}
           AND (SELECT contact_at FROM fan_activity WHERE fan_id = fans.id) < @threeDaysAgo ORDER BY ${bySpend}`,
      ),
      newFans: first(`SELECT id FROM ${newcomers} ORDER BY julianday(created_at) DESC, id`),
      needsFollowUp: first(`SELECT fan_id AS id FROM ${buyers} < @dayAgo ORDER BY last_purchase_at, fan_id`),
    },
    // Where a list takes in nearly everybody, those who are not on it are counted.
    smartListCounts: db.get<Record<SmartList, number>>(
      `SELECT
         (SELECT COUNT(*) FROM ${spenders(50_000)}) AS whales,
         (SELECT COUNT(*) FROM ${spenders(10_000)}) AS vip,
         (SELECT COALESCE(SUM(fan_count), 0) FROM fan_totals WHERE ${inScope})
           - (SELECT COUNT(*) FROM fan_activity WHERE ${inScope} AND contact_at >= @threeDaysAgo) AS cold,
         (SELECT COUNT(*) FROM ${newcomers}) AS newFans,
         (SELECT COUNT(*) FROM ${buyers} < @dayAgo) AS needsFollowUp`,
      params,
    )!,
  };
}

import type { Clock } from '../base/clock.ts';
import type { Log } from '../base/log.ts';
import type { Writer } from './database.ts';
import type { CreatorRow } from './rows.ts';

/**
 * A month's total that was once stored on its first day, recognised by later rows of the same month. Counted beside
 * those, it would double the month. An index holds the rows that meet the first three conditions.
 */
const monthAnchor = `(
  substr(daily_stats.day, 9, 2) = '01'
  AND daily_stats.total_cents > 0
  AND daily_stats.subscription_cents = 0 AND daily_stats.media_cents = 0 AND daily_stats.tip_cents = 0
  AND daily_stats.live_cents = 0 AND daily_stats.locked_text_cents = 0 AND daily_stats.adjusted_cents = 0
  AND EXISTS (
    SELECT 1 FROM daily_stats newer
    WHERE newer.creator_id = daily_stats.creator_id
      AND newer.day > daily_stats.day
      AND newer.day < substr(daily_stats.day, 1, 7) || '.'
  )
)`;

/** Ends the WHERE clause of a query over `daily_stats` (under that name) and leaves month-anchor rows out. */
export const DAILY_STATS_TRANSACTION_ONLY = `AND NOT ${monthAnchor}`;

export function purgeMonthAnchorDailyStats(db: Writer): number {
  return db.run(`DELETE FROM daily_stats WHERE ${monthAnchor}`).changes;
}

type Candidate = Pick<CreatorRow, 'id' | 'agency_id' | 'lifetime_revenue_cents'>;

/**
 * A creator whose whole history equals another's in the same agency holds that creator's income. The first keeps it;
 * the copy is cleared, and its own next sync fills it again. Creators that earned nothing are alike without that.
 */
export function clearExactDuplicateCreatorStats(
  db: Writer,
  { clock, log }: { clock: Clock; log: Log },
): number {
  const creators = db.all<Candidate>(
    `SELECT id, agency_id, lifetime_revenue_cents FROM creators
     WHERE status IS NOT 'inactive' ORDER BY agency_id, id`,
  );
  // Equal histories end alike, so whole histories are read only where the newest rows agree.
  const suspects = groupBy(creators, (creator) => {
    const newest = history(db, creator.id, 4);
    return (
      newest.length === 4 && JSON.stringify([creator.agency_id, creator.lifetime_revenue_cents ?? 0, newest])
    );
  }).filter((group) => group.length > 1);
  const copies = suspects.flatMap((group) =>
    groupBy(group, (creator) => {
      const rows = history(db, creator.id, -1);
      return rows.some(({ amounts }) => /[1-9]/.test(amounts)) && JSON.stringify(rows);
    }).flatMap(([, ...later]) => later),
  );
  for (const { id } of copies) {
    db.transaction(() => {
      db.run('DELETE FROM daily_stats WHERE creator_id = ?', [id]);
      db.run('DELETE FROM revenue_events WHERE creator_id = ?', [id]);
      // Or the next sync would take those days for read.
      db.run('DELETE FROM revenue_coverage WHERE creator_id = ?', [id]);
      db.run(
        `UPDATE creators SET lifetime_revenue_cents = 0, lifetime_gross_cents = NULL, lifetime_synced_at = NULL, last_sync_at = NULL,
           updated_at = ? WHERE id = ?`,
        [clock.now(), id],
      );
    });
  }
  if (copies.length)
    log.warn(`[dovra] cleared ${copies.length} duplicated creator revenue history record(s)`);
  return copies.length;
}

/** A creator's days, newest first; all of them for a limit of -1. */
const history = (db: Writer, creatorId: number, limit: number) =>
  db.all<{ day: string; currency: string; amounts: string }>(
    `SELECT day, currency, concat_ws(' ', total_cents, subscription_cents, media_cents, tip_cents, live_cents,
       locked_text_cents, adjusted_cents) AS amounts
     FROM daily_stats WHERE creator_id = ? ORDER BY day DESC, currency DESC LIMIT ?`,
    [creatorId, limit],
  );

/** The items in groups of equal key, in order; those with the key `false` are left out. */
function groupBy<Item>(items: Item[], key: (item: Item) => string | false): Item[][] {
  const groups = new Map<string, Item[]>();
  for (const item of items) {
    const name = key(item);
    if (name !== false) groups.set(name, [...(groups.get(name) ?? []), item]);
  }
  return [...groups.values()];
}

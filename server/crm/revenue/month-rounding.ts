import { monthOf } from '../../../shared/calendar.ts';
import type { Writer } from '../../store/database.ts';
import { type Bucket, bucketOf } from '../../store/revenue-buckets.ts';
import type { DailyStatRow } from '../../store/rows.ts';

const buckets: readonly Bucket[] = Object.values(bucketOf);

/**
 * Fansly counts thousandths of a dollar. Each day rounded alone, a month would be some cents off, so it is the running
 * sum that is rounded: a day's cents are what that has grown by. Does so for the months that hold the days.
 */
export function roundMonths(db: Writer, creatorId: number, days: readonly string[]): void {
  for (const monthStart of new Set(days.map((day) => monthOf(day).monthStart))) {
    const rows = db.all<DailyStatRow>(
      `SELECT * FROM daily_stats
       WHERE creator_id = ? AND currency = 'USD' AND day >= ? AND day < ? ORDER BY day`,
      [creatorId, monthStart, monthOf(monthStart).monthEnd],
    );
    let units = 0;
    let cents = 0;
    for (const row of rows) {
      const dayUnits = row.total_cents * 10 + row.remainder;
      units += dayUnits;
      const dayCents = Math.round(units / 10) - cents;
      cents += dayCents;
      const { largest, share } = missingShare(row, dayCents);
      if (dayCents === row.total_cents && share === 0) continue;
      db.run(
        `UPDATE daily_stats SET total_cents = ?, remainder = ?, ${largest} = ${largest} + ? WHERE id = ?`,
        [dayCents, dayUnits - dayCents * 10, share, row.id],
      );
    }
  }
}

/** The kinds of income were rounded alone as well. What they lack by more than that has no kind that is known. */
function missingShare(row: DailyStatRow, dayCents: number): { largest: Bucket; share: number } {
  const largest = buckets.reduce((best, bucket) => (row[bucket] > row[best] ? bucket : best));
  const missing = dayCents - buckets.reduce((sum, bucket) => sum + row[bucket], 0);
  return { largest, share: row[largest] > 0 && Math.abs(missing) <= buckets.length ? missing : 0 };
}

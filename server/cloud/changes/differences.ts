/*
 * Compares this device's rows with an incoming copy in two ways. Rows of the followed tables that
 * are missing or different there are returned as changes, while sales and days of income are
 * written to a table of bookings on the way. The comparison starts from the rows here, so a row
 * that only the copy has yields nothing.
 */
import { safeJson, safeJsonArray } from '../../base/values.ts';
import type { StoredReports } from '../../store/booking.ts';
import type { Writer } from '../../store/database.ts';
import type { Incoming } from '../copy/hydrate.ts';
import { type FollowedTable, type Row, agencyOf, assignments, rowAsJson } from './followed-tables.ts';
import type { Change } from './make-again.ts';

/**
 * What was changed here while nobody noted it, as an older build leaves it: whatever the incoming copy doesn't hold just
 * so may have been. Money that the copy lacks is noted to be booked again.
 */
export function readDifferences(
  deps: { db: Writer; tables: readonly FollowedTable[]; storedReports: StoredReports },
  agencyId: number,
  incoming: Incoming,
): Change[] {
  const { db, storedReports } = deps;
  noteSales();
  noteDays();
  return deps.tables
    .filter(({ name }) => name !== assignments)
    .flatMap(({ name, names, key, changeable }) => {
      // The preview's address never travels.
      const compared = [...key, ...changeable].filter((column) => column !== 'local_path');
      return db
        .all<{ now: string }>(`SELECT ${rowAsJson('own', names)} AS now ${differing(name, compared)}`, [
          agencyId,
        ])
        .map(({ now }) => ({ table: name, now: safeJson(now) as Row, isUnfollowed: true }));
    });

  // The key is compared along with the values, so two different rows that got the same rowid count
  // as a difference. IS NOT treats two nulls as equal and a null beside a value as different,
  // where <> would give null and lose the row. The single placeholder takes the agency's id.
  function differing(name: string, compared: readonly string[]): string {
    const values = (row: string) => compared.map((column) => `${row}.${column}`).join(', ');
    return `FROM main.${name} own LEFT JOIN ${incoming.name(name)} there ON there.rowid = own.rowid
      WHERE ${agencyOf(db, name, 'own')} = ? AND (there.rowid IS NULL OR (${values('own')}) IS NOT (${values('there')}))`;
  }

  function noteBooking(
    creatorId: number,
    { booking, input }: ReturnType<StoredReports['event']>,
    eventId: number | null = null,
  ): void {
    db.run('INSERT INTO own_bookings (agency_id, creator_id, name, input, event_id) VALUES (?, ?, ?, ?, ?)', [
      agencyId,
      creatorId,
      booking.name,
      JSON.stringify(input),
      eventId,
    ]);
  }

  function noteSales(): void {
    const sales = db.all<{ id: number; creator_id: number }>(
      `SELECT own.id, own.creator_id ${differing('events', ['creator_id', 'source_hash'])} ORDER BY own.id`,
      [agencyId],
    );
    for (const { id, creator_id } of sales) noteBooking(creator_id, storedReports.event(id), id);
  }

  /** Of a day that both have, Fansly tells the income again. */
  function noteDays(): void {
    // One booking per creator gathers the days that the copy lacks: with days 1 to 3 here and 1
    // and 2 there, only the third is listed. Amounts aren't compared. A creator with the same id
    // but another creation time is somebody else, so all of that creator's days count as lacking.
    const days = db.all<{ creator_id: number; ids: string }>(
      `SELECT creator_id, json_group_array(own.id) AS ids
       FROM main.daily_stats own JOIN main.creators c ON c.id = own.creator_id
       WHERE c.agency_id = ? AND NOT EXISTS (
         SELECT 1 FROM ${incoming.name('daily_stats')} there JOIN ${incoming.name('creators')} t ON t.id = there.creator_id
         WHERE t.id = c.id AND t.created_at = c.created_at AND there.day = own.day AND there.currency = own.currency)
       GROUP BY creator_id`,
      [agencyId],
    );
    for (const { creator_id, ids } of days) {
      noteBooking(creator_id, storedReports.days(safeJsonArray(ids) as number[]));
    }
  }
}

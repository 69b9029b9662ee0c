import { safeJson } from '../../base/values.ts';
import type { Book, Booking } from '../../store/booking.ts';
import type { Store } from '../../store/database.ts';
import { columns } from '../../store/schema.ts';
import { desktopStateTables } from '../copy/tables.ts';
import { type FollowedTable, type Row, agencyOf, isIncidental, rowAsJson } from './followed-tables.ts';
import { type Change, eventIdOf } from './make-again.ts';
import { createOwnTriggers } from './triggers.ts';

/** Ids of rows that are added after a load begin somewhere within this distance, or two devices would give out the same. */
const idDistance = 2 ** 24;
export type OwnNotes = ReturnType<typeof createOwnNotes>;

/** What leads from one state of a row to another. */
export function changesBetween({ name, key }: FollowedTable, before?: Row, now?: Row): Change[] {
  // Where rows have no ids of their own, a new one may have got the number of a deleted one.
  const isAnother = before && now && key.some((column) => before[column] !== now[column]);
  return isAnother
    ? [
        { table: name, before },
        { table: name, now },
      ]
    : [{ table: name, before, now }];
}

/** Notes what is changed here, until the cloud has it. */
export function createOwnNotes(db: Store, tables: readonly FollowedTable[]) {
  const numbered = desktopStateTables
    .map(([, name]) => name)
    .filter((name) => columns(db, name).includes('id'));
  // Counts what bookings have written.
  db.exec('CREATE TEMP TABLE own_written (times INTEGER); INSERT INTO own_written VALUES (0)');
  // Rows with changes worth an upload since `takeTouched` was last called, but for new ones with ids.
  db.exec('CREATE TEMP TABLE own_touched (name TEXT, id INTEGER, PRIMARY KEY (name, id)) WITHOUT ROWID');
  let takenIds = new Map<string, number>();
  const triggers = createOwnTriggers(db, tables);

  const written = () => db.value<number>('SELECT times FROM own_written');

  const book: Book = (booking, creatorId, input) =>
    db.transaction(() => {
      const before = written();
      const result = booking.work(db, creatorId, input);
      // Chats and Fansly's lists tell the same sales again and again.
      if (written() !== before) noteBooking(booking, creatorId, input, eventIdOf(result));
      return result;
    });

  function noteBooking<Input extends object>(
    booking: Booking<Input>,
    creatorId: number,
    input: Input,
    eventId: number | null,
  ): void {
    let noted = input;
    // Income is read again every few minutes, and the cloud may be away for days.
    if (booking.together) {
      const earlier = db.all<{ id: number; input: string }>(
        'SELECT id, input FROM own_bookings WHERE creator_id = ? AND name = ? AND event_id IS ?',
        [creatorId, booking.name, eventId],
      );
      for (const { id, input: text } of earlier) {
        const both = booking.together(noted, safeJson(text) as Input);
        if (!both) continue;
        noted = both;
        db.run('DELETE FROM own_bookings WHERE id = ?', [id]);
      }
    }
    db.run(
      `INSERT INTO own_bookings (agency_id, creator_id, name, input, event_id)
       SELECT agency_id, id, @name, @input, @eventId FROM creators
       WHERE id = @creatorId AND agency_id IN (SELECT agency_id FROM cloud_revisions)`,
      { creatorId, name: booking.name, input: JSON.stringify(noted), eventId },
    );
  }

  /** The changed rows of one table, or of those of them with these ids. */
  function readRows(
    agencyId: number,
    table: FollowedTable,
    ids?: readonly number[],
  ): { id: number; changes: Change[] }[] {
    const { name, names, isNumbered } = table;
    const now = rowAsJson('own', names);
    const firstId = isNumbered
      ? (db.value<number>('SELECT own FROM own_first_ids WHERE agency_id = ? AND table_name = ?', [
          agencyId,
          name,
        ]) ?? 0)
      : Number.MAX_SAFE_INTEGER;
    const among = (column: string) => (ids ? `AND ${column} IN (SELECT value FROM json_each(@ids))` : '');
    const params = { agencyId, name, firstId, ids: ids ? JSON.stringify(ids) : null };
    const noted = db.all<{ id: number; before: string | null; now: string | null }>(
      // Of several notes on a row that of the earliest save is the oldest.
      `SELECT row_id AS id, before, MIN(CASE is_sent WHEN 0 THEN ${Number.MAX_SAFE_INTEGER} ELSE is_sent END), (SELECT ${now} FROM ${name} own WHERE own.rowid = row_id) AS now
       FROM own_changes WHERE agency_id = @agencyId AND table_name = @name AND row_id <= @firstId ${among('row_id')}
       GROUP BY row_id`,
      params,
    );
    const added = db.all<{ id: number; now: string }>(
      `SELECT own.rowid AS id, ${now} AS now FROM ${name} own
       WHERE own.rowid > @firstId ${among('own.rowid')} AND ${agencyOf(db, name, 'own')} = @agencyId`,
      params,
    );
    return [...noted, ...added.map((row) => ({ ...row, before: null }))].map((noted) => {
      const before = noted.before === null ? undefined : (safeJson(noted.before) as Row);
      const now = noted.now === null ? undefined : (safeJson(noted.now) as Row);
      return { id: noted.id, changes: changesBetween(table, before, now) };
    });
  }

  const readChanges = (agencyId: number): Change[] =>
    tables.flatMap((table) => readRows(agencyId, table).flatMap(({ changes }) => changes));

  /** The same when they have been lying here. A row's first note after a save tells what that save took along. */
  const readKeptChanges = (agencyId: number): Change[] =>
    tables.flatMap((table) =>
      readRows(agencyId, table).flatMap(({ id, changes }) => {
        const sent = db
          .all<{ before: string }>(
            'SELECT before FROM own_changes WHERE table_name = ? AND row_id = ? AND before IS NOT NULL',
            [table.name, id],
          )
          .map(({ before }) => safeJson(before) as Row);
        return changes.map((change) => ({ ...change, isKept: true, sent }));
      }),
    );

  const lastIds = () =>
    new Map(
      db
        .all<{ name: string; seq: number }>('SELECT name, seq FROM sqlite_sequence')
        .map(({ name, seq }) => [name, seq]),
    );

  /** The ids of all rows that were changed since the last call, by table. */
  function takeTouched(): Map<string, number[]> {
    const touched = new Map<string, number[]>();
    const add = ({ name, id }: { name: string; id: number }) => {
      const ids = touched.get(name);
      if (ids) ids.push(id);
      else touched.set(name, [id]);
    };
    db.all<{ name: string; id: number }>('SELECT name, id FROM own_touched').forEach(add);
    if (touched.size) db.run('DELETE FROM own_touched');
    const ids = lastIds();
    for (const [name, lastId] of ids) {
      const since = takenIds.get(name) ?? 0;
      const isKept = name === 'own_bookings' || tables.some((table) => table.name === name);
      if (lastId <= since || !isKept || isIncidental(name)) continue;
      db.all<{ name: string; id: number }>(`SELECT '${name}' AS name, id FROM ${name} WHERE id > ?`, [
        since,
      ]).forEach(add);
    }
    takenIds = ids;
    return touched;
  }

  const lastId = (name: string) =>
    db.value<number>('SELECT seq FROM sqlite_sequence WHERE name = ?', [name]) ?? 0;

  /** The ids that follow are far from those that any other machine gives out. */
  function moveIds(agencyId: number): void {
    for (const name of numbered) {
      db.run('DELETE FROM sqlite_sequence WHERE name = ?', [name]);
      db.run(
        `INSERT INTO sqlite_sequence (name, seq)
         SELECT '${name}', COALESCE(MAX(id), 0) + abs(random() % ${idDistance}) FROM ${name}`,
      );
      db.run('INSERT OR REPLACE INTO own_first_ids (agency_id, table_name, own, saved) VALUES (?, ?, ?, ?)', [
        agencyId,
        name,
        lastId(name),
        lastId(name),
      ]);
    }
    db.run('DELETE FROM own_touched');
    takenIds = lastIds();
    sentIds.clear();
  }

  /** Whether there is a row of the agency that was added since. Other agencies' rows take their ids from the same numbers. */
  const hasAdded = (since: 'own' | 'saved', among: readonly string[] = numbered) =>
    among
      .filter((name) => !isIncidental(name))
      .map(
        (name) => `EXISTS (SELECT 1 FROM ${name} own
          WHERE own.id > (SELECT ${since} FROM own_first_ids WHERE agency_id = @agencyId AND table_name = '${name}')
            AND ${agencyOf(db, name, 'own')} = @agencyId)`,
      )
      .join(' OR ');
  const anything = `EXISTS (SELECT 1 FROM own_changes_left WHERE agency_id = @agencyId)
    OR EXISTS (SELECT 1 FROM own_changes WHERE agency_id = @agencyId AND NOT is_incidental`;
  const hasAny = `SELECT ${anything}) OR ${hasAdded('own')}
    OR EXISTS (SELECT 1 FROM cloud_revisions WHERE agency_id = @agencyId AND NOT is_followed)`;
  const hasNew = `SELECT ${anything} AND NOT is_sent) OR ${hasAdded('saved')}`;

  /** The last ids that each save has taken along, by its number. */
  const sentIds = new Map<number, Map<string, number>>();

  /** A save takes up all that has been changed. */
  function markSent(agencyId: number, number: number): void {
    db.transaction(() => {
      for (const notes of ['own_changes', 'own_bookings'])
        db.run(`UPDATE ${notes} SET is_sent = ? WHERE is_sent = 0 AND agency_id = ?`, [number, agencyId]);
      for (const name of numbered) {
        db.run(
          `INSERT INTO own_first_ids (agency_id, table_name, saved) VALUES (?, ?, ?)
           ON CONFLICT DO UPDATE SET saved = excluded.saved`,
          [agencyId, name, lastId(name)],
        );
      }
    });
    sentIds.set(number, lastIds());
  }

  /** The cloud has taken that save, and with it all that earlier ones have sent. */
  function forgetSent(agencyId: number, number: number): void {
    const ids = sentIds.get(number);
    // What has come from the cloud since has put everything in another order.
    if (!ids) return;
    for (const notes of ['own_changes', 'own_bookings'])
      db.run(`DELETE FROM ${notes} WHERE is_sent BETWEEN 1 AND ? AND agency_id = ?`, [number, agencyId]);
    for (const name of numbered) {
      db.run('UPDATE own_first_ids SET own = ? WHERE agency_id = ? AND table_name = ?', [
        ids.get(name) ?? 0,
        agencyId,
        name,
      ]);
    }
    db.run('UPDATE cloud_revisions SET is_followed = 1 WHERE agency_id = ?', [agencyId]);
    for (const earlier of sentIds.keys()) if (earlier <= number) sentIds.delete(earlier);
  }

  return {
    book,
    /** Rises whenever a booking finds something new. */
    written,
    ...triggers,
    readRows,
    readChanges,
    readKeptChanges,
    takeTouched,
    moveIds,
    /** Whether anything was changed here that the cloud doesn't have, as far as is known. */
    has: (agencyId: number): boolean => db.value<number>(hasAny, { agencyId }) === 1,
    /** The same, without what the save under way takes along. */
    hasUnsent: (agencyId: number): boolean => db.value<number>(hasNew, { agencyId }) === 1,
    /** The same as `has`, of one table with ids. */
    hasIn: (agencyId: number, name: string): boolean =>
      db.value<number>(`SELECT ${anything} AND table_name = @name) OR ${hasAdded('own', [name])}`, {
        agencyId,
        name,
      }) === 1,
    /** Something else than rows that were written here is worth an upload. */
    add: (agencyId: number): void =>
      void db.run(
        `INSERT INTO own_changes (agency_id, table_name, row_id) VALUES (?, '', 0)
         ON CONFLICT DO UPDATE SET agency_id = excluded.agency_id`,
        [agencyId],
      ),
    markSent,
    forgetSent,
  };
}

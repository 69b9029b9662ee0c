import { recordOf, safeJson } from '../../base/values.ts';
import type { Reader, Store, Value } from '../../store/database.ts';
import { type FollowedTable, type Row, assignments, followedTables } from './followed-tables.ts';
import type { LeftPiece, Piece } from './journal.ts';
import type { Change } from './make-again.ts';
import { type OwnNotes, changesBetween } from './notes.ts';

/** What was changed here and isn't in the cloud, in a form that outlasts the tables. */
export interface LeftWork {
  changes: Change[];
  /** The fans that changed rows belong to. */
  fans: Row[];
  bookings: Row[];
  /** Who may work with whom, by e-mail address. The assignments follow from it. */
  access: Row[];
}

/** By table, the ids of its written rows. */
export type Touched = ReadonlyMap<string, readonly number[]>;

export function createReadLeftWork(
  { db, readFans }: { db: Store; readFans: (changes: readonly Change[]) => Row[] },
  tables: readonly FollowedTable[],
  notes: Pick<OwnNotes, 'readRows'>,
) {
  /** All of it, or the state of what was touched. */
  return function readLeftWork(agencyId: number, touched?: Touched): Piece[] {
    const pieces: Piece[] = [];
    const add = <Kind extends keyof LeftWork>(kind: Kind, table: string, id: Value, work?: LeftWork[Kind]) =>
      pieces.push({ key: `${table} ${id}`, work: work && { [kind]: work } });

    const changed: Change[] = [];
    for (const table of tables) {
      const ids = touched?.get(table.name);
      if (table.name === assignments || (touched && !ids)) continue;
      const rows = notes.readRows(agencyId, table, ids);
      const left = new Set(rows.map(({ id }) => id));
      for (const id of ids ?? []) if (!left.has(id)) add('changes', table.name, id);
      for (const { id, changes } of rows) {
        add('changes', table.name, id, changes);
        changed.push(...changes);
      }
    }
    for (const fan of readFans(changed)) add('fans', 'of fans', fan.id!, [fan]);

    const among = (table: string) => (touched ? JSON.stringify(touched.get(table) ?? []) : null);
    const bookings = db.all<Row>(
      `SELECT * FROM own_bookings
       WHERE agency_id = @agencyId AND (@ids IS NULL OR id IN (SELECT value FROM json_each(@ids)))`,
      { agencyId, ids: among('own_bookings') },
    );
    for (const booking of bookings) add('bookings', 'own_bookings', booking.id!, [booking]);
    // What was merged into another device's copy isn't noted row by row. Of the whole record only what is later counts.
    const access = db.all<Row>(
      `SELECT a.rowid AS row_id, a.* FROM creator_access a WHERE EXISTS (
         SELECT 1 FROM own_changes WHERE agency_id = @agencyId
           AND (table_name = 'creator_access' AND row_id = a.rowid OR table_name = ''))
       AND (@ids IS NULL OR rowid IN (SELECT value FROM json_each(@ids)))`,
      { agencyId, ids: among('creator_access') },
    );
    for (const { row_id, ...row } of access) add('access', 'creator_access', row_id!, [row]);
    return pieces;
  };
}

/** Puts the pieces together again. Agencies and people have other ids after each start, so they get those of this one. */
export function toLeftWork(db: Reader, agencyId: number, pieces: readonly LeftPiece[]): LeftWork {
  const left: LeftWork = { changes: [], fans: [], bookings: [], access: [] };
  const tables = followedTables(db);
  for (const piece of pieces) {
    const { fans = [], bookings = [], access = [] } = piece.work as Partial<LeftWork>;
    for (const { table, before, now } of changesOf(tables, piece)) {
      // Older builds have kept these too. They name people by their ids.
      if (table === assignments) continue;
      left.changes.push({
        table,
        before: before && ofThisRun(before),
        now: now && ofThisRun(now),
        isKept: true,
      });
    }
    left.fans.push(...fans);
    for (const booking of bookings) {
      const input = JSON.stringify({ ...recordOf(safeJson(booking.input)), agencyId });
      left.bookings.push({ ...ofThisRun(booking), input });
    }
    left.access.push(...access);
  }
  return left;

  function ofThisRun(kept: Row): Row {
    const row = { ...kept };
    if ('agency_id' in kept) row.agency_id = agencyId;
    if (kept.crm_avatar_agency_id && kept.crm_avatar_agency_id === kept.agency_id)
      row.crm_avatar_agency_id = agencyId;
    if (kept.author_email)
      row.author_user_id =
        db.value<number>('SELECT id FROM users WHERE email = ?', [kept.author_email]) ?? null;
    return row;
  }
}

/** A row that a save without an answer has brought to the cloud counts from there, or that would pass for others' work. */
function changesOf(tables: readonly FollowedTable[], { work, arrived = {} }: LeftPiece): Change[] {
  const { changes = [] } = work as Partial<LeftWork>;
  const saved = (arrived as Partial<LeftWork>).changes?.at(-1);
  const table = tables.find(({ name }) => name === saved?.table);
  return table ? changesBetween(table, saved?.now, changes.at(-1)?.now) : changes;
}

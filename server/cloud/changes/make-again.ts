import { errorMessage } from '../../base/errors.ts';
import type { Log } from '../../base/log.ts';
import { recordOf, safeJson, safeJsonArray, toNullableInt, toText } from '../../base/values.ts';
import type { Booking } from '../../store/booking.ts';
import type { Store, Value, Writer } from '../../store/database.ts';
import { listsOfIds } from '../copy/tables.ts';
import { drafts, findPlace, isSettledThere, isUnsent } from './drafts.ts';
import { type FollowedTable, type Row, assignments, isIncidental } from './followed-tables.ts';
import { givesWay, isWorkedOn } from './giving-way.ts';

/** How to tell, where no key does, that another device has added the same. */
const same: Record<string, string> = {
  vault_items: 'creator_id = @creator_id AND fansly_media_id = @fansly_media_id AND album_id = @album_id',
  revenue_goals: 'agency_id = @agency_id AND creator_id IS @creator_id',
  // One message of the agent's that both have found in the chat. It doesn't offer the same twice within minutes.
  ppv_offers: `delivery_source = 'ondi' AND @delivery_source = 'ondi' AND fan_id = @fan_id
    AND script_id IS @script_id AND script_body = @script_body
    AND abs(julianday(sent_at) - julianday(@sent_at)) * 1440 < 10`,
  ppv_offer_media: 'offer_id = @offer_id AND position = @position',
};
/** The same for rows of which nobody knows whether they are new. Every agency begins with the same scripts. */
const alike: Record<string, string> = {
  scripts: 'agency_id = @agency_id AND title = @title AND body = @body AND creator_id IS @creator_id',
  ...same,
};
/** These name bookings' events, so they come after them. */
const afterBookings = drafts;

export interface Change {
  table: string;
  /** Absent when the row was added here. */
  before?: Row;
  /** Absent when it was deleted. */
  now?: Row;
  /** Nobody knows what the row was before, or whether there was one. */
  isUnfollowed?: boolean;
  /** It was left lying here, by a quit or a log-out, and gives way to what others have done since. */
  isKept?: boolean;
  /** What the row was in saves that got no answer. The copy may hold one of them. */
  sent?: Row[];
}

/** Ids there of the rows that the other device has too, by table and id here. */
type Ids = Map<string, number>;
const idThere = (ids: Ids, table: string, id: number) => ids.get(`${table} ${id}`) ?? id;

/** Makes an agency's changes and bookings again on top of the copy of another device that is in the tables now. */
export function createMakeAgain(deps: {
  db: Store;
  log: Log;
  tables: readonly FollowedTable[];
  bookings: readonly Booking[];
  written: () => number | undefined;
}) {
  const { db, tables, written } = deps;
  const fansTable = tables.find(({ name }) => name === 'fans')!;

  const attempt = (name: string, work: () => void) =>
    attemptOnCopy(deps, `A change to ${name} doesn't fit what another device has saved`, work);

  /** `fans` are those that the changed rows belong to. */
  return function makeAgain(agencyId: number, all: readonly Change[], fans: Map<Value, Row>): void {
    const isThere = (id: Value) => db.get('SELECT 1 FROM creators WHERE id = ?', [id]) !== undefined;
    const changes = all.filter(
      ({ table, now }) => table !== assignments || (now && !isThere(now.creator_id!)),
    );
    const ids: Ids = new Map();
    const changesTo = new Map(
      tables.map(({ name }) => [name, changes.filter(({ table }) => table === name)]),
    );
    const spared = new Set<string>();
    for (const table of tables) {
      const { name, isIt } = table;
      for (const change of changesTo.get(name) ?? []) {
        const { before, now, isKept } = change;
        // Only bookings delete fans, and find out for themselves whether there is anything to a fan.
        if (!before || now || name === 'fans') continue;
        attempt(name, () => {
          const there = isKept && db.get<Row>(`SELECT * FROM ${name} WHERE ${isIt}`, before);
          if (there && isWorkedOn(table, change, there)) spared.add(`${name} ${there.id as number}`);
          else
            db.run(`DELETE FROM ${name} WHERE ${isIt}${name === drafts ? ` AND ${isUnsent}` : ''}`, before);
        });
      }
    }
    for (const table of tables) {
      if (table.name === afterBookings) {
        countUses();
        bookAgain(agencyId, ids);
      }
      for (const change of changesTo.get(table.name) ?? [])
        attempt(table.name, () => putBack(agencyId, table, withLinksTo(spared, table, change), ids, fans));
    }
  };

  function putBack(
    agencyId: number,
    table: FollowedTable,
    change: Change,
    ids: Ids,
    fans: Map<Value, Row>,
  ): void {
    const { before, now, isUnfollowed, isKept } = change;
    if (!now) return;
    const { name } = table;
    // A column that the app has got since begins blank.
    const row = { ...table.blank, ...now };
    for (const { column, parent, required } of table.links) {
      if (row[column] === null) continue;
      row[column] = idThere(ids, parent, row[column] as number);
      if (db.get(`SELECT 1 FROM ${parent} WHERE id = ?`, [row[column]])) continue;
      const fan = parent === 'fans' && fans.get(row[column]);
      // There was nothing to the fan there, but here there is.
      if (fan) row[column] = add(agencyId, fansTable, fan).id!;
      // What belonged to a row that is deleted there went with it.
      else if (required) return;
      else row[column] = null;
    }
    const list = listsOfIds[name];
    if (list) {
      const listed = safeJsonArray(row[list.column]).map((id) => idThere(ids, list.parent, Number(id)));
      row[list.column] = JSON.stringify(listed);
    }
    let there = db.get<Row>(`SELECT * FROM ${name} WHERE ${table.isIt}`, before ?? row);
    if (name === drafts) {
      if (!before && !findPlace(db, row)) return;
      if ((before || there?.created_at === row.created_at) && isSettledThere(there, before ?? row, row))
        return;
    }
    if (!before) {
      const known = (isUnfollowed ? alike : same)[name];
      // As good as never: both devices gave out the same id.
      if (there && 'id' in row && !isSameRow(table, there, row, isUnfollowed)) row.id = null;
      there =
        (known && db.get<Row>(`SELECT * FROM ${name} WHERE ${known}`, row)) || add(agencyId, table, row);
    }
    if (!there) return;
    if ('id' in now) ids.set(`${name} ${now.id as number}`, there.id as number);
    const changed = isUnfollowed
      ? newerColumns(table, there, row)
      : table.changeable.filter((column) => column in now && now[column] !== (before ?? table.blank)[column]);
    const merged = { ...there };
    for (const column of changed) {
      if (isKept && givesWay(table, change, there, column)) continue;
      merged[column] = later(column, there[column]!, row[column]!);
    }
    if (changed.some((column) => merged[column] !== there[column])) db.run(table.change, merged);
  }

  /** Adds the row, or answers the one there that has a key of it. */
  function add(agencyId: number, { name, add, meet, isNumbered }: FollowedTable, row: Row): Row {
    const added = db.get<Row>(add, row);
    if (!added) return db.get<Row>(meet, row)!;
    if (isNumbered) {
      // Its id may be lower than those that tell what was added here.
      db.run(
        `INSERT INTO own_changes (agency_id, table_name, row_id, is_incidental) VALUES (?, ?, ?, ?)
         ON CONFLICT DO NOTHING`,
        [agencyId, name, added.id!, isIncidental(name)],
      );
    }
    return added;
  }

  /** An offer whose time of sending was put back is sent, and was a use of its script. */
  function countUses(): void {
    const isNew = `status = 'prepared' AND sent_at IS NOT NULL`;
    db.run(
      `UPDATE scripts SET use_count = use_count + uses
       FROM (SELECT script_id, COUNT(*) AS uses FROM ppv_offers WHERE ${isNew} GROUP BY script_id)
       WHERE id = script_id`,
    );
    db.run(`UPDATE ppv_offers SET status = 'sent' WHERE ${isNew}`);
  }

  function bookAgain(agencyId: number, ids: Ids): void {
    const booked = db.all<{ id: number; creator_id: number; name: string; input: string; event_id: number }>(
      'SELECT * FROM own_bookings WHERE agency_id = ? ORDER BY id',
      [agencyId],
    );
    for (const { id, creator_id, name, input, event_id } of booked) {
      attempt('the books', () => {
        const booking = deps.bookings.find((known) => known.name === name);
        if (!booking) throw new Error(`Nobody knows how to book ${name}`);
        const creatorId = idThere(ids, 'creators', creator_id);
        const before = written();
        const eventId = eventIdOf(booking.work(db, creatorId, safeJson(input)));
        if (eventId) ids.set(`events ${event_id}`, eventId);
        // The other device has booked it as well.
        if (written() === before) return void db.run('DELETE FROM own_bookings WHERE id = ?', [id]);
        db.run('UPDATE own_bookings SET creator_id = ?, event_id = ?, is_sent = 0 WHERE id = ?', [
          creatorId,
          eventId,
          id,
        ]);
      });
    }
  }
}

/** Does all of the work or nothing of it. What fails doesn't keep the rest from being done. */
export function attemptOnCopy(
  { db, log }: { db: Writer; log: Log },
  complaint: string,
  work: () => void,
): void {
  try {
    db.transaction(work);
  } catch (error) {
    if (isOfDisk(error)) throw error;
    log.warn(`${complaint}: ${errorMessage(error)}`);
  }
}

/** Nothing is wrong with the change then, and a later try may succeed. */
const isOfDisk = (error: unknown) =>
  /^SQLITE_(FULL|IOERR|NOMEM|BUSY|LOCKED|READONLY|CANTOPEN)/.test(toText(recordOf(error).code));

export const eventIdOf = (result: unknown) => toNullableInt(recordOf(recordOf(result).event).id);

/** Deleting a row has emptied the links to it. Where it stays, by table and id, so do they. */
function withLinksTo(spared: ReadonlySet<string>, { links }: FollowedTable, change: Change): Change {
  const { before, now } = change;
  if (!spared.size || !before || !now) return change;
  const restored = { ...now };
  for (const { column, parent } of links) {
    if (spared.has(`${parent} ${before[column] as number}`)) restored[column] ??= before[column]!;
  }
  return { ...change, now: restored };
}

/** Times only go forward. */
const later = (column: string, there: Value, here: Value): Value =>
  column.endsWith('_at') && there !== null && here !== null && there > here ? there : here;

/** Whether two rows of one id are one. */
function isSameRow(
  { name, changeable }: FollowedTable,
  there: Row,
  here: Row,
  isUnfollowed = false,
): boolean {
  if (there.created_at !== here.created_at) return false;
  if (!isUnfollowed || 'updated_at' in here) return true;
  // Nothing tells which of two texts is the newer one, so both stay.
  return (
    ('created_at' in here && name !== 'scripts') ||
    changeable.every((column) => there[column] === here[column])
  );
}

/** Where nobody knows what was changed here, the row that was written last counts, and what the other leaves open. */
function newerColumns({ changeable, blank }: FollowedTable, there: Row, here: Row): string[] {
  if ('updated_at' in here && here.updated_at! > there.updated_at!) return changeable;
  return changeable.filter((column) => there[column] === blank[column]);
}

import { errorMessage } from '../base/errors.ts';
import type { Log } from '../base/log.ts';
import type { Book } from '../base/ports.ts';
import { recordOf, safeJson, toNullableInt } from '../base/values.ts';
import type { Reader, Store, Value } from '../store/database.ts';
import { columns } from '../store/schema.ts';
import { desktopStateTables, linksOf } from './workspace-tables.ts';

// Other devices save to the same copy in the cloud. When one of them was faster, its copy is loaded here and what was
// changed here since is made again on top of it, so that whatever was answered stays.
//
// Rows are put back as they are: triggers note each one that is written, with what it was before, and of a row that both
// have changed only the columns that were written here replace the other device's. Money can't be put back like that:
// both may have seen the same sale. Bookings are done again, and find out for themselves what is counted already.

type Row = Record<string, Value>;

/** Written by bookings alone. */
const booked = new Set(['events', 'media_sales', 'revenue_events', 'daily_stats', 'revenue_coverage']);
/** Of creators that both have, the record of who works with whom decides; those added here bring theirs along. */
const assignments = 'creator_employee_assignments';
const followed = ['creators', assignments, ...desktopStateTables.map(([, table]) => table)].filter(
  (name, index, all) => !booked.has(name) && name !== 'creator_access' && all.indexOf(name) === index,
);
/** Follow from other rows. */
const counted: Record<string, readonly string[]> = {
  creators: ['lifetime_revenue_cents'],
  fans: ['total_spend_cents'],
  scripts: ['use_count', 'sale_count', 'revenue_cents'],
  ppv_offers: [
    'status',
    'attribution_confidence',
    'purchase_event_id',
    'purchase_amount_cents',
    'purchased_at',
  ],
};
/** How to tell, where no key does, that another device has added the same. */
const same: Record<string, string> = {
  vault_items: 'creator_id = @creator_id AND fansly_media_id = @fansly_media_id AND album_id = @album_id',
  revenue_goals: 'agency_id = @agency_id AND creator_id IS @creator_id',
};
/** These name bookings' events, so they come after them. */
const afterBookings = 'ai_agent_drafts';
/** Ids of rows that are added after a load begin somewhere within this distance, or two devices would give out the same. */
const idDistance = 2 ** 24;

interface Change {
  table: ReturnType<typeof describe>;
  /** Absent when the row was added here. */
  before?: Row;
  /** Absent when it was deleted. */
  now?: Row;
}

export type OwnChanges = ReturnType<typeof createOwnChanges>;

export function createOwnChanges({ db, log }: { db: Store; log: Log }) {
  // Temporary, as all that follows the changes: a database file mustn't keep any of it.
  db.exec(`CREATE TEMP TABLE own_changes (
    table_name TEXT NOT NULL, row_id INTEGER NOT NULL, before TEXT, is_sent INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (table_name, row_id, is_sent)) WITHOUT ROWID`);
  const tables = followed.map((name) => describe(db, name));
  const fansTable = tables.find(({ name }) => name === 'fans')!;
  /**
   * Ids only rise, so rows with higher ones than these were added here. It saves a note for each message. `saved` is
   * where they begin once the save under way is taken.
   */
  const firstIds = new Map<string, { own: number; saved: number }>();
  let bookings: {
    creatorId: number;
    work: (creatorId: number) => unknown;
    eventId: number | null;
    isSent: boolean;
  }[] = [];
  /** The agency whose workspace is here. */
  let present: number | undefined;
  follow();

  function follow(): void {
    const note = (name: string, event: string, row: string, before: string) => `
      CREATE TEMP TRIGGER own_${name}_${event} AFTER ${event} ON main.${name} BEGIN
        INSERT INTO own_changes (table_name, row_id, before) VALUES ('${name}', ${row}.rowid, ${before})
        ON CONFLICT DO NOTHING; END;`;
    db.exec(
      tables
        .map(
          ({ name, key, names, isNumbered }) =>
            (isNumbered ? '' : note(name, 'INSERT', 'NEW', 'NULL')) +
            note(name, 'UPDATE', 'OLD', json('OLD', names)) +
            // Of a deleted workspace nothing more may stay.
            note(name, 'DELETE', 'OLD', json('OLD', key)),
        )
        .join(''),
    );
  }

  const book: Book = (creatorId, work) => {
    const result = db.transaction(() => work(creatorId));
    bookings.push({ creatorId, work, eventId: eventIdOf(result), isSent: false });
    return result;
  };

  /** Puts another copy of the workspace in the place of the present one. */
  function replace(swapIn: () => void): void {
    // With triggers on them, tables can't be emptied and filled as a whole.
    const events = ['INSERT', 'UPDATE', 'DELETE'];
    db.exec(
      tables
        .flatMap(({ name }) => events.map((event) => `DROP TRIGGER IF EXISTS own_${name}_${event};`))
        .join(''),
    );
    try {
      swapIn();
      db.run('DELETE FROM own_changes');
    } finally {
      follow();
    }
  }

  function readChanges(): Change[] {
    return tables.flatMap((table) => {
      const now = json('own', table.names);
      const firstId = firstIds.get(table.name)?.own ?? Infinity;
      const noted = db.all<{ before: string | null; now: string | null }>(
        // Of two notes on a row the sent one is the older.
        `SELECT before, MAX(is_sent), (SELECT ${now} FROM ${table.name} own WHERE own.rowid = row_id) AS now
         FROM own_changes WHERE table_name = ? AND row_id <= ? GROUP BY row_id`,
        [table.name, firstId],
      );
      const added = db.all<{ now: string }>(
        `SELECT ${now} AS now FROM ${table.name} own WHERE own.rowid > ?`,
        [firstId],
      );
      return [...noted, ...added.map((row) => ({ ...row, before: null }))].flatMap((noted): Change[] => {
        const before = noted.before === null ? undefined : (safeJson(noted.before) as Row);
        const now = noted.now === null ? undefined : (safeJson(noted.now) as Row);
        // Where rows have no ids of their own, a new one may have got the number of a deleted one.
        const isAnother = before && now && table.key.some((column) => before[column] !== now[column]);
        return isAnother
          ? [
              { table, before },
              { table, now },
            ]
          : [{ table, before, now }];
      });
    });
  }

  /** The fans that changed rows belong to. */
  function readFans(changes: Change[]): Map<Value, Row> {
    const ids = new Set(changes.map(({ now }) => now?.fan_id).filter(Boolean));
    const fans = db.all<Row>('SELECT * FROM fans WHERE id IN (SELECT value FROM json_each(?))', [
      JSON.stringify([...ids]),
    ]);
    return new Map(fans.map((fan) => [fan.id!, fan]));
  }

  /** Ids there of the rows that the other device has too, by table and id here. */
  type Ids = Map<string, number>;
  const idThere = (ids: Ids, table: string, id: number) => ids.get(`${table} ${id}`) ?? id;

  function makeAgain(all: Change[], fans: Map<Value, Row>): void {
    const isThere = (id: Value) => db.get('SELECT 1 FROM creators WHERE id = ?', [id]) !== undefined;
    const changes = all.filter(
      ({ table, now }) => table.name !== assignments || (now && !isThere(now.creator_id!)),
    );
    const ids: Ids = new Map();
    for (const { table, before, now } of changes) {
      // Only bookings delete fans, and find out for themselves whether there is anything to a fan.
      if (before && !now && table.name !== 'fans')
        attempt(table.name, () => db.run(`DELETE FROM ${table.name} WHERE ${table.isIt}`, before));
    }
    for (const table of tables) {
      if (table.name === afterBookings) {
        countUses();
        bookAgain(ids);
      }
      for (const change of changes)
        if (change.table === table) attempt(table.name, () => putBack(change, ids, fans));
    }
  }

  function attempt(name: string, work: () => void): void {
    try {
      db.transaction(work);
    } catch (error) {
      log.warn(`A change to ${name} doesn't fit what another device has saved: ${errorMessage(error)}`);
    }
  }

  function putBack({ table, before, now }: Change, ids: Ids, fans: Map<Value, Row>): void {
    if (!now) return;
    const { name } = table;
    const row = { ...now };
    for (const { column, parent, required } of table.links) {
      if (row[column] === null) continue;
      row[column] = idThere(ids, parent, row[column] as number);
      if (db.get(`SELECT 1 FROM ${parent} WHERE id = ?`, [row[column]])) continue;
      const fan = parent === 'fans' && fans.get(row[column]);
      // There was nothing to the fan there, but here there is.
      if (fan) row[column] = add(fansTable, fan).id!;
      // What belonged to a row that is deleted there went with it.
      else if (required) return;
      else row[column] = null;
    }
    let there = db.get<Row>(`SELECT * FROM ${name} WHERE ${table.isIt}`, before ?? row);
    if (!before) {
      // As good as never: both devices gave out the same id.
      if (there && 'id' in row && there.created_at !== row.created_at) row.id = null;
      there =
        (same[name] && db.get<Row>(`SELECT * FROM ${name} WHERE ${same[name]}`, row)) || add(table, row);
    }
    if (!there) return;
    if ('id' in now) ids.set(`${name} ${now.id as number}`, there.id as number);
    const changed = table.changeable.filter((column) => now[column] !== (before ?? table.blank)[column]);
    const merged = { ...there };
    for (const column of changed) merged[column] = later(column, there[column]!, row[column]!);
    if (changed.some((column) => merged[column] !== there[column])) db.run(table.change, merged);
  }

  /** Adds the row, or answers the one there that has a key of it. */
  function add({ name, add, isNumbered }: Change['table'], row: Row): Row {
    const there = db.get<Row>(add, row)!;
    if (isNumbered) {
      // Its id may be lower than those that tell what was added here.
      db.run('INSERT INTO own_changes (table_name, row_id) VALUES (?, ?) ON CONFLICT DO NOTHING', [
        name,
        there.id!,
      ]);
    }
    return there;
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

  function bookAgain(ids: Ids): void {
    for (const booking of bookings) {
      booking.isSent = false;
      attempt('the books', () => {
        booking.creatorId = idThere(ids, 'creators', booking.creatorId);
        const eventId = eventIdOf(booking.work(booking.creatorId));
        if (eventId) ids.set(`events ${booking.eventId}`, eventId);
        booking.eventId = eventId;
      });
    }
  }

  const lastId = (name: string) =>
    db.value<number>('SELECT seq FROM sqlite_sequence WHERE name = ?', [name]) ?? 0;

  function moveIds(): void {
    for (const [, name] of desktopStateTables) {
      if (!columns(db, name).includes('id')) continue;
      db.run('DELETE FROM sqlite_sequence WHERE name = ?', [name]);
      db.run(
        `INSERT INTO sqlite_sequence (name, seq)
         SELECT '${name}', COALESCE(MAX(id), 0) + abs(random() % ${idDistance}) FROM ${name}`,
      );
      firstIds.set(name, { own: lastId(name), saved: lastId(name) });
    }
  }

  return {
    book,
    /** A save is about to take up all that has been changed. */
    markSent(): void {
      db.run('UPDATE OR IGNORE own_changes SET is_sent = 1 WHERE is_sent = 0');
      db.run('DELETE FROM own_changes WHERE is_sent = 0');
      for (const [name, ids] of firstIds) ids.saved = lastId(name);
      for (const booking of bookings) booking.isSent = true;
    },
    /** The cloud has taken it. */
    forgetSent(): void {
      db.run('DELETE FROM own_changes WHERE is_sent = 1');
      for (const ids of firstIds.values()) ids.own = ids.saved;
      bookings = bookings.filter(({ isSent }) => !isSent);
    },
    /**
     * Puts a copy of the agency's workspace in place, with the own changes on top if there are any. Answers whether there
     * are. Those to another agency's have to be saved before.
     */
    renew(agencyId: number, swapIn: () => void): boolean {
      if (agencyId !== present) bookings = [];
      const changes = agencyId === present ? readChanges() : [];
      const fans = readFans(changes);
      replace(swapIn);
      present = agencyId;
      moveIds();
      makeAgain(changes, fans);
      return changes.length + bookings.length > 0;
    },
  };
}

const eventIdOf = (result: unknown) => toNullableInt(recordOf(recordOf(result).event).id);

/** Times only go forward. */
const later = (column: string, there: Value, here: Value): Value =>
  column.endsWith('_at') && there !== null && here !== null && there > here ? there : here;

const json = (row: string, names: string[]) =>
  `json_object(${names.map((column) => `'${column}', ${row}.${column}`).join(', ')})`;

function describe(db: Reader, name: string) {
  const names = columns(db, name);
  const info = db.all<{ name: string; dflt_value: string | null; pk: number }>(
    'SELECT name, dflt_value, pk FROM pragma_table_info(?)',
    [name],
  );
  const key = info.filter(({ pk }) => pk).map((column) => column.name);
  const own = names.filter((column) => !counted[name]?.includes(column));
  const changeable = own.filter((column) => !key.includes(column) && column !== 'created_at');
  const isIt = key.map((column) => `${column} = @${column}`).join(' AND ');
  return {
    name,
    names,
    key,
    links: linksOf(name),
    changeable,
    isIt,
    isNumbered: names.includes('id'),
    add: `INSERT INTO ${name} (${own.join(', ')}) VALUES (${own.map((column) => `@${column}`).join(', ')})
      ON CONFLICT DO UPDATE SET ${key[0]} = ${key[0]} RETURNING *`,
    change: `UPDATE ${name} SET ${changeable.map((column) => `${column} = @${column}`).join(', ')} WHERE ${isIt}`,
    /** A row that nobody has filled in. */
    blank: db.get<Row>(
      `SELECT ${info.map((column) => `${column.dflt_value ?? 'NULL'} AS ${column.name}`).join(', ')}`,
    )!,
  };
}

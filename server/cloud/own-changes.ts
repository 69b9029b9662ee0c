import { errorMessage } from '../base/errors.ts';
import type { Log } from '../base/log.ts';
import { recordOf, safeJson, safeJsonArray } from '../base/values.ts';
import type { Book, Booking, StoredReports } from '../store/booking.ts';
import type { Store, Value } from '../store/database.ts';
import { columns } from '../store/schema.ts';
import type { Incoming } from './desktop-state-load.ts';
import { noticeOlderBuilds } from './older-builds.ts';
import { type Change, createMakeAgain, eventIdOf } from './own-changes-again.ts';
import { type Row, agencyOf, assignments, followedTables, rowAsJson } from './own-changes-tables.ts';
import { desktopStateTables } from './workspace-tables.ts';

// Other devices save to the same copy in the cloud. When one of them was faster, its copy is loaded here and what was
// changed here since is made again on top of it, so that whatever was answered stays.
//
// Rows are put back as they are: triggers note each one that is written, with what it was before, and of a row that both
// have changed only the columns that were written here replace the other device's. Money can't be put back like that:
// both may have seen the same sale. Bookings are done again, and find out for themselves what is counted already.
//
// All of it is kept in tables, in the transaction of the change itself, so that a crash loses none of it.

/** Ids of rows that are added after a load begin somewhere within this distance, or two devices would give out the same. */
const idDistance = 2 ** 24;
const notes = ['own_changes', 'own_first_ids', 'own_changes_left'];

export type OwnChanges = ReturnType<typeof createOwnChanges>;

export function createOwnChanges(deps: {
  db: Store;
  log: Log;
  bookings: readonly Booking[];
  storedReports: StoredReports;
}) {
  const { db } = deps;
  const tables = followedTables(db);
  const makeAgain = createMakeAgain({ ...deps, tables });
  const numbered = desktopStateTables
    .map(([, name]) => name)
    .filter((name) => columns(db, name).includes('id'));
  noticeOlderBuilds(db);
  follow();

  function follow(): void {
    const note = (name: string, event: string, row: string, before: string) => {
      const agency = agencyOf(db, name, row);
      return `
      CREATE TEMP TRIGGER own_${name}_${event} AFTER ${event} ON main.${name}
      WHEN ${agency} IN (SELECT agency_id FROM main.cloud_revisions) BEGIN
        INSERT INTO own_changes (agency_id, table_name, row_id, before)
        VALUES (${agency}, '${name}', ${row}.rowid, ${before}) ON CONFLICT DO NOTHING; END;`;
    };
    const forgotten = [...notes, 'own_bookings'].map(
      (name) => `DELETE FROM ${name} WHERE agency_id = OLD.id;`,
    );
    db.exec(
      tables
        .map(
          ({ name, key, names, isNumbered }) =>
            // Ids only rise, so new rows are known by theirs. It saves a note for each message.
            (isNumbered ? '' : note(name, 'INSERT', 'NEW', 'NULL')) +
            note(name, 'UPDATE', 'OLD', rowAsJson('OLD', names)) +
            note(name, 'DELETE', 'OLD', rowAsJson('OLD', key)),
        )
        .join('') +
        // Of a deleted workspace nothing may stay.
        `CREATE TEMP TRIGGER own_agencies_DELETE AFTER DELETE ON main.agencies BEGIN ${forgotten.join(' ')} END;`,
    );
  }

  function stopFollowing(): void {
    const names = [...tables.map(({ name }) => name), 'agencies'];
    const events = ['INSERT', 'UPDATE', 'DELETE'];
    db.exec(
      names.flatMap((name) => events.map((event) => `DROP TRIGGER IF EXISTS own_${name}_${event};`)).join(''),
    );
  }

  const book: Book = (booking, creatorId, input) =>
    db.transaction(() => {
      const result = booking.work(db, creatorId, input);
      const eventId = eventIdOf(result);
      let noted = input;
      // Income and a chat's sales are read again every few minutes, and the cloud may be away for days.
      if (booking.together) {
        const earlier = db.all<{ id: number; input: string }>(
          'SELECT id, input FROM own_bookings WHERE creator_id = ? AND name = ? AND event_id IS ?',
          [creatorId, booking.name, eventId],
        );
        for (const { id, input: text } of earlier) {
          const both = booking.together(noted, safeJson(text) as typeof input);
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
      return result;
    });

  function readChanges(agencyId: number): Change[] {
    return tables.flatMap((table) => {
      const { name, names, isNumbered } = table;
      const now = rowAsJson('own', names);
      const firstId = isNumbered
        ? (db.value<number>('SELECT own FROM own_first_ids WHERE agency_id = ? AND table_name = ?', [
            agencyId,
            name,
          ]) ?? 0)
        : Number.MAX_SAFE_INTEGER;
      const noted = db.all<{ before: string | null; now: string | null }>(
        // Of two notes on a row the sent one is the older.
        `SELECT before, MAX(is_sent), (SELECT ${now} FROM ${name} own WHERE own.rowid = row_id) AS now
         FROM own_changes WHERE agency_id = ? AND table_name = ? AND row_id <= ? GROUP BY row_id`,
        [agencyId, name, firstId],
      );
      const added = db.all<{ now: string }>(
        `SELECT ${now} AS now FROM ${name} own WHERE own.rowid > ? AND ${agencyOf(db, name, 'own')} = ?`,
        [firstId, agencyId],
      );
      return [...noted, ...added.map((row) => ({ ...row, before: null }))].flatMap((noted): Change[] => {
        const before = noted.before === null ? undefined : (safeJson(noted.before) as Row);
        const now = noted.now === null ? undefined : (safeJson(noted.now) as Row);
        // Where rows have no ids of their own, a new one may have got the number of a deleted one.
        const isAnother = before && now && table.key.some((column) => before[column] !== now[column]);
        return isAnother
          ? [
              { table: name, before },
              { table: name, now },
            ]
          : [{ table: name, before, now }];
      });
    });
  }

  /** What an older build has left: whatever the incoming copy doesn't hold just so may have been changed here. */
  function readDifferences(agencyId: number, incoming: Incoming): Change[] {
    const differing = (name: string, compared: readonly string[]) => {
      const values = (row: string) => compared.map((column) => `${row}.${column}`).join(', ');
      return `FROM main.${name} own LEFT JOIN ${incoming.name(name)} there ON there.rowid = own.rowid
        WHERE ${agencyOf(db, name, 'own')} = ? AND (there.rowid IS NULL OR (${values('own')}) IS NOT (${values('there')}))`;
    };
    const sales = db.all<{ id: number; creator_id: number }>(
      `SELECT own.id, own.creator_id ${differing('events', ['creator_id', 'source_hash'])} ORDER BY own.id`,
      [agencyId],
    );
    const noteBooking = (
      creatorId: number,
      { booking, input }: ReturnType<StoredReports['event']>,
      eventId: number | null = null,
    ) =>
      db.run(
        'INSERT INTO own_bookings (agency_id, creator_id, name, input, event_id) VALUES (?, ?, ?, ?, ?)',
        [agencyId, creatorId, booking.name, JSON.stringify(input), eventId],
      );
    for (const { id, creator_id } of sales) noteBooking(creator_id, deps.storedReports.event(id), id);
    // Of a day that both have, Fansly tells the income again.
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
      noteBooking(creator_id, deps.storedReports.days(safeJsonArray(ids) as number[]));
    }
    return tables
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
  }

  /** The fans that changed rows belong to. */
  const readFans = (changes: readonly Change[]): Row[] =>
    db.all<Row>('SELECT * FROM fans WHERE id IN (SELECT value FROM json_each(?))', [
      JSON.stringify([...new Set(changes.map(({ now }) => now?.fan_id).filter(Boolean))]),
    ]);

  const lastId = (name: string) =>
    db.value<number>('SELECT seq FROM sqlite_sequence WHERE name = ?', [name]) ?? 0;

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
  }

  /** Makes the changes that are left again. Answers whether there were any. */
  function finish(): boolean {
    return db.transaction(() => {
      const left = db.all<{ agency_id: number; change: string }>(
        'SELECT agency_id, change FROM own_changes_left ORDER BY id',
      );
      if (!left[0]) return false;
      const parts = left.map(({ change }) => recordOf(safeJson(change)) as unknown as { fan?: Row } & Change);
      const fans = new Map<Value, Row>(parts.flatMap(({ fan }) => (fan ? [[fan.id!, fan]] : [])));
      makeAgain(
        left[0].agency_id,
        parts.filter(({ table }) => table),
        fans,
      );
      db.run('DELETE FROM own_changes_left');
      return true;
    });
  }

  try {
    // The process may have ended in the middle of it.
    finish();
  } catch (error) {
    deps.log.error(`Changes can't be made again yet: ${errorMessage(error)}`);
  }

  /** Rows of the agency with ids that were given out since. Other agencies' rows take theirs from the same numbers. */
  const hasAdded = numbered
    .map(
      (name) => `EXISTS (SELECT 1 FROM ${name} own
        WHERE own.id > (SELECT own FROM own_first_ids WHERE agency_id = @agencyId AND table_name = '${name}')
          AND ${agencyOf(db, name, 'own')} = @agencyId)`,
    )
    .join(' OR ');

  return {
    book,
    /** Before a save: a full disk, say, may have kept some of the changes from being made again. */
    finish,
    /** Whether anything was changed here that the cloud doesn't have, as far as is known. */
    has: (agencyId: number): boolean =>
      db.value<number>(
        `SELECT EXISTS (SELECT 1 FROM own_changes WHERE agency_id = @agencyId)
           OR EXISTS (SELECT 1 FROM own_bookings WHERE agency_id = @agencyId)
           OR EXISTS (SELECT 1 FROM cloud_revisions WHERE agency_id = @agencyId AND NOT is_followed)
           OR EXISTS (SELECT 1 FROM own_changes_left WHERE agency_id = @agencyId)
           OR ${hasAdded}`,
        { agencyId },
      ) === 1,
    /** The agency's rows don't stand on what the cloud has, so whatever differs counts as changed here. */
    unfollow: (agencyId: number): void =>
      void db.run('UPDATE cloud_revisions SET is_followed = 0 WHERE agency_id = ?', [agencyId]),
    /** Somebody may have worked here before the agency had a copy. */
    adopt: (agencyId: number): void =>
      void db.run('INSERT INTO cloud_revisions (agency_id, revision) VALUES (?, 0) ON CONFLICT DO NOTHING', [
        agencyId,
      ]),
    /** A save is about to take up all that has been changed. */
    markSent(agencyId: number): void {
      db.transaction(() => {
        db.run('UPDATE OR IGNORE own_changes SET is_sent = 1 WHERE is_sent = 0 AND agency_id = ?', [
          agencyId,
        ]);
        db.run('DELETE FROM own_changes WHERE is_sent = 0 AND agency_id = ?', [agencyId]);
        db.run('UPDATE own_bookings SET is_sent = 1 WHERE agency_id = ?', [agencyId]);
        for (const name of numbered) {
          db.run(
            `INSERT INTO own_first_ids (agency_id, table_name, saved) VALUES (?, ?, ?)
             ON CONFLICT DO UPDATE SET saved = excluded.saved`,
            [agencyId, name, lastId(name)],
          );
        }
      });
    },
    /** The cloud has taken it. */
    forgetSent(agencyId: number): void {
      db.run('DELETE FROM own_changes WHERE is_sent = 1 AND agency_id = ?', [agencyId]);
      db.run('DELETE FROM own_bookings WHERE is_sent = 1 AND agency_id = ?', [agencyId]);
      db.run('UPDATE own_first_ids SET own = saved WHERE agency_id = ?', [agencyId]);
      db.run('UPDATE cloud_revisions SET is_followed = 1 WHERE agency_id = ?', [agencyId]);
    },
    /**
     * Puts a copy of the agency's workspace in place, with the own changes on top if there are any. Answers whether there
     * are. Those to another agency's have to be saved before.
     */
    renew(agencyId: number, revision: number, incoming: Incoming): boolean {
      finish();
      const isFollowed = db.value<number>('SELECT is_followed FROM cloud_revisions WHERE agency_id = ?', [
        agencyId,
      ]);
      let changes: Change[] = [];
      if (isFollowed === 1) changes = readChanges(agencyId);
      else if (isFollowed === 0) changes = readDifferences(agencyId, incoming);
      const fans = readFans(changes).map((fan) => ({ fan }));
      // With triggers on them, tables can't be emptied and filled as a whole.
      stopFollowing();
      try {
        incoming.swapIn(() => {
          for (const name of notes) db.run(`DELETE FROM ${name}`);
          db.run('DELETE FROM own_bookings WHERE agency_id <> ?', [agencyId]);
          db.run(
            'INSERT OR REPLACE INTO cloud_revisions (agency_id, revision, is_followed) VALUES (?, ?, 1)',
            [agencyId, revision],
          );
          const bookings = db.value<number>('SELECT COUNT(*) FROM own_bookings') ? [{}] : [];
          for (const change of [...fans, ...changes, ...bookings]) {
            db.run('INSERT INTO own_changes_left (agency_id, change) VALUES (?, ?)', [
              agencyId,
              JSON.stringify(change),
            ]);
          }
          moveIds(agencyId);
        });
      } finally {
        follow();
      }
      return finish();
    },
  };
}

import { errorMessage } from '../../base/errors.ts';
import type { Log } from '../../base/log.ts';
import { recordOf, safeJson } from '../../base/values.ts';
import type { Booking, StoredReports } from '../../store/booking.ts';
import type { Store, Value } from '../../store/database.ts';
import type { Settlement } from '../../store/settlement.ts';
import type { Incoming } from '../copy/hydrate.ts';
import { readDifferences } from './differences.ts';
import { type Row, followedTables } from './followed-tables.ts';
import { type LeftWork, createReadLeftWork } from './left-work.ts';
import { type Change, attemptOnCopy, createMakeAgain } from './make-again.ts';
import { createOwnNotes } from './notes.ts';
import { noticeOlderBuilds } from './older-builds.ts';
import type { SaveMarks } from './save-marks.ts';

// Other devices save to the same copy in the cloud. When one of them was faster, its copy is loaded here and what was
// changed here since is made again on top of it, so that whatever was answered stays.
//
// Rows are put back as they are: of a row that both have changed, only the columns that were written here replace the
// other device's. Money can't be put back like that: both may have seen the same sale. Bookings are done again, and find
// out for themselves what is counted already. In the end settlements put in order what only both together show.
//
// All of it is kept in tables, in the transaction of the change itself, so that a crash loses none of it.

export type OwnChanges = ReturnType<typeof createOwnChanges>;

export function createOwnChanges(deps: {
  db: Store;
  log: Log;
  bookings: readonly Booking[];
  settlements: readonly Settlement[];
  storedReports: StoredReports;
  marks: Pick<SaveMarks, 'run'>;
}) {
  const { db } = deps;
  const tables = followedTables(db);
  const notes = createOwnNotes(db, tables);
  const makeAgain = createMakeAgain({ ...deps, tables, written: notes.written });
  noticeOlderBuilds(db);
  notes.follow();

  /** The fans that changed rows belong to. */
  const readFans = (changes: readonly Change[]): Row[] =>
    db.all<Row>('SELECT * FROM fans WHERE id IN (SELECT value FROM json_each(?))', [
      JSON.stringify([...new Set(changes.map(({ now }) => now?.fan_id).filter(Boolean))]),
    ]);

  function settle(agencyId: number): void {
    for (const settlement of deps.settlements) {
      attemptOnCopy(deps, `Can't settle ${settlement.name}`, () => settlement.settle(db, agencyId));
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
      settle(left[0].agency_id);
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

  /** Agencies whose changes were left lying in the tables, until they are saved or made again. */
  const laidAside = new Set<number>();
  function layAside(agencyId: number): void {
    if (notes.has(agencyId)) laidAside.add(agencyId);
  }
  for (const { id } of db.all<{ id: number }>('SELECT agency_id AS id FROM cloud_revisions')) layAside(id);

  return {
    book: notes.book,
    has: notes.has,
    hasUnsent: notes.hasUnsent,
    hasIn: notes.hasIn,
    add: notes.add,
    markSent: notes.markSent,
    forgetSent(agencyId: number, number: number): void {
      notes.forgetSent(agencyId, number);
      laidAside.delete(agencyId);
    },
    /** Nobody saves the agency's changes for now. */
    layAside,
    /** Before a save: a full disk, say, may have kept some of the changes from being made again. */
    finish,
    /** For keeping the changes outside these tables: `renew` takes them back. */
    takeTouched: notes.takeTouched,
    readLeft: createReadLeftWork({ db, readFans }, tables, notes),
    /** The agency's rows don't stand on what the cloud has, so whatever differs counts as changed here. */
    unfollow(agencyId: number): void {
      db.run('UPDATE cloud_revisions SET is_followed = 0 WHERE agency_id = ?', [agencyId]);
      notes.moveIds(agencyId);
    },
    /** Somebody may have worked here before the agency had a copy. */
    adopt: (agencyId: number): void =>
      void db.run('INSERT INTO cloud_revisions (agency_id, revision) VALUES (?, 0) ON CONFLICT DO NOTHING', [
        agencyId,
      ]),
    /**
     * Puts a copy of the agency's workspace in place, with the own changes on top if there are any. Answers whether there
     * are. Those to another agency's have to be saved or kept before. `left` are changes from before these tables knew the
     * agency.
     */
    renew(agencyId: number, revision: number, incoming: Incoming, left?: LeftWork): boolean {
      finish();
      const saved = db.value<number>(
        `SELECT number FROM ${incoming.name('workspace_saves')} WHERE saved_by = ?`,
        [deps.marks.run],
      );
      if (saved) notes.forgetSent(agencyId, saved);
      const isFollowed = db.value<number>('SELECT is_followed FROM cloud_revisions WHERE agency_id = ?', [
        agencyId,
      ]);
      let changes = left?.changes ?? [];
      if (isFollowed === 1)
        changes = laidAside.has(agencyId) ? notes.readKeptChanges(agencyId) : notes.readChanges(agencyId);
      else if (isFollowed === 0) changes = readDifferences({ ...deps, tables }, agencyId, incoming);
      const fans = (left?.fans ?? readFans(changes)).map((fan) => ({ fan }));
      // With triggers on them, tables can't be emptied and filled as a whole.
      notes.stopFollowing();
      try {
        incoming.swapIn(() => {
          for (const name of ['own_changes', 'own_first_ids', 'own_changes_left'])
            db.run(`DELETE FROM ${name}`);
          db.run('DELETE FROM own_bookings WHERE agency_id <> ?', [agencyId]);
          db.run(
            'INSERT OR REPLACE INTO cloud_revisions (agency_id, revision, is_followed) VALUES (?, ?, 1)',
            [agencyId, revision],
          );
          for (const booking of left?.bookings ?? []) {
            db.run(
              `INSERT INTO own_bookings (agency_id, creator_id, name, input, event_id)
               VALUES (@agency_id, @creator_id, @name, @input, @event_id)`,
              booking,
            );
          }
          const bookings = db.value<number>('SELECT COUNT(*) FROM own_bookings') ? [{}] : [];
          for (const change of [...fans, ...changes, ...bookings]) {
            db.run('INSERT INTO own_changes_left (agency_id, change) VALUES (?, ?)', [
              agencyId,
              JSON.stringify(change),
            ]);
          }
          notes.moveIds(agencyId);
        });
      } finally {
        notes.follow();
      }
      laidAside.delete(agencyId);
      return finish();
    },
  };
}

import type { Store } from '../../store/database.ts';
import { columns } from '../../store/schema.ts';
import { desktopStateTables } from '../copy/tables.ts';
import {
  type FollowedTable,
  agencyOf,
  countedColumns,
  isIncidental,
  rowAsJson,
  weightyColumns,
} from './followed-tables.ts';

// Triggers note each row that is written, with what it was before. So the notes know what has really changed, whoever
// wrote it, and an upload is worth its while only when they hold something.

const events = ['INSERT', 'UPDATE', 'DELETE'] as const;
type Event = (typeof events)[number];

const differs = (names: readonly string[]) =>
  names.length
    ? `(${names.map((name) => `OLD.${name}`).join()}) IS NOT (${names.map((name) => `NEW.${name}`).join()})`
    : 'false';

/** They fill `own_changes`, and `own_touched` and `own_written` of the connection. */
export function createOwnTriggers(db: Store, tables: readonly FollowedTable[]) {
  // The rows of the others come together in another way, so it's enough to know that there is something new.
  const markedTables = desktopStateTables
    .map(([, name]) => name)
    .filter((name) => !tables.some((table) => table.name === name));

  /** Whether the change is worth an upload. */
  const isWeighty = (name: string, event: Event) =>
    event === 'UPDATE' ? differs(weightyColumns(db, name)) : String(!isIncidental(name));

  /** Of a row that has come and gone since the last save there is nothing to tell. */
  const forgetNew = (name: string, agency: string) =>
    `DELETE FROM own_changes WHERE table_name = '${name}' AND row_id = OLD.rowid AND NOT is_sent
       AND (before IS NULL${
         columns(db, name).includes('id')
           ? ` OR OLD.id > (SELECT saved FROM own_first_ids WHERE agency_id = ${agency} AND table_name = '${name}')`
           : ''
       });`;

  function trigger(name: string, event: Event, { before = 'NULL', counted = '' } = {}): string {
    const row = event === 'INSERT' ? 'NEW' : 'OLD';
    const agency = agencyOf(db, name, row);
    const isUpdate = event === 'UPDATE';
    const weighty = isWeighty(name, event);
    return `
      CREATE TEMP TRIGGER own_${name}_${event} AFTER ${event} ON main.${name}
      WHEN ${isUpdate ? `${differs(columns(db, name))} AND` : ''} ${agency} IN (SELECT agency_id FROM main.cloud_revisions)
      BEGIN
        ${counted && `UPDATE own_written SET times = times + (${counted});`}
        INSERT INTO own_touched SELECT '${name}', ${row}.rowid WHERE ${weighty} ON CONFLICT DO NOTHING;
        INSERT INTO own_changes (agency_id, table_name, row_id, before, is_incidental)
        VALUES (${agency}, '${name}', ${row}.rowid, ${before}, NOT (${weighty}))
        ON CONFLICT DO UPDATE SET is_incidental = false WHERE is_incidental AND NOT excluded.is_incidental;
        ${event === 'DELETE' ? forgetNew(name, agency) : ''}
      END;`;
  }

  function follow(): void {
    const ofFollowed = tables.flatMap(({ name, key, names, isNumbered }) => [
      // Ids only rise, so new rows are known by theirs. It saves a note for each message.
      isNumbered ? '' : trigger(name, 'INSERT'),
      trigger(name, 'UPDATE', {
        before: rowAsJson('OLD', names),
        counted: countedColumns(name).length ? differs(countedColumns(name)) : '',
      }),
      trigger(name, 'DELETE', { before: rowAsJson('OLD', isIncidental(name) ? key : names) }),
    ]);
    const ofMarked = markedTables.flatMap((name) =>
      events.map((event) => trigger(name, event, { counted: isWeighty(name, event) })),
    );
    const forgotten = ['own_changes', 'own_first_ids', 'own_changes_left', 'own_bookings'].map(
      (name) => `DELETE FROM ${name} WHERE agency_id = OLD.id;`,
    );
    db.exec(
      [...ofFollowed, ...ofMarked].join('') +
        // Of a deleted workspace nothing may stay.
        `CREATE TEMP TRIGGER own_agencies_DELETE AFTER DELETE ON main.agencies BEGIN ${forgotten.join(' ')} END;`,
    );
  }

  function stopFollowing(): void {
    const names = [...tables.map(({ name }) => name), ...markedTables, 'agencies'];
    db.exec(
      names.flatMap((name) => events.map((event) => `DROP TRIGGER IF EXISTS own_${name}_${event};`)).join(''),
    );
  }

  return { follow, stopFollowing };
}

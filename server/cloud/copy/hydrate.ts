import { errorMessage } from '../../base/errors.ts';
import { inSlices } from '../../base/slices.ts';
import { type JsonObject, isRecord } from '../../base/values.ts';
import type { Reader, Store, Value, Writer } from '../../store/database.ts';
import { picturedColumns, textWithoutPictures } from '../../store/pictures.ts';
import { columns, tableExists } from '../../store/schema.ts';
import { type Staging, openStaging } from '../../store/staging.ts';
import type { TeamAccess } from '../agreements/team-access.ts';
import type { WorkspaceZone } from '../agreements/time-zone.ts';
import type { ReceivedState } from './reader.ts';
import { desktopStateTables, linksOf } from './tables.ts';

const rowsInStep = 2000;

/** The loaded rows, beside the tables. */
export interface Incoming {
  /** The name of a table of theirs in statements. */
  name: (table: string) => string;
  /** Puts them in the place of what the tables hold, together with what `then` writes. */
  swapIn: (then?: () => void) => void;
}

/**
 * Replaces the workspace tables with the rows of a state, all or nothing. Row ids are those of the database that
 * wrote the state, so the rows of every other agency have to go as well.
 *
 * Requests are answered until the last moment. Then `use` decides whether the rows are still wanted, and does what has
 * to happen together with the swap.
 */
export type HydrateDesktopState = (
  agencyId: number,
  state: ReceivedState,
  use?: (incoming: Incoming) => void | Promise<void>,
) => Promise<void>;

/** What comes together by rules of its own. */
interface Team {
  access: TeamAccess;
  zone: Pick<WorkspaceZone, 'zoneOf' | 'settle'>;
  /** What this machine knows of the team or the calendar is ahead of the state that was loaded. */
  onAhead: (agencyId: number) => void;
}

export function createHydrateDesktopState(db: Store, team?: Team): HydrateDesktopState {
  let previous: Promise<unknown> = Promise.resolve();
  return (agencyId, state, use = ({ swapIn }) => swapIn()) => {
    const turn = previous.then(async () => {
      const isAhead = await hydrate(db, team, agencyId, state, use);
      if (isAhead) team!.onAhead(agencyId);
    });
    previous = turn.catch(() => {});
    return turn;
  };
}

async function hydrate(
  db: Store,
  { access, zone }: Partial<Team> = {},
  agencyId: number,
  state: ReceivedState,
  use: (incoming: Incoming) => void | Promise<void>,
): Promise<boolean> {
  const present = desktopStateTables.filter(([, table]) => tableExists(db, table));
  const staging = openStaging(
    db,
    present.map(([, table]) => table),
  );
  try {
    for (const [key, table] of present) {
      await inSlices(insertRows(db, staging, table, agencyId, state.rows(key)));
    }
    await inSlices(
      mendLinks(
        db,
        staging,
        present.map(([, table]) => table),
      ),
    );
    staging.write(() =>
      db.run(
        `UPDATE ${staging.name('notes')} SET author_user_id = (SELECT id FROM users WHERE email = author_email)
         WHERE author_email IS NOT NULL`,
      ),
    );
    await inSlices(staging.finish());
    // Another workspace may have other creators under the same ids.
    const remaining = `SELECT id FROM creators JOIN ${staging.name('creators')} USING (id, agency_id, created_at)`;
    const outdated = `creator_employee_assignments WHERE creator_id NOT IN (${remaining})`;
    let isAhead = false;
    await use({
      name: (table) => staging.name(table),
      swapIn(then) {
        access?.note(agencyId);
        const zoneBefore = zone?.zoneOf(agencyId);
        staging.write(() => (isAhead = access?.mergeInto((table) => staging.name(table)) ?? false));
        staging.swapIn({
          emptied: [outdated, 'cloud_revisions'],
          followUp() {
            isAhead = access?.follow(agencyId) || isAhead;
            isAhead = zone?.settle(agencyId, zoneBefore) || isAhead;
            then?.();
          },
        });
      },
    });
    // Creators who were added here are back by now, with whoever is to work with them.
    return access?.update(agencyId) || isAhead;
  } finally {
    staging.close();
  }
}

/**
 * Restores the rows of one table, two thousand at each step: a transaction for every row would take longer than the
 * rows. Members that are no columns are dropped, and columns that a row lacks take their defaults, as do those that
 * are empty and mustn't be.
 */
function* insertRows(
  db: Store,
  staging: Staging,
  table: string,
  agencyId: number,
  rows: Iterable<unknown>,
): Iterable<void> {
  const names = columns(db, table);
  const filled = new Set(columnsWithDefault(db, table));
  const pictured = picturedColumns[table];
  const statements = new Map<string, { insert: string; replace: string }>();
  const insert = (row: JsonObject) => {
    const kept = names.filter((name) => row[name] !== undefined && !(row[name] === null && filled.has(name)));
    if (!kept.length) return;
    const list = kept.join();
    let statement = statements.get(list);
    if (!statement) {
      const into = `INTO ${staging.name(table)} (${list}) VALUES (${kept.map(() => '?').join()})`;
      statement = { insert: `INSERT ${into}`, replace: `INSERT OR REPLACE ${into}` };
      statements.set(list, statement);
    }
    const values = kept.map((name) => {
      if (name === 'agency_id') return agencyId;
      // Agencies have other ids on each machine, and an avatar is shown only where it was uploaded.
      if (name === 'crm_avatar_agency_id' && row[name] === row.agency_id) return agencyId;
      const value = sqliteStateValue(row[name]);
      // Copies of older builds hold the pictures of what was sold.
      return name === pictured && typeof value === 'string' ? textWithoutPictures(value) : value;
    });
    try {
      // Replacing takes a third longer, and hardly any row has to.
      if (!isInserted(db, statement.insert, values)) db.run(statement.replace, values);
    } catch (error) {
      const message = `Cloud workspace row could not be restored (${table}:${rowName(row)}): ${errorMessage(error)}`;
      throw new Error(message, { cause: error });
    }
  };
  const iterator = rows[Symbol.iterator]();
  for (let done = false; !done;) {
    staging.write(() => {
      for (let count = 0; count < rowsInStep && !done; count++) {
        const next = iterator.next();
        done = next.done === true;
        if (isRecord(next.value)) insert(next.value);
      }
    });
    yield;
  }
}

const columnsWithDefault = (db: Reader, table: string) =>
  db
    .all<{ name: string }>(
      'SELECT name FROM pragma_table_info(?) WHERE "notnull" AND dflt_value IS NOT NULL',
      [table],
    )
    .map(({ name }) => name);

/** Inserts the row unless its key is taken. */
function isInserted(db: Writer, statement: string, values: Value[]): boolean {
  try {
    db.run(statement, values);
    return true;
  } catch (error) {
    if (/^UNIQUE /.test(errorMessage(error))) return false;
    throw error;
  }
}

/**
 * Copies that older versions stored name the placeholder creator, which they don't hold. They would never load again,
 * so an optional link to it is emptied, and a row that can't do without it is left out. A copy that lacks anything else
 * is damaged: loaded like that, it would be saved like that.
 */
function* mendLinks(db: Writer, staging: Staging, tables: string[]): Iterable<void> {
  const lost = new Set<number>();
  for (const table of tables) {
    for (const { column, parent, required, mayDangle } of linksOf(table)) {
      const missing = `${column} IS NOT NULL AND ${column} NOT IN (SELECT id FROM ${staging.name(parent)})`;
      const named = db.all<{ id: number; row: number }>(
        `SELECT ${column} AS id, MIN(rowid) AS row FROM ${staging.name(table)} WHERE ${missing} GROUP BY 1 LIMIT 2`,
      );
      yield;
      if (!named.length) continue;
      if (parent === 'creators') for (const { id } of named) lost.add(id);
      if (!mayDangle || lost.size > 1) {
        const { id, row } = named[0]!;
        throw new Error(
          `Cloud workspace row could not be restored (${table}:${row}): the copy lacks ${id} of ${parent}`,
        );
      }
      staging.write(() =>
        db.run(
          required
            ? `DELETE FROM ${staging.name(table)} WHERE ${missing}`
            : `UPDATE ${staging.name(table)} SET ${column} = NULL WHERE ${missing}`,
        ),
      );
      yield;
    }
  }
}

const sqliteStateValue = (value: unknown): Value =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : (value as Value);

const rowName = ({ id, source_hash, platform_creator_id, platform_fan_id }: JsonObject): unknown =>
  id ?? source_hash ?? platform_creator_id ?? platform_fan_id ?? 'unknown';

import { errorMessage } from '../base/errors.ts';
import { inSlices } from '../base/slices.ts';
import { type JsonObject, isRecord } from '../base/values.ts';
import type { Store, Value, Writer } from '../store/database.ts';
import { allTables, columns, tableExists } from '../store/schema.ts';
import { openStaging } from '../store/staging.ts';
import type { ReceivedState } from './desktop-state-reader.ts';
import { desktopStateTables } from './workspace-tables.ts';

const rowsInStep = 2000;

export type HydrateDesktopState = (
  agencyId: number,
  state: ReceivedState,
  isWanted?: () => boolean,
) => Promise<boolean>;

/**
 * Replaces the workspace tables with the rows of a state, all or nothing. Row ids are those of the database that
 * wrote the state, so the rows of every other agency have to go as well.
 *
 * Requests are answered until the last moment; then `isWanted` may still call it off, and the answer is false.
 */
export function createHydrateDesktopState(db: Store): HydrateDesktopState {
  let previous: Promise<unknown> = Promise.resolve();
  return (agencyId, state, isWanted = () => true) => {
    const turn = previous.then(() => hydrate(db, agencyId, state, isWanted));
    previous = turn.catch(() => {});
    return turn;
  };
}

async function hydrate(
  db: Store,
  agencyId: number,
  state: ReceivedState,
  isWanted: () => boolean,
): Promise<boolean> {
  const inState = new Set<string>(desktopStateTables.map(([, table]) => table));
  const tables = allTables.filter(({ name }) => inState.has(name) && tableExists(db, name));
  const staging = openStaging(db, tables, agencyId);
  try {
    for (const [key, table] of desktopStateTables) {
      if (!tables.some(({ name }) => name === table)) continue;
      await inSlices(insertRows(db, table, staging.name(table), agencyId, state.rows(key)));
    }
    await inSlices(staging.finish());
    if (!isWanted()) return false;
    // Assignments aren't part of the state: its creators may be others than those that were assigned.
    staging.swapIn({ emptied: ['creator_employee_assignments'] });
    return true;
  } finally {
    staging.close();
  }
}

/**
 * Restores the rows of one table, two thousand at each step: a transaction for every row would take longer than the
 * rows. Members that are no columns are dropped, and columns that a row lacks take their defaults.
 */
function* insertRows(
  db: Writer,
  table: string,
  target: string,
  agencyId: number,
  rows: Iterable<unknown>,
): Iterable<void> {
  const names = columns(db, table);
  const statements = new Map<string, string>();
  const insert = (row: JsonObject) => {
    const kept = names.filter((name) => row[name] !== undefined);
    if (!kept.length) return;
    const list = kept.join();
    let statement = statements.get(list);
    if (!statement) {
      statement = `INSERT OR REPLACE INTO ${target} (${list}) VALUES (${kept.map(() => '?').join()})`;
      statements.set(list, statement);
    }
    const values = kept.map((name) => (name === 'agency_id' ? agencyId : sqliteStateValue(row[name])));
    try {
      db.run(statement, values);
    } catch (error) {
      const message = `Cloud workspace row could not be restored (${table}:${rowName(row)}): ${errorMessage(error)}`;
      throw new Error(message, { cause: error });
    }
  };
  const iterator = rows[Symbol.iterator]();
  for (let done = false; !done;) {
    db.transaction(() => {
      for (let count = 0; count < rowsInStep && !done; count++) {
        const next = iterator.next();
        done = next.done === true;
        if (isRecord(next.value)) insert(next.value);
      }
    });
    yield;
  }
}

const sqliteStateValue = (value: unknown): Value =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : (value as Value);

const rowName = ({ id, source_hash, platform_creator_id, platform_fan_id }: JsonObject): unknown =>
  id ?? source_hash ?? platform_creator_id ?? platform_fan_id ?? 'unknown';

import type { Store } from './database.ts';
import {
  derivedTables,
  dropRunningTotals,
  ensureRunningTotals,
  fillRunningTotals,
} from './running-totals.ts';

const schema = 'incoming';

export interface Staging {
  /** The tables' name in statements that fill them, e.g. `incoming.fans`. */
  name(table: string): string;
  /** Runs one piece of the filling in a transaction of its own. References aren't looked at: that is up to the caller. */
  write(work: () => void): void;
  /** Builds the indexes and the derived tables, one at each step. */
  finish(): Iterable<void>;
  /**
   * Puts the staged rows in the place of what the tables hold, all at once or not at all. Tables that name those rows
   * without being staged are to be emptied, at least `WHERE` they name what isn't there any more. `followUp` is done
   * together with it.
   */
  swapIn(also: { emptied: string[]; followUp?: () => void }): void;
  close(): void;
}

/**
 * Empty tables of the same layout beside the real ones, to be filled in slices while requests go on. Only the swap has
 * to happen in one piece, and it copies whole indexes. Putting a million messages into the real tables row by row would
 * stop the service for half a minute. There can be one staging at a time.
 */
export function openStaging(db: Store, tables: readonly string[]): Staging {
  const all = [...tables, ...derivedTables];
  const definitions = (kind: 'TABLE' | 'UNIQUE INDEX' | 'INDEX') =>
    db
      .all<{ sql: string }>(
        `SELECT sql FROM sqlite_schema WHERE sql LIKE 'CREATE ' || ? || ' %' AND tbl_name IN (SELECT value FROM json_each(?))`,
        [kind, JSON.stringify(all)],
      )
      .map(({ sql }) => sql.replace(`CREATE ${kind} `, `CREATE ${kind} ${schema}.`));

  /** SQLite works without looking at references here, and only so it empties and copies whole tables at once. */
  const write = (work: () => void) => {
    db.pragma('foreign_keys = OFF');
    try {
      db.transaction(work);
    } finally {
      db.pragma('foreign_keys = ON');
    }
  };

  db.exec(`ATTACH ':memory:' AS ${schema}`);
  const close = () => db.exec(`DETACH ${schema}`);
  try {
    // Rows may have to replace each other from the start.
    for (const sql of [...definitions('TABLE'), ...definitions('UNIQUE INDEX')]) db.exec(sql);
  } catch (error) {
    close();
    throw error;
  }

  return {
    name: (table) => `${schema}.${table}`,
    write,
    *finish() {
      for (const sql of definitions('INDEX')) {
        db.exec(sql);
        yield;
      }
      yield* fillRunningTotals(db, schema);
    },
    swapIn({ emptied, followUp }) {
      write(() => {
        dropRunningTotals(db);
        for (const name of emptied) db.run(`DELETE FROM ${name}`);
        for (const name of tables) {
          db.run(`DELETE FROM main.${name}`);
          db.run(`INSERT INTO main.${name} SELECT * FROM ${schema}.${name}`);
        }
        ensureRunningTotals(db, schema);
        followUp?.();
      });
    },
    close,
  };
}

import type { Store } from './database.ts';
import { dropRunningTotals, ensureRunningTotals } from './running-totals.ts';
import type { Table } from './table.ts';

const schema = 'incoming';

export interface Staging {
  /** The tables' name in statements that fill them, e.g. `incoming.fans`. */
  name(table: string): string;
  /** Builds the indexes, one at each step. */
  finish(): Iterable<void>;
  /**
   * Puts the staged rows in the place of what the tables hold, all at once or not at all. Tables that name those rows
   * without being staged are to be emptied.
   */
  swapIn(also: { emptied: string[] }): void;
  close(): void;
}

/**
 * Empty tables of the same layout beside the real ones, to be filled in slices while requests go on. Only the swap has
 * to happen in one piece, and it copies whole indexes. Putting a million messages into the real tables row by row would
 * stop the service for half a minute. There can be one staging at a time.
 *
 * References are enforced in it as ever; `agencyId` is the agency that the rows belong to.
 */
export function openStaging(db: Store, tables: readonly Table[], agencyId: number): Staging {
  const names = JSON.stringify(['agencies', ...tables.map((table) => table.name)]);
  const definitions = (type: string) =>
    db
      .all<{ sql: string }>(
        `SELECT sql FROM sqlite_schema
         WHERE type = ? AND sql IS NOT NULL AND tbl_name IN (SELECT value FROM json_each(?))`,
        [type, names],
      )
      .map(({ sql }) => sql.replace(/^(CREATE (?:TABLE|UNIQUE INDEX|INDEX)) /, `$1 ${schema}.`));

  db.exec(`ATTACH ':memory:' AS ${schema}`);
  const close = () => db.exec(`DETACH ${schema}`);
  try {
    for (const sql of definitions('table')) db.exec(sql);
    db.run(`INSERT INTO ${schema}.agencies SELECT * FROM main.agencies WHERE id = ?`, [agencyId]);
  } catch (error) {
    close();
    throw error;
  }

  return {
    name: (table) => `${schema}.${table}`,
    *finish() {
      for (const sql of definitions('index')) {
        db.exec(sql);
        yield;
      }
    },
    swapIn({ emptied }) {
      // SQLite empties and copies whole tables at once only while it needn't look at references and triggers. The
      // staged rows have passed the checks.
      db.pragma('foreign_keys = OFF');
      try {
        db.transaction(() => {
          dropRunningTotals(db);
          for (const name of emptied) db.run(`DELETE FROM ${name}`);
          for (const { name } of tables) {
            db.run(`DELETE FROM main.${name}`);
            db.run(`INSERT INTO main.${name} SELECT * FROM ${schema}.${name}`);
          }
          ensureRunningTotals(db);
        });
      } finally {
        db.pragma('foreign_keys = ON');
      }
    },
    close,
  };
}

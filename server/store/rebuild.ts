import type { Store } from './database.ts';
import { columns, createMissingIndexes } from './schema.ts';
import { createStatement, type Table } from './table.ts';

/** Column names to SQL expressions over the old row. */
type Expressions = Readonly<Record<string, string | number>>;

/** How the new table's rows come from the old one's, where that isn't simply the old value or else the default. */
export interface Reading {
  /** Taken in place of the old value. */
  replace?: Expressions;
  /** Taken where the old table holds no value or lacks the column. */
  fill?: Expressions;
  /** Which of several rows with the same key stays: the one with the lowest id, or the highest. */
  keep?: 'first' | 'last';
}

/**
 * Gives a table its current definition. Rows keep their ids, and what other tables hold of them stays: the new table
 * is filled under another name and then takes the old one's place, all in one transaction.
 */
export function rebuildTable(db: Store, table: Table, reading: Reading = {}): void {
  const { name } = table;
  const next = `${name}_rebuilt`;
  removeUnfitRows(db, table, reading);
  reshape(db, () => {
    const lastId = db.value<number>('SELECT seq FROM sqlite_sequence WHERE name = ?', [name]);
    db.exec(createStatement(table, next));
    copyRows(db, name, next, table, reading);
    db.exec(`DROP TABLE ${name}; ALTER TABLE ${next} RENAME TO ${name}`);
    // An id that was in use once is never given again, even if its row is gone.
    if (lastId) db.run('UPDATE sqlite_sequence SET seq = max(seq, ?) WHERE name = ?', [lastId, name]);
    createMissingIndexes(db, table);
  });
}

/**
 * One transaction that moves whole tables. Enforcement of references is off, so that dropping a table deletes nothing
 * in those that refer to it; that switch has no effect inside a transaction and therefore stands around it. Triggers
 * go first, since a table can't be renamed while one of them names a table that is missing at that moment; a later
 * step of the start makes them anew, with what they keep.
 */
export function reshape(db: Store, work: () => void): void {
  db.pragma('foreign_keys = OFF');
  try {
    db.transaction(() => {
      const triggers = db.all<{ name: string }>(`SELECT name FROM sqlite_schema WHERE type = 'trigger'`);
      for (const { name } of triggers) db.exec(`DROP TRIGGER "${name}"`);
      work();
    });
  } finally {
    db.pragma('foreign_keys = ON');
  }
}

/** Copies every row that fits and whose id is still free. */
export function copyRows(db: Store, from: string, to: string, table: Table, reading: Reading): void {
  const read = expressions(db, from, table, reading);
  db.exec(
    `INSERT OR IGNORE INTO ${to} (${Object.keys(read).join(', ')})
     SELECT ${Object.values(read).join(', ')} FROM ${from} ORDER BY rowid`,
  );
}

/** Columns that an old table lacks and for which nothing else gives a value, so that no row of it would fit. */
export const unfillable = (db: Store, table: Table, reading: Reading): string[] =>
  Object.entries(expressions(db, table.name, table, reading))
    .filter(([column, expression]) => expression === 'NULL' && isRequired(table, column))
    .map(([column]) => column);

const isRequired = (table: Table, column: string) => /NOT NULL(?! DEFAULT)/.test(table.columns[column] ?? '');

/** How each column of the current definition is read from a table of an older one. */
function expressions(
  db: Store,
  from: string,
  table: Table,
  { replace = {}, fill = {} }: Reading,
): Expressions {
  const old = columns(db, from);
  const read = ([column, definition]: [string, string]) => {
    const fallback =
      fill[column] ?? /NOT NULL DEFAULT (CURRENT_TIMESTAMP|'(?:[^']|'')*'|[\d.]+)/.exec(definition)?.[1];
    if (!old.includes(column)) return fallback ?? 'NULL';
    return fallback === undefined ? column : `coalesce(${column}, ${fallback})`;
  };
  return {
    ...Object.fromEntries(Object.entries(table.columns).map((entry) => [entry[0], read(entry)])),
    ...replace,
  };
}

/**
 * Rows that the new keys can't tell apart become one, and what refers to the others then refers to it. A row without
 * a required value goes, together with what hangs on it.
 */
function removeUnfitRows(db: Store, table: Table, reading: Reading): void {
  const { name } = table;
  const read = expressions(db, name, table, reading);
  const empty = Object.keys(read)
    .filter((column) => isRequired(table, column))
    .map((column) => `(${read[column]}) IS NULL`);
  const keys = table.constraints.flatMap((text) => /^UNIQUE\((.*)\)$/.exec(text)?.[1]?.split(', ') ?? []);
  const key = keys.map((column) => `(${read[column]})`);
  db.transaction(() => {
    if (empty.length) db.run(`DELETE FROM ${name} WHERE ${empty.join(' OR ')}`);
    if (!key.length) return;
    const twins = db.all<{ id: number; kept: number }>(
      `SELECT id, kept FROM (
         SELECT id, first_value(id) OVER (
           PARTITION BY ${key.join(', ')} ORDER BY id ${reading.keep === 'last' ? 'DESC' : 'ASC'}
         ) AS kept FROM ${name} WHERE ${key.map((part) => `${part} IS NOT NULL`).join(' AND ')}
       ) WHERE id <> kept`,
    );
    for (const { id, kept } of twins) {
      for (const { child, column } of references(db, name)) {
        db.run(`UPDATE OR IGNORE ${child} SET ${column} = ? WHERE ${column} = ?`, [kept, id]);
      }
      db.run(`DELETE FROM ${name} WHERE id = ?`, [id]);
    }
  });
}

const references = (db: Store, parent: string) =>
  db.all<{ child: string; column: string }>(
    `SELECT child.name AS child, reference."from" AS "column"
     FROM sqlite_schema child, pragma_foreign_key_list(child.name) reference
     WHERE child.type = 'table' AND reference."table" = ?`,
    [parent],
  );

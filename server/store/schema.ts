import { accountTables } from './account-tables.ts';
import { agentTables } from './agent-tables.ts';
import { crmTables } from './crm-tables.ts';
import type { Reader, Store } from './database.ts';
import { createStatement, type Table } from './table.ts';

export const allTables: readonly Table[] = [...accountTables, ...crmTables, ...agentTables];

// Names of tables and columns come from our own definitions only, so they may stand in a statement's text.

/** Whether there is a table, not an index or a view, of exactly that name. */
export const tableExists = (db: Reader, name: string): boolean => storedDefinition(db, name) !== undefined;

/** The table's create statement as the database keeps it. */
export const storedDefinition = (db: Reader, name: string): string | undefined =>
  db.value<string>(`SELECT sql FROM sqlite_schema WHERE type = 'table' AND name = ?`, [name]);

/** The table's columns in order; none for a table that doesn't exist. */
export const columns = (db: Reader, name: string): string[] =>
  db.all<{ name: string }>('SELECT name FROM pragma_table_info(?)', [name]).map((column) => column.name);

export function createMissingTables(db: Store): void {
  db.exec(allTables.map((table) => createStatement(table)).join(';\n'));
}

/**
 * Adds the columns that the table lacks. One that every row must fill, without a constant to fill it with, can't be
 * added and is left to a rebuild.
 */
export function addMissingColumns(db: Store, table: Table): void {
  const present = columns(db, table.name);
  for (const [column, definition] of Object.entries({ ...table.columns, ...table.addedAs })) {
    if (present.includes(column) || /PRIMARY KEY|UNIQUE|NOT NULL(?! DEFAULT [^C])/.test(definition)) continue;
    db.exec(`ALTER TABLE ${table.name} ADD COLUMN ${column} ${definition}`);
  }
}

/** Creates the table's indexes. One whose columns an old layout still lacks waits until the table has them. */
export function createMissingIndexes(db: Store, table: Table): void {
  const present = columns(db, table.name);
  const absent = Object.keys(table.columns).filter((column) => !present.includes(column));
  const create = (kind: string, indexes: Table['indexes']) => {
    for (const [name, definition] of Object.entries(indexes)) {
      if (absent.some((column) => new RegExp(`\\b${column}\\b`).test(definition))) continue;
      db.exec(`CREATE ${kind} IF NOT EXISTS ${name} ON ${table.name} ${definition}`);
    }
  };
  create('INDEX', table.indexes);
  create('UNIQUE INDEX', table.uniqueIndexes);
}

/**
 * A table is described once, in SQL. Its create statement, the columns that older databases lack and the TypeScript
 * type of its rows all come from that description.
 */
export interface Table<Columns extends Record<string, string> = Record<string, string>> {
  readonly name: string;
  /** Column name to its type, constraints, default and reference. */
  readonly columns: Columns;
  /** Keys over several columns, and checks. Their exact text tells whether a stored table is of this layout. */
  readonly constraints: readonly string[];
  /** Index name to its columns, with a condition where it is partial. */
  readonly indexes: Readonly<Record<string, string>>;
  readonly uniqueIndexes: Readonly<Record<string, string>>;
  /** Definitions for columns that can't join a table with rows as they are, since they have no default. */
  readonly addedAs: Readonly<Record<string, string>>;
}

/** What a query for whole rows returns. */
export type Row<T extends Table> = { [Name in keyof T['columns']]: Cell<T['columns'][Name]> };

type Cell<Definition extends string> =
  | (Definition extends `TEXT${string}` ? string : number)
  | (Definition extends `${string}NOT NULL${string}` | `${string}PRIMARY KEY${string}` ? never : null);

export function table<const Columns extends Record<string, string>>(
  name: string,
  columns: Columns,
  more: Partial<Pick<Table, 'constraints' | 'indexes' | 'uniqueIndexes' | 'addedAs'>> = {},
): Table<Columns> {
  return { name, columns, constraints: [], indexes: {}, uniqueIndexes: {}, addedAs: {}, ...more };
}

/** The statement that creates the table, under another name while it is being rebuilt. */
export function createStatement(table: Table, name = table.name): string {
  const columns = Object.entries(table.columns).map(([column, definition]) => `${column} ${definition}`);
  return `CREATE TABLE IF NOT EXISTS ${name} (\n  ${[...columns, ...table.constraints].join(',\n  ')}\n)`;
}

import type { Reader, Store } from './database.ts';

/**
 * Tables that hold nothing of their own: what lists and figures need of tables that grow for ever, kept beside them by
 * triggers so that a page or a push never reads those from end to end.
 */
export interface Derived {
  /** Name to create statement. */
  readonly tables: Readonly<Record<string, string>>;
  /** Name to everything after `CREATE TRIGGER <name>`. */
  readonly triggers: Readonly<Record<string, string>>;
  /** Statements that fill the empty tables of a schema from what is stored in it. */
  readonly fill: (schema: string) => string[];
}

/** Makes the tables anew when they or a trigger are missing or of an older make; a rebuilt table has lost its triggers. */
export function ensureDerived(db: Store, { tables, triggers, fill }: Derived, filling = fill('main')): void {
  const statements = {
    ...tables,
    ...Object.fromEntries(
      Object.entries(triggers).map(([name, body]) => [name, `CREATE TRIGGER ${name} ${body}`]),
    ),
  };
  if (Object.entries(statements).every(([name, sql]) => storedStatement(db, name) === sql)) return;
  db.transaction(() => {
    dropDerived(db, { tables, triggers });
    for (const sql of Object.values(statements)) db.exec(sql);
    db.exec(filling.join(';'));
  });
}

export function dropDerived(db: Store, { tables, triggers }: Pick<Derived, 'tables' | 'triggers'>): void {
  for (const name of Object.keys(triggers)) db.exec(`DROP TRIGGER IF EXISTS main.${name}`);
  for (const name of Object.keys(tables)) db.exec(`DROP TABLE IF EXISTS main.${name}`);
}

const storedStatement = (db: Reader, name: string): string | undefined =>
  db.value<string>(`SELECT sql FROM sqlite_schema WHERE name = ?`, [name]);

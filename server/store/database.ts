import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import Database from 'better-sqlite3';
import { dayIn } from './calendars.ts';

export type Value = string | number | bigint | boolean | null | Uint8Array;
export type Params = readonly Value[] | Readonly<Record<string, Value>>;

/** What code that only reads gets: it can't write by mistake. The SQL stays in sight at the call. */
export interface Reader {
  get<Row>(sql: string, params?: Params): Row | undefined;
  all<Row>(sql: string, params?: Params): Row[];
  /** The first column of the first row. */
  value<T>(sql: string, params?: Params): T | undefined;
}

export interface Writer extends Reader {
  run(sql: string, params?: Params): { changes: number; id: number };
  /** All of `work` or nothing of it. Calls inside another transaction join it with a savepoint of their own. */
  transaction<T>(work: () => T): T;
}

/** The whole connection, for start-up: schema statements, pragmas and its end. */
export interface Store extends Writer {
  readonly path: string;
  /** A write worth less than the wait for the disk: it outlives the process, but perhaps not the machine. */
  runUnsynced(sql: string, params?: Params): void;
  exec(sql: string): void;
  pragma(text: string): unknown;
  /** A reader that goes on seeing what is stored now, while others write. */
  freeze(): FrozenReader;
  close(): void;
}

/** There is no room left for what was to be written. Reading works on. */
export const isDiskFullError = (error: unknown): boolean =>
  ['SQLITE_FULL', 'SQLITE_IOERR_SHMSIZE'].includes((error as { code?: string } | null)?.code ?? '');

/** Long reads take their time on this one and let requests in between. */
export interface FrozenReader extends Reader {
  /** Reads row by row. Nothing else may be read until the last one. */
  each<Row>(sql: string, params?: Params): Iterable<Row>;
  close(): void;
}

/**
 * Opens the database file, or an empty database in memory for `:memory:`.
 *
 * Each SQL text is prepared once and kept, so texts must be constants or composed of a few constant pieces. A list
 * of values goes in as one JSON parameter: `IN (SELECT value FROM json_each(?))`.
 */
export function openDatabase(path: string, options: { readonly?: boolean } = {}): Store {
  const inMemory = path === ':memory:';
  if (!inMemory && !options.readonly) mkdirSync(dirname(path), { recursive: true });
  const connection = new Database(path, {
    readonly: options.readonly ?? false,
    fileMustExist: options.readonly ?? false,
  });
  if (!inMemory && !options.readonly) {
    connection.pragma('journal_mode = WAL');
    // The driver's default for such files, NORMAL, may lose the newest commits when the machine goes down.
    connection.pragma('synchronous = FULL');
  }
  connection.pragma('foreign_keys = ON');
  // Without it INSERT OR REPLACE deletes rows past the triggers that keep the derived tables.
  connection.pragma('recursive_triggers = ON');

  // The database's own LOWER leaves every letter beyond A to Z as it is.
  connection.function('fold', { deterministic: true }, (text) => String(text ?? '').toLowerCase());

  // For triggers. The day of a stored time by a zone's calendar, as far as the time can be read.
  connection.function('day_in', { deterministic: true }, (time, zone) => dayIn(String(time), zone));

  // Never prepared ahead: this setting changes when its statement is prepared, not when it runs.
  const waitForDisk = (wait: boolean) => connection.pragma(`synchronous = ${wait ? 'FULL' : 'NORMAL'}`);
  const { prepare, forget, ...reader } = createReader(connection);
  return {
    path,
    ...reader,
    run(sql, params = []) {
      const { changes, lastInsertRowid } = prepare(sql).run(bindable(params));
      return { changes, id: Number(lastInsertRowid) };
    },
    runUnsynced(sql, params = []) {
      if (!connection.inTransaction) waitForDisk(false);
      try {
        prepare(sql).run(bindable(params));
      } finally {
        if (!connection.inTransaction) waitForDisk(true);
      }
    },
    transaction(work) {
      try {
        return connection.transaction(work).immediate();
      } catch (error) {
        forget();
        throw error;
      }
    },
    exec(sql) {
      try {
        connection.exec(sql);
      } finally {
        forget();
      }
    },
    pragma: (text) => connection.pragma(text),
    freeze: () => freeze(connection),
    close: () => void connection.close(),
  };
}

/** Copying a database in memory takes a fraction of the time that reading it does; a file keeps its own history. */
function freeze(source: Database.Database): FrozenReader {
  const connection = source.memory
    ? new Database(source.serialize())
    : new Database(source.name, { readonly: true });
  // The state is fixed by the first read of a transaction.
  connection.exec('BEGIN; SELECT 1 FROM sqlite_schema');
  return { ...createReader(connection), close: () => void connection.close() };
}

/**
 * Rows leave the driver as lists of values and become objects here, which takes half the time of having it make them.
 * Their names are read once for each statement, so whatever may have changed a table's columns makes it `forget`.
 */
function createReader(connection: Database.Database) {
  const statements = new Map<string, Prepared>();
  const prepared = (sql: string): Prepared => {
    let found = statements.get(sql);
    if (!found) {
      const statement = connection.prepare<unknown[], Value[]>(sql);
      const names = statement.reader
        ? statement
            .raw()
            .columns()
            .map(({ name }) => name)
        : [];
      const blank = Object.fromEntries(names.map((name) => [name, null]));
      statements.set(sql, (found = { statement, names, blank }));
    }
    return found;
  };
  return {
    prepare: (sql: string) => prepared(sql).statement,
    forget: () => statements.clear(),
    get<Row>(sql: string, params: Params = []): Row | undefined {
      const from = prepared(sql);
      const values = from.statement.get(bindable(params));
      return values && toRow<Row>(from, values);
    },
    all<Row>(sql: string, params: Params = []): Row[] {
      const from = prepared(sql);
      return from.statement.all(bindable(params)).map((values) => toRow<Row>(from, values));
    },
    value: <T>(sql: string, params: Params = []) =>
      prepared(sql).statement.get(bindable(params))?.[0] as T | undefined,
    *each<Row>(sql: string, params: Params = []): Iterable<Row> {
      const from = prepared(sql);
      for (const values of from.statement.iterate(bindable(params))) yield toRow<Row>(from, values);
    },
  };
}

interface Prepared {
  statement: Database.Statement<unknown[], Value[]>;
  names: string[];
  /** A row with every member, so that all rows have one shape from the start. */
  blank: Record<string, Value>;
}

function toRow<Row>({ names, blank }: Prepared, values: Value[]): Row {
  const row = { ...blank };
  for (let index = 0; index < names.length; index++) row[names[index]!] = values[index]!;
  return row as Row;
}

/**
 * The driver binds every JavaScript number as a floating-point value, which a TEXT column then keeps as "123.0", and
 * it refuses booleans. Whole numbers are bound as integers and booleans as 0 and 1.
 */
function bindable(params: Params): unknown {
  if (Array.isArray(params)) return params.map(bindableValue);
  return Object.fromEntries(Object.entries(params).map(([name, value]) => [name, bindableValue(value)]));
}

function bindableValue(value: Value): unknown {
  if (typeof value === 'boolean') return value ? 1n : 0n;
  return typeof value === 'number' && Number.isSafeInteger(value) ? BigInt(value) : value;
}

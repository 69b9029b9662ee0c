import type { Clock } from '../base/clock.ts';
import type { Log } from '../base/log.ts';
import type { Store } from './database.ts';
import { type DefaultAgency, ensureDefaultAgency } from './defaults.ts';
import { ensureRunningTotals } from './running-totals.ts';
import { allTables, createMissingIndexes, createMissingTables } from './schema.ts';

export interface PrepareOptions {
  clock: Clock;
  log: Log;
  /** The user's home folder, where an older database may lie. */
  home?: string;
  skipLegacyImport: boolean;
}

/** What stays for the process's life. */
export interface StoreDefaults {
  defaultAgency: DefaultAgency;
}

/** Brings a database of any earlier layout, or an empty one, to the current one. */
export function prepareDatabase(db: Store, _options: PrepareOptions): StoreDefaults {
  createMissingTables(db);
  for (const table of allTables) createMissingIndexes(db, table);
  ensureRunningTotals(db);
  return { defaultAgency: ensureDefaultAgency(db) };
}

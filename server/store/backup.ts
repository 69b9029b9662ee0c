import { chmodSync, existsSync, renameSync, rmSync } from 'node:fs';
import type { Store } from './database.ts';

/**
 * Copies a database file aside, for the case that an upgrade goes wrong in a way we didn't foresee. The copy is
 * named after the layout it holds, so a start that fails and is tried again makes no second one.
 */
export function backUp(db: Store): void {
  if (db.path === ':memory:') return;
  const copy = `${db.path}.before-upgrade-${db.value<number>('PRAGMA schema_version')}`;
  if (existsSync(copy)) return;
  const unfinished = `${copy}.part`;
  rmSync(unfinished, { force: true });
  db.run('VACUUM INTO ?', [unfinished]);
  chmodSync(unfinished, 0o600);
  renameSync(unfinished, copy);
}

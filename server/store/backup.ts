import { chmodSync, existsSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { Clock } from '../base/clock.ts';
import type { Store } from './database.ts';

const suffix = '.before-upgrade-';
const keptForMs = 30 * 86_400_000;

/**
 * Copies a database file aside, for the case that an upgrade goes wrong in a way we didn't foresee. The copy is
 * named after the layout it holds, so a start that fails and is tried again makes no second one.
 */
export function backUp(db: Store): void {
  if (db.path === ':memory:') return;
  const copy = `${db.path}${suffix}${db.value<number>('PRAGMA schema_version')}`;
  if (existsSync(copy)) return;
  const unfinished = `${copy}.part`;
  rmSync(unfinished, { force: true });
  db.run('VACUUM INTO ?', [unfinished]);
  chmodSync(unfinished, 0o600);
  renameSync(unfinished, copy);
}

/** A copy holds all that a workspace's owner may have deleted since, so it doesn't stay for ever. */
export function removeOldBackups(db: Store, clock: Clock): void {
  if (db.path === ':memory:') return;
  const folder = dirname(db.path);
  for (const name of readdirSync(folder)) {
    const path = join(folder, name);
    if (!name.startsWith(basename(db.path) + suffix)) continue;
    if (statSync(path).mtimeMs < clock.millis() - keptForMs) rmSync(path, { force: true });
  }
}

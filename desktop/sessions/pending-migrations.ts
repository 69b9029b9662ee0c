/**
 * After the service has taken over creators from an older database, their Fansly sign-ins still lie in the older
 * partitions. The service leaves a list of them beside its database; each start works it off.
 */
import { readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isFanslyPartition } from '../../shared/fansly/partitions.ts';
import { sessionManifestName, type SessionManifest } from '../../shared/legacy-profile.ts';
import { inMemory } from '../runtime/paths.ts';
import { replacePrivateFile } from '../runtime/private-file.ts';
import type { CopyFanslySession } from './copy.ts';

/** As it was read: the file may hold anything. */
type PendingMigration = Partial<SessionManifest['migrations'][number]>;

export async function restorePendingFanslySessionMigrations(
  databasePath: string,
  copyFanslySession: CopyFanslySession,
): Promise<void> {
  if (databasePath === inMemory) return;
  const file = join(dirname(databasePath), sessionManifestName);
  const manifest = readManifest(file);
  const migrations = manifest?.migrations;
  if (!Array.isArray(migrations) || !migrations.length) return;

  const left: PendingMigration[] = [];
  for (const migration of migrations as PendingMigration[]) {
    if (!(await restore(migration, copyFanslySession))) left.push(migration);
  }
  if (left.length) replacePrivateFile(file, JSON.stringify({ ...manifest, migrations: left }, null, 2));
  else rmSync(file, { force: true });
}

function readManifest(file: string): { migrations?: unknown } | null {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as { migrations?: unknown } | null;
  } catch {
    return null;
  }
}

async function restore(migration: PendingMigration, copyFanslySession: CopyFanslySession): Promise<boolean> {
  const creatorId = String(migration?.creatorId);
  try {
    const from = String(migration?.from ?? '');
    const to = String(migration?.to ?? '');
    // Copying empties the destination first, so the file may not name just any partition.
    if (!isFanslyPartition(from) || !isFanslyPartition(to)) throw new Error('Invalid Fansly partition');
    const { ok } = await copyFanslySession(from, to);
    if (ok) console.log(`[dovra] restored connected Fansly session for creator ${creatorId}`);
    return ok;
  } catch (error) {
    const { message } = error as Error;
    console.warn(`[dovra] could not restore Fansly session for creator ${creatorId}: ${message}`);
    return false;
  }
}

/** The storage of the Fansly sessions on this disk: which there are, and how they are emptied and kept small. */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Partition, Store } from './platform/platform.ts';
import { signInStores } from './sessions/stores.ts';

export const DEFAULT_FANSLY_CACHE_LIMIT_BYTES = 256 * 1024 * 1024;
export const DEFAULT_FANSLY_GLOBAL_CACHE_LIMIT_BYTES = 512 * 1024 * 1024;

const disposable: Store[] = ['http-cache', 'code-cache'];

/** The names of the Fansly partitions that were ever opened, sorted. */
export function listPersistentFanslyPartitions(userDataPath: string): string[] {
  if (!userDataPath) return [];
  const folders = readFolder(join(userDataPath, 'Partitions')).filter((entry) => entry.isDirectory());
  return folders
    .map(({ name }) => name)
    .filter((name) => /^fansly-crm(-[A-Za-z0-9_-]+)?$/.test(name))
    .sort()
    .map((name) => `persist:${name}`);
}

function readFolder(path: string) {
  try {
    return readdirSync(path, { withFileTypes: true });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}

/** Puts a session's newest state on disk. False without anything to flush. */
export async function checkpointFanslyPartitionStorage(session: Partition | null): Promise<boolean> {
  if (!session) return false;
  await session.flush();
  return true;
}

/** Empties the caches and, unless the sign-in is to stay, everything else as well. */
export async function clearFanslyPartitionStorage(
  session: Partition | null,
  { preserveSignIn = true } = {},
): Promise<void> {
  if (!session) return;
  if (!preserveSignIn) await session.clear(signInStores);
  await session.clear(disposable);
}

export interface CacheBudgetOptions {
  userDataPath?: string;
  sessionFromPartition?: (name: string) => Partition;
  maxBytes?: number;
  globalMaxBytes?: number;
  /** A partition in use keeps its cache. */
  shouldSkipPartition?: (name: string) => boolean;
  log?: (message: string) => void;
}

export interface CacheBudgetResult {
  checked: number;
  cleared: number;
  totalBytesBefore: number;
  totalBytesAfter: number;
}

/**
 * Keeps the disposable caches within a limit for each partition and one for all together. Sign-ins stay, and so do
 * the caches of partitions in use, even when that leaves the total above its limit.
 */
export async function enforceFanslyCacheBudget({
  userDataPath = '',
  sessionFromPartition,
  maxBytes = DEFAULT_FANSLY_CACHE_LIMIT_BYTES,
  globalMaxBytes = DEFAULT_FANSLY_GLOBAL_CACHE_LIMIT_BYTES,
  shouldSkipPartition = () => false,
  log = () => undefined,
}: CacheBudgetOptions = {}): Promise<CacheBudgetResult> {
  if (!sessionFromPartition) return { checked: 0, cleared: 0, totalBytesBefore: 0, totalBytesAfter: 0 };

  const names = listPersistentFanslyPartitions(userDataPath);
  const entries: CacheEntry[] = [];
  for (const name of names) {
    try {
      const session = sessionFromPartition(name);
      const size = (await session.cacheSize()) || 0;
      const entry = { name, session, size, active: shouldSkipPartition(name), cleared: false };
      entries.push(entry);
      if (entry.active) {
        log(`Kept active Fansly cache for ${name}`);
      } else if (size > maxBytes) {
        await clearCache(entry);
        log(`Cleared ${mebibytes(size)} MB from ${name}`);
      }
    } catch (error) {
      log(`Could not maintain ${name}: ${(error as Error).message}`);
    }
  }

  const left = () => totalSize(entries.filter(({ cleared }) => !cleared));
  const candidates = entries.filter(({ active, cleared, size }) => !active && !cleared && size > 0);
  for (const entry of candidates.sort((a, b) => b.size - a.size)) {
    if (left() <= globalMaxBytes) break;
    const { name, size } = entry;
    try {
      await clearCache(entry);
      log(`Cleared ${mebibytes(size)} MB from inactive ${name} to enforce the global Fansly cache budget`);
    } catch (error) {
      log(`Could not enforce the global budget for ${name}: ${(error as Error).message}`);
    }
  }
  return {
    checked: names.length,
    cleared: entries.filter(({ cleared }) => cleared).length,
    totalBytesBefore: totalSize(entries),
    totalBytesAfter: left(),
  };
}

interface CacheEntry {
  name: string;
  session: Partition;
  size: number;
  active: boolean;
  cleared: boolean;
}

async function clearCache(entry: CacheEntry) {
  await clearFanslyPartitionStorage(entry.session);
  entry.cleared = true;
}

const totalSize = (entries: CacheEntry[]) => entries.reduce((sum, { size }) => sum + size, 0);
const mebibytes = (bytes: number) => Math.round(bytes / 1_048_576);

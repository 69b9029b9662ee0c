/*
 * Tests the list of partitions and the cache budget on real temporary folders and a fake platform.
 * The folders decide which partitions are found, while the fake partitions hold the cache sizes
 * and record what was cleared. `enforce` sets up both under the same names, runs the budget once
 * with its default limits of 256 and 512 MiB, and returns totals in MiB with shortened log lines.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { enforceFanslyCacheBudget, listPersistentFanslyPartitions } from './fansly-storage.ts';
import { createFakePlatform } from './platform/testing/fake-platform.ts';

const MiB = 1024 * 1024;

test('only folders with a Fansly name are partitions', () => {
  const folder = temporaryFolder();
  const names = [
    'fansly-crm-b_1',
    'fansly-crm',
    'fansly-crm-A',
    'fansly-crm-',
    'fansly-crm-a.b',
    'fansly',
    'other',
  ];
  for (const name of names) mkdirSync(join(folder, 'Partitions', name), { recursive: true });
  // The name fits the pattern, so only the check for a directory keeps this file out.
  writeFileSync(join(folder, 'Partitions/fansly-crm-file'), '');
  expect(listPersistentFanslyPartitions(folder)).toEqual([
    'persist:fansly-crm',
    'persist:fansly-crm-A',
    'persist:fansly-crm-b_1',
  ]);
  expect(listPersistentFanslyPartitions(join(folder, 'missing'))).toEqual([]);
  expect(listPersistentFanslyPartitions('')).toEqual([]);
});

async function enforce(sizes: Record<string, number>, { active = '', broken = '' } = {}) {
  const userDataPath = temporaryFolder();
  const platform = createFakePlatform();
  const lines: string[] = [];
  for (const [name, size] of Object.entries(sizes)) {
    mkdirSync(join(userDataPath, 'Partitions', `fansly-crm-${name}`), { recursive: true });
    const partition = platform.partition(`persist:fansly-crm-${name}`);
    partition.cacheBytes = size * MiB;
    // A partition that fails to clear stays marked as uncleared, so its size still counts in the
    // total afterwards.
    if (name === broken) partition.clear = () => Promise.reject(new Error('locked'));
  }
  const result = await enforceFanslyCacheBudget({
    userDataPath,
    sessionFromPartition: (name) => platform.partition(name),
    shouldSkipPartition: (name) => name.endsWith(`-${active}`),
    log: (line) => lines.push(line.replaceAll('persist:fansly-crm-', '')),
  });
  // Checked in every run, whatever the test is about: the budget may empty caches but no other
  // store.
  const stores = [...platform.partitions.values()].flatMap(({ cleared }) => cleared.flat());
  expect(stores.every((store) => store.endsWith('-cache'))).toBe(true);
  return {
    cleared: result.cleared,
    before: result.totalBytesBefore / MiB,
    after: result.totalBytesAfter / MiB,
    lines,
  };
}

test('a cache above its own limit is cleared, and no sign-in with it', async () => {
  // The limit itself is still allowed: 256 stays and 257 goes. That leaves 713 - 257 = 456, below
  // 512, so the common limit takes nothing more.
  expect(await enforce({ a: 256, b: 257, c: 200 }, { active: 'c' })).toEqual({
    cleared: 1,
    before: 713,
    after: 456,
    lines: ['Cleared 257 MB from b', 'Kept active Fansly cache for c'],
  });
});

test('above the common limit the largest idle caches go first, and no more than needed', async () => {
  // The total is 1150. The largest idle cache, b, is tried first and fails, so c and then a go:
  // 950, then 850. The active d alone exceeds 512 and still stays.
  const { lines, after } = await enforce({ a: 100, b: 250, c: 200, d: 600 }, { active: 'd', broken: 'b' });
  expect(lines).toEqual([
    'Kept active Fansly cache for d',
    'Could not enforce the global budget for b: locked',
    'Cleared 200 MB from inactive c to enforce the global Fansly cache budget',
    'Cleared 100 MB from inactive a to enforce the global Fansly cache budget',
  ]);
  expect(after).toBe(850);
  // Of 570, clearing b leaves 330, so the loop stops before it reaches c.
  expect((await enforce({ a: 100, b: 240, c: 230 })).lines).toHaveLength(1);
});

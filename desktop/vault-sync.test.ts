/*
 * Drives the vault sync through the window's `fansly:sync-vault` channel, with fake pages that
 * answer the `vault-sync` job and a clock that moves only when a test says so. `readVault` sets up
 * one run and boils it down to the item count, the paths that hidden pages loaded and the hidden
 * pages still alive. The later tests embed a page themselves, since they look at repeated
 * questions to that one page or at a refused partition.
 */
import { expect, test } from 'vitest';
import type { FakePage } from './platform/testing/fake-platform.ts';
import { doesJob } from './testing/page-jobs.ts';
import { createTestApp } from './testing/test-app.ts';

const partition = 'persist:fansly-crm-a-creator-1';
/**
 * "All" decides when a read is complete: 3 items are enough here, neither the 9 of "Posts" nor the
 * sum of 12.
 */
const albums = [
  { name: 'All', count: 3 },
  { name: 'Posts', count: 9 },
];
const snapshot = (count: number) => ({
  albums,
  items: Array.from({ length: count }, (_, id) => ({ id })),
  syncedAt: '2026-01-01T00:00:00.000Z',
});

/** `live` and `hidden` are what the pages read, in turn; the last one stays. */
async function readVault({ live, hidden = [] }: { live?: number; hidden?: number[] }) {
  const { open, platform, clock } = createTestApp();
  const window = await open();
  const loads: string[] = [];
  const opened: FakePage[] = [];
  platform.on('page-created', ({ page }) => {
    if (page.kind !== 'hidden') return;
    const fake = page as FakePage;
    opened.push(fake);
    fake.onLoad = (url) => void loads.push(new URL(url).pathname);
    // The last count is never taken off, so `[1, 3]` answers 1 to the first question and 3 to each
    // one after it.
    doesJob(fake, 'vault-sync', () => snapshot(hidden.length > 1 ? hidden.shift()! : hidden[0]!));
  });
  if (live !== undefined) {
    const page = window.embeds('https://fansly.com/creator/earnings/statistics', partition)!;
    doesJob(page, 'vault-sync', () => snapshot(live));
  }
  const answer = window.page.asks('fansly:sync-vault', { partition });
  // The request has to be under way before the clock moves, and is awaited only afterwards,
  // because the pauses and time limits inside the sync run on this clock.
  await clock.pass(60_000);
  const { items, ...rest } = (await answer) as { items: unknown[] };
  return { ...rest, items: items.length, loads, left: opened.filter(({ alive }) => alive).length };
}

test.each([
  ['the page that is open, complete or not', { live: 1 }, { ok: true, items: 1, loads: [] }],
  [
    'a hidden page, when the open one has nothing',
    { live: 0, hidden: [3] },
    { ok: true, items: 3, loads: ['/home'] },
  ],
  [
    'the vault’s own page, when the first read misses some',
    { hidden: [1, 3] },
    { ok: true, items: 3, loads: ['/home', '/creator/vault'] },
  ],
  ['what was found first, when the vault’s page finds nothing', { hidden: [1, 0] }, { ok: true, items: 1 }],
  ['an empty vault', { hidden: [0] }, { ok: false, reason: 'empty_vault', items: 0 }],
])('the vault is read from %s', async (_name, pages, expected) => {
  expect(await readVault(pages)).toMatchObject({ ...expected, left: 0 });
});

test.each([
  ['until it has all', [1, 2, 3], 3, null],
  ['also while others come first', [1, 1, 3], 3, null],
  ['and what was read stays when the page falls silent', [2], 2, 'vault_sync_timeout'],
])('a page that reads on is asked again %s', async (_case, counts, items, error) => {
  const { open, clock } = createTestApp();
  const window = await open();
  const page = window.embeds('https://fansly.com/home', partition)!;
  // Only the first two answers say that more is to come. With `[1, 1, 3]` the second brings no
  // growth and counts as one stall, then the third ends the loop. With `[2]` the next question
  // gets a promise that never settles, so the time limit ends it and the 2 items are kept.
  const answers = counts.map((count, index) => ({ ...snapshot(count), isReading: index < 2 }));
  doesJob(page, 'vault-sync', () => answers.shift() ?? new Promise(() => {}));
  const answer = window.page.asks('fansly:sync-vault', { partition });
  await clock.pass(60_000);
  expect(await answer).toMatchObject({ ok: true, items: snapshot(items).items, error });
});

test('a page that gets no further isn’t waited for without end', async () => {
  const { open, clock } = createTestApp();
  const window = await open();
  const page = window.embeds('https://fansly.com/home', partition)!;
  // Without an error and without growth, only the stall limit ends this: the eleventh repeat that
  // still holds one item goes past `MOST_STALLS`.
  doesJob(page, 'vault-sync', () => ({ ...snapshot(1), isReading: true }));
  const answer = window.page.asks('fansly:sync-vault', { partition });
  await clock.pass(60_000);
  expect(await answer).toMatchObject({ ok: true, items: snapshot(1).items, error: 'vault_sync_timeout' });
});

test('only a Fansly session has a vault', async () => {
  const { page } = await createTestApp().open();
  await expect(page.asks('fansly:sync-vault', { partition: 'persist:x' })).rejects.toThrow(
    'Invalid Fansly partition',
  );
});

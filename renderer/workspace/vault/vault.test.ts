/*
 * Checks how vault rows and albums are tidied, and how the library behaves when loading and
 * syncing meet. The first tests call pure functions. The rest build a window over a fake
 * environment, whose routes answer for the service and whose bridge answers for Fansly, and then
 * read the library's state or the requests that were sent.
 */
import { expect, test, vi } from 'vitest';
import type { DesktopBridge } from '../../../shared/desktop-bridge.ts';
import type { VaultAlbum } from '../../../shared/fansly/vault.ts';
import { createAppWindow } from '../../shell/app-window.ts';
import { fakeEnvironment, type Route } from '../../testing/fake-environment.ts';
import { syncCreatorVault } from './sync-vault.ts';
import { createVaultLibrary } from './vault-library.ts';
import {
  dedupeVaultAlbums,
  dedupeVaultItems,
  mediaOfAlbum,
  vaultMediaKind,
  vaultMediaTitle,
  type VaultRow,
} from './vault-media.ts';

const row = (id: number, more: Partial<VaultRow> = {}) =>
  ({ id, fansly_media_id: `m${id}`, title: '', ...more }) as VaultRow;
const album = (id: string, name = id): VaultAlbum => ({ id, name, count: 1, coverUrl: '' });

test('of a medium’s rows the one that can be shown stays, in its old place', () => {
  // The picture's row replaces the bare one with the same id, yet stays ahead of the other medium.
  // The empty object has no id to be known by and is dropped.
  const shown = { fansly_media_id: '1', local_path: '/1' };
  const other = { account_media_id: '2' };
  expect(dedupeVaultItems([{ fansly_media_id: '1' }, other, shown, {}])).toEqual([shown, other]);
});

test('albums of one name are one, the fixed ones first', () => {
  // Each text is "id:name", or one word for both. The two Messages albums collide, and 123456789
  // wins as the longer number.
  const albums = ['Beach', '5000:Messages', 'All', '123456789:Messages', 'Posts'].map((text) => {
    const [id, name = id] = text.split(':');
    return album(id!, name);
  });
  expect(dedupeVaultAlbums(albums).map(({ id }) => id)).toEqual(['All', 'Posts', '123456789', 'Beach']);
});

test('an album without media of its own shows the whole vault', () => {
  const items = [row(1, { album_id: '7' }), row(2, { album_id: '8' })];
  const shown = (id: string) => mediaOfAlbum(items, [album('7'), album('All')], id).map(({ id }) => id);
  // Album 7 has a row of its own. No row names "All", and 8 isn't among the albums although a row
  // names it, so both show everything.
  expect([shown('7'), shown('All'), shown('8')]).toEqual([[1], [1, 2], [1, 2]]);
});

// Covers each way to a kind: extension, media type, and an extension in capitals before a query.
// In the last case the custom name gives the title, but the kind is judged by the title "Other",
// hence an image.
test.each([
  [{ title: '123456789012.mp4' }, 'video', 'Video from Vault'],
  [{ title: '-123456789012' }, 'image', 'Image from Vault'],
  [{ title: '0a1b2c3d-0000-4000-8000-0a1b2c3d4e5f.jpg', media_type: 2 }, 'video', 'Video from Vault'],
  [{ title: 'Beach', path: 'https://cdn.example/a.MOV?x=1' }, 'video', 'Beach'],
  [{ custom_filename: ' beach.mp4.jpg ', title: 'Other' }, 'image', 'beach.mp4.jpg'],
])('%o is a %s called "%s"', (medium, kind, title) => {
  expect([vaultMediaKind(medium), vaultMediaTitle(medium)]).toEqual([kind, title]);
});

function openWindow(routes: Record<string, Route>, bridge?: DesktopBridge) {
  const world = fakeEnvironment({ routes, bridge });
  return { ...world, app: createAppWindow(world, 'dark') };
}

test('a vault of thousands is stored in parts that the service takes, each medium once', async () => {
  // Each title is 150 letters of two bytes in UTF-8, so the titles alone make 1.8 million bytes,
  // well over the limit checked below. One request can't hold them.
  const items = Array.from({ length: 6000 }, (_, id) => ({
    fansly_media_id: `${id}`,
    title: 'å'.repeat(150),
  }));
  const { app, sent } = openWindow(
    {
      'POST /api/vault/sync': ({ body }) => ({ body: { ok: true, items: body.items, albums: body.albums } }),
    },
    { syncFanslyVault: async () => ({ ok: true, items, albums: [album('All')] }) },
  );
  await syncCreatorVault(app, 7);
  const bodies = sent('POST /api/vault/sync').map(({ body }) => body);
  expect(bodies.length).toBeGreaterThan(1);
  for (const body of bodies) expect(Buffer.byteLength(JSON.stringify(body))).toBeLessThan(1_048_576);
  // Joined in order, the parts must give back the exact list: nothing lost, repeated or moved at
  // the seams.
  expect(bodies.flatMap((body) => body.items)).toEqual(items);
  expect(bodies.at(-1).albums).toEqual([album('All')]);
});

/**
 * Serves 250 rows with the cursor as an offset: 1 to 100, then 101 to 200, then 201 to 250 without
 * a further cursor.
 */
const pages: Route = ({ path }) => {
  const start = Number(new URL(path, 'http://x').searchParams.get('cursor') ?? 0);
  return {
    body: {
      items: Array.from({ length: 100 }, (_, index) => row(start + index + 1)).slice(0, 250 - start),
      albums: [album('Posts'), album('All')],
      pagination: { nextCursor: start < 200 ? String(start + 100) : null },
    },
  };
};

test('a vault that Fansly gave in part is stored, and the picker says so', async () => {
  const { app } = openWindow(
    {
      'POST /api/vault/sync': ({ body }) => ({ body: { ok: true, items: body.items, albums: body.albums } }),
    },
    {
      syncFanslyVault: async () => ({
        ok: true,
        items: [row(1)],
        albums: [album('All')],
        error: 'vault_incomplete',
      }),
    },
  );
  // Not opened first, so the state holds only what the sync brought.
  const library = createVaultLibrary(app, 7);
  await library.syncVaultFromFansly();
  expect(library.state.getState()).toMatchObject({
    items: [row(1)],
    status: { key: 'scriptVaultIncomplete', count: 1 },
  });
});

test('the picker opens on the stored vault, and a failed sync takes nothing away', async () => {
  // Has no behaviour until the once-only answers below are queued, one for each round.
  const syncFanslyVault = vi.fn<NonNullable<DesktopBridge['syncFanslyVault']>>();
  const { app, sent, requests } = openWindow({ 'GET /api/vault': pages }, { syncFanslyVault });
  const library = createVaultLibrary(app, 7);
  await library.open();
  expect(requests.filter(({ route }) => route.startsWith('GET /api/vault'))).toHaveLength(3);
  expect(library.state.getState()).toMatchObject({ albumId: 'All', nextCursor: null, loading: false });

  // The first round rejects and the second resolves with a refusal. Both must end in the same
  // state, with all 250 rows kept and the button free again.
  syncFanslyVault.mockRejectedValueOnce(new Error('gone')).mockResolvedValueOnce({ ok: false });
  for (let round = 0; round < 2; round++) {
    await library.syncVaultFromFansly();
    const { items, status, syncing } = library.state.getState();
    expect([items.length, status, syncing]).toEqual([
      250,
      { key: 'scriptVaultSyncUsingCache', count: 250 },
      false,
    ]);
  }
  // Nothing may be uploaded when Fansly gave nothing.
  expect(sent('POST /api/vault/sync')).toEqual([]);
});

// With no rows to fall back on, the three outcomes must be told apart: no vault function at all, a
// vault that came back empty for want of a login, and a call that threw.
test.each([
  [undefined, 'scriptVaultEmpty'],
  [async () => ({ ok: false, reason: 'empty_vault' }), 'scriptVaultLoginRequired'],
  [async () => Promise.reject(new Error('gone')), 'scriptVaultSyncFailed'],
])('without stored media a sync says what is wrong (%#)', async (syncFanslyVault, key) => {
  // The page has neither albums nor a cursor, which the library must take as none.
  const { app } = openWindow({ 'GET /api/vault': { body: { items: [] } } }, { syncFanslyVault });
  const library = createVaultLibrary(app, 7);
  await library.open();
  expect(library.state.getState().status).toEqual({ key: 'scriptVaultNoCache' });
  await library.syncVaultFromFansly();
  expect(library.state.getState().status).toEqual({ key });
});

test('what a sync has brought is not overwritten by a page that was still on its way', async () => {
  // Filled in when the page is requested, so that the test decides when the answer arrives.
  let answerPage = (_page: object) => {};
  const { app } = openWindow(
    {
      'GET /api/vault': () => new Promise((resolve) => (answerPage = (body) => resolve({ body }))),
      'POST /api/vault/sync': { body: { ok: true, items: [row(9)], albums: [album('123', 'All')] } },
    },
    { syncFanslyVault: async () => ({ ok: true, items: [{}], albums: [] }) },
  );
  const library = createVaultLibrary(app, 7);
  // Deliberately not awaited: the page must still be pending while the sync runs from start to
  // end.
  const opened = library.open();
  await library.syncVaultFromFansly();
  answerPage({ items: [row(1)], pagination: { nextCursor: 'x' } });
  await opened;
  // Row 1 and cursor "x" came too late and left no trace. Row 9 is the service's answer to the
  // upload, not the bare object that the bridge gave.
  expect(library.state.getState()).toMatchObject({ items: [row(9)], albumId: '123', nextCursor: null });
});

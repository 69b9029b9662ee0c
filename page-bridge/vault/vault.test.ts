/*
 * Runs a vault against a simulated Fansly and checks what it holds, how many requests that took
 * and which errors it tells. `openVault` uploads a number of media and puts a vault on a new page;
 * the tests then sync, move the clock or let addresses fail. A vault remembers what it has read,
 * so the steps within a test build on each other. A second vault on another page shows what
 * outlives the first.
 */
import { expect, it, test, vi } from 'vitest';
import { fanslyApi } from '../testing/fansly-api.ts';
import { memoryStorage } from '../testing/memory-storage.ts';
import { normalizeVaultMedia } from './items.ts';
import { createVault } from './vault.ts';

/**
 * Every second medium goes to "Posts", the first to "All". Of 250 media 125 are in "Posts", while
 * "All" lists the whole 250.
 */
function openVault(media = 250) {
  const fansly = fanslyApi();
  for (let count = 0; count < media; count++) fansly.ada.addMedium({ album: count % 2 ? 'Posts' : 'All' });
  return { ...fansly, vault: createVault(fansly.openPage()) };
}

it('reads 250 media in few requests, and then only what is new', async () => {
  const { vault, finish, log, ada } = openVault();
  // The second call comes while the first is running and joins it. Both get the very same object,
  // hence `toBe` below.
  const [answer, joined] = await finish(
    Promise.all([vault.syncVaultLibraryNow(), vault.syncVaultLibraryNow()]),
  );
  expect(answer).toMatchObject({ source: 'fansly_all', failures: [] });
  expect(joined).toBe(answer);
  expect(answer.albums.map(({ name, count }) => [name, count])).toEqual([
    ['All', 250],
    ['Posts', 125],
    ['Messages', 0],
  ]);
  expect(new Set(answer.items.map(({ account_media_id }) => account_media_id)).size).toBe(250);
  expect(answer.items[0]).toMatchObject({
    account_media_id: ada.media.at(-1)!.id,
    media_id: ada.media.at(-1)!.mediaId,
    title: 'IMG_250.jpg',
    category: 'All',
    mimetype: 'image/jpeg',
  });
  // Pages hold 50 media: one request for the albums, five full pages and an empty one that ends
  // the reading make seven.
  expect(log.all.length).toBeLessThanOrEqual(8);

  log.clear();
  const { id } = ada.addMedium();
  const later = await finish(vault.syncVaultLibraryNow());
  expect(later.items.map(({ fansly_media_id }) => fansly_media_id)).toEqual([
    id,
    ...answer.items.map(({ fansly_media_id }) => fansly_media_id),
  ]);
  // One request for the albums and one page. The page already contains a known medium, and after a
  // whole reading the first known one is enough to stop.
  expect(log.all).toHaveLength(2);
});

it('reads only what the service doesn’t know, and all of it when that has gaps', async () => {
  const { vault, finish, log, ada, clock, openPage } = openVault(500);
  // The service knows the newest 200 of 500 media, and 60 are added after that. The first page is
  // all new; the second reaches a known id at position 60, and 60 + 500 covers the 560 that the
  // album reports. So the reading stops at 100 items.
  const newestIds = ada.media.map(({ id }) => id).slice(-200);
  for (let count = 0; count < 60; count++) ada.addMedium();
  const answer = await finish(vault.syncVaultLibraryNow({ newestIds, count: 500 }));
  expect([answer.items.length, answer.error]).toEqual([100, undefined]);
  expect(answer.albums[0]).toMatchObject({ name: 'All', count: 560 });
  // The rest follows when nobody waits: previews have new addresses by then.
  expect(log.all).toHaveLength(3);
  // That reading stopped at media known elsewhere, so nothing was kept as whole. This starts a
  // renewal in the background, which fetches the remaining 460.
  await clock.pass(60_000);
  expect(vault.readVaultSnapshot().items).toHaveLength(560);

  // Empty storages keep the first vault's contents away from this one. With only 300 known, 60 +
  // 300 falls short of 560, so the reading must not stop at the first known id and goes on to the
  // end.
  const other = createVault({ ...openPage(), storage: { local: memoryStorage(), session: memoryStorage() } });
  const whole = await finish(other.syncVaultLibraryNow({ newestIds, count: 300 }));
  expect(whole.items).toHaveLength(560);
});

it('lets everything that a person waits for go first, and stores a vault once', async () => {
  const { ada, openPage, finish, log, clock } = openVault(1_000);
  const page = openPage();
  const stored = vi.spyOn(page.storage.session, 'setItem');
  const reading = createVault(page).syncVaultLibraryNow();
  // Only the first three answers of a reading are awaited ones. By the fourth page these are used
  // up, and the rest of the reading is idle.
  while (log.to('/media/vaultnew').length < 4) await clock.pass(100);
  const before = log.all.length;
  const address = (path: string) => `${page.site.apiOrigin}/api/v1${path}`;
  await finish(
    Promise.all([
      page.gateway.fetchFanslyResponse(address('/notifications')),
      page.gateway.fetchFanslyResponse(address('/messaging/groups'), undefined, 8_000, { priority: 50 }),
      page.gateway.fetchFanslyResponse(address('/account/wallets/earnings/stats')),
    ]),
  );
  // The request with priority 50 overtakes the one made before it, the other two keep their order,
  // and no page of the vault gets in between.
  expect(log.all.slice(before).map(({ path }) => path.split('/').at(-1))).toEqual([
    'groups',
    'notifications',
    'stats',
  ]);
  expect((await finish(reading)).items).toHaveLength(ada.media.length);
  // Storing after each page would show up here as some twenty calls.
  expect(stored).toHaveBeenCalledTimes(1);
});

it('reads a vault of 2,500 whole and once, and reports how far it is in good time', async () => {
  const { vault, finish, log, clock } = openVault(2_500);
  const start = clock.millis();
  const counts: number[] = [];
  // Each report comes with the end of the reading or after 30 seconds, whichever is first. Asking
  // again joins the running reading, so the loop ends once `isReading` is gone.
  for (let isReading = true; isReading;) {
    const report = await finish(vault.reportVault());
    expect(report.error).toBeUndefined();
    counts.push(report.items.length);
    isReading = report.isReading === true;
    expect(clock.millis() - start).toBeLessThan(45_000 * counts.length);
  }
  // A later report may never hold fewer items than an earlier one.
  expect(counts).toEqual([...counts].sort((a, b) => a - b));
  expect(counts.at(-1)).toBe(2_500);
  // 2,500 media make 50 full pages and an empty one. More requests would mean that a report had
  // started the reading anew.
  expect(log.to('/media/vaultnew')).toHaveLength(51);
});

it('says when Fansly breaks off, and keeps what was known of the rest', async () => {
  const { vault, finish, faults, ada } = openVault(120);
  const { items } = await finish(vault.syncVaultLibraryNow());
  for (let count = 0; count < 70; count++) ada.addMedium();
  // Only the first page asks with `before` 0, so it is answered and all later ones fail. Both
  // addresses need the fault, because the second is tried when the first fails.
  const isLater = {
    when: ({ query }: { query: Record<string, string> }) => query.before !== '0',
    status: 500,
  };
  for (const path of ['/media/vaultnew', '/media/vault']) faults.answer(path, isLater);
  const cut = await finish(vault.syncVaultLibraryNow());
  expect(cut).toMatchObject({ error: 'vault_incomplete', source: 'fansly_all' });
  expect(cut.items).toHaveLength(items.length + 50);
  // The 50 media from the broken reading are in the snapshot but not in the vault kept as whole.
  // If they counted as known, this sync would stop at its first page and the 20 behind them would
  // stay lost.
  faults.clear();
  expect((await finish(vault.syncVaultLibraryNow())).items).toHaveLength(items.length + 70);
});

it('takes no vault for whole whose reading a reload has cut off', async () => {
  const { vault, finish, openPage, clock, log } = openVault();
  // Nobody waits for this reading; it is left in the middle, as a reload would leave it.
  void vault.syncVaultLibraryNow();
  while (log.to('/media/vaultnew').length < 2) await clock.pass(500);
  const reloaded = createVault(openPage());
  expect(reloaded.readVaultSnapshot().items.length).toBeLessThan(250);
  // A vault is stored only at the end of a reading, so the new page finds none and has to read
  // from the newest medium to the last.
  const answer = await finish(reloaded.syncVaultLibraryNow());
  expect([answer.source, answer.items.length]).toEqual(['fansly_all', 250]);
});

it('takes no copy that was made for one fan for a medium of the vault', async () => {
  const { vault, finish, ada, sam } = openVault(3);
  const { items } = await finish(vault.syncVaultLibraryNow());
  // The copy carries a whitelist with one fan's account. Taking it in must leave the items exactly
  // as they were.
  const copy = { ...ada.offer(ada.media[0]!.media), whitelist: [{ accountId: sam.id }] };
  vault.ingestVaultApi(new URL('https://apiv3.fansly.com/api/v1/account/media'), { response: [copy] });
  expect(vault.readVaultSnapshot().items).toEqual(items);
});

it('reads again after some minutes, also when a lookup has touched the snapshot meanwhile', async () => {
  const { vault, finish, clock, ada } = openVault(3);
  await finish(vault.syncVaultLibraryNow());
  await clock.pass(6 * 60_000);
  const address = new URL('https://apiv3.fansly.com/api/v1/account/media?ids=1');
  // This puts a medium into the snapshot without a reading. The next sync must still ask Fansly,
  // since it goes by the vault kept as whole and not by the snapshot.
  vault.ingestVaultApi(address, { response: [ada.addMedium()] });
  expect((await finish(vault.syncVaultLibraryNow())).source).toBe('fansly_all');
});

it('keeps what it knew when Fansly tells nothing, and says so', async () => {
  const { vault, finish, clock, faults } = openVault(3);
  const { items } = await finish(vault.syncVaultLibraryNow());
  await clock.pass(6 * 60_000);
  // Both addresses of the album list fail, which gives the two failures below. With no answer at
  // all, the sync returns the known vault as `stale`.
  faults.answer('/vault/albums', { status: 500 });
  faults.answer('/vault/albumsnew', { status: 500 });
  const answer = await finish(vault.syncVaultLibraryNow());
  expect(answer).toMatchObject({ stale: true, items, failures: [{ status: 500 }, { status: 500 }] });
  expect(vault.readVaultSnapshot().items).toEqual(items);
});

it('reads the other albums when the one of all media is missing', async () => {
  const { vault, finish, ada } = openVault(4);
  // Takes away the first album, the one of all media. What remains are the two of four media that
  // are in "Posts", and `source` stays unset because the albums were read one by one.
  ada.albums.shift();
  const { source, items } = await finish(vault.syncVaultLibraryNow());
  expect([source, items.length]).toEqual([undefined, 2]);
});

// In turn: 2,000 without a unit is taken for milliseconds; 95 for seconds; 0.4 seconds rounds to 0
// but is lifted to 1; zero means no duration; and a field that names its unit beats one that
// doesn't, even from the nested medium.
test.each([
  [{ duration: 2_000 }, 2],
  [{ duration: 95 }, 95],
  [{ durationMs: 400 }, 1],
  [{ duration: 0 }, null],
  [{ duration: 5, media: { durationSeconds: 7 } }, 7],
])('%o lasts %s seconds', (fields, seconds) => {
  expect(normalizeVaultMedia({ id: '1', ...fields })?.duration_seconds).toBe(seconds);
});

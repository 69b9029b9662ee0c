/*
 * Checks the vault through its HTTP routes on a running test service, and the merging of albums by
 * a direct call. The tests share one service and its database, so each makes creators of its own,
 * and those that check totals or the order of a whole agency make their own agency too.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Member, type TestService, startTestService } from '../../testing/test-service.ts';
import { normalizeVaultAlbums } from './vault-albums.ts';

let service: TestService;
let owner: Member;
beforeAll(async () => {
  service = await startTestService();
  owner = service.owner();
});
afterAll(() => service.stop());

test('a medium read again keeps what the reading leaves open, and each album has a row of its own', async () => {
  const creatorId = service.creator(owner.agencyId);
  // The answer holds the creator's whole stored vault, not just the items sent.
  const sync = async (...items: object[]) =>
    (await owner.post('/api/vault/sync', { creatorId, items })).body.items;
  // Mixes both spellings and a nested medium. There is no fansly_media_id, so the trimmed account
  // id takes its place, and the file name stands in for the title.
  const first = {
    accountMediaId: ' acc-1 ',
    media: { id: 'med-1', mimetype: 'video/mp4' },
    customFilename: 'beach.mp4',
    album_id: '9001',
    category: 'Summer',
    localPath: 'https://preview/1',
    mediaType: 2,
    duration_seconds: 61.4,
    price_cents: 900,
  };
  // The second item has no identity and is skipped.
  const [stored] = await sync(first, { title: 'Nameless' });
  expect(stored).toMatchObject({
    title: 'beach.mp4',
    fansly_media_id: 'acc-1',
    media_id: 'med-1',
    mimetype: 'video/mp4',
    duration_seconds: 61,
    price_cents: 900,
  });
  // The first item has the key of the stored row, while the second differs in its album and gets a
  // new one. Neither the duration of 0 nor the price of 5 may replace 61 and 900.
  const again = await sync(
    { fansly_media_id: 'acc-1', album_id: '9001', title: 'Beach', duration_seconds: 0, price_cents: 5 },
    { fansly_media_id: 'acc-1', album_id: '9002', title: 'Beach' },
  );
  expect(again).toHaveLength(2);
  // Spreading the stored row also checks that its id, preview and media id survived, while the
  // fields listed here fell back to their defaults.
  expect(again.find(({ id }: { id: number }) => id === stored.id)).toEqual({
    ...stored,
    title: 'Beach',
    category: 'All',
    custom_filename: '',
    mimetype: '',
    media_type: null,
  });
});

test('the list pages through the scope and counts the albums of all of it', async () => {
  const agency = service.owner('Paging');
  const creatorId = service.creator(agency.agencyId);
  const paused = service.creator(agency.agencyId);
  // Three media lie in album 9001, and two have no album id, so their category serves as the id.
  const items = Array.from({ length: 5 }, (_, index) => ({
    fansly_media_id: `m${index}`,
    album_id: index < 3 ? '9001' : '',
    category: index < 3 ? 'Summer' : 'Posts',
    local_path: `/${index}`,
  }));
  for (const id of [creatorId, paused]) await agency.post('/api/vault/sync', { creatorId: id, items });
  // The inactive creator has the same five media, so a total of 5 rather than 10 shows that they
  // are left out.
  service.db.run("UPDATE creators SET status = 'inactive' WHERE id = ?", [paused]);

  const first = (await agency.get('/api/vault?limit=3')).body;
  expect(first.pagination).toMatchObject({ total: 5, pageSize: 3, hasMore: true });
  // The counts cover the whole scope although the page holds three items, and a cover is the
  // greatest path in its album.
  expect(first.albums).toEqual([
    { id: 'All', name: 'All', count: 5, coverUrl: '' },
    { id: 'Posts', name: 'Posts', count: 2, coverUrl: '/4' },
    { id: '9001', name: 'Summer', count: 3, coverUrl: '/2' },
  ]);
  // The page starts at offset 3 and holds two items; 3 + 2 reaches the total, so there is no next
  // cursor.
  const rest = (await agency.get(`/api/vault?limit=3&cursor=${first.pagination.nextCursor}`)).body;
  expect(rest.pagination).toEqual({ total: 5, pageSize: 2, hasMore: false, nextCursor: null });
  // Five different ids over both pages mean that none was repeated or left out.
  const ids = [...first.items, ...rest.items].map(({ fansly_media_id }) => fansly_media_id);
  expect(new Set(ids).size).toBe(5);
  expect((await agency.get(`/api/vault?creatorId=${paused}`)).body).toMatchObject({
    items: [],
    albums: [{ id: 'All', count: 0 }],
  });
});

test('the latest upload comes first, in whatever order the service has heard of the media', async () => {
  const agency = service.owner('Order');
  const creatorId = service.creator(agency.agencyId);
  // The ids have 18 or 19 digits. Compared as text, 10 would sort below 5, so the expected order
  // needs a comparison as numbers.
  const upload = (number: number) => ({ fansly_media_id: `${number}00000000000000001`, album_id: '9001' });
  const sync = async (...numbers: number[]) =>
    (await agency.post('/api/vault/sync', { creatorId, items: numbers.map(upload) })).body.items;
  await sync(5, 4);
  // The rest of a big vault, and what was uploaded since.
  await sync(3, 2);
  // By row id alone the order would be 10, 9, 3, 2, 5, 4, since 3 and 2 were stored after 5 and 4.
  const stored = await sync(10, 9);
  const { items } = (await agency.get('/api/vault?limit=4')).body;
  // Cuts off the 17 digits that upload appended; the full ids are too large for an exact
  // JavaScript number.
  const numbers = (rows: { fansly_media_id: string }[]) =>
    rows.map(({ fansly_media_id }) => Number(fansly_media_id.slice(0, -17)));
  expect(numbers(stored)).toEqual([10, 9, 5, 4, 3, 2]);
  expect(numbers(items)).toEqual([10, 9, 5, 4]);
});

test('an item added by hand belongs to the named creator, and only owners may name a new one', async () => {
  const creatorId = service.creator(owner.agencyId);
  const manager = service.member(owner.agencyId, 'manager', [creatorId]);
  const { body } = await manager.post('/api/vault', { creatorId, price: 12.34, fanslyMediaId: 'm' });
  expect(body).toMatchObject({
    creator_id: creatorId,
    title: 'Untitled',
    category: 'PPV',
    price_cents: 1234,
  });
  // Plain Number() would turn the last three into 0, 1 and 12, so they show that the check is
  // stricter.
  for (const price of ['$12', ' ', true, [12]]) {
    const refused = await manager.post('/api/vault', { creatorId, price });
    expect(refused).toMatchObject({ status: 400, body: { error: 'Price must be a number' } });
  }
  // The refused posts stored nothing, and the manager doesn't see the media of the agency's other
  // creator from the first test.
  expect((await manager.get('/api/vault')).body.items).toHaveLength(1);
  expect((await manager.post('/api/vault', { creator: { handle: '@new' } })).body.error).toBe(
    'Workspace owner access is required to create a creator',
  );
});

test("Fansly's own numeric album takes the place of a stand-in, and its count stands", () => {
  const item = (album_id: string, category: string, local_path: string | null = null) => ({
    album_id,
    category,
    local_path,
  });
  // 12345 replaces the first All, being numeric and longer than its id. Messages has a null count
  // and is counted from the items; the record without id and name is dropped.
  const albums = normalizeVaultAlbums(
    [
      { id: 'All', name: 'All', count: 9 },
      { id: '12345', name: 'All', count: 4 },
      { id: '7', title: 'Zebra' },
      { name: 'Messages', count: null, cover_url: '/m' },
      { count: 3 },
    ],
    [item('7', 'Renamed', '/z'), item('', 'elk'), item('', ''), item('', 'Messages', '/n')],
  );
  // The item in album 7 has an unknown category, which becomes an album and takes over the id, so
  // Zebra stays at 0. Sorting by locale puts elk before Renamed, where plain code order would put
  // it last.
  expect(albums.map(({ id, name, count, coverUrl }) => [id, name, count, coverUrl])).toEqual([
    ['12345', 'All', 4, ''],
    ['Messages', 'Messages', 1, '/m'],
    ['elk', 'elk', 1, ''],
    ['7', 'Renamed', 1, '/z'],
    ['7', 'Zebra', 0, ''],
  ]);
});

/*
 * Checks that picture data inside a sale's details is kept out of the ledger on three ways in: a
 * reported purchase, rows already there when the database is prepared, and rows hydrated from a
 * cloud copy. The first test goes through a running service and also asks the API which previews
 * it shows. The second prepares an in-memory database of its own, twice, and shares only the
 * constants with the first.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createHydrateDesktopState } from '../../cloud/copy/hydrate.ts';
import { openDatabase } from '../../store/database.ts';
import { prepareDatabase } from '../../store/prepare.ts';
import { fakeClock } from '../../../testing/fake-clock.ts';
import { type Member, type TestService, startTestService } from '../../testing/test-service.ts';

let service: TestService;
let owner: Member;
let creatorId: number;
beforeAll(async () => {
  service = await startTestService();
  owner = service.owner();
  creatorId = service.creator(owner.agencyId);
});
afterAll(() => service.stop());

/**
 * The first test sends it 30 times, in 29 items and as the sale's own thumbnail, which makes a
 * request of some 4.5 million characters.
 */
const picture = `data:image/jpeg;base64,${'x'.repeat(150_000)}`;
/**
 * The caption begins with `data:` too but is plain text, and `bare` expects it to stay.
 */
const payload = JSON.stringify({
  mediaTitle: 'Beach',
  ppvCaption: 'data: see for yourself',
  mediaItems: [{ accountMediaId: '1', thumbnailUrl: picture }],
});
const bare = payload.replace(picture, '');

test('a sale of many media with their pictures is taken in and kept without them; previews show all the same', async () => {
  service.db.run(
    `INSERT INTO vault_items (creator_id, title, category, account_media_id, local_path)
     VALUES (?, 'Beach', 'All', '7', 'https://cdn.example/fresh')`,
    [creatorId],
  );
  // Item 7 has the number of the vault item and item 8 brings an address, so 6, 7 and 8 show the
  // three outcomes: empty, taken from the vault, kept as sent.
  const mediaItems = Array.from({ length: 30 }, (_, index) => ({
    accountMediaId: String(index),
    thumbnailUrl: index === 8 ? 'https://cdn.example/8' : picture,
  }));
  const answer = await service.shell.post('/api/internal/purchase', {
    creatorId,
    type: 'purchase',
    amountCents: 1500,
    sourceHash: 'fansly-ppv:1:2',
    fanslyMediaId: 'bundle',
    mediaThumbnailUrl: picture,
    mediaItems,
    fan: { platformFanId: '400000000', handle: 'sam' },
  });
  expect(answer).toMatchObject({ status: 200, body: { inserted: true } });
  // One picture left behind would already exceed 150,000.
  expect(service.db.value('SELECT MAX(length(raw_payload)) FROM revenue_events')).toBeLessThan(5000);

  const context = await owner.get(`/api/fan-context?creatorId=${creatorId}&platformFanId=400000000`);
  const { media } = context.body.purchases[0];
  expect(media.thumbnailUrl).toBe('https://cdn.example/fresh');
  expect([6, 7, 8].map((index) => media.items[index].thumbnailUrl)).toEqual([
    '',
    'https://cdn.example/fresh',
    'https://cdn.example/8',
  ]);
  const lab = await owner.get(`/api/revenue-lab?creatorId=${creatorId}`);
  expect(lab.body.recentVerifiedPurchases[0].thumbnailUrl).toBe('https://cdn.example/fresh');
});

test('pictures that older builds have stored go at the next start, and out of their copies', async () => {
  const db = openDatabase(':memory:');
  const start = () =>
    prepareDatabase(db, {
      clock: fakeClock(),
      log: { info() {}, warn() {}, error() {} },
      skipLegacyImport: true,
    });
  start();
  const row = {
    id: 1,
    creator_id: 1,
    event_type: 'media',
    source_hash: 'one',
    raw_payload: payload,
  };
  db.exec(`INSERT INTO agencies (id, name, slug) VALUES (3, 'A', 'a');
    INSERT INTO creators (id, agency_id, platform_creator_id) VALUES (1, 3, 'handle:one')`);
  db.run(
    `INSERT INTO revenue_events (id, creator_id, event_type, source_hash, raw_payload)
     VALUES (@id, @creator_id, @event_type, @source_hash, @raw_payload)`,
    row,
  );
  // The first start made the tables; this one meets a row with a picture in it.
  start();
  const stored = () => db.value('SELECT raw_payload FROM revenue_events');
  expect(stored()).toBe(bare);

  // With the ledger emptied, the row compared next can only come from the copy, where it still has
  // its picture.
  db.run('DELETE FROM revenue_events');
  const lists: Record<string, unknown[]> = {
    creators: [{ id: 1, agency_id: 3, platform_creator_id: 'handle:one', avatar_url: picture }],
    revenueEvents: [row],
  };
  await createHydrateDesktopState(db)(3, { rows: (key) => lists[key] ?? [] });
  expect(stored()).toBe(bare);
  // An avatar may be picture data as well, and hydration has to leave it whole.
  expect(db.value('SELECT avatar_url FROM creators')).toBe(picture);
});

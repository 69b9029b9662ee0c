/*
 * These tests query the fan context over HTTP on a running test service. One owner and one creator
 * are set up once and shared, so fans stored by one test are still there in the next, and each
 * test uses account ids of its own. Most data enters through the routes; vault items, an
 * event-less sale and a damaged payload are written straight to the database.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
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
 * Returns the body alone, so a caller that expects a refusal sees the error text and not the
 * status. `query` is spread last and could replace `creatorId`.
 */
const context = async (query: object, creator = creatorId) =>
  (await owner.get(`/api/fan-context?${new URLSearchParams({ creatorId: String(creator), ...query })}`)).body;
const identify = async (profile: object) =>
  (await owner.post('/api/fans/identify', { creatorId, ...profile })).body.id as number;

test('a fan is matched by account id alone, else by a handle that only one fan has or had', async () => {
  const sky = await identify({ platformFanId: '301', handle: '@SKY' });
  // The same account id with a new handle renames the fan instead of adding one. The loop below
  // then finds it by the former and the current handle, whatever the case and with or without the
  // "@".
  await identify({ platformFanId: '301', handle: 'skyline' });
  for (const handle of ['sky', '@Sky', 'SkyLine']) {
    expect(await context({ handle })).toMatchObject({
      matched: true,
      matchedBy: 'exact_handle',
      fan: { id: sky },
    });
  }
  expect(await context({ platformFanId: ' 301 ' })).toMatchObject({
    matchedBy: 'platform_fan_id',
    fan: { id: sky },
  });
  // The handle alone would find account 301, but the unknown id 999 rules that out. The reply
  // gives the handle back in its normalized form.
  expect(await context({ platformFanId: '999', handle: '@Sky' })).toEqual({
    matched: false,
    creatorId,
    platformFanId: '999',
    handle: 'sky',
  });
  // A new creator has no such fan: handles are matched within one creator.
  expect(await context({ handle: 'sky' }, service.creator(owner.agencyId))).toMatchObject({ matched: false });
  // Now 302 has the handle that 301 used to have, so it no longer points to a single fan.
  await identify({ platformFanId: '302', handle: 'Sky' });
  expect(await context({ handle: 'sky' })).toMatchObject({ matched: false });

  expect((await owner.get('/api/fan-context?handle=sky')).body.error).toBe('A specific creator is required');
  // A lone "@" normalizes to an empty handle and counts as none.
  expect((await owner.get(`/api/fan-context?creatorId=${creatorId}&handle=@`)).body.error).toBe(
    'A verified account id or handle is required',
  );
});

test('the context lists each purchase once, with what was sold and what was spent on what', async () => {
  expect(await context({ platformFanId: String(await newFan('400')) })).toMatchObject({
    purchases: [],
    totals: { transactionCount: 0, currency: 'USD' },
  });
  const fan = { platformFanId: '400' };
  // `event` is spread last, so a call can replace the default type and amount.
  const buy = (event: object) =>
    service.shell.post('/api/internal/purchase', {
      creatorId,
      fan,
      type: 'purchase',
      amountCents: 1500,
      ...event,
    });
  // Title and custom filename differ on purpose: the purchase below must show the filename.
  service.db.run(
    `INSERT INTO vault_items (creator_id, title, category, fansly_media_id, custom_filename, local_path)
     VALUES (?, 'Beach', 'PPV', 'm1', 'beach.mp4', 'https://cdn.example/beach')`,
    [creatorId],
  );
  await buy({
    createdAt: '2026-03-01T10:00:00.000Z',
    fanslyMediaId: 'm1',
    sourceHash: 'live',
    rawText: 'Bought',
  });
  await buy({ createdAt: '2026-03-02T10:00:00.000Z', type: 'tip', amountCents: 500, sourceHash: 'tip' });
  // Only the second item has a thumbnail, so the purchase has to look past the first one to find
  // its own.
  const items = [{ accountMediaId: 'm2' }, { thumbnailUrl: 'https://cdn.example/2' }];
  await buy({
    createdAt: '2026-03-03T10:00:00.000Z',
    amountCents: 2000,
    sourceHash: 'fansly-ppv:1:2',
    fanslyMediaId: 'm2',
    mediaItems: items,
    ppvCaption: 'For you',
  });
  // The prefix alone doesn't make a purchase verified.
  await buy({ createdAt: '2026-03-04T10:00:00.000Z', amountCents: 700, sourceHash: 'fansly-ppv:3:4' });
  // Sales of older builds may have no event, and times in the database's own form.
  service.db.run(
    `INSERT INTO media_sales (creator_id, fan_id, fansly_media_id, amount_cents, source_hash, sold_at)
     SELECT creator_id, id, 'old', 300, 'alone', '2026-03-01 11:00:00' FROM fans WHERE platform_fan_id = '400'`,
  );

  const body = await context(fan);
  // The total is 1500 + 500 + 2000 + 700 = 4700. The sale of 300 was inserted directly, so it
  // raises the count to 5 but not the fan's stored spend or the media sum of 4200.
  expect(body.totals).toEqual({
    totalCents: 4700,
    transactionCount: 5,
    currency: 'USD',
    media: 4200,
    tip: 500,
    subscription: 0,
    live: 0,
    locked_text: 0,
    other: 0,
  });
  // The 300 sale at 11:00 comes before the 1500 one at 10:00 on the same day. Compared as text
  // they would swap, because a space sorts below "T".
  expect(body.purchases.map((purchase: { amountCents: number }) => purchase.amountCents)).toEqual([
    700, 2000, 500, 300, 1500,
  ]);
  const [unverified, verified, tip, alone, live] = body.purchases;
  expect(unverified).toMatchObject({ verified: false, source: 'dovra-cloud', media: null, messageText: '' });
  expect(verified).toMatchObject({
    verified: true,
    source: 'fansly-message-api',
    messageText: 'For you',
    media: {
      title: 'For you',
      thumbnailUrl: 'https://cdn.example/2',
      accountMediaId: 'm2',
      itemCount: 2,
      items,
    },
  });
  expect(body.mediaPurchases).toEqual([verified]);
  expect(tip).toMatchObject({ type: 'tip', sourceType: 'tip', media: null });
  // No vault item is linked, so the sale's own media id is kept and the title falls back.
  expect(alone).toMatchObject({
    sourceType: 'media_sale',
    media: { fanslyMediaId: 'old', title: 'Sold media' },
  });
  expect(live).toMatchObject({
    description: 'Bought',
    media: { fanslyMediaId: 'm1', title: 'beach.mp4', thumbnailUrl: 'https://cdn.example/beach' },
  });

  // A damaged payload costs the details, not the answer.
  service.db.run("UPDATE revenue_events SET raw_payload = '{' WHERE source_hash = 'fansly-ppv:1:2'");
  // Without readable items the purchase no longer counts as verified, so it leaves this list.
  expect((await context(fan)).mediaPurchases).toEqual([]);
});

async function newFan(platformFanId: string): Promise<string> {
  await identify({ platformFanId });
  return platformFanId;
}

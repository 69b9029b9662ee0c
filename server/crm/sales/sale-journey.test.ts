/*
 * Follows one sale through the running service, from vault sync and script to chat message,
 * purchase and statistics, over HTTP and a live socket. It then checks that a manager without that
 * creator gets nowhere. Both tests share one service, owner and creator, and the second looks up
 * the script and the fan that the first has left, so they have to run in this order. The payload
 * builders are functions because some read the service's clock, which the first test moves forward
 * between steps.
 */
import { io, type Socket } from 'socket.io-client';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Answer, type Member, type TestService, startTestService } from '../../testing/test-service.ts';

// Where local noon is another day than in UTC.
process.env.TZ = 'Pacific/Auckland';

let service: TestService;
let owner: Member;
let creatorId: number;
let window: Socket;
const heard: [event: string, payload: any][] = [];

beforeAll(async () => {
  service = await startTestService(); // 2026-03-11 01:00 in Auckland
  owner = service.owner();
  creatorId = service.creator(owner.agencyId, 'nightowl');
  window = io(service.baseUrl, {
    extraHeaders: { authorization: `Bearer ${owner.token}` },
    transports: ['websocket'],
  });
  // Listening starts before the wait below, so the pushes that come with the connection are
  // recorded too.
  window.onAny((event: string, payload: unknown) => heard.push([event, payload]));
  // The first push proves that the socket is connected. Without this wait, the tests could miss
  // pushes they count.
  await new Promise<void>((resolve) => window.once('dashboard:update', () => resolve()));
});
afterAll(async () => {
  // Closed before the service stops, as the client by default tries to reconnect when its
  // connection drops.
  window.close();
  await service.stop();
});

/**
 * The id acc-1 ties the steps together: the script sells it, and the purchase names it as its
 * fanslyMediaId.
 */
const vault = () => ({
  creatorId,
  albums: [{ id: '9001', name: 'Summer', count: 2 }],
  items: [
    {
      account_media_id: 'acc-1',
      media_id: 'med-1',
      title: 'Beach set',
      category: 'Summer',
      album_id: '9001',
    },
    { account_media_id: 'acc-2', media_id: 'med-2', title: 'Teaser', category: 'Summer', album_id: '9001' },
  ],
});
const script = () => ({
  creatorId,
  title: 'Beach PPV',
  body: 'Hey {{name}}, want to see the beach?',
  price_cents: 2500,
  media_items: [
    { account_media_id: 'acc-1', role: 'paid' },
    { account_media_id: 'acc-2', role: 'preview' },
  ],
});
const use = () => ({
  creatorId,
  body: 'Hey Lark, want to see the beach?',
  platformFanId: '700100',
  fanHandle: 'lark7',
  fanDisplayName: 'Lark',
});
/**
 * The text differs from the one in use() by a doubled space and a line break, and must still be
 * recognised as the prepared offer.
 */
const chat = () => ({
  creatorId,
  fan: { platformFanId: '700100', handle: 'lark7' },
  messages: [
    {
      direction: 'outbound',
      body: 'Hey Lark,  want to see\nthe beach?',
      createdAt: service.clock.now(),
      sourceHash: 'fansly-message:1:1',
    },
  ],
});
/**
 * The buyer is known by handle only, while the chat gave the account 700100; the sale has to end
 * up with that account. The fixed sourceHash makes every call a report of the same sale.
 */
const purchase = () => ({
  creatorId,
  type: 'purchase',
  amountCents: 2500,
  currency: 'USD',
  sourceHash: 'fansly:4711',
  rawText: 'Lark purchased your content for $25',
  createdAt: service.clock.now(),
  fanslyMediaId: 'acc-1',
  fan: { platformFanId: 'handle:lark7', handle: 'lark7', displayName: 'Lark' },
});

/**
 * Status and error are compared together, so a failing request shows its error text in the test
 * output.
 */
const ok = async (answer: Promise<Answer>) => {
  const { status, body } = await answer;
  expect({ status, error: body.error }).toEqual({ status: 200, error: undefined });
  return body;
};

test('a priced script is sent, bought once however often it is reported, and shows everywhere to the cent', async () => {
  const synced = await ok(owner.post('/api/vault/sync', vault()));
  expect(synced.albums).toEqual([{ id: '9001', name: 'Summer', count: 2, coverUrl: '' }]);
  const beach = synced.items.find(({ title }: { title: string }) => title === 'Beach set').id;

  const stored = await ok(owner.post('/api/scripts', script()));
  expect(stored).toMatchObject({ vault_item_id: beach, media_count: 2 });
  const { offer } = await ok(owner.post(`/api/scripts/${stored.id}/use`, use()));
  expect(offer).toMatchObject({ status: 'prepared', price_cents: 2500, sent_at: null });

  service.clock.advance(60_000);
  expect(await ok(owner.post('/api/messages/bulk', chat()))).toMatchObject({ inserted: 1 });
  expect(service.db.get('SELECT status, delivery_source FROM ppv_offers')).toEqual({
    status: 'sent',
    delivery_source: 'message_sync',
  });

  service.clock.advance(5 * 60_000);
  // Empties the array in place, because the socket's listener keeps pushing to this same one.
  heard.length = 0;
  // Twenty reports are sent at once, and each must be answered with 200. Only one may say that it
  // inserted something, whichever gets there first.
  const reports = await Promise.all(
    Array.from({ length: 20 }, () => ok(service.shell.post('/api/internal/purchase', purchase()))),
  );
  const booked = reports.filter(({ inserted }) => inserted);
  expect(booked).toHaveLength(1);
  expect(booked[0]).toMatchObject({
    mediaSaleInserted: true,
    ppvAttribution: { offerId: offer.id, confidence: 'exact', reason: 'media' },
    fan: { platform_fan_id: '700100', total_spend_cents: 2500 },
  });

  const [sold] = (await ok(owner.get('/api/scripts?q=BEACH'))) as unknown[];
  expect(sold).toMatchObject({ use_count: 1, sale_count: 1, revenue_cents: 2500 });
  const fan = await ok(owner.get(`/api/fans/${booked[0].fan.id}`));
  // In toMatchObject, arrays must be equally long, so [{}] asks for exactly one media event,
  // whatever its fields.
  expect(fan).toMatchObject({ total_spend_cents: 2500, events: [{ media_id: beach }], mediaEvents: [{}] });
  // The clock stands at 01:06 on 11 March in Auckland, which is still 12:06 on 10 March in UTC.
  // The expected day therefore shows that sales are counted by local date.
  expect(service.db.all('SELECT day, total_cents, media_cents FROM daily_stats')).toEqual([
    { day: '2026-03-11', total_cents: 2500, media_cents: 2500 },
  ]);

  // Pushes may arrive after the HTTP answers, hence the polling. All twenty reports are expected
  // to update the fan, but only one purchase:detected may follow.
  await expect.poll(() => heard.filter(([event]) => event === 'fan:update').length).toBe(20);
  expect(heard.filter(([event]) => event === 'purchase:detected')).toEqual([
    [
      'purchase:detected',
      {
        amountCents: 2500,
        currency: 'USD',
        buyer: 'Lark',
        creatorName: 'nightowl',
        creatorId,
        kind: 'purchase',
        rawText: 'Lark purchased your content for $25',
        sourceHash: 'fansly:4711',
        fingerprint: 'fansly:4711',
        detectedAt: service.clock.now(),
      },
    ],
  ]);
  for (const event of ['creators:update', 'dashboard:update', 'dashboard:update:creator', 'fan:update']) {
    const pushes = heard.filter(([name]) => name === event);
    // Searching the payload as text finds the total in whatever field it stands. If an event was
    // never pushed, the index on undefined throws and the test fails.
    expect(JSON.stringify(pushes.at(-1)![1])).toContain('2500');
  }
});

test('a manager without that creator is refused at every step, and nothing changes', async () => {
  // The manager belongs to the same agency and has a creator, so the refusals below come from the
  // missing assignment and not from a foreign agency.
  const manager = service.member(owner.agencyId, 'manager', [service.creator(owner.agencyId, 'other')]);
  const scriptId = service.db.value<number>("SELECT id FROM scripts WHERE title = 'Beach PPV'")!;
  const fanId = service.db.value<number>('SELECT id FROM fans')!;
  // This script names no creator. The manager may see it, but using it for the other creator or
  // that creator's fan must fail.
  const shared = service.db.run(
    "INSERT INTO scripts (agency_id, title, category, body, price_cents) VALUES (?, 'Shared', 'All', 'Hi', 900)",
    [owner.agencyId],
  ).id;
  const state = () =>
    ['vault_items', 'scripts', 'ppv_offers', 'fans', 'messages', 'events', 'revenue_events'].map((table) =>
      service.db.all(`SELECT * FROM ${table}`),
    );
  // Taken after the setup above, so that the added rows don't count as a change. Whole rows are
  // compared, which also reveals an edited column.
  const before = state();

  const answers = [
    await manager.post('/api/vault/sync', vault()),
    await manager.post('/api/vault', { creatorId, title: 'x' }),
    await manager.get(`/api/vault?creatorId=${creatorId}`),
    await manager.post('/api/scripts', script()),
    await manager.patch(`/api/scripts/${scriptId}`, { title: 'Mine' }),
    await manager.delete(`/api/scripts/${scriptId}`),
    await manager.get(`/api/scripts?creatorId=${creatorId}`),
    await manager.post(`/api/scripts/${scriptId}/use`, use()),
    await manager.post(`/api/scripts/${shared}/use`, use()),
    await manager.post(`/api/scripts/${shared}/use`, { fanId }),
    await manager.post('/api/messages/bulk', chat()),
    await manager.post('/api/events', purchase()),
    await manager.post('/api/internal/purchase', purchase()),
    await manager.get(`/api/fans/${fanId}`),
  ];
  // The statuses stand in the order of the requests. The two lists asked for by creatorId and the
  // post to /api/events give 403, the shell's own route gives 401, and the others answer 404.
  expect(answers.map(({ status }) => status)).toEqual([
    404, 404, 403, 404, 404, 404, 403, 404, 404, 404, 404, 403, 401, 404,
  ]);
  expect(state()).toEqual(before);
  // Without a creatorId the list is narrowed instead of refused: "Beach PPV" is left out and only
  // the shared script remains.
  const visible = await ok(manager.get('/api/scripts'));
  expect(visible.map(({ title }: { title: string }) => title)).toEqual(['Shared']);
});

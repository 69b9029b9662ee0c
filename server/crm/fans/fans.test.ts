/*
 * Tests how fans are identified, reached, searched, listed and named, mostly over HTTP and partly
 * straight on the database. All tests share one running service and its database. Each begins with
 * newAgency, which replaces the shared owner and creator, so that rows left by earlier tests lie
 * outside its scope. The helpers use whichever creator is current when they are called, so the
 * tests have to run one after another.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Member, type TestService, startTestService } from '../../testing/test-service.ts';
import { smartLists } from './fans-smart-lists.ts';

let service: TestService;
let owner: Member;
let creatorId: number;
beforeAll(async () => {
  service = await startTestService();
});
afterAll(() => service.stop());
const newAgency = () => {
  owner = service.owner();
  creatorId = service.creator(owner.agencyId);
};
const names = (rows: { display_name: string }[]) => rows.map(({ display_name }) => display_name);
/**
 * The keys of `more` become columns and override the defaults, so a test can set its own
 * platform_fan_id. The default creator is looked up at each call, after newAgency has set it.
 */
const addFan = (name: string, more: Record<string, string | number> = {}, creator = creatorId): number => {
  const row = { creator_id: creator, platform_fan_id: `id-${name}`, display_name: name, ...more };
  const columns = Object.keys(row);
  return service.db.run(
    `INSERT INTO fans (${columns.join()}) VALUES (${columns.map((column) => `@${column}`).join()})`,
    row,
  ).id;
};
/**
 * The creator is copied from the fan's row, so the two can't disagree. The random source_hash
 * keeps messages with the same text and time distinct.
 */
const addMessage = (fanId: number, createdAt: string, body = 'hi') =>
  service.db.run(
    `INSERT INTO messages (creator_id, fan_id, direction, body, created_at, source_hash)
     SELECT creator_id, id, 'inbound', ?, ?, hex(randomblob(8)) FROM fans WHERE id = ?`,
    [body, createdAt, fanId],
  );

test('a fan is known by id or what else is given, keeps what is known, and collects handles', async () => {
  newAgency();
  const identify = async (profile: object) =>
    (await owner.post('/api/fans/identify', { creatorId, ...profile })).body;
  const first = await identify({ handle: '@Lark7', displayName: 'Lark', bio: 'hello' });
  expect(first).toMatchObject({
    platform_fan_id: 'fan:@lark7',
    creator_id: creatorId,
    messages: [],
    tags: [],
  });
  // An empty name and a missing bio leave the stored ones alone, while the handle is replaced by
  // the new spelling.
  const again = await identify({ platformFanId: 'fan:@lark7', handle: 'lark7', displayName: '' });
  expect(again).toMatchObject({ id: first.id, handle: 'lark7', display_name: 'Lark', bio: 'hello' });
  // Aliases keep the handle as it was given, so two spellings make two rows.
  expect(service.db.all('SELECT handle FROM fan_aliases WHERE fan_id = ? ORDER BY id', [first.id])).toEqual([
    { handle: '@Lark7' },
    { handle: 'lark7' },
  ]);
  // A page that doesn't know the name yet gives the handle in its place.
  for (const displayName of ['@lark7', 'lark7']) {
    expect(await identify({ platformFanId: 'fan:@lark7', handle: '@lark7', displayName })).toMatchObject({
      display_name: 'Lark',
    });
  }
  expect((await identify({ platformFanId: '301', handle: '@Lark7' })).id).not.toBe(first.id);
  // Fan 301 has no name yet, so the handle is accepted in its place until a real name comes.
  expect((await identify({ platformFanId: '301', displayName: '@lark7' })).display_name).toBe('@lark7');
  expect((await identify({ platformFanId: '301', displayName: 'Lark' })).display_name).toBe('Lark');
  expect((await identify({})).id).toBe((await identify({})).id);
  // An earlier handle that stood in for the name is none.
  for (const handle of ['fan7', 'rafa'])
    await identify({ platformFanId: '302', handle, displayName: handle });
  // The stored name "fan7" was only the handle of that time, so "rafa" could replace it. This last
  // call gives no name and just reads the result.
  expect((await identify({ platformFanId: '302' })).display_name).toBe('rafa');
});

test('a manager reaches fans of assigned creators only, on every road', async () => {
  newAgency();
  // The second creator is in the same agency, so it is the assignment that keeps the manager out,
  // not the agency.
  const otherCreator = service.creator(owner.agencyId);
  const [mine, other] = [addFan('Mine'), addFan('Other', {}, otherCreator)];
  const manager = service.member(owner.agencyId, 'manager', [creatorId]);

  expect(names((await manager.get('/api/fans')).body)).toEqual(['Mine']);
  expect(names((await manager.get('/api/inbox')).body)).toEqual(['Mine']);
  // Lists refuse a creator out of reach with 403, whereas a single fan out of reach is answered
  // with 404, like one that doesn't exist.
  for (const path of ['/api/fans', '/api/inbox']) {
    expect((await manager.get(`${path}?creatorId=${otherCreator}`)).status).toBe(403);
  }
  expect((await manager.get(`/api/fan-context?creatorId=${otherCreator}&handle=x`)).status).toBe(400);
  expect((await manager.get(`/api/fans/${mine}`)).status).toBe(200);
  // The requests start here and run side by side; the loop below awaits them. The last one comes
  // from the owner of another agency, for whom the fan must not exist either.
  const refused = [
    manager.get(`/api/fans/${other}`),
    manager.get(`/api/fans/${other}/messages`),
    manager.post(`/api/fans/${other}/notes`, { body: 'x' }),
    manager.post(`/api/fans/${other}/tags`, { name: 'x' }),
    manager.post(`/api/fans/${other}/draft`, { body: 'x' }),
    manager.post('/api/messages', { fanId: other }),
    manager.post('/api/fans/identify', { creatorId: otherCreator, handle: 'x' }),
    manager.post('/api/fans/identify', { handle: 'x' }),
    manager.post('/api/messages/bulk', { creatorId: otherCreator, fan: { handle: 'x' } }),
    service.owner().get(`/api/fans/${mine}`),
  ];
  for (const answer of await Promise.all(refused)) expect(answer.status).toBe(404);
  // The record names a creator that the agency doesn't have. A manager gets 403, and the count of
  // 2 below shows that no creator was added on the way.
  const record = { creator: { platformCreatorId: 'handle:x' }, fan: {} };
  for (const path of ['/api/fans/identify', '/api/messages/bulk']) {
    expect((await manager.post(path, record)).status).toBe(403);
  }
  expect(service.db.value('SELECT COUNT(*) FROM creators WHERE agency_id = ?', [owner.agencyId])).toBe(2);

  // An inactive creator is closed to the manager, who had no other. The owner can still open the
  // fan, but the list leaves them out.
  await owner.patch(`/api/creators/${creatorId}`, { status: 'inactive' });
  expect((await manager.get(`/api/fans/${mine}`)).status).toBe(404);
  expect((await manager.get('/api/fans')).status).toBe(403);
  expect((await owner.get(`/api/fans/${mine}`)).status).toBe(200);
  expect(names((await owner.get('/api/fans')).body)).toEqual(['Other']);
});

test('the search finds a text anywhere in the names, whatever its length, with its wildcards', async () => {
  newAgency();
  // The spends 9, 7 and 5 fix the expected order: MOONSTAR, Quiet, Starlight.
  addFan('Starlight', { total_spend_cents: 5 });
  addFan('MOONSTAR', { total_spend_cents: 9 });
  // Only the platform_fan_id holds "star" here, which shows that the search covers it too.
  addFan('Quiet', { platform_fan_id: 'handle:stargazer', total_spend_cents: 7 });
  addFan('Bo', { handle: '@b_o' });
  const stranger = service.creator(service.owner().agencyId);
  addFan('Starfish', {}, stranger);
  const search = async (q: string) => names((await owner.get(`/api/fans?q=${encodeURIComponent(q)}`)).body);
  expect(await search('star')).toEqual(['MOONSTAR', 'Quiet', 'Starlight']);
  // The blanks around the text are trimmed, and two letters must find the same fans as four.
  expect(await search(' st ')).toEqual(['MOONSTAR', 'Quiet', 'Starlight']);
  expect(await search('s%light')).toEqual(['Starlight']);
  expect(await search('st_r')).toEqual(['MOONSTAR', 'Quiet', 'Starlight']);
  expect(await search('nothing')).toEqual([]);
  // The zero character is dropped but the quotes count as text, and no name holds "star" in
  // quotes.
  expect(await search('"star\0"')).toEqual([]);
  expect(await search("'); DROP")).toEqual([]);

  // Three fans match and two fit on a page, so the cursor leads to a second page with the last
  // one, which has no cursor of its own.
  const page = await owner.get('/api/fans?q=star&limit=2');
  expect(page.headers.get('x-total-count')).toBe('3');
  const next = await owner.get(`/api/fans?q=star&limit=2&cursor=${page.headers.get('x-next-cursor')}`);
  expect(names(next.body)).toEqual(['Starlight']);
  expect(next.headers.get('x-next-cursor')).toBeNull();

  // A name changed by identify has to be found at once, so the search must keep up with updates.
  await owner.post('/api/fans/identify', { creatorId, platformFanId: 'id-Bo', displayName: 'Comet' });
  expect(await search('comet')).toEqual(['Comet']);
  // The row is deleted in the table itself, past every route, and the search must still stop
  // finding it.
  service.db.run("DELETE FROM fans WHERE display_name = 'MOONSTAR'");
  expect(await search('moonstar')).toEqual([]);
});

test('the inbox goes by the last message stored, or the last change, whichever text form the time has', async () => {
  newAgency();
  const [late, early] = [addFan('Late'), addFan('Early')];
  // This time has a blank where the others have a "T". Compared as text, it would come before
  // 10:30 of the same day and put Silent last; as an instant, 11:00 belongs between Early and
  // Late.
  addFan('Silent', { updated_at: '2026-03-10 11:00:00' });
  addMessage(late, '2026-03-10T10:00:00.000Z', 'old');
  addMessage(late, '2026-03-10T11:30:00.000Z', 'last');
  addMessage(early, '2026-03-10T10:30:00.000Z');
  const inbox = await owner.get('/api/inbox');
  expect(names(inbox.body)).toEqual(['Late', 'Silent', 'Early']);
  expect(inbox.headers.get('x-total-count')).toBe('3');
  expect(inbox.body[0]).toMatchObject({
    last_message_body: 'last',
    last_message_direction: 'inbound',
    last_message_created_at: '2026-03-10T11:30:00.000Z',
    message_count: 2,
  });
  expect(inbox.body[1]).toMatchObject({ last_message_body: null, message_count: 0 });
});

test('the message history is paged back in time, each page oldest first', async () => {
  newAgency();
  const fan = addFan('Chatty');
  // One message a minute, each with its number as the body, so the expected pages can be written
  // as ranges.
  for (let i = 0; i < 130; i++)
    addMessage(fan, new Date(Date.UTC(2026, 0, 1, 0, i)).toISOString(), String(i));
  const bodies = ({ body }: { body: { body: string }[] }) => body.map((message) => Number(message.body));
  const first = await owner.get(`/api/fans/${fan}/messages?limit=100`);
  // The newest 100 of 130 are numbers 30 to 129, and the second page holds the remaining 0 to 29.
  expect(bodies(first)).toEqual(Array.from({ length: 100 }, (_, i) => i + 30));
  const next = await owner.get(
    `/api/fans/${fan}/messages?limit=100&cursor=${first.headers.get('x-next-cursor')}`,
  );
  expect(bodies(next)).toEqual(Array.from({ length: 30 }, (_, i) => i));
  expect(next.headers.get('x-next-cursor')).toBeNull();
  // The details of a fan start at the other end: they hold the first 120 messages, beginning with
  // the oldest.
  const { messages } = (await owner.get(`/api/fans/${fan}`)).body;
  expect([messages.length, messages[0].body]).toEqual([120, '0']);
});

test('the smart lists compare instants in either text form', () => {
  newAgency();
  const hoursAgo = (hours: number) => new Date(service.clock.millis() - hours * 3_600_000).toISOString();
  // Cuts off milliseconds and zone and puts a blank for the "T": "2026-03-10T11:30:00.000Z"
  // becomes "2026-03-10 11:30:00".
  const databaseForm = (time: string) => time.slice(0, 19).replace('T', ' ');
  // 2000 hours are about 83 days, well outside the week that counts as new.
  const old = { created_at: databaseForm(hoursAgo(2000)) };
  // Last seen 71 hours ago, an hour short of the 72 that make a fan cold. The spend of 60000
  // passes both limits, so Whale is on the vip list as well.
  addFan('Whale', { ...old, total_spend_cents: 60000, last_seen_at: hoursAgo(71) });
  // 10000 is exactly the limit for vip, which is inclusive, and 73 hours are just enough to be
  // cold.
  addFan('Vip', { ...old, total_spend_cents: 10000, last_seen_at: databaseForm(hoursAgo(73)) });
  // Seen an hour ago, but the last message is 80 hours old. The message decides, so Gone is cold.
  addFan('Gone', { ...old, last_seen_at: hoursAgo(1), last_message_at: hoursAgo(80) });
  // Created 167 hours ago, just inside the 168 of a week; "Not new" below lies just outside with
  // 169.
  addFan('New', { created_at: databaseForm(hoursAgo(7 * 24 - 1)), last_seen_at: hoursAgo(1) });
  addFan('Newer', { created_at: hoursAgo(1) });
  addFan('Not new', { created_at: databaseForm(hoursAgo(7 * 24 + 1)), last_seen_at: hoursAgo(1) });
  const event = (name: string, type: string, createdAt: string) =>
    service.db.run(
      `INSERT INTO events (creator_id, fan_id, type, created_at, source_hash)
       SELECT creator_id, id, ?, ?, hex(randomblob(8)) FROM fans WHERE display_name = ? AND creator_id = ?`,
      [type, createdAt, name, creatorId],
    );
  // Purchases 30 and 50 hours old are both past the day after which a buyer needs a follow-up; the
  // older one, Vip, is listed first.
  event('Whale', 'tip', hoursAgo(30));
  event('Vip', 'purchase', databaseForm(hoursAgo(50)));
  // The latest purchase counts: the unlock 20 hours ago keeps New off the follow-up list despite
  // the tip 90 hours ago.
  event('New', 'tip', hoursAgo(90));
  event('New', 'unlock', databaseForm(hoursAgo(20)));
  // A renewal doesn't count as a purchase here, so Gone needs no follow-up although it is 90 hours
  // old.
  event('Gone', 'renewal', hoursAgo(90));

  const { smartLists: lists, smartListCounts } = smartLists(
    service.db,
    'all',
    owner.agencyId,
    service.clock.millis(),
  );
  expect(
    Object.fromEntries(Object.entries(lists).map(([list, fans]) => [list, names(fans as never)])),
  ).toEqual({
    whales: ['Whale'],
    vip: ['Whale', 'Vip'],
    cold: ['Vip', 'Gone'],
    newFans: ['Newer', 'New'],
    needsFollowUp: ['Vip', 'Whale'],
  });
  // The counts come from queries of their own, so they are checked apart from the lists.
  expect(smartListCounts).toEqual({ whales: 1, vip: 2, cold: 2, newFans: 2, needsFollowUp: 2 });
  // The scope "all" ends at the agency: another one sees none of these fans.
  const elsewhere = smartLists(service.db, 'all', service.owner().agencyId, service.clock.millis());
  expect(Object.values(elsewhere.smartLists).flat()).toEqual([]);
});

test('the shell names the buyers who have no name, and nobody else', async () => {
  newAgency();
  const other = service.creator(owner.agencyId, 'other');
  // The source hash holds the creator and the account, so the same account can buy from two
  // creators without the sales being taken for one.
  const buy = (platformFanId: string, amountCents: number, { creator = creatorId, displayName = '' } = {}) =>
    service.shell.post('/api/internal/purchase', {
      creatorId: creator,
      type: 'purchase',
      amountCents,
      sourceHash: `fansly:${creator}${platformFanId}`,
      fan: { platformFanId, handle: '', displayName },
    });
  await buy('700000001', 500);
  await buy('700000002', 900);
  await buy('700000003', 700, { displayName: 'Kim' });
  await buy('700000002', 100, { creator: other });
  const nameless = async (id: number) =>
    (await service.shell.post('/api/internal/nameless-buyers', { creatorId: id })).body.accountIds;
  // Kim bought too but has a name, and the sale to the other creator isn't mixed in.
  expect(await nameless(creatorId)).toEqual(['700000002', '700000001']);

  // Three cases in one report: 700000002 has no name, 700000003 is already Kim, and 700000004
  // never bought anything.
  const fans = [2, 3, 4].map((last) => ({
    platformFanId: `70000000${last}`,
    handle: '@sam',
    displayName: 'Sam',
  }));
  // The owner's own session can't set names on this path: both buyers are still nameless until the
  // shell sends the same report.
  await owner.post('/api/internal/buyer-names', { creatorId, fans });
  expect(await nameless(creatorId)).toHaveLength(2);
  await service.shell.post('/api/internal/buyer-names', { creatorId, fans });
  // Only the second fan becomes Sam. The first wasn't in the report, Kim keeps her name, and no
  // row appears for 700000004.
  expect(
    service.db.all('SELECT display_name, total_spend_cents FROM fans WHERE creator_id = ? ORDER BY id', [
      creatorId,
    ]),
  ).toEqual([
    { display_name: null, total_spend_cents: 500 },
    { display_name: 'Sam', total_spend_cents: 900 },
    { display_name: 'Kim', total_spend_cents: 700 },
  ]);
  // Names are given per creator, so the same account is still nameless at the other one.
  expect([await nameless(creatorId), await nameless(other)]).toEqual([['700000001'], ['700000002']]);
});

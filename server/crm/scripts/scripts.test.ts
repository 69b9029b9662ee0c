/*
 * Tests the script library on one running test service. Most cases go through the HTTP routes as
 * an owner or a manager; those about offers and purchases call the sales functions on the
 * service's database. The service, its two creators and the three vault rows are set up once and
 * shared, so scripts and fans of earlier tests are still there in later ones. Tests that need an
 * exact list use a category or a workspace of their own.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { ensureDefaultCreator } from '../../store/defaults.ts';
import { type Member, type TestService, startTestService } from '../../testing/test-service.ts';
import { attributePurchaseToPpv } from '../sales/attribution.ts';
import { confirmPreparedPpvFromMessage, recordPreparedOffer } from '../sales/offers.ts';
import { ondiScriptMediaItems } from './script-media.ts';
import { parseScriptTags } from './script-values.ts';

let service: TestService;
let owner: Member;
let manager: Member;
let creatorId: number;
let otherCreatorId: number;
/** Two albums list the medium, so two rows have its identity. */
let media: { first: number; newest: number; others: number };
beforeAll(async () => {
  service = await startTestService();
  owner = service.owner();
  creatorId = service.creator(owner.agencyId);
  otherCreatorId = service.creator(owner.agencyId);
  // The manager works with the first creator alone, which the tests of access depend on.
  manager = service.member(owner.agencyId, 'manager', [creatorId]);
  // The rows share their media ids and differ in creator and album.
  const add = (creator: number, album: string) =>
    service.db.run(
      `INSERT INTO vault_items (creator_id, title, category, album_id, fansly_media_id, account_media_id,
         custom_filename, local_path) VALUES (?, 'Set', 'All', ?, 'acc-1', 'acc-1', 'set.mp4', '/p')`,
      [creator, album],
    ).id;
  // The properties are evaluated in order, so the creator's second row is inserted after the
  // first.
  media = { first: add(creatorId, '1'), newest: add(creatorId, '2'), others: add(otherCreatorId, '1') };
});
afterAll(() => service.stop());

/**
 * Without a message by default: a case that should be saved has to add a body or a paid medium.
 */
const priced = (more: object = {}) => ({ title: 'PPV', creatorId, price_cents: 1500, ...more });
const save = (body: object, by = owner) => by.post('/api/scripts', body);

describe('what a script may hold', () => {
  // Has no role, and whatever isn't marked as a preview counts as paid.
  const paid = { account_media_id: 'acc-1' };
  // The limits are passed by the smallest step, such as 65 characters where 64 are allowed. Most
  // cases also lack a message, yet are answered with their own error, because texts, price and
  // creator are checked before the message rule, and the media after it.
  test.each<[string, object, number, object]>([
    ['no title', { title: ' ' }, 400, { error: 'Title is required' }],
    ['a long title', { title: 'x'.repeat(65) }, 422, { field: 'title' }],
    ['a long message', { body: 'x'.repeat(4001) }, 422, { field: 'body' }],
    ['long notes', { internal_notes: 'x'.repeat(1001) }, 422, { field: 'internal_notes' }],
    ['a long category', { category: 'x'.repeat(41) }, 422, { field: 'category' }],
    ['half a cent', { price_cents: 12.5 }, 422, { field: 'price_cents' }],
    ['a negative price', { price_cents: -1 }, 422, { field: 'price_cents' }],
    ['a price above the limit', { price_cents: 100_001 }, 422, { field: 'price_cents' }],
    ['no message and no medium', {}, 400, { field: 'body' }],
    ['no message and no price', { price_cents: 0, media_items: [paid] }, 400, { field: 'body' }],
    ['no message, but a priced medium', { price_cents: '1500', media_items: [paid] }, 200, { body: '' }],
    [
      'a medium that the vault lacks',
      { media_items: [{ account_media_id: 'acc-9' }] },
      422,
      { error: 'One or more media items could not be verified. Sync the Fansly vault and try again' },
    ],
    [
      'too many media',
      { media_items: Array.from({ length: 21 }, () => paid) },
      422,
      { error: 'A script can contain at most 20 media items', field: 'media_items' },
    ],
    ['a creator of nobody', { creatorId: 999 }, 404, { error: 'Creator not found' }],
  ])('%s', async (_name, body, status, expected) => {
    expect(await save(priced(body))).toMatchObject({ status, body: expected });
  });

  test("another creator's medium, for a creator's script and for a shared one", async () => {
    // Only the id is sent. The creator's vault doesn't have it, but it belongs to the same agency
    // and so is kept, which leads to this error and not to the one about unverified media.
    const media_items = [{ vault_item_id: media.others }];
    expect((await save(priced({ media_items }))).body.error).toBe(
      'All media must belong to the selected creator',
    );
    // A shared script has no creator whose vault could complete the item, so the id stays text in
    // the list and is turned into a number for the column.
    const named = [{ vault_item_id: String(media.others) }];
    expect((await save(priced({ creatorId: null, media_items: named }))).body.vault_item_id).toBe(
      media.others,
    );
    // In another workspace the same id finds no owner row, so 0 owners stand against 1 id.
    const stranger = service.owner('Elsewhere');
    expect((await save(priced({ creatorId: null, media_items }), stranger)).body.error).toBe(
      'One or more media items do not belong to this workspace',
    );
  });

  test('a medium is completed from the newest vault item that has its identity', async () => {
    const sent = { account_media_id: 'acc-1', title: 'Mine', role: 'paid' };
    // Arrays nested 9000 deep, put under a key that media may have and under one they may not.
    // Both have to vanish before the item is stored or sent back.
    const nested = `${'['.repeat(9000)}${']'.repeat(9000)}`;
    const media_items = JSON.stringify([sent]).replace('}', `,"path":${nested},"mark":${nested}}`);
    // The body is put together as text, with the media list in place of the empty string.
    const whole = JSON.stringify(priced({ media_items: '' })).replace(
      '"media_items":""',
      `"media_items":${media_items}`,
    );
    const { body } = await owner.request('POST', '/api/scripts', whole);
    // The title sent wins over the vault's "Set". The path comes from the vault, since the nested
    // one was dropped.
    expect(body.media_items).toEqual([
      {
        ...sent,
        vault_item_id: media.newest,
        fansly_media_id: 'acc-1',
        media_id: '',
        custom_filename: 'set.mp4',
        mimetype: '',
        media_type: null,
        duration_seconds: null,
        path: '/p',
      },
    ]);
  });

  test('tags are plain, short, unique and few', () => {
    // The second "vip" is a duplicate, 33 characters are one too many, and the line break leaves
    // nothing. Three tags remain, so nine of the twelve letters fit under the limit of 12.
    const tags = [' VIP ', 'vip', '<b>Sale</b>', 'x'.repeat(33), '\n', 7, ...'abcdefghijkl'];
    expect(parseScriptTags(JSON.stringify(tags))).toEqual(['VIP', 'bSale/b', '7', ...'abcdefghi']);
    expect([parseScriptTags('no json'), parseScriptTags('{"a":1}')]).toEqual([[], []]);
  });

  test('a script from before the media list has one medium; the agent sends two paid ones and a preview', async () => {
    // Written straight to the table without a media list, so the medium has to come from the
    // joined vault row.
    const id = service.db.run(
      "INSERT INTO scripts (agency_id, title, category, body, vault_item_id) VALUES (?, 'Old', 'Old', 'Hi', ?)",
      [owner.agencyId, media.first],
    ).id;
    const { body } = await owner.get('/api/scripts?category=Old');
    expect(body).toMatchObject([{ id, media_count: 1, media_items: [{ vault_item_id: media.first }] }]);
    // The titles are the positions: 0, 2 and 4 are paid, 1 and 3 previews. The first two paid ones
    // and the first preview give 0, 2, 1.
    const items = ['paid', 'preview', 'paid', 'preview', 'paid'].map((role, title) => ({ role, title }));
    // With a media list present, the joined vault columns are no longer used.
    const sent = ondiScriptMediaItems({ ...body[0], media_json: JSON.stringify(items) });
    expect(sent.map(({ title }) => title)).toEqual([0, 2, 1]);
  });
});

test('an update changes what it names; moving to a creator checks the media again', async () => {
  const { body: script } = await save(
    priced({ body: 'Hi', tags: ['VIP'], media_items: [{ vault_item_id: media.first }] }),
  );
  const patch = (body: object, by = owner) => by.patch(`/api/scripts/${script.id}`, body);
  // Null for the body keeps "Hi". Comparing the whole script shows that nothing but the title
  // changed.
  expect((await patch({ title: 'New', body: null }, manager)).body).toEqual({ ...script, title: 'New' });
  // The request names no media. The stored medium carries the ids it was completed with, so it is
  // found again in the other creator's vault under another row.
  expect((await patch({ creatorId: otherCreatorId })).body).toMatchObject({
    creator_id: otherCreatorId,
    vault_item_id: media.others,
  });
  // Now it is the script of a creator the manager isn't assigned to, which looks like a missing
  // one.
  expect((await patch({ title: 'Mine' }, manager)).status).toBe(404);
  // Moved back first, so that the next refusal is about sharing and not about access.
  await patch({ creatorId });
  expect((await patch({ creatorId: null }, manager)).body.error).toBe(
    'Choose a creator assigned to your account',
  );
  expect((await patch({ creatorId: null })).body.creator_id).toBeNull();
  // The manager could use the shared script, but changing or deleting it is for owners.
  expect((await patch({ title: 'Mine' }, manager)).status).toBe(404);
  expect((await manager.delete(`/api/scripts/${script.id}`)).status).toBe(404);
  expect((await owner.delete(`/api/scripts/${script.id}`)).body).toEqual({ ok: true });
  expect((await owner.delete(`/api/scripts/${script.id}`)).status).toBe(404);
});

test('the list finds scripts by category or whole tag and by a text in any case, page by page', async () => {
  // A workspace of its own, because the lists below are compared as a whole.
  const other = service.owner('Library');
  const add = (title: string, more: object = {}) => save({ title, body: 'Hi', ...more }, other);
  await add('Blåbär', { category: 'VIP' });
  await add('Anemone', { tags: ['VIP'] });
  // This tag contains "VIP" without being it, so the category search must pass it by.
  await add('Cherry', { tags: ['VIP guests'], internal_notes: 'ÅNGER 100%' });
  // The newest stand first, and those of one second by title.
  service.db.run(
    `UPDATE scripts SET created_at = IIF(title = 'Cherry', '2026-01-01 10:00:00', '2026-01-01 10:00:01')
     WHERE title IN ('Blåbär', 'Anemone', 'Cherry')`,
  );
  const titles = async (query: string) =>
    (await other.get(`/api/scripts?${query}`)).body.map(({ title }: { title: string }) => title);
  // One matches by its tag, the other by its category. Both have the same second, so the title
  // decides the order.
  expect(await titles('category=VIP')).toEqual(['Anemone', 'Blåbär']);
  expect(await titles('category=All')).toHaveLength(3);
  // The query is "BLÅ" and the title has "Blå": letters beyond ASCII must be folded too.
  expect(await titles('q=BL%C3%85')).toEqual(['Blåbär']);
  expect(await titles('q=%C3%A5nger')).toEqual(['Cherry']);
  // A percent sign is plain text in a search; as a wildcard it would match all three.
  expect(await titles('q=%25')).toEqual(['Cherry']);
  // The count is that of the whole list, and the cursor leads to the one script left.
  const page = await other.get('/api/scripts?limit=2');
  expect([page.body.length, page.headers.get('x-total-count')]).toEqual([2, '3']);
  expect(await titles(`limit=2&cursor=${page.headers.get('x-next-cursor')}`)).toEqual(['Cherry']);
});

describe('using a script', () => {
  test('records an offer for the fan, with media only where the creator has them', async () => {
    // The script has no media, so those of the offer can come from the request alone.
    const { body: script } = await save(priced({ body: 'Hi' }));
    const use = async (body: object) => (await owner.post(`/api/scripts/${script.id}/use`, body)).body;
    // The first item names the other creator's row, but its media id also exists in this creator's
    // vault. The second has an id that no vault row has.
    const { offer } = await use({
      fanHandle: '@Lark7',
      currency: 'eur',
      mediaItems: [
        { vault_item_id: media.others, fansly_media_id: 'acc-1', title: 'A' },
        { vault_item_id: 999_999, media_id: 12, role: 'preview' },
      ],
    });
    expect(offer).toMatchObject({
      price_cents: 1500,
      currency: 'EUR',
      script_body: 'Hi',
      status: 'prepared',
    });
    // The first is linked to this creator's own newest row. The second stays without a vault row,
    // and its media id 12 is stored as the text "12".
    expect(
      service.db.all(
        'SELECT vault_item_id, fansly_media_id, role FROM ppv_offer_media WHERE offer_id = ? ORDER BY position',
        [offer.id],
      ),
    ).toEqual([
      { vault_item_id: media.newest, fansly_media_id: 'acc-1', role: 'paid' },
      { vault_item_id: null, fansly_media_id: '12', role: 'preview' },
    ]);
    // The handle keeps its case for display, while the identity made from it is in lower case.
    expect(service.db.get('SELECT platform_fan_id, handle FROM fans WHERE id = ?', [offer.fan_id])).toEqual({
      platform_fan_id: 'handle:lark7',
      handle: 'Lark7',
    });

    // The price in the request wins over the script's 1500 cents, and a free use leaves no offer.
    expect((await use({ priceCents: 0, fanId: offer.fan_id })).offer).toBeNull();
    expect(await use({ creatorId: otherCreatorId, fanId: offer.fan_id })).toEqual({
      error: 'Fan does not belong to the selected creator',
    });
  });
});

describe('offers', () => {
  const day = 86_400_000;
  // Times are counted from the service's clock, so that the edges can be hit to the millisecond.
  const at = (offset: number) => new Date(service.clock.millis() + offset).toISOString();
  // The number of stored fans makes each platform id a new one.
  const fan = () =>
    service.db.run('INSERT INTO fans (creator_id, platform_fan_id) VALUES (?, ?)', [
      creatorId,
      `fan-${service.db.value('SELECT COUNT(*) FROM fans')}`,
    ]).id;
  // Each offer gets a script of its own with an empty message; the text to be matched belongs to
  // the offer.
  const prepare = (fanId: number, body: string, now: string) => {
    const scriptId = service.db.run(
      "INSERT INTO scripts (agency_id, title, category, body) VALUES (?, 'S', 'All', '')",
      [owner.agencyId],
    ).id;
    return recordPreparedOffer(
      service.db,
      {
        agencyId: owner.agencyId,
        creatorId,
        fanId,
        scriptId,
        scriptTitle: 'S',
        body,
        priceCents: 1500,
        currency: 'USD',
        media: [],
      },
      now,
    ).id;
  };

  test('the newest prepared offer with the same text is confirmed, each once', () => {
    const fanId = fan();
    const confirm = (body: string, sentAt = at(0)) =>
      confirmPreparedPpvFromMessage(service.db, creatorId, fanId, body, sentAt);
    // A day and one millisecond old, so too old for a message sent now; the next one, at exactly a
    // day, still counts.
    prepare(fanId, 'Look at this', at(-day - 1));
    const older = prepare(fanId, 'Look  at this', at(-day));
    // The database's own form of time sorts before ours within a day, but it is the later instant here.
    const newer = prepare(fanId, 'Look at\nthis ', at(-1000).replace('T', ' ').slice(0, 19));
    const future = prepare(fanId, 'Later', at(day));
    // Case matters, so the first finds nothing; runs of white space don't. Then the newer offer is
    // taken, then the older, and the expired one is left alone. A text of blanks confirms nothing.
    expect([
      confirm('look at this'),
      confirm('Look at this'),
      confirm('Look at this'),
      confirm('Look at this'),
      confirm('Later'),
      confirm(' '),
    ]).toEqual([null, newer, older, null, future, null]);
  });

  test('a purchase takes one sent offer of its fan, at the edges of its life too, and counts for the script', () => {
    const fanId = fan();
    // Stores a purchase at the offer's price and tries to attribute it at once. The random hash
    // keeps the events distinct.
    const buy = (createdAt: string) => {
      const eventId = service.db.run(
        `INSERT INTO events (creator_id, fan_id, type, amount_cents, source_hash, created_at)
         VALUES (?, ?, 'purchase', 1500, hex(randomblob(8)), ?)`,
        [creatorId, fanId, createdAt],
      ).id;
      return attributePurchaseToPpv(service.db, { creatorId, fanId, eventId, at: createdAt });
    };
    const offerId = prepare(fanId, 'A', at(0));
    // The offer is still only prepared, and the purchase is a day older than it.
    expect(buy(at(-day))).toBeNull();
    confirmPreparedPpvFromMessage(service.db, creatorId, fanId, 'A', at(0));
    // One millisecond too late after 14 days, and one too early beyond the minute before sending.
    expect([buy(at(14 * day + 1)), buy(at(-60_001))]).toEqual([null, null]);
    expect(buy(at(14 * day))).toEqual({ offerId, confidence: 'medium', reason: 'fan_amount_time' });
    // The same purchase again finds no offer, since the only one is taken.
    expect(buy(at(14 * day))).toBeNull();
    // Five purchases were stored, but the one that was attributed is all that the script counts.
    expect(
      service.db.get(
        `SELECT s.sale_count, s.revenue_cents, o.purchase_amount_cents FROM ppv_offers o
         JOIN scripts s ON s.id = o.script_id WHERE o.id = ?`,
        [offerId],
      ),
    ).toEqual({ sale_count: 1, revenue_cents: 1500, purchase_amount_cents: 1500 });
  });
});

test('the hidden placeholder has no scripts and offers, and lends no media', async () => {
  const hidden = ensureDefaultCreator(service.db, owner.agencyId)!.id;
  // The row exists and belongs to this very agency, so only its creator being the placeholder can
  // rule it out.
  const { id: vault_item_id } = service.db.run(
    "INSERT INTO vault_items (creator_id, title, category) VALUES (?, 'Set', 'All')",
    [hidden],
  );
  expect((await save({ title: 'Hi', body: 'Hello', creatorId: hidden })).status).toBe(404);
  const shared = { title: 'Hi', body: 'Hello', creatorId: null };
  // A shared script isn't matched against a vault, so here it is the check of the owners that must
  // leave the placeholder out.
  expect((await save({ ...shared, media_items: [{ vault_item_id }] })).status).toBe(422);
  // The same script without the medium is accepted, which shows that the medium caused the
  // refusal.
  const { id } = (await save(shared)).body;
  expect((await owner.post(`/api/scripts/${id}/use`, { creatorId: hidden })).status).toBe(404);
});

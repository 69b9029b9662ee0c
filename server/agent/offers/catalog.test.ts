/*
 * Runs the catalogue, the custom mix and the list of unavailable media against the database of a
 * started agent service. The tests share that service, which starts once before them and stops
 * after the last. Scripts and fans are set up through the helpers of service.chats(), while sales,
 * offers and script statistics are written straight into the tables. The functions then read these
 * rows back, and their results are compared.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type AgentService, startAgentService } from '../testing/agent-service.ts';
import { ondiScripts } from './catalog.ts';
import { ondiCustomMixCandidate } from './custom-mix.ts';
import { ondiMediaKey, unavailableOndiMediaKeys } from './media-keys.ts';

let service: AgentService;
beforeAll(async () => {
  service = await startAgentService();
});
afterAll(() => service.stop());

test('what can be sold is listed in the playbook’s order, then by what earns most', async () => {
  const { owner, creatorId, ...chats } = service.chats();
  const [a, b, c, free] = ['A', 'B', 'C', 'Free'].map((title) =>
    chats.script(title, title === 'Free' ? 0 : 1000),
  );
  // It has no media and so can't be sold, just as Free drops out for its price of zero.
  chats.script('Empty', 1000, 0);
  // Two sales in four uses give a rate of 0.5, and 3000 cents over four uses give 750 each.
  service.db.run('UPDATE scripts SET sale_count = 2, use_count = 4, revenue_cents = 3000 WHERE id = ?', [c!]);
  // Free is passed over although it is listed; C and A are not listed and follow by their sales.
  await chats.settings({ ppvSequence: [b, free] });
  const catalog = ondiScripts(service.db, owner.agencyId, creatorId);
  expect(catalog.map(({ id }) => id)).toEqual([b, c, a]);
  expect(catalog[1]).toMatchObject({ conversionRate: 0.5, revenuePerSendCents: 750, paidMediaCount: 1 });
});

// Each pair is a script's price in cents and its number of media. Twice 900 is 1800, rounded to
// 2000; twice 100 is raised to 500 each and then to the least price of 1500. The last row has one
// medium, too few for a mix.
test.each([
  [[[4000, 2]], 4000],
  [
    [
      [900, 1],
      [900, 1],
    ],
    2000,
  ],
  [
    [
      [100, 1],
      [100, 1],
    ],
    1500,
  ],
  [
    [
      [100_000, 1],
      [100_000, 1],
    ],
    100_000,
  ],
  [[[4000, 1]], undefined],
] as [number[][], number | undefined][])('a mix from %j costs %s', (scripts, price) => {
  const { owner, creatorId, ...chats } = service.chats();
  scripts.forEach(([cents, media], index) => chats.script(`S${index}`, cents!, media));
  const catalog = ondiScripts(service.db, owner.agencyId, creatorId);
  // The optional chaining turns the null of a missing mix into the expected undefined.
  expect(ondiCustomMixCandidate(service.db, catalog, new Set(), '')?.price_cents).toBe(price);
});

test('a mix holds what the fan spoke of, and nothing blocked', () => {
  const { owner, creatorId, ...chats } = service.chats();
  ['Beach', 'Sauna', 'Lake'].forEach((title) => chats.script(title, 1000));
  const catalog = ondiScripts(service.db, owner.agencyId, creatorId);
  const titles = (body: string, blocked: string[] = []) =>
    ondiCustomMixCandidate(service.db, catalog, new Set(blocked), body)?.mediaSummary;
  // Matching ignores case, and both named titles come before Beach.
  expect(titles('do you have something at the LAKE or in a sauna?')).toEqual(['Lake-0', 'Sauna-0']);
  // Beach and Sauna still fill the two places.
  expect(titles('lake?', [catalog.find(({ title }) => title === 'Lake')!.mediaKeys[0]!])).not.toContain(
    'Lake-0',
  );
});

test('a fan isn’t offered what they have, or were shown today', async () => {
  const { owner, creatorId, ...chats } = service.chats();
  const { fanId } = await chats.fan(['hey', 60]);
  const offer = (status: string, hoursAgo: number, media: string, role: string) => {
    const { id } = service.db.run(
      `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_title, status, sent_at) VALUES (?, ?, ?, '', ?, ?)`,
      [owner.agencyId, creatorId, fanId, status, chats.ago(hoursAgo * 3600)],
    );
    service.db.run('INSERT INTO ppv_offer_media (offer_id, fansly_media_id, role) VALUES (?, ?, ?)', [
      id,
      media,
      role,
    ]);
  };
  // A purchase counts however old it is, and its preview counts like its paid media.
  offer('purchased', 900, 'Bought', 'paid');
  offer('purchased', 900, 'teaser', 'preview');
  offer('sent', 10, 'shown', 'preview');
  // One hour past the limit of a day and not bought, so it may be offered again.
  offer('sent', 25, 'long-ago', 'paid');
  // Keys come back in lower case; sorting makes the order of the set irrelevant.
  expect([...unavailableOndiMediaKeys(service, creatorId, fanId)].sort()).toEqual([
    'bought',
    'shown',
    'teaser',
  ]);
  // A blank id is skipped, and the vault item's number comes before the path.
  expect(ondiMediaKey({ fansly_media_id: ' ', vault_item_id: 7, path: '/x' })).toBe('7');
});

test('what a fan has bought is known by every name that a script may use, though Fansly sold a copy', async () => {
  const { owner, creatorId, ...chats } = service.chats();
  chats.script('Lake', 1000);
  const { fanId } = await chats.fan(['hey', 60]);
  // The sale points to the vault item but carries a media id of its own, so the script's names for
  // it are found through the vault row.
  service.db.run(
    `INSERT INTO media_sales (creator_id, fan_id, vault_item_id, fansly_media_id, amount_cents, source_hash)
     SELECT creator_id, ?, id, 'copy-1', 1000, 'sale-of-copy' FROM vault_items WHERE creator_id = ?`,
    [fanId, creatorId],
  );
  const [script] = ondiScripts(service.db, owner.agencyId, creatorId);
  // Other names, such as copy-1, may be in the set too.
  expect([...unavailableOndiMediaKeys(service, creatorId, fanId)]).toEqual(
    expect.arrayContaining(script!.mediaKeys),
  );
});

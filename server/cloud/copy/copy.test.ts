/*
 * Takes a workspace through export, envelope and restore against in-memory databases, and checks
 * what comes out at the other end. Rows written by SQL leave through the exporter as JSON text. A
 * state, whole or damaged on purpose, goes through the envelope reader into the hydrating
 * function, and the tables or a second export show the result. Each test fills databases of its
 * own, so none depends on the rows of another. A restore replaces what was there, even creators of
 * the other agency, and one that fails has to leave the export unchanged.
 */
import { expect, test } from 'vitest';
import { fakeClock } from '../../../testing/fake-clock.ts';
import { type Store, openDatabase } from '../../store/database.ts';
import { prepareDatabase } from '../../store/prepare.ts';
import { desktopStateRows } from './export.ts';
import { createHydrateDesktopState } from './hydrate.ts';
import { readEnvelope } from './reader.ts';
import { desktopStateTables } from './tables.ts';

function database(): Store {
  const db = openDatabase(':memory:');
  prepareDatabase(db, {
    clock: fakeClock(),
    log: { info() {}, warn() {}, error() {} },
    skipLegacyImport: true,
  });
  // The handwritten copies below carry agency ids such as 9, 99 and 1, which match neither of
  // these, so a restore that kept them would show.
  db.exec("INSERT INTO agencies (id, name, slug) VALUES (3, 'A', 'a'), (7, 'B', 'b')");
  return db;
}

/** Two agencies, the first with a hidden placeholder creator whose rows others name. */
function filled(): Store {
  const db = database();
  // Creator 1 is the hidden one. Message 3 and offer 2 belong to creator 2 but name fan 1, who is
  // hidden with creator 1, so such rows must stay and lose only the link. Creator 9 belongs to
  // agency 7 and must not get into an export of agency 3.
  db.exec(`
    INSERT INTO creators (id, agency_id, platform_creator_id) VALUES
      (1, 3, 'manual:default'), (2, 3, 'handle:two'), (9, 7, 'handle:nine');
    INSERT INTO tags (id, agency_id, name) VALUES (1, 3, 'VIP');
    INSERT INTO fans (id, creator_id, platform_fan_id, total_spend_cents) VALUES
      (1, 1, 'hidden', 5), (2, 2, 'known', 700), (9, 9, 'other', 9);
    INSERT INTO fan_tags VALUES (1, 1), (2, 1);
    INSERT INTO notes (id, fan_id, body, deleted_at) VALUES (1, 2, 'Gone', '2026-01-01');
    INSERT INTO vault_items (id, creator_id, title, category, local_path) VALUES
      (1, 1, 'Hidden', 'All', NULL), (2, 2, 'Known', 'All', '/there');
    INSERT INTO scripts (id, agency_id, title, category, body, creator_id, vault_item_id, preview_vault_item_id)
      VALUES (1, 3, 'Shared', 'All', 'Say "hi"\n👋', 1, 1, 2);
    INSERT INTO messages (id, creator_id, fan_id, direction, body) VALUES
      (1, 1, 1, 'inbound', 'hidden'), (2, 2, 2, 'inbound', 'known'), (3, 2, 1, 'inbound', 'half');
    INSERT INTO ppv_offers (id, agency_id, creator_id, fan_id, script_id, script_title) VALUES
      (1, 3, 1, 1, 1, 'Hidden'), (2, 3, 2, 1, 1, 'Known');
    INSERT INTO ppv_offer_media (id, offer_id, vault_item_id) VALUES (1, 1, 1), (2, 2, 1);
    INSERT INTO revenue_goals (id, agency_id, creator_id, target_cents, start_day, target_day) VALUES
      (1, 3, 1, 5, '2026-01-01', '2026-02-01'), (2, 3, NULL, 5, '2026-01-01', '2026-02-01');
    INSERT INTO revenue_coverage (creator_id, from_day, until) VALUES
      (1, '2026-01-01', '2026-02-01'), (2, '2026-01-01', '2026-02-01'), (9, '2026-01-01', '2026-02-01');
    INSERT INTO ai_agent_drafts (id, agency_id, creator_id, fan_id, body, confidence, source_message_id)
      VALUES (1, 3, 2, 2, 'Draft', 0.86, 1), (2, 3, 1, 1, 'Hidden', 0, NULL);`);
  return db;
}

const state = (value: unknown) =>
  readEnvelope(new Blob([JSON.stringify({ revision: 1, state: value })]).stream()).then(
    (envelope) => envelope.state!,
  );
const exported = async (db: Store, agencyId = 3): Promise<any> =>
  JSON.parse(await (await desktopStateRows(db, agencyId)).text());
/**
 * Being async, it turns a throw while hydrating into a rejection, which the failing cases wait
 * for.
 */
const restore = async (db: Store, value: unknown, agencyId = 3) =>
  createHydrateDesktopState(db)(agencyId, await state(value));
const ids = (rows: { id: number }[]) => rows.map(({ id }) => id);

test('notes keep their authors and creators their pictures where agencies and accounts have other ids', async () => {
  const db = database();
  db.exec(`INSERT INTO users (id, email, password_hash, display_name) VALUES
    (1, 'max@example.com', '', 'Max'), (2, 'eve@example.com', '', 'Eve')`);
  // User 1 exists here too, so a restore that trusted the number alone would credit the wrong
  // author without any error.
  const note = { fan_id: 2, body: '', created_at: '2026-03-10', updated_at: '2026-03-10', author_user_id: 1 };
  await restore(db, {
    creators: [
      { id: 2, agency_id: 9, platform_creator_id: 'handle:two', crm_avatar_agency_id: 9 },
      { id: 3, agency_id: 9, platform_creator_id: 'handle:three', crm_avatar_agency_id: 4 },
    ],
    fans: [{ id: 2, creator_id: 2, platform_fan_id: '700' }],
    notes: [
      { ...note, id: 1, author_email: 'eve@example.com' },
      { ...note, id: 2, author_email: 'kim@example.com' },
      { ...note, id: 3 },
    ],
  });
  // The email decides where there is one: note 1 goes to user 2 despite its number, and note 2
  // gets nobody because its email is unknown here. Only note 3, without an email, keeps number 1.
  expect(db.all('SELECT author_user_id AS id FROM notes ORDER BY notes.id')).toEqual([
    { id: 2 },
    { id: null },
    { id: 1 },
  ]);
  // Creator 2 named its own agency, 9 and 9, so the picture follows to agency 3. Creator 3 named
  // agency 4 beside its own 9, and that stays.
  expect(db.all('SELECT crm_avatar_agency_id AS id FROM creators ORDER BY creators.id')).toEqual([
    { id: 3 },
    { id: 4 },
  ]);
});

test('the placeholder stays out, and no row names one that isn’t there', async () => {
  const document = await exported(filled());
  expect(Object.keys(document).slice(0, 3)).toEqual(['version', 'creators', 'scripts']);
  expect(Object.keys(document)).toHaveLength(33);
  // Lists must match in length while rows may hold more fields, so a list of one also proves that
  // the hidden row is absent.
  expect(document).toMatchObject({
    version: 1,
    uiPreferences: {},
    creators: [{ id: 2, handle: null, is_visible: 1 }],
    fans: [{ id: 2 }],
    fanTags: [{ fan_id: 2, tag_id: 1 }],
    notes: [{ deleted_at: '2026-01-01' }],
    vaultItems: [{ id: 2, local_path: null }],
    scripts: [{ body: 'Say "hi"\n👋', creator_id: null, vault_item_id: null, preview_vault_item_id: 2 }],
    ppvOffers: [{ id: 2, fan_id: null, script_id: 1 }],
    ppvOfferMedia: [{ id: 2, vault_item_id: null }],
    revenueGoals: [{ id: 2, creator_id: null }],
    revenueCoverage: [{ creator_id: 2 }],
    aiAgentDrafts: [{ id: 1, confidence: 0.86, source_message_id: null }],
  });
  expect(document.messages).toMatchObject([
    { id: 2, fan_id: 2 },
    { id: 3, fan_id: null },
  ]);
});

test('what was exported restores to the same, in a database of other rows', async () => {
  const document = await exported(filled());
  const other = filled();
  other.exec(
    "UPDATE fans SET handle = 'changed'; INSERT INTO users (id, email, password_hash, display_name) VALUES (1, 'a@b.c', '', 'A')",
  );
  // The second creator is the same, the others aren't.
  other.exec(`INSERT INTO creator_employee_assignments (creator_id, user_id) VALUES (1, 1), (2, 1), (9, 1);
    UPDATE creators SET created_at = '2026-01-01'`);
  // Both sides get the same time, so that creator 2 is equal in the copy and in the database, and
  // its assignment can be seen to survive.
  document.creators[0].created_at = '2026-01-01';
  await restore(other, document);
  expect(await exported(other)).toEqual(document);
  expect(ids(other.all('SELECT id FROM creators'))).toEqual([2]);
  expect(other.all('SELECT creator_id FROM creator_employee_assignments')).toEqual([{ creator_id: 2 }]);
  // The figures beside the tables follow, references hold again, and no id is used twice.
  expect(other.all('SELECT * FROM fan_totals')).toEqual([{ creator_id: 2, fan_count: 1, spend_cents: 700 }]);
  expect(() => other.run('DELETE FROM agencies WHERE id = 3')).not.toThrow();
  expect(other.value('SELECT COUNT(*) FROM fans')).toBe(0);
  // Creator 2 went with its agency, so the table is empty and SQLite would by default start again
  // at 1. An id above 2 shows that used ids are remembered.
  const { id } = other.run("INSERT INTO creators (agency_id, platform_creator_id) VALUES (7, 'x')");
  expect(id).toBeGreaterThan(2);
});

test('rows from other versions restore what fits', async () => {
  const db = filled();
  await restore(db, {
    unknownList: [{ id: 1 }],
    tags: 'no list',
    creators: [
      { id: 4, agency_id: 99, platform_creator_id: 'handle:four', is_visible: false, future: 1 },
      {
        id: 5,
        agency_id: 1,
        platform_creator_id: 'handle:five',
        gender: null,
        status: null,
        created_at: null,
        handle: null,
      },
      { future: 1 },
      'no row',
    ],
    fans: [{ id: 5, creator_id: 4, platform_fan_id: 'x', bio: { nested: [1] } }],
  });
  // The agency is the one restored into, whatever the row says. False becomes 0, and a missing or
  // null gender gets the column's default. The two entries without a known column are dropped
  // without failing the rest.
  expect(db.all('SELECT id, agency_id, is_visible, gender FROM creators')).toEqual([
    { id: 4, agency_id: 3, is_visible: 0, gender: 'female' },
    { id: 5, agency_id: 3, is_visible: 1, gender: 'female' },
  ]);
  expect(db.value('SELECT bio FROM fans')).toBe('{"nested":[1]}');
  // A value that is no list counts as an empty one, so the tag that was here before is gone.
  expect(db.value('SELECT COUNT(*) FROM tags')).toBe(0);
  // What Fansly told of another agency's creator says nothing about these.
  expect(db.value('SELECT COUNT(*) FROM revenue_coverage')).toBe(0);
});

test('an older copy, whose rows name the placeholder that it doesn’t hold, loads without those links', async () => {
  const document = await exported(filled());
  const broken = structuredClone(document);
  broken.scripts[0].creator_id = 404;
  broken.ppvOffers[0].script_id = 404;
  // A goal of a creator that isn't in the copy is left out as a whole, whereas the script above
  // only loses its link.
  broken.revenueGoals.push({ ...document.revenueGoals[0], id: 53, creator_id: 404 });
  // The later of two rows with one key counts, and what named the first names nothing.
  broken.events = [
    { id: 54, creator_id: 2, type: 'tip', source_hash: 'same' },
    { id: 55, creator_id: 2, type: 'tip', source_hash: 'same' },
  ];
  // Event 54 gives way to 55, which has the same hash. The link isn't moved to 55 but becomes
  // null, as it was in the document.
  broken.ppvOffers[0].purchase_event_id = 54;

  const db = filled();
  await restore(db, broken);
  const loaded = await exported(db);
  expect(db.all('SELECT * FROM pragma_foreign_key_check')).toEqual([]);
  expect(loaded).toEqual({
    ...document,
    events: [expect.objectContaining({ id: 55 })],
    ppvOffers: [{ ...document.ppvOffers[0], script_id: null }],
  });
});

// One unknown creator may be the placeholder, as in the test before; two can't be, so the copy is
// refused. The last part of each case is the table and id of the row that the error names.
test.each<[string, (copy: any) => void, string]>([
  ['creators', (copy) => (copy.creators = []), 'fans:2'],
  ['a fan', (copy) => (copy.fans = copy.fanTags = copy.notes = []), 'messages:2'],
  [
    'two creators that others name',
    (copy) =>
      copy.revenueGoals.push(...[404, 405].map((id) => ({ ...copy.revenueGoals[0], id, creator_id: id }))),
    'revenue_goals:404',
  ],
])('a damaged copy without %s changes nothing', async (_name, damage, row) => {
  const db = filled();
  const before = await exported(db);
  const copy = structuredClone(before);
  damage(copy);
  await expect(restore(db, copy)).rejects.toThrow(`Cloud workspace row could not be restored (${row})`);
  expect(await exported(db)).toEqual(before);
});

test('a row that the database refuses leaves everything as it was', async () => {
  const db = filled();
  const before = await exported(db);
  // This row has known columns but lacks a required one, so it isn't skipped like a row with none:
  // the whole restore fails.
  const revenueGoals = [{ id: 8, target_cents: 0, start_day: '2026-01-01', target_day: '2026-01-01' }];
  await expect(restore(db, { creators: before.creators, revenueGoals })).rejects.toThrow(
    'Cloud workspace row could not be restored (revenue_goals:8): NOT NULL constraint failed',
  );
  expect(await exported(db)).toEqual(before);
  // The failure must not leave a transaction open, or this next restore couldn't work. Lists that
  // are missing count as empty, so creators go.
  await restore(db, {});
  expect(db.value('SELECT COUNT(*) FROM creators')).toBe(0);
});

test('an export shows one moment, whatever is written meanwhile', async () => {
  const db = filled();
  // Not awaited on purpose: the deletion runs before the export has finished, and messages 2 and 3
  // must still be in it.
  const document = desktopStateRows(db, 3);
  db.run('DELETE FROM messages');
  expect(JSON.parse(await (await document).text()).messages).toHaveLength(2);
});

test('a state reads the same however it is written and cut into pieces', async () => {
  const document = await exported(filled());
  // The brackets and commas inside a string would mislead a reader that looks for the ends of
  // lists without minding quotes.
  const text = JSON.stringify({ meta: { list: [[1], '],['] }, state: document, revision: 4 }, null, 1);
  // The replacer also gets the outermost object and each nested one, so here the revision comes
  // before the state, and the lists and columns stand in reverse.
  const reordered = JSON.stringify({ state: document, revision: 4 }, (_name, value) =>
    value && typeof value === 'object' && !Array.isArray(value)
      ? Object.fromEntries(Object.entries(value as object).reverse())
      : value,
  );
  for (const [whole, size] of [
    [text, 1],
    [text, 7],
    [reordered, 1000],
  ] as const) {
    const bytes = Buffer.from(whole);
    // Cut by bytes, not characters: at size 1 the four bytes of the emoji in the script are
    // parted. The last piece may be shorter, as 15 bytes at size 7 make 7, 7 and 1.
    const pieces = Array.from({ length: Math.ceil(bytes.length / size) }, (_, index) =>
      bytes.subarray(index * size, (index + 1) * size),
    );
    const { revision, state: read } = await readEnvelope(new Blob(pieces).stream());
    expect(revision).toBe(4);
    // Lists are asked for in the order of the tables, although the reordered text holds them the
    // other way round.
    for (const [key] of desktopStateTables) expect([...read!.rows(key)]).toEqual(document[key]);
  }
});

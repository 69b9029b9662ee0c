/*
 * Runs the start-up work on a small in-memory database and checks which rows it mends, deletes or
 * leaves alone. Before each test a first `start` makes the tables and two agencies go in after it,
 * so whatever a test stores is first met by its own later call of `start`. Some tests call a
 * helper directly instead, where its return value or its refusals matter. `db` and `log` are
 * shared, and both are reset before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { fakeClock } from '../../testing/fake-clock.ts';
import { openDatabase, type Store } from './database.ts';
import { ensureDefaultCreator, seedScriptsForAgency } from './defaults.ts';
import { prepareDatabase } from './prepare.ts';
import { DAILY_STATS_TRANSACTION_ONLY, purgeMonthAnchorDailyStats } from './revenue-history.ts';

const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
let db: Store;
/**
 * Reads `db` when called, so it works on the database that `beforeEach` has just opened.
 */
const start = () => prepareDatabase(db, { clock: fakeClock(), log, skipLegacyImport: true });

beforeEach(() => {
  // Must come before `start`, so that a warning from the first run on empty tables would count
  // against the tests too.
  vi.clearAllMocks();
  db = openDatabase(':memory:');
  start();
  db.exec(`INSERT INTO agencies (id, name, slug) VALUES (1, 'A', 'a'), (2, 'B', 'b')`);
});

test('each start mends what older builds stored, and nothing else', () => {
  db.exec(`
    UPDATE agencies SET session_namespace = 'kept' WHERE id = 2;
    INSERT INTO agencies (id, name, slug, session_namespace) VALUES (3, 'C', 'c', '');
    INSERT INTO creators (id, agency_id, platform_creator_id, avatar_url, crm_avatar_agency_id, is_visible) VALUES
      (1, 1, 'a', 'https://example.org/a.png', 1, 1), (2, 1, 'b', 'data:image/png;base64,AA', NULL, 1),
      (3, 1, 'c', 'DATA:image/png;base64,AA', 1, 1), (4, 1, 'manual:default', NULL, NULL, 1);
    INSERT INTO email_outbox (type, recipient, subject, body) VALUES
      ('employee_invite', 'x', 's', 'https://app/?invite=secret'), ('password_reset', 'x', 's', '[redacted:custom]'),
      ('newsletter', 'x', 's', 'hello')`);
  start();
  const namespaces = db.all<{ name: string }>('SELECT session_namespace AS name FROM agencies ORDER BY id');
  // Agency 1 was stored without a namespace and agency 3 with an empty one. Both count as bare,
  // and each gets a value of its own.
  expect(namespaces[0]!.name).toMatch(/^[0-9a-f]{24}$/);
  expect(namespaces[1]!.name).toBe('kept');
  expect(namespaces[2]!.name).toMatch(/^[0-9a-f]{24}$/);
  expect(namespaces[2]).not.toEqual(namespaces[0]);
  // Creator 1 loses its picture because it is a web address, though an agency is noted for it.
  // Creator 2 has picture data but no agency. Creator 3 keeps its picture because LIKE ignores the
  // case of `DATA:`. Creator 4 is hidden for its placeholder id.
  expect(db.all('SELECT avatar_url AS avatar, is_visible FROM creators ORDER BY id')).toEqual([
    { avatar: null, is_visible: 1 },
    { avatar: null, is_visible: 1 },
    { avatar: 'DATA:image/png;base64,AA', is_visible: 1 },
    { avatar: null, is_visible: 0 },
  ]);
  // A body that already starts with the redaction mark keeps its text, so repeated starts don't
  // rewrite it. Other types of mail, such as the newsletter, stay readable.
  expect(db.all('SELECT body FROM email_outbox ORDER BY id')).toEqual([
    { body: '[redacted:employee_invite]' },
    { body: '[redacted:custom]' },
    { body: 'hello' },
  ]);
});

/** Stores a creator with one row for each total, on days that follow each other. */
function creator(
  id: number,
  agency: number,
  totals: number[],
  { lifetime = 0, status = 'active' } = {},
): void {
  // `last_sync_at` gets a value here so that a test can see it being emptied.
  db.run(
    `INSERT INTO creators (id, agency_id, platform_creator_id, lifetime_revenue_cents, status, last_sync_at)
     VALUES (?, ?, ?, ?, ?, 'then')`,
    [id, agency, `c${id}`, lifetime, status],
  );
  totals.forEach((total, day) =>
    db.run('INSERT INTO daily_stats (creator_id, day, total_cents, tip_cents) VALUES (?, ?, ?, ?)', [
      id,
      `2024-05-${10 + day}`,
      total,
      total,
    ]),
  );
}

test('a copied revenue history is cleared, and only a copied one', () => {
  // Creators 1 to 3 share this history, and only 1 keeps it. The others each differ in one
  // respect: 4 in agency, 5 in lifetime revenue, 6 in status, 7 in the first day's total. 8 and 9
  // match each other, but over three days only.
  const history = [5, 10, 20, 0, 0, 7];
  creator(1, 1, history);
  creator(2, 1, history);
  creator(3, 1, history);
  creator(4, 2, history);
  creator(5, 1, history, { lifetime: 9 });
  creator(6, 1, history, { status: 'inactive' });
  creator(7, 1, [6, 10, 20, 0, 0, 7]);
  creator(8, 1, [1, 2, 3]);
  creator(9, 1, [1, 2, 3]);
  // Without income, everyone's history is the same.
  creator(10, 1, [0, 0, 0, 0, 0]);
  creator(11, 1, [0, 0, 0, 0, 0]);
  db.run(
    `INSERT INTO revenue_events (creator_id, event_type, source_hash) VALUES (2, 'tip', 'x'), (1, 'tip', 'y')`,
  );
  start();
  const left = db.all<{ id: number }>('SELECT DISTINCT creator_id AS id FROM daily_stats ORDER BY id');
  expect(left.map(({ id }) => id)).toEqual([1, 4, 5, 6, 7, 8, 9, 10, 11]);
  // The event of creator 2 goes with its daily rows, while the one of creator 1 stays.
  expect(db.all('SELECT creator_id FROM revenue_events')).toEqual([{ creator_id: 1 }]);
  expect(db.value('SELECT last_sync_at FROM creators WHERE id = 2')).toBeNull();
  expect(log.warn).toHaveBeenCalledExactlyOnceWith(
    '[dovra] cleared 2 duplicated creator revenue history record(s)',
  );
});

test('a month total among its days is left out of sums and then deleted', () => {
  creator(1, 1, []);
  creator(2, 1, []);
  db.exec(`
    INSERT INTO daily_stats (creator_id, day, currency, total_cents, tip_cents) VALUES
      (1, '2024-01-01', 'USD', 900, 0), (1, '2024-01-05', 'EUR', 0, 0),
      (1, '2024-02-01', 'USD', 901, 0), (1, '2024-03-01', 'USD', 902, 1), (1, '2024-03-02', 'USD', 1, 1),
      (1, '2024-04-02', 'USD', 903, 0), (1, '2024-04-03', 'USD', 1, 1),
      (2, '2024-01-01', 'USD', 904, 0), (2, '2023-01-09', 'USD', 1, 1)`);
  // The condition is pasted right behind a comparison, so it has to begin with its own AND. Totals
  // from 900 up mark the rows under test; the small ones only keep them company.
  const large = (condition = '') =>
    db
      .all<{ total_cents: number }>(
        `SELECT total_cents FROM daily_stats JOIN creators ON creators.id = daily_stats.creator_id
         WHERE total_cents >= 900 ${condition} ORDER BY total_cents`,
      )
      .map((row) => row.total_cents);
  // Only 900 is taken for a month total: it is on the first, has no tips and shares its month with
  // another row, even one of zero in another currency. 901 is alone in its month, 902 has tips,
  // 903 is on the second, and the other row beside 904 belongs to another year.
  expect(large(DAILY_STATS_TRANSACTION_ONLY)).toEqual([901, 902, 903, 904]);
  expect(purgeMonthAnchorDailyStats(db)).toBe(1);
  expect(large()).toEqual([901, 902, 903, 904]);
});

test('an agency has one placeholder creator, and no other id makes one', () => {
  const placeholder = ensureDefaultCreator(db, 1);
  expect(placeholder).toMatchObject({
    agency_id: 1,
    handle: '@unassigned',
    status: 'needs-context',
    is_visible: 0,
  });
  expect(ensureDefaultCreator(db, '1')).toEqual(placeholder);
  // 99 is a well-formed id, but no agency has it.
  for (const id of [0, -1, 1.5, 99, null, undefined, 'all'])
    expect(ensureDefaultCreator(db, id)).toBeUndefined();
  expect(db.value('SELECT count(*) FROM creators')).toBe(1);
});

test('only an agency without scripts gets the default ones, and only the default agency gets tags', () => {
  seedScriptsForAgency(db, 1);
  seedScriptsForAgency(db, 1);
  db.run(`INSERT INTO scripts (agency_id, title, category, body) VALUES (2, 't', 'c', 'b')`);
  seedScriptsForAgency(db, 2);
  seedScriptsForAgency(db, 0);
  // Five scripts and not ten, since the second call finds the first one's. Agency 2 keeps just its
  // own.
  expect(
    db.all('SELECT agency_id, count(*) AS count, max(price_cents) AS price FROM scripts GROUP BY 1'),
  ).toEqual([
    { agency_id: 1, count: 5, price: 1999 },
    { agency_id: 2, count: 1, price: 0 },
  ]);
  // With no default agency the result has id 0, which matches no stored agency, and no tags are
  // made.
  expect(start().defaultAgency).toMatchObject({ id: 0, slug: 'unauthenticated' });
  expect(db.value('SELECT count(*) FROM tags')).toBe(0);

  db.exec(
    `UPDATE agencies SET slug = 'local-agency' WHERE id = 2; INSERT INTO tags (agency_id, name, color) VALUES (2, 'VIP', '#000000')`,
  );
  expect(start().defaultAgency).toMatchObject({
    id: 2,
    session_namespace: expect.stringMatching(/^\w{24}$/) as string,
  });
  // Six tags join the stored VIP, which keeps its colour.
  expect(db.value('SELECT count(*) FROM tags')).toBe(7);
  expect(db.value(`SELECT color FROM tags WHERE name = 'VIP'`)).toBe('#000000');
});

test("logs of the agent's drafts stay for two days, the newest of each creator and those of open drafts for longer", () => {
  const clock = fakeClock();
  // Counts back from this test's clock, which must roughly agree with the one `start` makes: 47
  // and 49 hours lie just either side of the two-day limit.
  const at = (hoursAgo: number) => new Date(clock.millis() - hoursAgo * 3_600_000).toISOString();
  db.exec(`INSERT INTO creators (id, agency_id, platform_creator_id) VALUES (1, 1, 'handle:one'), (2, 1, 'handle:two');
    INSERT INTO fans (id, creator_id, platform_fan_id) VALUES (1, 1, '700');
    INSERT INTO ai_agent_drafts (id, agency_id, creator_id, fan_id, body, status) VALUES
      (1, 1, 1, 1, '', 'pending'), (2, 1, 1, 1, '', 'sent')`);
  const add = (creatorId: number, hoursAgo: number, draftId: number | null = null) =>
    db.run(
      'INSERT INTO ai_generation_logs (agency_id, creator_id, draft_id, created_at) VALUES (1, ?, ?, ?)',
      [creatorId, draftId, at(hoursAgo)],
    );
  for (let count = 0; count < 60; count++) add(1, 47);
  for (const draftId of [1, 2, null]) add(1, 49, draftId);
  for (let count = 0; count < 60; count++) add(2, 1000);
  start();
  const left = 'SELECT COUNT(*) FROM ai_generation_logs WHERE creator_id = ?';
  // Creator 1 keeps the 60 recent logs and the old one of the pending draft, which makes 61. Its
  // 50 newest are all recent, so they save no other old log. Creator 2 has only old logs and keeps
  // 50 of 60.
  expect([1, 2].map((id) => db.value(left, [id]))).toEqual([61, 50]);
  expect(db.value('SELECT draft_id FROM ai_generation_logs WHERE draft_id IS NOT NULL')).toBe(1);
});

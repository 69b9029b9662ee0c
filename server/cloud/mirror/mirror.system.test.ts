import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { type Postgres, startPostgres } from '../../testing/postgres.ts';
import { type Member, type TestService, startTestService } from '../../testing/test-service.ts';
import { poolConfigFromDatabaseUrl } from './mirror.ts';

let postgres: Postgres;
let service: TestService;
let owner: Member;

beforeAll(async () => {
  postgres = await startPostgres();
});
afterAll(() => postgres?.stop());

const start = (url = postgres.url) =>
  startTestService({ env: { DATABASE_URL: `"${url}"`, SUPABASE_DB_SSL: '0' } });

beforeEach(async () => {
  service = await start();
  owner = service.owner('Northern Lights');
  const { db } = service;
  const { agencyId } = owner;
  const creatorId = service.creator(agencyId, 'one');
  service.member(agencyId, 'manager', [creatorId]);
  db.run(
    "UPDATE creators SET avatar_url = 'data:image/png;base64,AA', crm_avatar_agency_id = agency_id WHERE id = ?",
    [creatorId],
  );
  db.run("INSERT INTO creators (agency_id, platform_creator_id) VALUES (?, 'manual:default')", [agencyId]);
  db.run("INSERT INTO tags (agency_id, name) VALUES (?, 'VIP')", [agencyId]);
  db.run("INSERT INTO scripts (agency_id, title, category, body) VALUES (?, 'Hi', 'All', ?)", [
    agencyId,
    'nul \0 here',
  ]);
  db.run(
    "INSERT INTO employee_invitations (agency_id, email, creator_ids, token_hash, expires_at) VALUES (?, 'x@y.z', ?, 'h', '')",
    [agencyId, JSON.stringify([creatorId, 999])],
  );
  db.run("INSERT INTO audit_logs (agency_id, user_id, action, metadata) VALUES (?, ?, 'a.b', 'broken')", [
    agencyId,
    owner.userId,
  ]);
  for (let fan = 1; fan <= 1500; fan++) {
    const { id } = db.run('INSERT INTO fans (creator_id, platform_fan_id) VALUES (?, ?)', [
      creatorId,
      `f${fan}`,
    ]);
    db.run(
      'INSERT INTO messages (creator_id, fan_id, direction, body, created_at, source_hash) VALUES (?, ?, ?, ?, ?, ?)',
      [creatorId, id, 'inbound', `from ${fan}`, fan === 1 ? 'yesterday' : '2026-03-10 09:00:00', `m${fan}`],
    );
    if (fan === 1) {
      db.run("INSERT INTO notes (fan_id, body, deleted_at) VALUES (?, 'Note', '2026-01-01')", [id]);
      db.run('INSERT INTO fan_tags SELECT ?, id FROM tags', [id]);
    }
  }
  db.run("INSERT INTO vault_items (creator_id, title, category, local_path) VALUES (?, 'V', 'All', '/v')", [
    creatorId,
  ]);
  db.run(
    "INSERT INTO events (creator_id, fan_id, type, media_id, source_hash) VALUES (?, 2, 'tip', 1, 'e')",
    [creatorId],
  );
  for (const [currency, cents] of [
    ['EUR', 1],
    ['USD', 2],
  ] as const) {
    db.run(
      "INSERT INTO daily_stats (creator_id, day, currency, total_cents) VALUES (?, '2026-03-09', ?, ?)",
      [creatorId, currency, cents],
    );
  }
  db.run(
    "INSERT INTO revenue_goals (agency_id, target_cents, start_day, target_day) VALUES (?, 5, '2026-01-01', '2026-02-01')",
    [agencyId],
  );
});
afterEach(() => service.stop());

const copied = async (sql: string): Promise<any[]> => (await postgres.pool.query(sql)).rows;
const count = async (table: string) => Number((await copied(`SELECT COUNT(*) AS n FROM ${table}`))[0].n);
/** The profile route waits for a run of the mirror. */
const rename = (agencyName: string) =>
  owner.patch('/api/auth/profile', { displayName: 'Ada', email: owner.email, agencyName });

test('two runs leave one copy, with everything linked anew', async () => {
  expect((await rename('Northern Lights')).status).toBe(200);
  const [first] = await copied('SELECT id FROM agencies');
  const tables = [
    'users',
    'agency_memberships',
    'creators',
    'scripts',
    'notes',
    'vault_items',
    'fans',
    'messages',
  ];
  const counts = await Promise.all(tables.map(count));
  expect(counts).toEqual([2, 2, 1, 1, 1, 1, 1500, 1500]);

  // Side by side, as a queued and an awaited run may come.
  await Promise.all([rename('Northern Lights'), rename('Northern Lights')]);
  expect(service.warnings.filter((line) => line.includes('Supabase'))).toEqual([]);
  const agencies = await copied('SELECT * FROM agencies');
  expect(agencies).toMatchObject([{ slug: 'northern-lights-0', selected_platforms: ['fansly'] }]);
  expect(agencies[0].id).not.toBe(first.id);
  expect(await Promise.all(tables.map(count))).toEqual(counts);

  expect(
    await copied(`SELECT c.avatar_url, c.is_visible, i.creator_ids = to_jsonb(ARRAY[c.id]) AS invited, u.email
      FROM creators c, employee_invitations i, creator_employee_assignments a JOIN users u ON u.id = a.user_id`),
  ).toEqual([
    {
      avatar_url: 'data:image/png;base64,AA',
      is_visible: true,
      invited: true,
      email: 'manager1@example.com',
    },
  ]);
  expect(
    await copied(`SELECT f.platform_fan_id, m.body, m.created_at FROM messages m JOIN fans f ON f.id = m.fan_id
      WHERE m.source_hash IN ('m1', 'm1400') ORDER BY m.source_hash`),
  ).toEqual([
    { platform_fan_id: 'f1', body: 'from 1', created_at: null },
    { platform_fan_id: 'f1400', body: 'from 1400', created_at: new Date('2026-03-10T09:00:00Z') },
  ]);
  expect(
    await copied(`SELECT f.platform_fan_id, v.local_path FROM events e
      JOIN fans f ON f.id = e.fan_id JOIN vault_items v ON v.id = e.media_id`),
  ).toEqual([{ platform_fan_id: 'f2', local_path: '/v' }]);
  expect(await copied('SELECT currency, total_cents FROM daily_stats')).toEqual([
    { currency: 'USD', total_cents: '2' },
  ]);
  expect(await copied('SELECT body FROM scripts')).toEqual([{ body: 'nul  here' }]);
  expect(await copied("SELECT metadata FROM audit_logs WHERE action = 'a.b'")).toEqual([{ metadata: {} }]);
});

test('a workspace that has made room for another keeps its copy', async () => {
  const rename = () =>
    owner.patch('/api/auth/profile', { displayName: 'Ada', email: owner.email, agencyName: 'Here' });
  await rename();
  service.db.run('DELETE FROM creators');
  await rename();
  expect(
    await copied("SELECT 1 FROM creators c JOIN agencies a ON a.id = c.agency_id WHERE a.slug = 'here'"),
  ).toHaveLength(1);
});

test('a burst of changes is copied once, after it has ended', async () => {
  const { agencyId } = service.owner('Burst');
  const isCopied = async () => (await copied("SELECT 1 FROM agencies WHERE name = 'Burst'")).length === 1;
  for (const more of [{}, {}, { force: true }]) {
    const { body } = await service.shell.post('/api/cloud/sync', { agencyId, ...more });
    expect(body).toEqual({ ok: true, queued: true, immediate: 'force' in more });
    expect(await isCopied()).toBe(false);
    service.clock.advance('force' in more ? 250 : 4 * 60_000);
  }
  while (!(await isCopied())) await new Promise((resolve) => setTimeout(resolve, 20));
});

test('the routes tell how the mirror is', async () => {
  expect((await owner.get('/api/cloud-health')).body).toMatchObject({
    mode: 'replicated',
    status: 'connected',
    code: 'cloud_database_verified',
    lastSuccessAt: service.clock.now(),
  });
  const { body } = await service.shell.get('/api/cloud/status');
  expect(body).toMatchObject({
    configured: true,
    connected: true,
    database: 'mirror',
    user: 'dovra',
    schemaReady: true,
    schemaError: null,
  });
  expect(body.crmTablesFound).toHaveLength(13);
});

test.each([
  ['is away', 'postgres://dovra@127.0.0.1:1/mirror'],
  ['has an unreadable address', 'postgres://dovra:pass#word@host/mirror'],
])('a mirror that %s stops nothing, and is left alone for five minutes', async (_name, url) => {
  const away = await start(url);
  try {
    const alone = away.owner();
    expect((await alone.post('/api/agencies', { name: 'Second' })).status).toBe(201);
    expect((await alone.get('/api/cloud-health')).body).toMatchObject({ code: 'cloud_database_unavailable' });
    expect(await away.shell.get('/api/cloud/status')).toMatchObject({
      status: 503,
      body: { configured: true, connected: false },
    });
    const attempts = () => away.warnings.filter((line) => line.includes('schema check failed')).length;
    expect(attempts()).toBe(1);
    away.clock.advance(5 * 60_000);
    await alone.get('/api/cloud-health');
    expect(attempts()).toBe(2);
  } finally {
    await away.stop();
  }
});

test.each([
  [
    "'postgres://a%20b:c%40d@host' ",
    { host: 'host', port: 5432, database: 'postgres', user: 'a b', password: 'c@d' },
  ],
  [
    '"postgres://u:p@h:6543/db?sslmode=disable"',
    { port: 6543, database: 'db', ssl: { rejectUnauthorized: true } },
  ],
])('the address %s', (url, expected) => {
  expect(poolConfigFromDatabaseUrl(url, { ssl: true, max: 3 })).toMatchObject(expected);
});

import { readFileSync, writeFileSync, mkdirSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { Cookie } from '../platform/platform.ts';
import { createTestApp } from '../testing/test-app.ts';

const link = 'persist:fansly-crm-a-link-0b8f6a4e-2d51-4c3a-9f7e-5a1c2b3d4e5f';
const creator = 'persist:fansly-crm-a-creator-12';
const site = 'https://fansly.com';

const cookie = (name: string, more: Partial<Cookie> = {}): Cookie => ({
  name,
  value: 'a-value-long-enough',
  domain: '.fansly.com',
  path: '/',
  secure: true,
  httpOnly: false,
  ...more,
});

async function openApp(service?: Parameters<typeof createTestApp>[0]) {
  const app = createTestApp(service);
  const { page } = await app.open();
  return { ...app, ask: (channel: string, payload: unknown) => page.asks(channel, payload) };
}

describe('migrating a sign-in', () => {
  test('carries cookies and local storage over, marks the creator connected and empties the link', async () => {
    const calls: unknown[] = [];
    const { platform, ask } = await openApp({
      service: (url, { headers, body }) => {
        calls.push([url.pathname, headers, body]);
        return Response.json({ ok: true, creatorId: 12 });
      },
    });
    const [from, to] = [platform.partition(link), platform.partition(creator)];
    const cookies = [
      cookie('f_session', { domain: 'fansly.com', expires: 2_000_000_000, sameSite: 'Lax' }),
      cookie('theme', { value: 'dark', secure: false }),
    ];
    from.jar.push(...cookies, cookie('tracker', { domain: '.elsewhere.example' }));
    from.localStorage.set(site, { session_active_session: '{"token":"t"}' });
    to.jar.push(cookie('old_session'));

    const answer = await ask('fansly:migrate-partition', { from: link, to: creator, creatorId: 12 });
    expect(answer).toEqual({
      ok: true,
      copied: 2,
      hasAuthSession: true,
      sourceHasAuthSession: true,
      connection: { ok: true, creatorId: 12 },
    });
    expect(to.jar).toEqual(cookies);
    expect(to.localStorage.get(site)).toEqual({ session_active_session: '{"token":"t"}' });
    expect(to.flushCount).toBeGreaterThan(0);
    expect([from.jar, from.localStorage.size]).toEqual([[], 0]);
    expect(calls).toEqual([
      [
        '/api/internal/creators/12/connection',
        { 'Content-Type': 'application/json', 'x-dovra-internal-token': expect.stringMatching(/^\w{64}$/) },
        '{"source":"desktop-webview"}',
      ],
    ]);
  });

  test('a source without a sign-in leaves a working one alone', async () => {
    const { platform, ask } = await openApp({ service: () => Response.json({ ok: true }) });
    platform.partition(link).jar.push(cookie('session', { value: 'short' }));
    const kept = cookie('f_session');
    platform.partition(creator).jar.push(kept);
    const answer = await ask('fansly:migrate-partition', { from: link, to: creator, creatorId: 12 });
    expect(answer).toMatchObject({ ok: true, copied: 0, sourceHasAuthSession: false });
    expect(platform.partition(creator).jar).toEqual([kept]);
  });

  test.each([
    ['a partition of another kind', 'persist:other', creator, 12, 'Invalid Fansly partition migration'],
    ['a path', 'persist:fansly-crm-../../x', creator, 12, 'Invalid Fansly partition migration'],
    [
      "another creator's partition",
      link,
      creator,
      2,
      'Creator does not match the destination Fansly partition',
    ],
    ['no creator', link, creator, null, 'Creator does not match the destination Fansly partition'],
    ['no sign-in anywhere', link, creator, 12, 'Fansly session could not be verified after migration'],
  ])('%s is refused', async (_name, from, to, creatorId, message) => {
    const { ask } = await openApp();
    await expect(ask('fansly:migrate-partition', { from, to, creatorId })).rejects.toThrow(message);
  });

  test.each([
    [Response.json({ error: 'Creator not found' }, { status: 404 }), 'Creator not found'],
    [new Response('<html>', { status: 502 }), 'Could not verify creator connection (HTTP 502)'],
  ])("the service's refusal reaches the window", async (answer, message) => {
    const { platform, ask } = await openApp({ service: () => answer });
    platform.partition(creator).jar.push(cookie('f_session'));
    const request = ask('fansly:migrate-partition', { from: creator, to: creator, creatorId: 12 });
    await expect(request).rejects.toThrow(message);
  });
});

test('a partition tells its sign-in and can be emptied', async () => {
  const { platform, ask } = await openApp();
  platform
    .partition(creator)
    .jar.push(cookie('f_session'), cookie('f_session', { path: '/api' }), cookie('theme', { value: 'dark' }));
  expect(await ask('fansly:partition-session', ` ${creator} `)).toEqual({
    ok: true,
    cookieCount: 2,
    hasAuthSession: true,
    authCookieNames: ['f_session'],
  });
  expect(await ask('fansly:clear-partition', creator)).toEqual({ ok: true });
  expect(await ask('fansly:partition-session', creator)).toMatchObject({ hasAuthSession: false });
  for (const name of ['persist:fansly-crm/../x', 'persist:fansly-crmx', 'persist:fansly-crm-a b', '']) {
    await expect(ask('fansly:clear-partition', name)).rejects.toThrow('Invalid Fansly partition');
  }
});

describe('the list of sign-ins that an import of creators left behind', () => {
  const old = (id: number) => `persist:fansly-crm-old-creator-${id}`;
  const entry = (id: number) => ({
    creatorId: id,
    from: old(id),
    to: `persist:fansly-crm-new-creator-${id}`,
  });

  async function start(migrations: unknown) {
    const app = createTestApp();
    const file = join(app.userData, 'data/fansly-session-migrations.json');
    mkdirSync(join(app.userData, 'data'));
    writeFileSync(file, JSON.stringify({ version: 1, createdAt: 'then', migrations }));
    app.platform.partition(old(1)).jar.push(cookie('f_session'));
    app.platform.partition('persist:precious').jar.push(cookie('f_session'));
    await app.open();
    return { ...app, left: existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as unknown) : null };
  }

  test('is worked off at the start', async () => {
    const { platform, left } = await start([entry(1)]);
    expect(platform.partition('persist:fansly-crm-new-creator-1').jar).toHaveLength(1);
    expect(left).toBeNull();
  });

  test('keeps what did not work, and can name no other partition', async () => {
    const foreign = { creatorId: 3, from: old(1), to: 'persist:precious' };
    const { platform, left } = await start([entry(1), entry(2), foreign]);
    expect(left).toEqual({ version: 1, createdAt: 'then', migrations: [entry(2), foreign] });
    expect(platform.partition('persist:precious').cleared).toEqual([]);
  });
});

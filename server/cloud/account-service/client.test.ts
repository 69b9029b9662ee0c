import { afterEach, beforeEach, expect, test } from 'vitest';
import { type CloudStandIn, startCloudStandIn } from '../../../testing/cloud/stand-in.ts';
import { fakeClock } from '../../../testing/fake-clock.ts';
import { systemClock } from '../../base/clock.ts';
import { type CloudAccountClient, createCloudAccountClient } from './client.ts';

const clock = fakeClock();
const identity = { authenticated: true, user: { email: 'ada@example.com' }, agency: { id: 17 } };
let cloud: CloudStandIn;
let client: CloudAccountClient;

beforeEach(async () => {
  cloud = await startCloudStandIn();
  const log = { info() {}, warn() {}, error() {} };
  client = createCloudAccountClient({ http: fetch, baseUrl: cloud.env.DOVRA_AUTH_API_URL, clock, log });
});
afterEach(() => cloud.stop());

/**
 * The token is percent-encoded as on the wire: `a%20b` must come out of a sign-in as `a b`.
 */
const cookie = { 'set-cookie': 'crm_session=a%20b; Path=/; HttpOnly' };
/**
 * A success without a usable session counts as an outage and not as a refusal, since a refusal
 * would end a session.
 */
const incomplete = { ok: false, unavailable: true, error: 'Cloud login returned an incomplete session' };

// Only the fields named in `result` are compared. The statuses show the border: 503 is at least
// 500 and so unavailable, 401 and 403 are refusals.
test.each([
  {
    name: 'a two-factor request',
    script: { status: 401, body: { code: 'mfa_required', error: 'Enter your code' } },
    result: { ok: false, unavailable: false, status: 401, code: 'mfa_required', error: 'Enter your code' },
  },
  {
    name: 'an empty 503',
    script: { status: 503, body: '' },
    result: { unavailable: true, status: 503, error: 'Dovra Cloud is temporarily unavailable' },
  },
  {
    name: 'an empty 403',
    script: { status: 403, body: '' },
    result: { unavailable: false, status: 403, error: 'Wrong email or password' },
  },
  { name: 'no cookie', script: { body: identity }, result: incomplete },
  {
    name: 'an identity without an address',
    script: { headers: cookie, body: { ...identity, user: { displayName: 'Ada' } } },
    result: incomplete,
  },
  {
    name: 'an agency without slug and id',
    script: { headers: cookie, body: { ...identity, agency: { name: 'A' } } },
    result: incomplete,
  },
  {
    name: 'a complete identity',
    script: { headers: cookie, body: identity },
    result: { ok: true, token: 'a b' },
  },
])('a sign-in answered with $name', async ({ script, result }) => {
  cloud.next('POST /login', script);
  expect(await client.authenticateWithCloud('ada@example.com', 'secret')).toMatchObject(result);
});

test('a session goes to the cloud encoded and comes back as it was', async () => {
  cloud.next('GET /me', { body: identity });
  expect(await client.restoreCloudSession('a b')).toMatchObject({ ok: true, token: 'a b' });
  expect(cloud.calls[0]!.headers.cookie).toBe('crm_session=a%20b');
});

test('a cloud that doesn’t answer in time counts as away', async () => {
  // This promise never settles, so only the time-out can end the call.
  cloud.next('GET /me', { until: new Promise(() => {}) });
  const result = client.restoreCloudSession('a');
  // Waits in real time until the request has arrived, so that the clock jumps while the answer is
  // outstanding.
  while (!cloud.calls.length) await new Promise((resolve) => setTimeout(resolve, 5));
  // Exactly the 8000 ms that `restoreCloudSession` allows without movement.
  clock.advance(8000);
  expect(await result).toMatchObject({ ok: false, unavailable: true, status: 503 });
});

test('a call may take as long as it moves, and ends when nothing does', async () => {
  const line = await cloud.line({ up: 10_000_000, down: 4_000_000 });
  const log = { info() {}, warn() {}, error() {} };
  const baseUrl = line.env.DOVRA_AUTH_API_URL;
  const slow = createCloudAccountClient({ http: fetch, baseUrl, clock: systemClock, log });
  const body = new Blob([`"${'x'.repeat(40_000_000)}"`]);
  const told: number[] = [];
  // The system alone takes several megabytes before any of them has arrived.
  const upload = { body, timeoutMs: 2000, onSent: (bytes: number) => void told.push(bytes) };
  cloud.always('GET /big', { body: 'y'.repeat(16_000_000) });
  const start = performance.now();
  const [up, down] = await Promise.all([
    slow.request('POST', '/echo', upload),
    slow.request('GET', '/big', { timeoutMs: 2000 }),
  ]);
  // Well beyond the time-out of 2000 ms, which shows that it measures standstill and not the whole
  // duration.
  expect(performance.now() - start).toBeGreaterThan(3500);
  // The 401 is no failure here: `request` throws for no status.
  expect([up.status, down.text.length]).toEqual([401, 16_000_000]);
  expect(cloud.callsTo('POST /echo')[0]!.headers['content-length']).toBe(String(body.size));
  expect(told.at(-1)).toBe(body.size);

  // The same upload again, but the line stops after 100 ms, so nothing moves any more and the
  // time-out strikes.
  const halted = slow.request('POST', '/echo', upload);
  setTimeout(line.halt, 100);
  await expect(halted).rejects.toThrow('gave no answer within 2 s');
}, 60_000);

test('a cloud that can’t be reached says so in words for a user', async () => {
  await cloud.stop();
  // `patchCloudAccount` catches nothing itself, so the wording from `exchange` arrives unchanged.
  await expect(client.patchCloudAccount('a', 'profile', {})).rejects.toThrow(
    'Dovra Cloud could not be reached. Please try again.',
  );
});

test('nothing is asked without a password or a token', async () => {
  expect(await client.authenticateWithCloud('ada@example.com', '')).toEqual({
    ok: false,
    unavailable: false,
  });
  expect(await client.restoreCloudSession('')).toMatchObject({ ok: false, status: 401 });
  // Both calls return before they send anything.
  expect(cloud.calls).toEqual([]);
});

/*
 * Sends requests with tokens, cookies and passwords to one test service and checks mostly the
 * status that comes back. The tests share its database and its clock, which moves only forward, so
 * those that need a session make an owner of their own. The first ones cover how a token is read
 * and when a session stops counting; the last group covers the limits on guessing.
 */
import { hashPassword } from './passwords.ts';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type TestService, startTestService } from '../testing/test-service.ts';

let service: TestService;
beforeAll(async () => {
  service = await startTestService();
});
afterAll(() => service.stop());

const day = 86_400_000;
const status = async (headers: Record<string, string>) =>
  (await service.stranger.get('/api/dashboard', headers)).status;

test('the token comes as a bearer header or as the cookie; a bearer header wins even when empty', async () => {
  const { token } = service.owner();
  expect(await status({ authorization: `bearer ${token}` })).toBe(200);
  expect(await status({ cookie: `a=b; crm_session=${token}; c=d` })).toBe(200);
  // The header is chosen before the cookie is looked at. It leaves an empty token, for which no
  // session is looked up, although the cookie holds a good one.
  expect(await status({ authorization: 'Bearer   ', cookie: `crm_session=${token}` })).toBe(401);
  expect(await status({ cookie: `xcrm_session=${token}` })).toBe(401);
});

test('a session cookie that nobody could have made is no session, not a failure', async () => {
  // The last escape is cut short, so `decodeURIComponent` throws and the reader gives an empty
  // token.
  expect(await status({ cookie: 'crm_session=%E0%A4%A' })).toBe(401);
});

test('a session ends after 7 days without use, and 30 days after it was made', async () => {
  const owner = service.owner();
  // Each request comes one millisecond before the idle limit and renews it. After four rounds the
  // session is 28 days old, less 4 ms.
  for (let week = 0; week < 4; week++) {
    service.clock.advance(7 * day - 1);
    expect((await owner.get('/api/dashboard')).status).toBe(200);
  }
  // Now it is almost 31 days old but only 3 days unused, so nothing but the 30-day limit can end
  // it.
  service.clock.advance(3 * day);
  expect((await owner.get('/api/dashboard')).status).toBe(401);

  const idle = service.owner();
  service.clock.advance(7 * day + 1000);
  expect((await idle.get('/api/dashboard')).status).toBe(401);
});

test('a member who is no longer active is signed out at once', async () => {
  const owner = service.owner();
  // The session's row stays in place; the lookup joins only active memberships and so no longer
  // finds it.
  service.db.run("UPDATE agency_memberships SET status = 'removed' WHERE user_id = ?", [owner.userId]);
  expect((await owner.get('/api/dashboard')).status).toBe(401);
});

describe('rate limits', () => {
  test('the ninth guess of a token within half an hour is refused, until the window ends', async () => {
    const attempt = (email: string) =>
      service.stranger.post('/api/invitations/accept', { token: 'x', email });
    for (let count = 0; count < 8; count++) expect((await attempt('a@example.com')).status).not.toBe(429);
    const refused = await attempt(' A@example.com ');
    expect(refused).toMatchObject({ status: 429, body: { code: 'rate_limited', retryAfter: 1800 } });
    expect(refused.headers.get('retry-after')).toBe('1800');
    expect((await attempt('b@example.com')).status).not.toBe(429);
    service.clock.advance(1_800_000);
    expect((await attempt('a@example.com')).status).not.toBe(429);
  });

  test('only refused passwords count at a sign-in, many at once too, and whoever gets in begins anew', async () => {
    const { userId, email } = service.owner();
    const password = 'correct horse battery';
    service.db.run('UPDATE users SET password_hash = ? WHERE id = ?', [hashPassword(password), userId]);
    const login = async (password: string, who = email) =>
      (await service.stranger.post('/api/auth/login', { email: who, password })).status;
    for (let count = 0; count < 9; count++) expect(await login('wrong')).toBe(401);
    expect(await login(password)).toBe(200);
    // Nine failures before the good sign-in and nine after it would be 18 in one count, past the
    // limit of ten.
    for (let count = 0; count < 9; count++) expect(await login('wrong')).toBe(401);
    service.db.run('UPDATE users SET mfa_enabled = 1 WHERE id = ?', [userId]);
    // With MFA on, the right password gets a 503, which neither adds to the count nor clears it:
    // the nine failures stay, the next wrong password is the tenth, and then even the right one is
    // refused.
    for (let count = 0; count < 2; count++) expect(await login(password)).toBe(503);
    expect(await login('wrong')).toBe(401);
    expect(await login(password)).toBe(429);

    const guesses = await Promise.all(Array.from({ length: 20 }, () => login('wrong', 'nobody@example.com')));
    // Exactly ten may pass, so a guess has to take its place in the count before its password
    // check is done.
    expect(guesses.filter((status) => status === 401)).toHaveLength(10);
  });
});

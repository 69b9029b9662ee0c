/*
 * Sends real requests to a running service and checks what holds for whole groups of routes: who
 * may call, how failures are answered and which headers go out. Most tests share one service and
 * its signed-in owner, while a stranger stands for a caller without a session. Tests that close or
 * fill the database start a service of their own and stop it, since the damage would reach the
 * others. The shared service also gathers its warnings, and tests look at the last one right after
 * the request that caused it.
 */
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { serviceProof } from '../../shared/service-proof.ts';
import { type Member, type TestService, internalToken, startTestService } from '../testing/test-service.ts';

let service: TestService;
let owner: Member;
beforeAll(async () => {
  service = await startTestService();
  owner = service.owner();
});
afterAll(() => service.stop());

describe('origins', () => {
  test('its own addresses may call, others are refused before anything else, and a preflight needs no session', async () => {
    // The port is part of the allowed origins, so it has to come from the service that is running.
    const { port } = new URL(service.baseUrl);
    const own = await owner.get('/api/health', { origin: `http://127.0.0.1:${port}` });
    expect(own.status).toBe(200);
    expect(own.headers.get('access-control-allow-origin')).toBe(`http://127.0.0.1:${port}`);
    expect((await owner.get('/api/health')).headers.has('access-control-allow-origin')).toBe(false);

    // Origins are compared as whole strings. With port 5000, port 5001 is refused, and so is the
    // right address with a slash at its end. The word null is what browsers send for a page
    // without an origin of its own.
    for (const origin of [
      `http://127.0.0.1:${Number(port) + 1}`,
      `http://127.0.0.1:${port}/`,
      'https://evil.example',
      'null',
    ]) {
      // The owner's session is valid, so only the origin can be the cause of the 403.
      expect(await owner.get('/api/dashboard', { origin })).toMatchObject({
        status: 403,
        body: { error: 'Origin is not allowed' },
      });
      // A preflight from a foreign origin is refused too: the origin is checked before OPTIONS is
      // answered.
      expect((await owner.request('OPTIONS', '/api/fans', undefined, { origin })).status).toBe(403);
    }
    const preflight = await service.stranger.request('OPTIONS', '/api/fans', undefined, {
      origin: `http://localhost:${port}`,
    });
    expect([preflight.status, preflight.body]).toEqual([204, '']);
  });
});

describe('the internal token', () => {
  // In the second row the first header is empty, so the other name counts, and the spaces around
  // its token are dropped. One letter too many is enough for a 401.
  test.each([
    [{ 'x-dovra-internal-token': internalToken }, 200],
    [{ 'x-dovra-internal-token': '', 'x-internal-token': ` ${internalToken} ` }, 200],
    [{ 'x-internal-token': `${internalToken}x` }, 401],
    [{}, 401],
  ])('%j answers %i', async (headers, status) => {
    expect((await service.stranger.get('/api/internal/verify-overview', headers)).status).toBe(status);
  });
});

describe('failures', () => {
  test('a path without a route, a body too large and a body that is no JSON', async () => {
    // The path in the answer has lost both the /api prefix and the query.
    expect(await owner.post('/api/nope?x=1')).toMatchObject({
      status: 404,
      body: { error: 'API endpoint not found', method: 'POST', path: '/nope' },
    });
    // Two million characters are more than the 1mb, or 1,048,576 bytes, that an ordinary request
    // may bring.
    expect(await owner.post('/api/revenue-goals', { picture: 'x'.repeat(2_000_000) })).toMatchObject({
      status: 413,
      body: { code: 'PAYLOAD_TOO_LARGE' },
    });
    // Broken JSON fits none of the special cases in describeError, so it ends as the general 500.
    expect(await owner.post('/api/revenue-goals', '{"password":hunter2')).toMatchObject({
      status: 500,
      body: { error: 'Unexpected server error.', code: 'UNHANDLED_ERROR', route: 'POST /api/revenue-goals' },
    });
    // The lookahead fails the match if the password stands anywhere after the prefix.
    expect(service.warnings.at(-1)).toMatch(/^Unhandled API error:(?!.*hunter2)/);
    // Outside /api the error is handed on to the framework, so the console is captured as well as
    // the answer.
    const logged = vi.spyOn(console, 'error').mockReturnValue();
    expect((await owner.post('/page', '{"password":hunter2')).body).not.toContain('hunter2');
    expect(JSON.stringify(logged.mock.calls)).not.toContain('hunter2');
    // Nor does the framework show where it failed.
    expect((await owner.get('/%ff')).body).not.toContain('node_modules');
    logged.mockRestore();
  });

  test('an agency id that turns into no number harms nobody', async () => {
    // Neither property can be called, so JavaScript throws when it turns this object into a number
    // or a string. JSON carries such an object without complaint.
    const agencyId = { toString: 1, valueOf: 1 };
    expect((await service.stranger.post('/api/auth/logout', { agencyId })).status).toBe(200);
    await service.shell.post('/api/cloud/sync', { agencyId: { password: 'hunter2' } });
    expect(service.warnings.at(-1)).toMatch(/^Unhandled API error:(?!.*hunter2)/);
  });

  test('a database that is gone shows in the health answer, which stays 200', async () => {
    const broken = await startTestService();
    // The whole body is compared, so a warning about the disk or a proof that nobody asked for
    // would fail here.
    expect((await broken.stranger.get('/api/health')).body).toEqual({
      ok: true,
      service: 'dovra-crm',
      databaseReady: true,
      cloudDatabaseConfigured: false,
    });
    broken.db.close();
    expect(await broken.stranger.get('/api/health')).toMatchObject({
      status: 200,
      body: { ok: false, databaseReady: false },
    });
    await broken.stop();
  });
});

test('on a full disk reading goes on, and what can’t be stored says why', async () => {
  const full = await startTestService();
  const member = full.owner();
  // With this trigger no session's last_seen_at can be updated, so neither the 507 nor the 200
  // below may depend on storing it.
  full.db.exec(`CREATE TRIGGER no_note BEFORE UPDATE OF last_seen_at ON user_sessions
    BEGIN SELECT RAISE(ABORT, 'no room'); END`);
  // At the size that the database has already.
  full.db.pragma('max_page_count = 1');
  // Long enough that a few scripts use up the room left in the existing pages.
  const script = { title: 'Long', body: 'x'.repeat(3_500) };
  const answers = [];
  // Ends at the first 507. The limit of 50 turns a disk that never fills into a failed expectation
  // instead of an endless loop.
  while (answers.at(-1)?.status !== 507 && answers.length < 50)
    answers.push(await member.post('/api/scripts', script));
  expect(answers.at(-1)).toMatchObject({
    status: 507,
    body: { code: 'DISK_FULL', error: expect.stringMatching(/disk .* is full/) },
  });
  expect((await member.get('/api/creators')).status).toBe(200);
  await full.stop();
});

test('answers of the API are never stored, and every answer carries the content policy', async () => {
  const { headers } = await service.stranger.get('/api/health');
  expect(headers.get('cache-control')).toBe('no-store, max-age=0');
  expect(headers.get('x-frame-options')).toBe('DENY');
  expect(headers.get('content-security-policy')).toMatch(
    /^default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src/,
  );
  // One for each directive, so a directive that is added or lost has to be changed here too.
  expect(headers.get('content-security-policy')!.split('; ')).toHaveLength(11);
});

test('the service proves to a shell that it knows the token, for its own port and without telling it', async () => {
  const port = Number(new URL(service.baseUrl).port);
  const { body } = await service.stranger.get('/api/health?challenge=abc');
  expect(body.proof).toBe(serviceProof(internalToken, port, 'abc'));
  // The port goes into the proof, so a proof made for one port is worth nothing on another.
  expect(body.proof).not.toBe(serviceProof(internalToken, port + 1, 'abc'));
});

test('production refuses to listen without the internal token', async () => {
  // A token of blanks counts as none.
  await expect(startTestService({ env: { DOVRA_INTERNAL_API_TOKEN: ' ' } })).rejects.toThrow(
    'DOVRA_INTERNAL_API_TOKEN is required in production',
  );
});

/*
 * Checks what becomes of a signed-in session as the cloud confirms it, refuses it, fails to answer
 * or answers with odd data. Each test starts with Ada signed in, her workspace saved and the
 * record of cloud calls emptied, so the counts cover only what the test does. Time passes only on
 * the service's clock, which the tests move beyond the 30 s for which a confirmation is reused.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type CloudService, type SignedIn, startCloudService } from '../../testing/cloud-service.ts';

const check = 'GET /me';
const hour = 3_600_000;
let service: CloudService;
let ada: SignedIn;

beforeEach(async () => {
  service = await startCloudService();
  service.cloud.account({ email: 'ada@example.com' });
  ada = await service.signIn('ada@example.com');
  // Each save asks whose the session is as well, and an owner's first request has one follow.
  await ada.get('/api/scripts');
  await service.shell.post('/api/cloud/sync', { agencyId: ada.agencyId });
  service.clock.advance(2000);
  // Emptied last, so that the calls made by the setup aren't counted.
  service.cloud.calls.length = 0;
});
afterEach(() => service.stop());

const checks = () => service.cloud.callsTo(check).length;
const read = () => ada.get('/api/scripts');
/**
 * Shows whether a session was really removed or only turned away for now, which the status of an
 * answer can't tell.
 */
const sessionsStored = () => service.db.value('SELECT COUNT(*) FROM user_sessions');

test('the cloud is asked once in 30 s, and once for requests that come together', async () => {
  await read();
  await read();
  // The confirmation from the setup is still recent enough for both reads.
  expect(checks()).toBe(0);
  service.clock.advance(31_000);
  // No check has finished when the later ones arrive, so the ten must share the one under way.
  const answers = await Promise.all(Array.from({ length: 10 }, read));
  expect(answers.map(({ status }) => status)).toEqual(Array(10).fill(200));
  expect(checks()).toBe(1);
});

test('requests that come together after another agency was in use share one load', async () => {
  service.cloud.account({ email: 'bo@example.com', agency: 'Southern Cross' });
  // Bo's sign-in puts his workspace in the place of Ada's, so her next request has to load hers
  // again.
  await service.signIn('bo@example.com');
  const loads = () => service.cloud.callsTo('GET /desktop-state').length;
  // Counted after Bo's sign-in, which brings a load of its own.
  const before = loads();
  await Promise.all(Array.from({ length: 10 }, read));
  expect(loads()).toBe(before + 1);
});

test('a session that the cloud refuses ends here', async () => {
  service.cloud.revoke(ada.token);
  // The cloud has already ended the session, but the service doesn't ask again until the 30 s are
  // over.
  expect((await read()).status).toBe(200);
  service.clock.advance(31_000);
  expect(await read()).toMatchObject({ status: 401, body: { error: 'Authentication required' } });
  expect(sessionsStored()).toBe(0);
});

test.each([429, 408])('a cloud that answers %i has not refused the session', async (status) => {
  // Only the next check gets this answer. The session was confirmed less than a day ago, so it
  // stays usable as in an outage.
  service.cloud.next(check, { status, body: { error: 'Later' } });
  service.clock.advance(31_000);
  expect((await read()).status).toBe(200);
  expect(sessionsStored()).toBe(1);
});

test('a session’s token may hold any character', async () => {
  // A semicolon would end the cookie's value early, and `%;` is no valid escape, so the token
  // survives only if it is encoded and decoded exactly once at each step.
  const token = '50%;crm_session=x, "a" b';
  const { user, agency } = service.cloud.account({ email: 'bo@example.com' });
  service.cloud.next('POST /login', {
    headers: { 'set-cookie': `crm_session=${encodeURIComponent(token)}; Path=/` },
    body: { authenticated: true, user, agency },
  });
  service.cloud.next('GET /desktop-state', { body: { revision: 0 } });
  const bo = await service.signIn('bo@example.com');
  expect((await bo.get('/api/scripts')).status).toBe(200);
  // The cloud must get the token back character for character.
  expect(service.cloud.callsTo('GET /desktop-state').at(-1)!.token).toBe(token);
});

test('the window learns why its session has ended, and its cookie goes', async () => {
  service.cloud.next(check, { status: 403, body: { error: 'Signed out elsewhere', code: 'signed_out' } });
  service.clock.advance(31_000);
  // This path answers 200 with `authenticated: false`, where other paths answer 401, so the window
  // can read the reason.
  const answer = await ada.get('/api/auth/me');
  expect(answer).toMatchObject({
    status: 200,
    body: {
      authenticated: false,
      user: null,
      agency: null,
      code: 'signed_out',
      error: 'Signed out elsewhere',
    },
  });
  // A `Max-Age` of 0 makes the browser drop the cookie at once.
  expect(answer.headers.get('set-cookie')).toContain('Max-Age=0');
});

test('an outage leaves a session usable for a day after its last confirmation, and never removes it', async () => {
  service.cloud.always(check, { status: 502 });
  service.clock.advance(23 * hour);
  expect((await read()).status).toBe(200);
  expect((await read()).status).toBe(200);
  // The failed check counts as asked, so the second read doesn't try the cloud again.
  expect(checks()).toBe(1);
  // That makes 25 hours since the last real confirmation. The failed check at 23 hours must not
  // have extended the day.
  service.clock.advance(2 * hour);
  expect(await read()).toMatchObject({ status: 503, body: { code: 'cloud_auth_unavailable' } });
  expect(await ada.get('/api/auth/me')).toMatchObject({ status: 503, body: { code: 'cloud_unavailable' } });
  // The session is turned away but still stored, so it works again below without a new sign-in
  // once the cloud answers.
  expect(sessionsStored()).toBe(1);
  service.cloud.always(check);
  expect((await read()).status).toBe(200);
});

test('a workspace that can’t be restored keeps the session waiting', async () => {
  service.cloud.account({ email: 'bo@example.com', agency: 'Southern Cross' });
  await service.signIn('bo@example.com');
  // Only one download fails. The second read succeeds because the failure neither removed the
  // session nor was remembered as a valid check.
  service.cloud.next('GET /desktop-state', { status: 500 });
  expect(await read()).toMatchObject({ status: 503, body: { code: 'cloud_workspace_unavailable' } });
  expect((await read()).status).toBe(200);
});

test('an agency that is renamed stays the same, whatever slug the cloud gives it', async () => {
  // A row that hangs on the agency's id. If the rename led to a new agency, this invitation would
  // stay behind with the old one.
  service.db.run(
    "INSERT INTO employee_invitations (agency_id, email, token_hash, expires_at) VALUES (?, 'x@y.z', 'h', '')",
    [ada.agencyId],
  );
  const profile = { displayName: 'Ada', email: 'ada@example.com', agencyName: 'Polar Night' };
  expect((await ada.patch('/api/auth/profile', profile)).body.agency.slug).toBe('polar-night');
  service.clock.advance(31_000);
  expect((await ada.get('/api/auth/me')).body.agency).toMatchObject({
    id: ada.agencyId,
    slug: 'northern-lights',
  });
  // Ada and the invitation: both are still found under the same agency.
  expect((await ada.get('/api/employees')).body).toHaveLength(2);
});

test('a later answer that leaves the partitions’ name out keeps it', async () => {
  const before = (await ada.get('/api/auth/me')).body.agency.sessionNamespace;
  // The answer has no names, role or language, and its address has a space and capitals. The
  // address must come out trimmed and in lower case, and the gaps must be filled.
  service.cloud.next(check, {
    body: { authenticated: true, user: { email: ' ADA@example.com ' }, agency: { slug: 'northern-lights' } },
  });
  service.clock.advance(31_000);
  expect((await ada.get('/api/auth/me')).body).toMatchObject({
    user: { email: 'ada@example.com', displayName: 'ada@example.com', preferredLanguage: 'en' },
    agency: { name: 'Dovra agency', sessionNamespace: before, role: 'owner', onboardingStep: 'platforms' },
  });
});

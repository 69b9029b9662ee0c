/*
 * Follows registration, sign-in, two-factor codes and sign-out through three setups: no cloud, a
 * cloud beside a local database, and cloud-only mode. They differ in who decides. Without a cloud
 * the local password does; beside a local database it can stand in while the cloud is away; in
 * cloud-only mode it never counts. Many tests also follow the workspace, which signing in may
 * load, upload or leave alone. Services started by a test are collected in `running` and stopped
 * after it.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { hashPassword } from '../auth/passwords.ts';
import { type CloudService, cloudOnly, sessionCookie, startCloudService } from '../testing/cloud-service.ts';
import { startCloudStandIn } from '../../testing/cloud/stand-in.ts';
import { type TestService, caller, startTestService } from '../testing/test-service.ts';

const password = 'correct horse battery';
const registration = {
  email: ' Ada@Example.com ',
  password,
  name: 'Ada',
  agencyName: 'Acme',
  language: 'SV',
  termsAccepted: true,
  termsVersion: '2026-08-11',
};
/**
 * What the current test has started. It is emptied after each test, so that no service is stopped
 * twice.
 */
let running: { stop(): Promise<void> }[] = [];
afterEach(async () => {
  await Promise.all(running.map((service) => service.stop()));
  running = [];
});
/**
 * An empty environment gives a cloud beside a local database, while `cloudOnly` gives the
 * cloud-only mode.
 */
async function start(env?: NodeJS.ProcessEnv): Promise<CloudService> {
  const service = await startCloudService(env);
  running.push(service);
  return service;
}
/**
 * `more` comes last, so a test can swap in a wrong password or add a two-factor code.
 */
const login = (service: TestService, more: object = {}) =>
  service.stranger.post('/api/auth/login', { email: 'ada@example.com', password, ...more });
/**
 * Counts across all agencies, so it also shows whether one workspace has replaced another.
 */
const creators = (service: TestService) => service.db.value('SELECT COUNT(*) FROM creators');

test('where no cloud is set, people register and sign in here without waiting for any network', async () => {
  // A bare mock that only records calls. The check further down that it was never called proves
  // that no request was tried.
  const http = vi.fn<typeof fetch>();
  const service = await startTestService({ http });
  running.push(service);
  const registered = await service.stranger.post('/api/auth/register', registration);
  expect(registered).toMatchObject({
    status: 201,
    body: {
      authenticated: true,
      isNewAccount: true,
      user: { email: 'ada@example.com', displayName: 'Ada', preferredLanguage: 'sv' },
      agency: { slug: 'acme', role: 'owner', selectedPlatforms: ['fansly'], onboardingCompleted: false },
    },
  });
  expect(sessionCookie(registered.headers)).toHaveLength(64);
  expect(await login(service)).toMatchObject({ status: 200, body: { agency: { slug: 'acme' } } });
  expect((await login(service, { password: 'wrong' })).status).toBe(401);
  expect(http).not.toHaveBeenCalled();

  const again = await service.stranger.post('/api/auth/register', registration);
  expect(again).toMatchObject({ status: 409, body: { error: 'An account with this email already exists' } });
});

test('somebody of two agencies signs in to the one used last', async () => {
  const service = await startTestService();
  running.push(service);
  const { body } = await service.stranger.post('/api/auth/register', registration);
  const other = service.owner('Elsewhere');
  // Adds the second membership directly. It doesn't change where she lands, because her latest
  // session still belongs to 'acme'.
  service.db.run(`INSERT INTO agency_memberships (agency_id, user_id, role) VALUES (?, ?, 'manager')`, [
    other.agencyId,
    body.user.id,
  ]);
  expect((await login(service)).body.agency.slug).toBe('acme');
  service.clock.advance(1000);
  // Stands for her last visit to the other agency. The clock moves before and after it, so that
  // the sessions have distinct times and "last" is unambiguous.
  service.service.sessions.createSession(body.user.id, other.agencyId);
  service.clock.advance(1000);
  expect((await login(service)).body.agency.id).toBe(other.agencyId);
});

test('a registration names every field that is wrong', async () => {
  const service = await start({});
  // `termsAccepted` is the string 'true' and is still reported: a string isn't taken for consent.
  const answer = await service.stranger.post('/api/auth/register', { email: 'ada', termsAccepted: 'true' });
  expect(answer).toMatchObject({ status: 422, body: { error: 'Check the highlighted fields' } });
  // The keys are compared in order, and the missing `name` is reported as 'displayName'.
  expect(Object.keys(answer.body.fields)).toEqual([
    'email',
    'displayName',
    'agencyName',
    'password',
    'termsAccepted',
  ]);
  // The rest of this form is valid, so the outdated version alone causes the error, which appears
  // under `termsAccepted`.
  const oldTerms = await service.stranger.post('/api/auth/register', {
    ...registration,
    termsVersion: '2020-01-01',
  });
  expect(Object.keys(oldTerms.body.fields)).toEqual(['termsAccepted']);
});

describe('beside a local database', () => {
  test('an account of the cloud stands in only while that is away; one that was made here needs no cloud', async () => {
    const service = await start({});
    // The cloud is there but doesn't know this address, so the local password decides.
    await service.stranger.post('/api/auth/register', registration);
    expect((await login(service)).status).toBe(200);
    expect((await login(service, { password: 'wrong' })).status).toBe(401);

    // Now the cloud has an account with the same address, and signing in through it ties the local
    // one to it.
    service.cloud.account({ email: 'ada@example.com', agency: 'Acme' });
    await service.signIn('ada@example.com');
    service.cloud.next('POST /login', { status: 401, body: {} });
    // Its refusal beats a password that was right here.
    expect(await login(service)).toMatchObject({ status: 401, body: { error: 'Wrong email or password' } });
    service.cloud.goAway();
    expect((await login(service)).status).toBe(200);
    // With the cloud away nobody can check a code, so an account with two-factor sign-in is turned
    // away even with the right password.
    service.db.run('UPDATE users SET mfa_enabled = 1');
    expect(await login(service)).toMatchObject({ status: 503, body: { code: 'mfa_unavailable' } });
  });

  test('a cloud account without a workspace takes over the one that is here', async () => {
    const service = await start({});
    await service.stranger.post('/api/auth/register', registration);
    // Agency 1 is the one just registered, as the database was empty before.
    service.db.run("INSERT INTO creators (agency_id, platform_creator_id) VALUES (1, 'handle:one')");
    service.cloud.account({ email: 'ada@example.com', agency: 'Acme' });
    const ada = await service.signIn('ada@example.com');
    // The cloud account has no saved workspace, so signing in must not wipe the local creator.
    expect(creators(service)).toBe(1);
    await ada.post('/api/scripts', { title: 'New', body: 'Hello' });
    service.clock.advance(2000);
    // The upload runs in the background after the clock has moved, so this polls until it arrives.
    // If it never does, the test's time limit ends the wait.
    while (!service.cloud.workspace('acme').state) await new Promise((resolve) => setTimeout(resolve, 5));
    expect(service.cloud.workspace('acme').state).toMatchObject({ creators: [{ id: 1 }] });
  });

  test('the workspace that was here goes to the cloud before another one takes its place', async () => {
    const service = await start({});
    await service.stranger.post('/api/auth/register', registration);
    service.cloud.account({ email: 'ada@example.com', agency: 'Acme' });
    service.cloud.account({ email: 'bo@example.com' });
    // Bo's workspace has a tag and no scripts. An account made without an agency name gets this
    // one.
    service.cloud.workspace('northern-lights').state = { tags: [{ id: 1, agency_id: 9, name: 'VIP' }] };
    const ada = await service.signIn('ada@example.com');
    const bo = await service.signIn('bo@example.com');
    // Ada never saved anything herself. The five scripts are those her agency has from
    // registration, and they had to reach the cloud before Bo's workspace replaced them here.
    expect(service.cloud.workspace('acme').state.scripts).toHaveLength(5);
    // None of Ada's scripts may show up in Bo's workspace.
    expect((await bo.get('/api/scripts')).body).toEqual([]);
    // Her next sign-in brings it back.
    expect((await ada.get('/api/scripts')).status).toBe(401);
    expect((await (await service.signIn('ada@example.com')).get('/api/scripts')).body).toHaveLength(5);
  });

  test('the work of many starts goes up with the next sign-in', async () => {
    // The database has to be a file here, so that its contents outlive each stopped service.
    const folder = mkdtempSync(join(tmpdir(), 'dovra-sign-in-'));
    const cloud = await startCloudStandIn();
    cloud.account({ email: 'ada@example.com' });
    const copy = cloud.workspace('northern-lights');
    // Gives the cloud an earlier saved state, which could wrongly win over the newer local work at
    // the third start.
    Object.assign(copy, {
      revision: 3,
      state: { creators: [{ id: 1, agency_id: 9, platform_creator_id: 'handle:one' }] },
    });
    const env = { ...cloud.env, CRM_DATABASE_PATH: join(folder, 'crm.sqlite') };
    // The same environment each time, so all three starts open the same database file and talk to
    // the same cloud.
    const startAgain = () => startTestService({ env, http: fetch });
    try {
      const first = await startAgain();
      const token = sessionCookie((await login(first)).headers);
      await first.stop();
      // The session outlives the restart, but nothing binds it to the cloud.
      const second = await startAgain();
      // Uses the cookie from the first start, without signing in again.
      const ada = caller(second.baseUrl, { cookie: `crm_session=${token}` });
      await ada.post('/api/scripts', { title: 'Weeks of work', body: 'Hello' });
      await second.stop();
      const third = await startAgain();
      expect((await login(third)).status).toBe(200);
      // The script survives the sign-in, so the older cloud copy was not loaded over it.
      expect(third.db.value('SELECT title FROM scripts')).toBe('Weeks of work');
      await third.stop();
      // The upload holds the creator from the cloud as well as the script written here, so neither
      // side was lost.
      expect(cloud.workspace('northern-lights').state).toMatchObject({
        creators: [{ id: 1 }],
        scripts: [{ title: 'Weeks of work' }],
      });
    } finally {
      await cloud.stop();
      rmSync(folder, { recursive: true });
    }
  });

  test('a cloud workspace doesn’t replace another one that exists nowhere else', async () => {
    const service = await start({});
    // This agency was never in the cloud, so replacing it would destroy the only copy.
    const local = service.owner('Only here');
    service.creator(local.agencyId);
    service.cloud.account({ email: 'ada@example.com' });
    Object.assign(service.cloud.workspace('northern-lights'), { revision: 3, state: { creators: [] } });
    const ada = await service.signIn('ada@example.com');
    // She is signed in, but her workspace was not loaded: the local creator is still there, and
    // the warning tells why.
    expect(creators(service)).toBe(1);
    expect(service.warnings.join()).toContain('Cloud workspace load failed');
    // What she does here meanwhile is no reason to overwrite her workspace.
    await ada.post('/api/scripts', { title: 'New', body: 'Hello' });
    service.clock.advance(2000);
    // Nothing can be polled for when the point is that nothing happens, so the test gives a
    // background upload some real time to show itself.
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(service.cloud.workspace('northern-lights').revision).toBe(3);
  });
});

describe('in cloud-only mode', () => {
  test('a registration makes the account in the cloud', async () => {
    const service = await start(cloudOnly);
    // The first attempt is refused, and the status, text and field errors must come back as the
    // cloud gave them.
    service.cloud.next('POST /register', {
      status: 422,
      body: { error: 'No', fields: { email: 'Is taken' } },
    });
    const refused = await service.stranger.post('/api/auth/register', registration);
    expect(refused).toMatchObject({ status: 422, body: { error: 'No', fields: { email: 'Is taken' } } });
    const answer = await service.stranger.post('/api/auth/register', registration);
    expect(answer).toMatchObject({ status: 201, body: { isNewAccount: true, agency: { slug: 'acme' } } });
    // Index 1 is the second attempt, after the refused one. The values go out cleaned, with `name`
    // as `displayName` and `language` as `preferredLanguage`.
    expect(service.cloud.callsTo('POST /register')[1]!.body).toEqual({
      email: 'ada@example.com',
      password,
      displayName: 'Ada',
      agencyName: 'Acme',
      preferredLanguage: 'sv',
      termsAccepted: true,
      termsVersion: '2026-08-11',
    });
  });

  test('nobody gets in without the cloud’s word and workspace', async () => {
    const service = await start(cloudOnly);
    service.cloud.account({ email: 'ada@example.com' });
    // A local user with the right password, to show that it doesn't help in this mode.
    service.db.run(
      "INSERT INTO users (email, password_hash, display_name) VALUES ('ada@example.com', ?, 'A')",
      [hashPassword(password)],
    );
    // The cloud accepts the login itself, and then the workspace fails to load.
    service.cloud.next('GET /desktop-state', { status: 500 });
    expect(await login(service)).toMatchObject({
      status: 503,
      body: {
        error: 'Your cloud workspace could not be loaded. No local fallback was used; please try again.',
      },
    });
    // The failed load must not leave a session behind, or the user would be half signed in.
    expect(service.db.value('SELECT COUNT(*) FROM user_sessions')).toBe(0);
    service.cloud.next('POST /login', { status: 423, body: { code: 'locked', error: 'Account locked' } });
    const locked = await login(service);
    expect(locked).toMatchObject({ status: 423, body: { code: 'locked', error: 'Account locked' } });
    // `Max-Age=0` makes the browser drop any session cookie it still has.
    expect(locked.headers.get('set-cookie')).toContain('Max-Age=0');
    // Beside a local database the same outage lets the local password in; here it ends in 503.
    service.cloud.goAway();
    expect((await login(service)).status).toBe(503);
  });

  test('two-factor codes go to the cloud, and its answers come back', async () => {
    const service = await start(cloudOnly);
    service.cloud.account({ email: 'ada@example.com', mfaCode: '123456' });
    expect(await login(service)).toMatchObject({ status: 401, body: { code: 'mfa_required' } });
    // Blanks and surplus digits don't get in the way: the account's code is 123456, and this entry
    // is accepted.
    expect((await login(service, { mfaCode: '12 34 56 78' })).status).toBe(200);

    service.cloud.account({ email: 'bo@example.com' });
    const bo = await service.signIn('bo@example.com');
    expect((await bo.post('/api/auth/mfa/setup', { password })).body).toHaveProperty('secret');
    expect((await bo.post('/api/auth/mfa/confirm', { code: '1' })).body).toMatchObject({ mfaEnabled: true });
    // The cloud confirmed the code, and the service has taken over the new state for its own
    // answers.
    expect((await bo.get('/api/auth/me')).body.user.mfaEnabled).toBe(true);
    service.cloud.next('POST /mfa/disable', { drop: 'before' });
    expect((await bo.post('/api/auth/mfa/disable')).status).toBe(503);
  });

  test('signing out saves, ends the session in the cloud and only then here', async () => {
    const service = await start(cloudOnly);
    service.cloud.account({ email: 'ada@example.com' });
    const ada = await service.signIn('ada@example.com');
    await ada.post('/api/scripts', { title: 'Last words', body: 'Bye' });
    // The two failures have different codes: a lost connection gives 'logout_revoke_unavailable',
    // and an error status 'logout_revoke_failed'.
    service.cloud.next('POST /logout', { drop: 'before' });
    expect(await ada.post('/api/auth/logout')).toMatchObject({
      status: 503,
      body: { code: 'logout_revoke_unavailable' },
    });
    service.cloud.next('POST /logout', { status: 500 });
    expect((await ada.post('/api/auth/logout')).body.code).toBe('logout_revoke_failed');
    // After two failed attempts the session still works here, so she can try again and has lost no
    // work.
    expect((await ada.get('/api/scripts')).status).toBe(200);

    expect(await ada.post('/api/auth/logout')).toMatchObject({ status: 200, body: { ok: true } });
    // The script written before signing out is in the cloud by now, and it is the only one there,
    // since an array has to match in length too.
    expect(service.cloud.workspace('northern-lights').state.scripts).toMatchObject([{ title: 'Last words' }]);
    expect((await ada.get('/api/scripts')).status).toBe(401);
    expect((await ada.get('/api/auth/me')).body).toMatchObject({ authenticated: false });
    // Signing out without a session is a success, so a repeated sign-out does no harm.
    expect((await service.stranger.post('/api/auth/logout')).body).toEqual({ ok: true });
  });
});

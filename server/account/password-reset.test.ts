import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { hashPassword, verifyPassword } from '../auth/passwords.ts';
import { type CloudStandIn, startCloudStandIn } from '../../testing/cloud/stand-in.ts';
import { type Member, type TestService, startTestService } from '../testing/test-service.ts';

const newPassword = 'a new long password';
let outside: CloudStandIn;
// The void discards the assigned value, because Vitest would take a function returned from this
// hook as a clean-up.
beforeAll(async () => void (outside = await startCloudStandIn()));
afterAll(() => outside.stop());

const passwordOf = (service: TestService, userId: number) =>
  service.db.value<string>('SELECT password_hash FROM users WHERE id = ?', [userId]);

/** Starts the service with these settings for the tests of one group. */
function serviceWith(env: NodeJS.ProcessEnv): () => TestService {
  // The body of a describe runs before its hooks, so the service does not exist yet when this is
  // called. Handing back a getter lets tests fetch it later. The hook for the whole file runs
  // first, so outside.env is ready here.
  let service: TestService;
  beforeAll(async () => {
    service = await startTestService({ env: { ...outside.env, ...env }, http: fetch });
  });
  afterAll(() => service.stop());
  return () => service;
}

describe('outside production', () => {
  const running = serviceWith({
    NODE_ENV: 'development',
    EMAIL_PROVIDER: 'resend',
    RESEND_API_KEY: 'key-1',
    DOVRA_PUBLIC_APP_URL: 'https://dovra.test/',
  });
  let service: TestService;
  let user: Member;
  // Each test gets a new owner, but the service and its database last for the whole group.
  beforeEach(() => {
    service = running();
    user = service.owner();
  });
  const ask = (email: string) => service.stranger.post('/api/auth/password-reset/request', { email });
  const confirm = (token: string, password = newPassword) =>
    service.stranger.post('/api/auth/password-reset/confirm', { token, password });
  const mails = () => outside.callsTo('POST /emails');
  // Takes the token from the newest e-mail, as its recipient would, since the service's answer
  // does not contain it.
  const mailedToken = () => /resetToken=(\w{64})/.exec(mails().at(-1)!.body.text)![1]!;

  it('sets a new password once and signs the user out everywhere', async () => {
    const bystander = service.member(user.agencyId);
    // Asking in capitals must still find the account, which was stored under the address as given
    // by user.email.
    expect((await ask(user.email.toUpperCase())).status).toBe(200);
    expect(mails().at(-1)!.body.text).toContain('https://dovra.test/?resetToken=');
    const token = mailedToken();
    // A password that breaks the policy must not use up the token: the next call succeeds with the
    // same one.
    expect(await confirm(token, 'short')).toMatchObject({ status: 422, body: { field: 'password' } });

    expect(await confirm(token)).toMatchObject({ status: 200, body: { ok: true } });
    expect(verifyPassword(newPassword, passwordOf(service, user.userId))).toBe(true);
    // Only the sessions of the user who reset the password end; a colleague in the same agency
    // stays signed in.
    expect((await user.get('/api/agencies')).status).toBe(401);
    expect((await bystander.get('/api/agencies')).status).toBe(200);
    expect(await confirm(token)).toMatchObject({
      status: 400,
      body: { error: 'Reset link is invalid or expired' },
    });
    // Compares the whole table, so this test has to stay the first in its group to write audit
    // entries. The refused attempts, too short or repeated, leave none.
    expect(service.db.all('SELECT agency_id, user_id, action FROM audit_logs ORDER BY id')).toEqual([
      { agency_id: null, user_id: user.userId, action: 'auth.password_reset_requested' },
      { agency_id: null, user_id: user.userId, action: 'auth.password_reset_completed' },
    ]);
  });

  it('tells nobody whether an address has an account', async () => {
    const known = await ask(user.email);
    // The same status and body for both addresses hide the difference from the caller; the
    // unchanged count shows that no e-mail went to the unknown one.
    const sent = mails().length;
    expect(await ask('nobody@example.com')).toMatchObject({ status: 200, body: known.body });
    expect(mails()).toHaveLength(sent);
  });

  it('refuses a token after half an hour, and keeps none that could not be mailed', async () => {
    await ask(user.email);
    // Moves the service's clock by 1,800,000 ms instead of waiting.
    service.clock.advance(30 * 60_000);
    expect((await confirm(mailedToken())).status).toBe(400);

    outside.next('POST /emails', { status: 500, body: 'no json' });
    expect((await ask(user.email)).status).toBe(503);
    expect((await confirm(mailedToken())).status).toBe(400);
    // The outbox keeps the failure but not the text, which would hold the reset link.
    expect(service.db.get('SELECT status, delivery_error, body FROM email_outbox ORDER BY id DESC')).toEqual({
      status: 'failed',
      delivery_error: 'Resend failed with 500',
      body: '[redacted:password_reset]',
    });
  });
});

describe('in production without a cloud', () => {
  it('mails its own link, which leads back to this computer and ends the wait after wrong passwords', async () => {
    const service = await startTestService({
      env: {
        EMAIL_PROVIDER: 'resend',
        RESEND_API_KEY: 'key-1',
        DOVRA_EMAIL_API_URL: outside.env.DOVRA_EMAIL_API_URL,
      },
      http: fetch,
    });
    try {
      const { email } = service.owner();
      const login = (password: string, who = email) =>
        service.stranger.post('/api/auth/login', { email: who, password });
      const other = service.owner().email;
      // Eleven rounds over two addresses make 22 wrong sign-ins, eleven for each, enough to have
      // both held back with 429.
      for (let count = 0; count < 11; count++) for (const who of [email, other]) await login('wrong', who);
      expect((await login(newPassword)).status).toBe(429);
      const asked = await service.stranger.post('/api/auth/password-reset/request', { email });
      expect(asked.status).toBe(200);
      const [, address, token] = /(http:\S+)\/\?resetToken=(\w{64})/.exec(
        outside.callsTo('POST /emails').at(-1)!.body.text,
      )!;
      // The link must lead to the port on which this very service listens.
      expect(new URL(address!).port).toBe(new URL(service.baseUrl).port);
      const body = { token, password: newPassword };
      expect((await service.stranger.post('/api/auth/password-reset/confirm', body)).status).toBe(200);
      // The completed reset lifts the wait for its own address, so the new password works at once.
      expect((await login(newPassword)).status).toBe(200);
      // Or whoever has an account of their own could go on guessing another's.
      expect((await login('wrong', other)).status).toBe(429);
    } finally {
      // Runs even when an expectation fails, so the service does not outlive the test.
      await service.stop();
    }
  });

  it('says so where no e-mail is set up, whoever asks', async () => {
    const service = await startTestService();
    try {
      // A known and an unknown address must get the same 503, or the missing set-up would reveal
      // who has an account.
      for (const email of [service.owner().email, 'nobody@example.com']) {
        expect(await service.stranger.post('/api/auth/password-reset/request', { email })).toMatchObject({
          status: 503,
          body: { code: 'email_not_configured', error: expect.stringMatching(/^E-mail is not set up/) },
        });
      }
    } finally {
      await service.stop();
    }
  });
});

describe('in production', () => {
  const running = serviceWith({});
  const post = (step: string, body: object) =>
    running().stranger.post(`/api/auth/password-reset/${step}`, body);

  it('leaves the request to the cloud', async () => {
    expect(await post('request', { email: 'A@b.c ' })).toMatchObject({
      status: 200,
      body: { message: 'On its way.' },
    });
    expect(outside.callsTo('POST /password-reset/request').at(-1)!.body).toEqual({ email: 'a@b.c' });
    // A refusal by the cloud keeps its status but gets the service's own sentence, while a dropped
    // call becomes a 500.
    outside.next('POST /password-reset/request', { status: 429, body: {} });
    expect(await post('request', { email: 'a@b.c' })).toMatchObject({
      status: 429,
      body: { error: expect.stringMatching(/^We could not send/) },
    });
    outside.next('POST /password-reset/request', { drop: 'before' });
    expect(await post('request', { email: 'a@b.c' })).toMatchObject({
      status: 500,
      body: { error: 'Unable to prepare password reset at this time.' },
    });
  });

  it('mails a link of its own to whom the cloud never knew', async () => {
    const service = await startTestService({
      env: { ...outside.env, EMAIL_PROVIDER: 'resend', RESEND_API_KEY: 'key-1' },
      http: fetch,
    });
    try {
      const { email, userId } = service.owner();
      // Marks the account as unknown to the cloud, the value that accepting an invitation also
      // gives a new user.
      service.db.run('UPDATE users SET in_cloud = 0 WHERE id = ?', [userId]);
      const asked = outside.callsTo('POST /password-reset/request').length;
      await service.stranger.post('/api/auth/password-reset/request', { email });
      // An unchanged count proves that the cloud was not asked, even though it is configured.
      expect(outside.callsTo('POST /password-reset/request')).toHaveLength(asked);
      expect(outside.callsTo('POST /emails').at(-1)!.body).toMatchObject({ to: email });
    } finally {
      await service.stop();
    }
  });

  it('has the cloud check a token that it did not make itself', async () => {
    const user = running().owner();
    const body = { token: 'from-the-cloud', password: newPassword };
    // Two failures are queued and met in turn by the loop: a refusal, then a dropped call. Both
    // must come out as the same 400, without the cloud's words.
    outside.next('POST /password-reset/confirm', { status: 403, body: { error: 'Other words' } });
    outside.next('POST /password-reset/confirm', { drop: 'before' });
    for (let failure = 0; failure < 2; failure += 1) {
      expect(await post('confirm', body)).toMatchObject({
        status: 400,
        body: { error: 'Reset link is invalid or expired' },
      });
    }
    expect((await user.get('/api/agencies')).status).toBe(200);
    expect((await post('confirm', body)).status).toBe(200);
    expect(outside.callsTo('POST /password-reset/confirm').at(-1)!.body).toEqual(body);
    expect((await user.get('/api/agencies')).status).toBe(401);
  });
});

describe('in cloud-only mode', () => {
  const running = serviceWith({ DOVRA_CLOUD_ONLY: '1' });

  it("passes the cloud's verdict on and ends every session after a success", async () => {
    const service = running();
    const user = service.owner();
    // Sets a known local password, so the last line can show that a reset in this mode leaves the
    // local hash as it was.
    service.db.run('UPDATE users SET password_hash = ?', [hashPassword('the old password')]);
    const confirm = () =>
      service.stranger.post('/api/auth/password-reset/confirm', { token: 't', password: newPassword });
    // Counts the sessions of the whole service, so the expected 1 holds only while this group has
    // a single signed-in user.
    const sessions = () => service.db.value('SELECT COUNT(*) FROM user_sessions');

    outside.next('POST /password-reset/confirm', { status: 410, body: { error: 'Too late', code: 'gone' } });
    // Status, sentence and code arrive unchanged here, unlike in the group above, where a refusal
    // becomes a general 400.
    expect(await confirm()).toMatchObject({ status: 410, body: { error: 'Too late', code: 'gone' } });
    expect(sessions()).toBe(1);
    outside.next('POST /password-reset/confirm', { drop: 'before' });
    expect((await confirm()).status).toBe(500);
    expect(await confirm()).toMatchObject({ status: 200, body: { message: 'Password updated.' } });
    expect(sessions()).toBe(0);
    expect(verifyPassword('the old password', passwordOf(service, user.userId))).toBe(true);
  });
});

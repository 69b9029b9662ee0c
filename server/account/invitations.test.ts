import { createHash } from 'node:crypto';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { hashPassword } from '../auth/passwords.ts';
import { hashToken } from '../auth/tokens.ts';
import { type CloudStandIn, startCloudStandIn } from '../../testing/cloud/stand-in.ts';
import { type Member, type TestService, startTestService } from '../testing/test-service.ts';
import { patient } from '../../testing/patient.ts';

const password = 'a long enough password';
let outside: CloudStandIn;
let service: TestService;
let owner: Member;
let creatorId: number;

beforeAll(async () => {
  outside = await startCloudStandIn();
  service = await startTestService({
    env: {
      ...outside.env,
      EMAIL_PROVIDER: ' Resend ',
      RESEND_API_KEY: 'key-1',
      APP_BASE_URL: 'http://app.test',
    },
    http: fetch,
  });
});
// The service stops first, while what it talks to is still there.
afterAll(async () => {
  await service.stop();
  await outside.stop();
});
beforeEach(() => {
  owner = service.owner();
  creatorId = service.creator(owner.agencyId);
});

/**
 * `more` is spread last, so a test can replace the default creators as well as add fields.
 */
const invite = (email: string, more: object = {}) =>
  owner.post('/api/employees/invite', { email, creatorIds: [creatorId], ...more });
/**
 * Sent without a session, as by somebody who only has the link. `more` can replace any of the
 * three fields.
 */
const accept = (email: string, token: string, more: object = {}) =>
  service.stranger.post('/api/invitations/accept', { email, token, password, ...more });
/**
 * The newest e-mail of the whole file, so a test must read it before another one is sent.
 */
const lastMail = () => outside.callsTo('POST /emails').at(-1)!;
/** The token as the invited person reads it in the newest e-mail. */
const mailedToken = () => /invite\/([0-9a-f]{64})/.exec(lastMail().body.text)![1]!;

describe('inviting', () => {
  it('mails a link that makes a manager of the chosen creators', async () => {
    // The odd input is on purpose: the address gets trimmed and put in lower case, the wish to be
    // owner is ignored, and of the five creator ids only one remains. The repeated one counts
    // once, and 0, `x` and the unknown 99999 are dropped.
    const invited = await invite(' Eve@Example.com ', {
      displayName: 'Eve',
      role: 'owner',
      creatorIds: [creatorId, String(creatorId), 0, 'x', 99999],
    });
    expect(invited).toMatchObject({
      status: 201,
      body: {
        emailDelivery: 'sent',
        invitation: { email: 'eve@example.com', role: 'manager', creator_ids: `[${creatorId}]` },
        employees: [
          { kind: 'member', role: 'owner' },
          { kind: 'invitation', display_name: 'Eve' },
        ],
      },
    });
    expect(lastMail()).toMatchObject({
      headers: { authorization: 'Bearer key-1' },
      body: { to: 'eve@example.com', subject: 'Northern Lights invited you to Dovra' },
    });
    const token = mailedToken();
    expect(lastMail().body.text).toContain(`http://app.test/?invite=${token}`);
    // The token lets its holder in, so it may appear in the e-mail alone: not in the answer to the
    // inviting owner, nor in the outbox, which keeps a redacted text.
    expect(JSON.stringify(invited.body)).not.toContain(token);
    expect(JSON.stringify(service.db.all('SELECT * FROM email_outbox'))).not.toContain(token);

    const accepted = await accept('EVE@example.com', token, { language: 'SV' });
    expect(accepted).toMatchObject({
      status: 200,
      body: {
        authenticated: true,
        user: { email: 'eve@example.com', displayName: 'Eve', preferredLanguage: 'sv' },
        agency: { id: owner.agencyId, role: 'manager' },
      },
    });
    // Keeps only the name and value; the attributes after the first semicolon don't belong in a
    // request's cookie header.
    const cookie = accepted.headers.get('set-cookie')!.split(';', 1)[0]!;
    // The session works, but a manager may not see the list of employees.
    expect(await service.stranger.get('/api/employees', { cookie })).toMatchObject({ status: 403 });
    expect((await owner.get('/api/employees')).body).toMatchObject([
      { role: 'owner' },
      { kind: 'member', email: 'eve@example.com', assigned_creator_count: 1 },
    ]);
    // The first acceptance used the invitation up, so the same link fails the second time.
    expect(await accept('eve@example.com', token)).toMatchObject({
      status: 400,
      body: { error: 'Invite link is invalid or expired' },
    });
  });

  it('refuses what cannot become a manager, and sends nothing', async () => {
    // Compared at the end, so that none of the refusals in between may have sent anything.
    const mails = outside.callsTo('POST /emails').length;
    const elsewhere = service.owner();
    const foreign = service.creator(elsewhere.agencyId);
    const member = service.member(owner.agencyId);
    // The first case names no creators either, which shows that the address is checked before
    // them. The second names a creator of another agency, which counts as none chosen.
    const cases: [object, number, string][] = [
      [{ email: 'eve' }, 400, 'A valid employee email is required'],
      [{ email: 'a@b.c', creatorIds: [foreign] }, 400, 'Choose at least one creator for this manager'],
      [{ email: member.email, creatorIds: [creatorId] }, 409, 'That employee is already in this agency'],
    ];
    // Posted directly, since the `invite` helper would fill in the missing creators.
    for (const [body, status, error] of cases) {
      expect(await owner.post('/api/employees/invite', body)).toMatchObject({ status, body: { error } });
    }
    const empty = service.owner();
    // An agency whose only creator row is this blank default one is treated as having no creators.
    service.db.run(
      `INSERT INTO creators (agency_id, platform_creator_id, handle, display_name)
       VALUES (?, 'manual:default', '', '')`,
      [empty.agencyId],
    );
    expect(await empty.post('/api/employees/invite', { email: 'a@b.c', creatorIds: [1] })).toMatchObject({
      body: { error: 'Create a creator before inviting employees' },
    });
    expect(await member.post('/api/employees/invite', { email: 'a@b.c' })).toMatchObject({ status: 403 });
    expect(outside.callsTo('POST /emails')).toHaveLength(mails);
  });

  it('answers a second invitation of one address with the first, expired or not', async () => {
    const first = await invite('twice@example.com');
    const mails = outside.callsTo('POST /emails').length;
    // Without a condition this ends the invitations of earlier tests too, which have no more use
    // for them.
    service.db.run(`UPDATE employee_invitations SET expires_at = '2020-01-01'`);
    expect(await invite('Twice@example.com')).toMatchObject({
      status: 200,
      body: {
        duplicate: true,
        emailDelivery: 'already_pending',
        invitation: { id: first.body.invitation.id },
      },
    });
    // The pending invitation is answered with its own id and 200, and its link is not mailed a
    // second time.
    expect(outside.callsTo('POST /emails')).toHaveLength(mails);
  });

  it('keeps the earlier link until a newer one was sent', async () => {
    const { body } = await invite('resend@example.com');
    const first = mailedToken();
    const resend = () => owner.post(`/api/employees/invitations/${body.invitation.id}/resend`);

    // Only the next e-mail is refused; the resend after it goes through.
    outside.next('POST /emails', { status: 422, body: { message: 'No such domain' } });
    expect((await resend()).body).toMatchObject({
      emailDelivery: 'failed',
      emailError: 'No such domain',
      employees: [{}, { email_delivery_status: 'failed', email_delivery_error: 'No such domain' }],
    });
    const lost = mailedToken();
    expect((await accept('resend@example.com', lost)).status).toBe(400);

    expect((await resend()).body).toMatchObject({ emailDelivery: 'sent' });
    const second = mailedToken();
    // Once the newer link is sent, the earlier one ends. The newer is tried second, because
    // accepting it closes the invitation.
    expect((await accept('resend@example.com', first)).status).toBe(400);
    expect((await accept('resend@example.com', second)).status).toBe(200);
    // An accepted invitation is no longer pending, so there is nothing to send again.
    expect((await resend()).status).toBe(404);
  });

  it('adds the creators of a further invitation to the pending one', async () => {
    const second = service.creator(owner.agencyId);
    await invite('more@example.com');
    const again = await invite('more@example.com', { creatorIds: [second] });
    expect(again.body).toMatchObject({
      duplicate: true,
      invitation: { creator_ids: `[${creatorId},${second}]` },
    });
    // The further invitation sent no e-mail, so this is still the token of the first. Accepting it
    // gives both creators, which shows that they were added to the same invitation.
    await accept('more@example.com', mailedToken());
    expect((await owner.get('/api/employees')).body[1]).toMatchObject({ assigned_creator_count: 2 });
  });

  it('ends the access of somebody who took up the invitation just before it was cancelled', async () => {
    const { body } = await invite('quick@example.com');
    const accepted = await accept('quick@example.com', mailedToken());
    const cookie = accepted.headers.get('set-cookie')!.split(';', 1)[0]!;
    // Shows that the access was real before the cancellation, so the 401 at the end can only come
    // from it.
    expect((await service.stranger.get('/api/creators', { cookie })).status).toBe(200);
    // The invitation has already been accepted here, yet cancelling answers 200, takes the new
    // member off the list and ends their session.
    const cancelled = await owner.delete(`/api/employees/invitations/${body.invitation.id}`);
    expect(cancelled).toMatchObject({ status: 200, body: { employees: [{ role: 'owner' }] } });
    expect((await service.stranger.get('/api/creators', { cookie })).status).toBe(401);
  });

  it('cancels an invitation of its own agency only', async () => {
    const { body } = await invite('cancel@example.com');
    const path = `/api/employees/invitations/${body.invitation.id}`;
    // For another agency's owner the invitation doesn't exist, and the attempt leaves it in place
    // for its own owner to cancel.
    expect((await service.owner().delete(path)).status).toBe(404);
    expect((await owner.delete(path)).body.employees).toHaveLength(1);
    expect((await accept('cancel@example.com', mailedToken())).status).toBe(400);
  });
});

describe('accepting', () => {
  it('refuses strangers, weak passwords and late comers', async () => {
    await invite('late@example.com');
    const token = mailedToken();
    const cases: [object, number, string][] = [
      [{ token: ' ' }, 400, 'Invite token is required'],
      [{ email: 'late' }, 400, 'Email is required'],
      [{ email: 'other@example.com' }, 403, 'This invite was sent to another email address'],
      [{ password: 'short' }, 422, 'Use at least 12 characters'],
    ];
    // Each case changes one field of an otherwise valid acceptance, so the error belongs to that
    // field.
    for (const [change, status, error] of cases) {
      expect(await accept('late@example.com', token, change)).toMatchObject({ status, body: { error } });
    }
    // Exactly seven days on, the link has already expired. The clock is shared and stays advanced
    // for the tests that follow.
    service.clock.advance(7 * 24 * 3600_000);
    expect((await accept('late@example.com', token)).status).toBe(400);
  });

  /** Holds acceptances at the breach check of their password until `meanwhile` is done. */
  async function acceptWhile(meanwhile: () => void, email: string, newPassword: string, times = 1) {
    const token = mailedToken();
    // The breach check asks for a range by the first five hex digits of the password's SHA-1, so
    // the route to hold back can be worked out beforehand.
    const prefix = createHash('sha1').update(newPassword).digest('hex').toUpperCase().slice(0, 5);
    const route = `GET /range/${prefix}`;
    let release = () => {};
    // Holds every request on this route, as several acceptances may ask for the same range; `next`
    // would hold only one.
    outside.always(route, { until: new Promise<void>((resolve) => (release = resolve)) });
    const answers = Array.from({ length: times }, () => accept(email, token, { password: newPassword }));
    // Once all have arrived, each acceptance has passed the checks that come before this one, and
    // `meanwhile` can change things behind its back. The number is absolute, so each test needs a
    // password that no other acceptance has used.
    await vi.waitFor(() => expect(outside.callsTo(route)).toHaveLength(times), patient);
    meanwhile();
    release();
    return Promise.all(answers);
  }

  it('lets only one of two simultaneous acceptances in', async () => {
    await invite('race@example.com');
    // Both requests have found the invitation open before either goes on. Only a second look after
    // the breach check can turn one of them away.
    const answers = await acceptWhile(() => {}, 'race@example.com', 'a password for the race', 2);
    expect(answers.map(({ status }) => status).sort()).toEqual([200, 400]);
    // The loser must not get a session along with its refusal.
    expect(answers.find(({ status }) => status === 400)!.headers.get('set-cookie')).toBeNull();
  });

  it('opens no account that somebody else registered in the meantime', async () => {
    await invite('taken@example.com');
    const register = () =>
      service.db.run(
        `INSERT INTO users (email, password_hash, display_name) VALUES ('taken@example.com', '', '')`,
      );
    // The address was free when the acceptance began and is taken when it goes on. It has to end
    // like any invitation for an existing account, instead of setting a password on that account.
    const [answer] = await acceptWhile(register, 'taken@example.com', 'a password for the thief');
    expect(answer).toMatchObject({ status: 409, body: { code: 'existing_account_login_required' } });
  });

  it('wants the owner of an existing account to be signed in as that account', async () => {
    const known = service.owner('Elsewhere');
    await invite(known.email);
    const token = mailedToken();
    const body = { token, email: known.email };
    expect(await accept(known.email, token)).toMatchObject({
      status: 409,
      body: { code: 'existing_account_login_required' },
    });
    // Being signed in is not enough: this session belongs to the inviting owner, not to the
    // invited address.
    expect((await owner.post('/api/invitations/accept', body)).status).toBe(409);
    // The session proves who it is, so no password is sent.
    expect(await known.post('/api/invitations/accept', body)).toMatchObject({
      status: 200,
      body: { agency: { id: owner.agencyId, role: 'manager' } },
    });
    // The new membership is added to the one in their own agency.
    expect((await known.get('/api/agencies')).body).toHaveLength(2);
  });

  it('never takes the rights of an active owner away', async () => {
    await invite('partner@example.com');
    const token = mailedToken();
    // The order matters: the address is given to this owner only after the invitation, since
    // inviting somebody who is already a member is refused with 409.
    const partner = service.member(owner.agencyId, 'owner');
    service.db.run(`UPDATE users SET email = 'partner@example.com' WHERE id = ?`, [partner.userId]);
    const accepted = await partner.post('/api/invitations/accept', { token, email: 'partner@example.com' });
    // The invitation would make a manager, but the higher role that is already there stays.
    expect(accepted.body.agency.role).toBe('owner');
  });
});

describe('removing a member', () => {
  it('ends their sessions here and their assignments, until a new invitation', async () => {
    const elsewhere = service.owner('Elsewhere');
    const foreign = service.creator(elsewhere.agencyId);
    // The member has a creator and a session in both agencies, so the test can tell what is
    // removed here from what must survive elsewhere.
    const member = service.member(owner.agencyId, 'manager', [creatorId, foreign]);
    service.db.run('INSERT INTO agency_memberships (agency_id, user_id, role) VALUES (?, ?, ?)', [
      elsewhere.agencyId,
      member.userId,
      'manager',
    ]);
    const { token } = service.service.sessions.createSession(member.userId, elsewhere.agencyId);

    expect((await owner.delete(`/api/employees/${member.userId}`)).body.employees).toHaveLength(1);
    expect((await member.get('/api/agencies')).status).toBe(401);
    // The session in the other agency still works, as does the assignment to its creator below.
    expect((await service.stranger.get('/api/agencies', { authorization: `Bearer ${token}` })).status).toBe(
      200,
    );
    expect(
      service.db.all('SELECT creator_id FROM creator_employee_assignments WHERE user_id = ?', [
        member.userId,
      ]),
    ).toEqual([{ creator_id: foreign }]);
    // Removing somebody who has already been removed succeeds again and is not reported as
    // missing.
    expect((await owner.delete(`/api/employees/${member.userId}`)).status).toBe(200);
  });

  it('lets them back in with a new invitation and their password, which nothing else would', async () => {
    const here = await startTestService();
    try {
      const boss = here.owner();
      const creatorIds = [here.creator(boss.agencyId)];
      const member = here.member(boss.agencyId, 'manager', creatorIds);
      // Gives the member a password that the test knows, to be typed when accepting.
      here.db.run('UPDATE users SET password_hash = ? WHERE id = ?', [hashPassword(password), member.userId]);
      await boss.delete(`/api/employees/${member.userId}`);
      const { body } = await boss.post('/api/employees/invite', { email: member.email, creatorIds });
      const token = 'a'.repeat(64);
      const setToken = 'UPDATE employee_invitations SET token_hash = ? WHERE id = ?';
      // The database holds only the token's hash, so the test puts in the hash of a token it has
      // chosen, with the 64 hex digits of a mailed one.
      here.db.run(setToken, [hashToken(token), body.invitation.id]);
      const accept = (typed: string) =>
        here.stranger.post('/api/invitations/accept', { email: member.email, token, password: typed });
      // The account still exists without a membership, so the password typed must be its present
      // one; the link doesn't set a new one.
      expect((await accept('another long password')).status).toBe(401);
      // Somebody with a place elsewhere can sign in, second factor and all.
      const elsewhere = here.owner('Elsewhere').agencyId;
      const join = 'INSERT INTO agency_memberships (agency_id, user_id) VALUES (?, ?)';
      here.db.run(join, [elsewhere, member.userId]);
      // With a membership elsewhere the right password is no longer enough here, and the person
      // has to sign in first.
      expect((await accept(password)).status).toBe(409);
      // With that membership gone, the same request goes through, which shows that it alone made
      // the difference.
      here.db.run('DELETE FROM agency_memberships WHERE agency_id = ?', [elsewhere]);
      expect(await accept(password)).toMatchObject({ status: 200, body: { agency: { role: 'manager' } } });
      expect((await boss.get('/api/employees')).body).toMatchObject([{}, { assigned_creator_count: 1 }]);
    } finally {
      await here.stop();
    }
  });

  it('refuses oneself, owners and people of other agencies', async () => {
    const partner = service.member(owner.agencyId, 'owner');
    const stranger = service.member(service.owner().agencyId);
    // Oneself and a fellow owner are refused with a reason, but somebody from another agency is
    // reported as not found, so the answer doesn't tell that the account exists.
    const cases: [number, number, string][] = [
      [owner.userId, 400, 'You cannot remove your own access'],
      [partner.userId, 400, 'The workspace owner cannot be removed here'],
      [stranger.userId, 404, 'Employee was not found'],
    ];
    for (const [userId, status, error] of cases) {
      expect(await owner.delete(`/api/employees/${userId}`)).toMatchObject({ status, body: { error } });
    }
  });
});

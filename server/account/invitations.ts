/*
 * Carries an employee invitation from its first e-mail to a membership with assigned creators and
 * a session. The plain token goes into the e-mail while the table keeps its hash, so accepting
 * finds the row by hashing what the request brings. Acceptance first decides whether the cloud's
 * sign-in counts instead of the link; if not, it checks the claim once before the slow password
 * work and again inside the transaction that writes. Delivery results are stored apart from the
 * token, because a failed e-mail does not undo an invitation. After a change, each handler waits
 * for the account mirror before it answers.
 */
import type { Request, RequestHandler, Response } from 'express';
import type { Audit } from '../auth/audit.ts';
import { signedIn } from '../auth/context.ts';
import { hashPassword, verifyPassword } from '../auth/passwords.ts';
import { publicAgency, publicUser } from '../auth/public-shapes.ts';
import type { AccessScope } from '../auth/scope.ts';
import type { Sessions } from '../auth/sessions.ts';
import { hashToken, newToken } from '../auth/tokens.ts';
import type { Clock } from '../base/clock.ts';
import { refuse } from '../base/errors.ts';
import type { AccountMirror } from '../base/ports.ts';
import type { Settings } from '../base/settings.ts';
import { safeJsonArray, toNullableInt, toText } from '../base/values.ts';
import type { CloudAccountClient } from '../cloud/account-service/client.ts';
import type { Reader, Writer } from '../store/database.ts';
import { PLACEHOLDER_CREATOR_ID } from '../store/defaults.ts';
import type { AgencyRow, EmployeeInvitationRow, UserRow } from '../store/rows.ts';
import { type Body, readBody, readEmail, readLanguage } from './account-input.ts';
import type { Email, EmailOutcome } from './email.ts';
import type { NewPasswordCheck } from './new-password.ts';
import { productLinks } from '../../shared/product.ts';
import { employeesForAgency, removeMember } from './team.ts';

/**
 * Seven days, or 604,800,000 ms, counted from the service's clock when an invitation is created
 * and again when a resend has gone out.
 */
const lifetimeMs = 7 * 24 * 60 * 60 * 1000;

/** Managers are invited by e-mail. The link in it lets its holder in, so it leaves the service in no other way. */
export function createInvitationRoutes(deps: {
  db: Writer;
  clock: Clock;
  sessions: Sessions;
  audit: Audit;
  email: Email;
  /**
   * Asynchronous, so accept has to finish it before opening its synchronous transaction.
   */
  checkNewPassword: NewPasswordCheck;
  accountMirror: AccountMirror;
  scope: Pick<AccessScope, 'assignedCreatorIds'>;
  cloudAccount: Pick<CloudAccountClient, 'isConfigured'>;
  settings: Pick<Settings, 'appBaseUrl' | 'cloudOnlyDesktop'>;
}) {
  // The deps object stays in use beside these names, because removeMember takes it whole.
  const { db, clock, sessions, audit, email, accountMirror } = deps;

  // The handlers are function declarations and therefore hoisted, which lets this return stand
  // above them. With satisfies, each is checked as an Express handler while the four names stay
  // known to the caller.
  return { invite, resend, cancel, accept } satisfies Record<string, RequestHandler>;

  // Makes every check before the first write. A new invitation answers 201; an address that
  // already has a pending one answers 200 with duplicate: true and gets no second e-mail, though
  // its list of creators may grow.
  async function invite(request: Request, response: Response): Promise<void> {
    const agencyId = signedIn(request).agency.id;
    const body = readBody(request);
    const recipient = readEmail(body);
    if (!recipient.includes('@')) refuse(400, 'A valid employee email is required');
    const existing = realCreatorIds(db, agencyId);
    if (!existing.size) refuse(400, 'Create a creator before inviting employees');
    // Ids outside this agency are dropped silently rather than refused. With existing creators 4
    // and 6, a request for [4, 4, 9] leaves [4]; a request for [9] leaves nothing and is refused
    // below.
    const creatorIds = toIds(body.creatorIds).filter((id) => existing.has(id));
    if (!creatorIds.length) refuse(400, 'Choose at least one creator for this manager');
    if (isActiveMember(agencyId, recipient)) refuse(409, 'That employee is already in this agency');

    // The expiry is not part of this test, so a pending invitation past its date is found as well;
    // a successful resend gives it a new date. LOWER applies to the column alone, so the match
    // needs readEmail to return lower case.
    const pending = db.get<EmployeeInvitationRow>(
      `SELECT * FROM employee_invitations
       WHERE agency_id = ? AND status = 'pending' AND LOWER(email) = ? ORDER BY id DESC LIMIT 1`,
      [agencyId, recipient],
    );
    if (pending) {
      // Creators are added here and not taken away. If the row holds [3, 5] and the request names
      // [5, 8], added is [8] and the row becomes [3, 5, 8]. With nothing to add, the write, the
      // audit entry and the mirroring are skipped.
      const before = toIds(safeJsonArray(pending.creator_ids));
      const added = creatorIds.filter((id) => !before.includes(id));
      if (added.length) {
        db.run('UPDATE employee_invitations SET creator_ids = ? WHERE id = ?', [
          JSON.stringify([...before, ...added]),
          pending.id,
        ]);
        audit(request, 'employee.invite_extended', { invitationId: pending.id, creatorIds: added });
        await accountMirror.mirrorAccountToCloud({ agencyId });
      }
      response.json({
        ok: true,
        duplicate: true,
        emailDelivery: 'already_pending',
        invitation: publicInvitation(db, pending.id),
        employees: employeesForAgency(db, agencyId),
      });
      return;
    }

    // This is the one moment at which the plain token is at hand. The row keeps the hash, which is
    // why a resend has to make a new token instead of mailing the old one again.
    const token = newToken();
    // Role and status are not named, so the table's defaults fill them; joinAgency later grants
    // the role stored here.
    const { id } = db.run(
      `INSERT INTO employee_invitations (agency_id, email, display_name, token_hash, expires_at, creator_ids)
       VALUES (?, ?, ?, ?, ?, ?)`,
      [
        agencyId,
        recipient,
        readDisplayName(body) || null,
        hashToken(token),
        expiry(),
        JSON.stringify(creatorIds),
      ],
    );
    // The row exists before the e-mail goes out, so the link can be looked up as soon as it
    // arrives. An outcome other than sent is recorded and reported in the answer, and the
    // invitation stays pending for a resend.
    const delivery = await send(agencyId, recipient, token, 'employee_invite');
    recordDelivery(id, delivery);
    audit(request, 'employee.invited', { invitationId: id, email: recipient, role: 'manager', creatorIds });
    await accountMirror.mirrorAccountToCloud({ agencyId });
    response.status(201).json({
      ok: true,
      emailDelivery: delivery.status,
      emailError: delivery.error,
      invitation: publicInvitation(db, id),
      employees: employeesForAgency(db, agencyId),
    });
  }

  // Mails a fresh link for a pending invitation, even one whose date has passed. The agency id in
  // the query keeps one agency from reaching another's invitations.
  async function resend(request: Request, response: Response): Promise<void> {
    const agencyId = signedIn(request).agency.id;
    const invitation = db.get<EmployeeInvitationRow>(
      `SELECT * FROM employee_invitations WHERE id = ? AND agency_id = ? AND status = 'pending'`,
      [toNullableInt(request.params.id), agencyId],
    );
    if (!invitation) refuse(404, 'Pending invitation was not found');

    const token = newToken();
    const delivery = await send(agencyId, invitation.email, token, 'employee_invite_resend');
    // The link of the earlier e-mail stays good until a newer one is on its way.
    if (delivery.status === 'sent') {
      db.run('UPDATE employee_invitations SET token_hash = ?, expires_at = ? WHERE id = ?', [
        hashToken(token),
        expiry(),
        invitation.id,
      ]);
    }
    // Recorded whatever the outcome, so a failed resend shows its error although the earlier token
    // and date remain in force.
    recordDelivery(invitation.id, delivery);
    audit(request, 'employee.invite_resent', { invitationId: invitation.id, email: invitation.email });
    await accountMirror.mirrorAccountToCloud({ agencyId });
    response.json({
      ok: true,
      emailDelivery: delivery.status,
      emailError: delivery.error,
      employees: employeesForAgency(db, agencyId),
    });
  }

  // Cancels an invitation that is pending or already accepted, and in the second case ends the
  // membership too. One that is cancelled already matches no row and gives 404.
  async function cancel(request: Request, response: Response): Promise<void> {
    const agencyId = signedIn(request).agency.id;
    // The change and the lookup are one statement, so no other request can slip in between them.
    // RETURNING gives the row after the update, when its earlier status is gone; that is why the
    // membership is looked up in any case.
    const invitationId = toNullableInt(request.params.id);
    const invitation = db.get<EmployeeInvitationRow>(
      `UPDATE employee_invitations SET status = 'cancelled'
       WHERE id = ? AND agency_id = ? AND status <> 'cancelled' RETURNING *`,
      [invitationId, agencyId],
    );
    if (!invitation) refuse(404, 'Pending invitation was not found');
    // Whoever took it up a moment ago is still listed as invited where it is cancelled.
    const member = db.value<number>(
      `SELECT u.id FROM users u JOIN agency_memberships m ON m.user_id = u.id
       WHERE u.email = ? AND m.agency_id = ? AND m.role <> 'owner' AND m.status = 'active'`,
      [invitation.email.toLowerCase(), agencyId],
    );
    // Owners are left out by the query above, so cancelling an invitation cannot remove one.
    if (member) removeMember(deps, agencyId, member);
    audit(request, 'employee.invite_cancelled', { invitationId });
    await accountMirror.mirrorAccountToCloud({ agencyId });
    response.json({ ok: true, employees: employeesForAgency(db, agencyId) });
  }

  // Turns an invitation into a signed-in session. An account that exists keeps its password and
  // only gains the membership; otherwise the password in the request becomes that of a new
  // account.
  async function accept(request: Request, response: Response): Promise<void> {
    const body = readBody(request);
    const password = toText(body.password);
    // Has to come before claimable, which would refuse a link whose invitation is not stored here
    // as invalid.
    if (isUpToCloud(body)) {
      answerTakenUp(request, response, readEmail(body));
      return;
    }
    // This first check spares the password work for a bad link and tells whether a new password is
    // needed at all.
    const { user: existing } = claimable(request, body);
    let passwordHash = '';
    if (!existing) {
      await deps.checkNewPassword(password);
      passwordHash = hashPassword(password);
    }
    // Membership, assignments, the accepted status and the session are written together or not at
    // all. Marking the row accepted makes claimable refuse the same link the next time, so it
    // works once.
    const accepted = db.transaction(() => {
      // Another request may have used the invitation, or taken the address, while the password was checked.
      const { invitation, user } = claimable(request, body);
      // If an account with this address has appeared meanwhile, claimable has put it to the same
      // proof as before, and the prepared hash goes unused.
      const userId = user?.id ?? createUser(invitation, body, passwordHash);
      const role = joinAgency(invitation, userId);
      assignCreators(invitation, userId);
      db.run(`UPDATE employee_invitations SET status = 'accepted', accepted_at = ? WHERE id = ?`, [
        clock.now(),
        invitation.id,
      ]);
      const agencyId = invitation.agency_id;
      return { agencyId, userId, role, session: sessions.createSession(userId, agencyId) };
    });
    // The session token leaves the transaction only after the commit, so no cookie is set for a
    // session that was rolled back.
    const { agencyId, userId, role, session } = accepted;
    await accountMirror.mirrorAccountToCloud({ agencyId });
    sessions.setSessionCookie(response, session.token);
    response.json({
      authenticated: true,
      expiresAt: session.expiresAt,
      user: publicUser(db.get<UserRow>('SELECT * FROM users WHERE id = ?', [userId])),
      agency: publicAgency(db.get<AgencyRow>('SELECT * FROM agencies WHERE id = ?', [agencyId]), { role }),
    });
  }

  /** A link holds on the machine that sent it. On others, and where sessions are the cloud's, the sign-in is what counts. */
  function isUpToCloud(body: Body): boolean {
    const token = toText(body.token).trim();
    // Without a token or a plausible address the answer is false, which leaves it to claimable to
    // name what is missing.
    if (!token || !readEmail(body).includes('@')) return false;
    // In this mode the link is not looked up here at all.
    if (deps.settings.cloudOnlyDesktop) return true;
    // Those that came with the workspace were mailed elsewhere.
    const isFromHere = db.get(
      `SELECT 1 FROM employee_invitations WHERE token_hash = ? OR LOWER(email) = ? AND email_delivery_status <> 'pending'`,
      [hashToken(token), readEmail(body)],
    );
    // AND binds tighter than OR in the query: a matching token is enough by itself, while a
    // matching address counts only once a delivery result was recorded for it.
    return deps.cloudAccount.isConfigured && !isFromHere;
  }

  /** The sign-in has taken the invitation up already, if there was one. */
  function answerTakenUp(request: Request, response: Response, address: string): void {
    // Expects the caller to be signed in already with the invited address, and creates neither a
    // membership nor a session.
    const { auth } = request;
    // The return matters to the type checker: without it, auth would still count as possibly
    // undefined below.
    if (!auth || auth.user.email !== address) {
      return refuseUntilSignedIn('Sign in with this email address to accept the invitation.');
    }
    // A missing list is refused like an empty one.
    if (!deps.scope.assignedCreatorIds(auth)?.length) refuse(400, 'Invite link is invalid or expired');
    response.json({
      authenticated: true,
      expiresAt: db.value('SELECT expires_at FROM user_sessions WHERE id = ?', [auth.sessionId]),
      user: publicUser(auth.user),
      agency: publicAgency(auth.agency, auth.membership),
    });
  }

  /** The open invitation that the request names, and the account that it would join; refuses anybody else's. */
  function claimable(request: Request, body: Body): { invitation: EmployeeInvitationRow; user?: UserRow } {
    // Checks run from the link to the person: the token must open a live invitation, the address
    // must match it, and only then is the account looked up. So nobody learns from the 409 that an
    // address has an account without holding its link.
    const token = toText(body.token).trim();
    if (!token) refuse(400, 'Invite token is required');
    const address = readEmail(body);
    if (!address.includes('@')) refuse(400, 'Email is required');
    const invitation = db.get<EmployeeInvitationRow>(
      `SELECT * FROM employee_invitations WHERE token_hash = ? AND status = 'pending' AND expires_at > ?`,
      [hashToken(token), clock.now()],
    );
    if (!invitation) refuse(400, 'Invite link is invalid or expired');
    if (invitation.email.toLowerCase() !== address) {
      refuse(403, 'This invite was sent to another email address');
    }
    const user = db.get<UserRow>('SELECT * FROM users WHERE email = ?', [address]);
    // An existing account needs one of two proofs: a session of that same user, or the password
    // under the conditions of isProvenHere. An address without an account passes with the link
    // alone.
    if (user && request.auth?.user.id !== user.id && !isProvenHere(user, toText(body.password))) {
      refuseUntilSignedIn();
    }
    return { invitation, user };
  }

  /** Somebody who was removed everywhere can't sign in before they are back, so their password has to do. */
  function isProvenHere({ id, mfa_enabled, password_hash }: UserRow, password: string): boolean {
    const isSomewhere = `SELECT 1 FROM agency_memberships WHERE user_id = ? AND status = 'active'`;
    // An account with a second factor or an active membership elsewhere can sign in normally, so a
    // password given here does not replace that.
    if (mfa_enabled || db.get(isSomewhere, [id])) return false;
    if (verifyPassword(password, password_hash)) return true;
    // The cloud may know another password, and whoever signs in with it is back.
    return deps.cloudAccount.isConfigured ? false : refuse(401, 'Wrong email or password');
  }

  function createUser(invitation: EmployeeInvitationRow, body: Body, passwordHash: string): number {
    const address = invitation.email.toLowerCase();
    const name = readDisplayName(body) || invitation.display_name || address.split('@', 1)[0]!;
    return db.run(
      'INSERT INTO users (email, password_hash, display_name, preferred_language, in_cloud) VALUES (?, ?, ?, ?, 0)',
      [address, passwordHash, name, readLanguage(body.preferredLanguage || body.language)],
    ).id;
  }

  /** Makes the membership or revives it, and tells its role. An invitation never takes an owner's rights away. */
  function joinAgency({ agency_id, role }: EmployeeInvitationRow, userId: number): string {
    // In the update, a bare role or status means the existing row and excluded the new one. An
    // active owner invited as manager stays owner; an owner whose membership was ended comes back
    // with the invitation's role.
    return db.get<{ role: string }>(
      `INSERT INTO agency_memberships (agency_id, user_id, role, status) VALUES (?, ?, ?, 'active')
       ON CONFLICT (agency_id, user_id) DO UPDATE SET
         role = CASE WHEN role = 'owner' AND status = 'active' THEN role ELSE excluded.role END,
         status = 'active'
       RETURNING role`,
      [agency_id, userId, role],
    )!.role;
  }

  function assignCreators(invitation: EmployeeInvitationRow, userId: number): void {
    // Creators are checked again because one may have gone since the invitation was sent. OR
    // IGNORE lets somebody who already has an assignment accept without an error.
    const existing = realCreatorIds(db, invitation.agency_id);
    for (const creatorId of toIds(safeJsonArray(invitation.creator_ids))) {
      if (!existing.has(creatorId)) continue;
      db.run('INSERT OR IGNORE INTO creator_employee_assignments (creator_id, user_id) VALUES (?, ?)', [
        creatorId,
        userId,
      ]);
    }
  }

  function isActiveMember(agencyId: number, address: string): boolean {
    return (
      db.get(
        `SELECT 1 FROM agency_memberships m JOIN users u ON u.id = m.user_id
       WHERE u.email = ? AND m.agency_id = ? AND m.status = 'active'`,
        [address, agencyId],
      ) !== undefined
    );
  }

  function expiry() {
    // ISO text in UTC sorts in order of time, which claimable relies on when it compares
    // expires_at in SQL.
    return new Date(clock.millis() + lifetimeMs).toISOString();
  }

  function send(
    agencyId: number,
    recipient: string,
    token: string,
    type: 'employee_invite' | 'employee_invite_resend',
  ): Promise<EmailOutcome> {
    const name = db.value<string>('SELECT name FROM agencies WHERE id = ?', [agencyId])!;
    const message = employeeInviteMessage(name, token, deps.settings.appBaseUrl);
    return email.queueAndSendEmail({ agencyId, type, recipient, ...message });
  }

  function recordDelivery(invitationId: number, { status, error }: EmailOutcome): void {
    // The error is cut to 300 characters, and null clears the one left by an earlier attempt.
    db.run(
      'UPDATE employee_invitations SET email_delivery_status = ?, email_delivery_error = ? WHERE id = ?',
      [status, error?.slice(0, 300) ?? null, invitationId],
    );
  }
}

/**
 * The code lets a client tell this 409 from others and offer a sign-in.
 */
const refuseUntilSignedIn = (
  sentence = 'This email already has a Dovra account. Sign in to that account before accepting the invitation.',
): never => refuse(409, sentence, { code: 'existing_account_login_required' });

/** The agency's creators without the placeholder, which stands for "creator unknown". */
const realCreatorIds = (db: Reader, agencyId: number): Set<number> =>
  new Set(
    db
      .all<{ id: number }>('SELECT id FROM creators WHERE agency_id = ? AND platform_creator_id <> ?', [
        agencyId,
        PLACEHOLDER_CREATOR_ID,
      ])
      .map(({ id }) => id),
  );

/**
 * Anything but an array gives an empty list. Duplicates go after conversion, so values that become
 * the same number count once.
 */
const toIds = (value: unknown): number[] =>
  Array.isArray(value) ? [...new Set(value.map(toNullableInt).filter((id) => id !== null))] : [];

/**
 * A name of blanks alone ends up empty, which invite stores as null and createUser passes over.
 */
const readDisplayName = (body: Body): string => toText(body.displayName || body.name).trim();

/**
 * The columns are listed one by one so that token_hash stays out of the answer.
 */
const publicInvitation = (db: Reader, id: number) =>
  db.get<object>(
    `SELECT id, email, display_name, role, status, expires_at, created_at, creator_ids
     FROM employee_invitations WHERE id = ?`,
    [id],
  );

/**
 * The token is put into both links without encoding, so it must consist of characters that a URL
 * takes as they are. The base address must come without a closing slash, since one is added here.
 */
function employeeInviteMessage(
  agencyName: string,
  token: string,
  appBaseUrl: string,
): { subject: string; body: string } {
  return {
    subject: `${agencyName} invited you to Dovra`,
    body: [
      `You have been invited to ${agencyName} in Dovra.`,
      '',
      `Open in the desktop app: dovra://invite/${token}`,
      `Browser fallback: ${appBaseUrl}/?invite=${token}`,
      '',
      'If Dovra is not installed yet, download it first:',
      productLinks.downloads,
    ].join('\n'),
  };
}

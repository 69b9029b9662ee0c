/*
 * Builds the handlers that check a session, register, sign in, sign out and pass two-factor calls
 * on to the cloud. Registration and sign-in both end by gathering a user, an agency, a membership
 * and a session for one function that sets the cookie and answers. With cloudOnlyDesktop on, the
 * cloud workspace has to load before anybody is let in, and a sign-out has to be confirmed by the
 * cloud; with it off, rows in the local database can carry a session. Refusals go through refuse,
 * which doesn't return, so the code below a refused check relies on that check having passed.
 */
import type { Request, RequestHandler, Response } from 'express';
import { currentTerms } from '../../shared/accounts.ts';
import { signedIn } from '../auth/context.ts';
import {
  type CompromisedPassword,
  hashPassword,
  passwordPolicyError,
  verifyPassword,
} from '../auth/passwords.ts';
import { publicAgency, publicUser } from '../auth/public-shapes.ts';
import type { Sessions } from '../auth/sessions.ts';
import { readSessionToken } from '../auth/tokens.ts';
import type { Clock } from '../base/clock.ts';
import { errorMessage, refuse } from '../base/errors.ts';
import type { Log } from '../base/log.ts';
import type { AccountMirror, WorkspaceSync } from '../base/ports.ts';
import type { Settings } from '../base/settings.ts';
import { toText } from '../base/values.ts';
import type {
  CloudAccountClient,
  CloudAccountResult,
  CloudRegistration,
} from '../cloud/account-service/client.ts';
import { uniqueAgencySlug } from '../cloud/account-service/agency-slugs.ts';
import type { CloudWorkspace } from '../cloud/cloud.ts';
import type { Writer } from '../store/database.ts';
import { newSessionNamespace, seedScriptsForAgency } from '../store/defaults.ts';
import type { AgencyRow, UserRow } from '../store/rows.ts';
import { readBody, readEmail, readLanguage } from './account-input.ts';
import { breachedPasswordSentence } from './new-password.ts';

const wrongCredentials = 'Wrong email or password';
/**
 * Spread into the answers of restore as well, so the window reads the same three fields whether
 * nobody was signed in or a session was turned down with a code.
 */
const signedOut = { authenticated: false, user: null, agency: null };

/**
 * Just the successful half of the result, so signInWithCloud can't be called before somebody has
 * checked ok.
 */
type Confirmed = Extract<CloudAccountResult, { ok: true }>;

/**
 * Signs people in and out. The cloud account service is asked first in every mode; a local account stands in only while
 * the cloud is away, unless the cloud never knew it, and never in cloud-only mode.
 */
export function createSignInRoutes(deps: {
  db: Writer;
  clock: Clock;
  log: Log;
  sessions: Sessions;
  compromisedPassword: CompromisedPassword;
  cloudAccount: CloudAccountClient;
  cloudWorkspace: CloudWorkspace;
  accountMirror: AccountMirror;
  workspaceSync: WorkspaceSync;
  settings: Pick<Settings, 'cloudOnlyDesktop'>;
}) {
  const { db, clock, log, sessions, cloudAccount, cloudWorkspace, accountMirror } = deps;
  const { cloudOnlyDesktop } = deps.settings;

  return {
    me,
    register,
    login,
    logout,
    setUpMfa: proxyCloudMfa('setup'),
    confirmMfa: proxyCloudMfa('confirm'),
    disableMfa: proxyCloudMfa('disable'),
  } satisfies Record<string, RequestHandler>;

  async function me(request: Request, response: Response): Promise<void> {
    const token = readSessionToken(request);
    // When restore returns false it has already sent an answer, and a second one must not follow.
    // When it returns true it has set request.auth, which is why auth is read only after this
    // line.
    if (!request.auth && cloudOnlyDesktop && token && !(await restore(request, response, token))) return;
    const { auth } = request;
    if (!auth) {
      response.json(signedOut);
      return;
    }
    response.json({
      authenticated: true,
      user: publicUser(auth.user),
      agency: publicAgency(auth.agency, auth.membership),
    });
  }

  /** Signs the request in from the cloud, or answers why not. A restart leaves nothing but the cookie. */
  async function restore(request: Request, response: Response, token: string): Promise<boolean> {
    // Leaves the cookie alone, unlike the answers for a revoked or expired session: the token may
    // still be good, and the next try needs it.
    const unavailable = (code: string, error: string) =>
      void response.status(503).json({ ...signedOut, code, error });
    // The verdict was put on the request before this handler ran. A revocation is looked at first,
    // so it counts even if the check is also marked as unavailable. The field unavailable is
    // renamed because the helper above has that name.
    const { revoked, unavailable: unchecked, code, error } = request.cloudAuthValidation;
    if (revoked) {
      sessions.clearSessionCookie(response);
      response.json({
        ...signedOut,
        code: code ?? 'session_revoked',
        error: error ?? 'This session is no longer active.',
      });
      return false;
    }
    // Without a verdict the restore isn't even tried, and the 503 tells the window to come back
    // later.
    if (unchecked) {
      unavailable(
        'cloud_unavailable',
        'Dovra Cloud could not verify this session. Please reconnect and try again.',
      );
      return false;
    }
    const result = await cloudAccount.restoreCloudSession(token);
    if (!result.ok) {
      if (result.unavailable) {
        unavailable('cloud_unavailable', 'Dovra Cloud could not be reached. Please try again.');
      } else {
        sessions.clearSessionCookie(response);
        response.json({
          ...signedOut,
          code: result.code ?? 'session_expired',
          error: result.error ?? null,
        });
      }
      return false;
    }
    // Signing in comes before loading because it yields the agency whose workspace is to be
    // loaded.
    const { agency } = cloudWorkspace.signIn(result);
    try {
      await cloudWorkspace.load(agency.id, token);
    } catch (failure) {
      log.warn(`Cloud workspace restore failed: ${errorMessage(failure)}`);
      unavailable(
        'cloud_restore_unavailable',
        'Your Dovra workspace could not be restored. Please try again.',
      );
      return false;
    }
    // Reached only after the workspace has loaded, so a failed restore leaves neither a remembered
    // validation nor an auth on the request.
    cloudWorkspace.rememberCloudSessionValidation(token);
    request.auth = sessions.sessionAuthFromToken(token);
    return true;
  }

  async function register(request: Request, response: Response): Promise<void> {
    const input = readRegistration(request);
    const fields = registrationErrors(input);
    if (Object.keys(fields).length) refuse(422, 'Check the highlighted fields', { fields });
    // Asked last, so that input which fails the plain checks never gets this far. The refusal has
    // the same shape as the one above, and a form can show both at the field.
    if (await deps.compromisedPassword(input.password)) {
      refuse(422, 'Check the highlighted fields', { fields: { password: breachedPasswordSentence } });
    }
    if (cloudOnlyDesktop) await registerInCloud(input, response);
    else await registerHere(input, response);
  }

  async function registerInCloud(input: CloudRegistration, response: Response): Promise<void> {
    const result = await cloudAccount.registerWithCloud(input);
    if (!result.ok) {
      // A failure that carries no status counts as the cloud being out of reach, hence 503. Errors
      // by field are passed on only if there are some.
      const { status = 503, error = '', fields } = result;
      refuse(status, error, fields ? { fields } : {});
    }
    const identity = cloudWorkspace.signIn(result, input.password);
    cloudWorkspace.rememberCloudSessionValidation(result.token);
    // A failure here isn't caught: it rejects the handler before the cookie is set, so nobody is
    // signed in to a workspace that didn't load.
    await cloudWorkspace.load(identity.agency.id, result.token);
    answerSignedIn(response, { status: 201, more: { isNewAccount: true }, ...identity });
  }

  async function registerHere(input: CloudRegistration, response: Response): Promise<void> {
    if (db.value('SELECT 1 FROM users WHERE email = ?', [input.email])) {
      refuse(409, 'An account with this email already exists');
    }
    // User, agency, membership, scripts and session belong together, hence one transaction:
    // signInHere turns away a user who has no active membership. The closing 0 in the first insert
    // is in_cloud, and it is what later lets this account in by its local password although the
    // cloud refuses it.
    const identity = db.transaction(() => {
      const user = db.get<UserRow>(
        `INSERT INTO users
           (email, password_hash, display_name, preferred_language, terms_version, terms_accepted_at, in_cloud)
         VALUES (?, ?, ?, ?, ?, ?, 0) RETURNING *`,
        [
          input.email,
          hashPassword(input.password),
          input.displayName,
          input.preferredLanguage,
          input.termsVersion,
          clock.now(),
        ],
      )!;
      const agency = db.get<AgencyRow>(
        'INSERT INTO agencies (name, slug, session_namespace) VALUES (?, ?, ?) RETURNING *',
        [input.agencyName, uniqueAgencySlug(db, input.agencyName), newSessionNamespace()],
      )!;
      // The role stored in the row below and the role in the answer both come from this object, so
      // they can't differ.
      const membership = { role: 'owner' };
      db.run('INSERT INTO agency_memberships (agency_id, user_id, role) VALUES (?, ?, ?)', [
        agency.id,
        user.id,
        membership.role,
      ]);
      seedScriptsForAgency(db, agency.id);
      return { user, agency, membership, session: sessions.createSession(user.id, agency.id) };
    });
    // Runs after the transaction, when the new rows are in place, and is awaited, so the answer
    // goes out only once it has finished.
    await accountMirror.mirrorAccountToCloud({ agencyId: identity.agency.id });
    answerSignedIn(response, { status: 201, more: { isNewAccount: true }, ...identity });
  }

  async function login(request: Request, response: Response): Promise<void> {
    const body = readBody(request);
    const email = readEmail(body);
    const password = toText(body.password);
    // Spaces go before the cut: "123 456" becomes "123456". Cutting first would keep "123 45" and
    // lose the last digit.
    const mfaCode = toText(body.mfaCode).replaceAll(/\s/g, '').slice(0, 6);
    const result = await cloudAccount.authenticateWithCloud(email, password, mfaCode);
    if (result.ok) {
      await signInWithCloud(result, password, response);
      return;
    }
    const { status, code = null, error = wrongCredentials, unavailable } = result;
    // The account is gone, locked or in need of a newer app.
    if (status === 410 || status === 423 || status === 426) {
      sessions.clearSessionCookie(response);
      refuse(status, error, { code });
    }
    // A missing or wrong second factor must not fall through to signInHere, which can't check a
    // code.
    if (code === 'mfa_required' || code === 'mfa_invalid' || code === 'mfa_unavailable') {
      refuse(status ?? 401, error, { code });
    }
    if (cloudOnlyDesktop && unavailable) {
      refuse(
        503,
        'Dovra Cloud could not be reached. Sign-in requires a verified cloud connection; please try again.',
      );
    }
    // Gets here when the cloud refused the credentials or, outside cloud-only mode, when it was
    // away. The flag tells the two apart, because a local password counts for more in the second
    // case.
    await signInHere(email, password, unavailable, response);
  }

  async function signInWithCloud(result: Confirmed, password: string, response: Response): Promise<void> {
    const identity = cloudWorkspace.signIn(result, password);
    cloudWorkspace.rememberCloudSessionValidation(result.token);
    // What a failed load means depends on the mode. In cloud-only mode the session is ended again
    // and the sign-in refused; otherwise the failure is logged and the person gets in with what is
    // stored here.
    try {
      await cloudWorkspace.load(identity.agency.id, result.token);
    } catch (error) {
      log.warn(`Cloud workspace load failed: ${errorMessage(error)}`);
      if (cloudOnlyDesktop) {
        sessions.endSession(result.token);
        refuse(
          503,
          'Your cloud workspace could not be loaded. No local fallback was used; please try again.',
        );
      }
    }
    answerSignedIn(response, identity);
  }

  /**
   * Without the cloud's word only somebody known here gets in. A refusal by the cloud beats a right password, except for
   * an account that was made here and that the cloud never knew.
   */
  async function signInHere(
    email: string,
    password: string,
    cloudIsAway: boolean,
    response: Response,
  ): Promise<void> {
    const user = db.get<UserRow>('SELECT * FROM users WHERE email = ?', [email]);
    // An unknown email gives undefined, not 0, so it never counts as made here. With the cloud
    // reachable and in_cloud at 1 this is false, and even the right password ends in a 401.
    const isUpToUs = cloudIsAway || user?.in_cloud === 0;
    // One sentence for an unknown email, a refusal by the cloud and a wrong password, so the
    // answer doesn't tell which it was.
    if (!user || !isUpToUs || !verifyPassword(password, user.password_hash)) refuse(401, wrongCredentials);
    // Checked after the password, so only somebody who knows it learns that two-factor is on. The
    // code itself can't be verified here, so the password alone isn't enough.
    if (user.mfa_enabled) {
      refuse(
        503,
        'Two-factor verification requires a verified Dovra Cloud connection. Reconnect and try again.',
        { code: 'mfa_unavailable' },
      );
    }
    // Picks the agency used last. Memberships never used come after all used ones, the oldest
    // first, and the agency id settles a tie. The role is selected along with the agency's
    // columns, so this one row also serves as the membership in the answer below.
    const agency = db.get<AgencyRow & { role: string }>(
      `SELECT a.*, m.role FROM agency_memberships m JOIN agencies a ON a.id = m.agency_id
       WHERE m.user_id = ? AND m.status = 'active'
       ORDER BY m.last_used_at DESC NULLS LAST, m.created_at, a.id LIMIT 1`,
      [user.id],
    );
    if (!agency) refuse(403, 'No active agency membership found');
    const session = sessions.createSession(user.id, agency.id);
    await accountMirror.mirrorAccountToCloud({ agencyId: agency.id });
    answerSignedIn(response, { user, agency, membership: agency, session });
  }

  function answerSignedIn(
    response: Response,
    { user, agency, membership, session, status = 200, more = {} }: SignedInAnswer,
  ): void {
    // The cookie is a header, so it has to be set before json sends the response.
    sessions.setSessionCookie(response, session.token);
    // The extra fields are spread before user and agency, so they can't replace the public shapes
    // of those two.
    response.status(status).json({
      authenticated: true,
      expiresAt: session.expiresAt,
      ...more,
      user: publicUser(user),
      agency: publicAgency(agency, membership),
    });
  }

  // One handler for three actions, which differ only in the last part of the cloud's path. An
  // answer from the cloud, good or bad, is passed on with its own status and body; only a call
  // that fails altogether becomes a 503.
  function proxyCloudMfa(action: 'setup' | 'confirm' | 'disable'): RequestHandler {
    return async (request, response) => {
      if (!cloudAccount.isConfigured) refuse(503, 'Two-factor authentication requires Dovra Cloud.');
      const token = readSessionToken(request);
      const answer = await cloudAccount
        .request('POST', `/mfa/${action}`, { token, json: readBody(request), timeoutMs: 12_000 })
        .catch(() => refuse(503, 'Two-factor authentication is temporarily unavailable.'));
      // The local flag moves only when the cloud says what it now is; an ok answer without
      // mfaEnabled changes nothing here. The row has to follow because signInHere decides by it
      // while the cloud is away, and the user on the request is kept in step.
      if (answer.ok && 'mfaEnabled' in answer.body) {
        const { user } = signedIn(request);
        user.mfa_enabled = Boolean(answer.body.mfaEnabled);
        db.run('UPDATE users SET mfa_enabled = ?, updated_at = ? WHERE id = ?', [
          user.mfa_enabled,
          clock.now(),
          user.id,
        ]);
        cloudWorkspace.rememberCloudSessionValidation(token);
      }
      response.status(answer.status).json(answer.body);
    };
  }

  async function logout(request: Request, response: Response): Promise<void> {
    const agencyId = request.auth?.agency.id;
    const token = readSessionToken(request);
    // Meant for a second request while a first sign-out is still saving. It returns early and
    // leaves session and cookie to that first request.
    if (agencyId && readBody(request).leaveNow === true) {
      // The sign-out under way goes on without the last save.
      cloudWorkspace.leaveNow(agencyId);
      response.json({ ok: true });
      return;
    }
    // The save comes first, while the session hasn't been revoked yet. If it fails, that is only
    // logged and the sign-out goes on. If the revocation fails, revoke refuses and nothing below
    // runs, so the local session and the cookie stay and the message that the user is still signed
    // in holds true.
    if (cloudOnlyDesktop && agencyId) {
      await cloudWorkspace
        .save(agencyId)
        .catch((error: unknown) => log.warn(`Final cloud workspace save failed: ${errorMessage(error)}`));
      if (token) await revoke(token);
      cloudWorkspace.signOut(agencyId);
    }
    if (agencyId) cloudWorkspace.layAside(agencyId);
    if (token) sessions.endSession(token);
    sessions.clearSessionCookie(response);
    // Only queued, so the answer doesn't wait for the sync. Cloud-only mode has already saved
    // above.
    if (!cloudOnlyDesktop && agencyId) deps.workspaceSync.queueAgencyCloudSync(agencyId);
    response.json({ ok: true });
  }

  /** A session that stays valid in the cloud isn't signed out, so the user has to know. */
  async function revoke(token: string): Promise<void> {
    const answer = await cloudAccount.request('POST', '/logout', { token, timeoutMs: 8000 }).catch(() =>
      refuse(
        503,
        'Dovra could not revoke the cloud session. You are still signed in; try again when the connection is restored.',
        {
          code: 'logout_revoke_unavailable',
        },
      ),
    );
    // An answer that isn't ok is treated like no answer: both throw out of logout before it ends
    // anything locally, but each has its own code.
    if (!answer.ok) {
      refuse(503, 'Dovra could not confirm cloud session revocation. You are still signed in.', {
        code: 'logout_revoke_failed',
      });
    }
  }
}

/**
 * Takes whole database rows; answerSignedIn reduces them to their public shapes. The membership
 * needs nothing but a role, which is why an agency row with a role column fits too.
 */
interface SignedInAnswer {
  user: UserRow;
  agency: AgencyRow;
  membership: { role: string };
  session: { token: string; expiresAt: string };
  status?: number;
  more?: object;
}

/**
 * Names are trimmed but the password is taken as typed, since a space may belong to it. Only a
 * literal true accepts the terms; the text "true" doesn't.
 */
function readRegistration(request: Request): CloudRegistration {
  const body = readBody(request);
  return {
    email: readEmail(body),
    password: toText(body.password),
    displayName: toText(body.displayName || body.name).trim(),
    agencyName: toText(body.agencyName).trim(),
    preferredLanguage: readLanguage(body.preferredLanguage || body.language),
    termsAccepted: body.termsAccepted === true,
    termsVersion: toText(body.termsVersion).trim(),
  };
}

/**
 * Gives each field a sentence or an empty text and drops the empty ones, so an empty object means
 * valid input. An email of "ada" with everything else in order leaves just { email: 'Enter a valid
 * email address' }. Ticking the terms isn't enough: the version sent has to be the current one.
 */
function registrationErrors(input: CloudRegistration): Record<string, string> {
  const accepted = input.termsAccepted && input.termsVersion === currentTerms;
  const errors = {
    email: input.email.includes('@') ? '' : 'Enter a valid email address',
    displayName: input.displayName ? '' : 'Enter your name',
    agencyName: input.agencyName ? '' : 'Enter your agency name',
    password: passwordPolicyError(input.password),
    termsAccepted: accepted ? '' : 'Accept the current Terms and Privacy Policy',
  };
  return Object.fromEntries(Object.entries(errors).filter(([, sentence]) => sentence));
}

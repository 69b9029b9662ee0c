import type { Request, RequestHandler, Response } from 'express';
import { recordAudit } from '../auth/audit.ts';
import { hashPassword } from '../auth/passwords.ts';
import type { Sessions } from '../auth/sessions.ts';
import { hashToken, newToken } from '../auth/tokens.ts';
import type { Clock } from '../base/clock.ts';
import { ApiError, refuse } from '../base/errors.ts';
import type { Log } from '../base/log.ts';
import type { AccountMirror } from '../base/ports.ts';
import type { Settings } from '../base/settings.ts';
import { toText } from '../base/values.ts';
import type { CloudAccountClient } from '../cloud/account-service/client.ts';
import type { Writer } from '../store/database.ts';
import type { UserRow } from '../store/rows.ts';
import { readBody, readEmail } from './account-input.ts';
import type { Email } from './email.ts';
import type { NewPasswordCheck } from './new-password.ts';

const tokenLifetimeMs = 30 * 60 * 1000;
const noEmail =
  'E-mail is not set up for this workspace, so no reset link can be sent. Ask whoever set up Dovra.';
const notSent = 'We could not send a password reset email. Please try again shortly.';
const invalidToken = 'Reset link is invalid or expired';

/**
 * A forgotten password is reset with a token that travels in an e-mail only. In production the cloud account service
 * makes and checks the tokens; elsewhere, and where no cloud is set, this service does.
 */
export function createPasswordResetRoutes(deps: {
  db: Writer;
  clock: Clock;
  log: Log;
  sessions: Sessions;
  cloudAccount: Pick<CloudAccountClient, 'request' | 'isConfigured'>;
  email: Email;
  checkNewPassword: NewPasswordCheck;
  accountMirror: AccountMirror;
  /** The tries with the forgotten password count no more. */
  forgetLogins: (email?: string) => void;
  settings: Pick<Settings, 'isProduction' | 'cloudOnlyDesktop' | 'publicAppUrl'>;
}) {
  const { db, clock, sessions, cloudAccount, accountMirror, settings } = deps;

  return {
    request: reporting('request', 'Unable to prepare password reset at this time.', request),
    confirm: reporting('confirm', 'Unable to complete password reset at this time.', confirm),
  } satisfies Record<string, RequestHandler>;

  async function request(request: Request, response: Response): Promise<void> {
    const address = readEmail(readBody(request));
    const user = db.get<UserRow>('SELECT * FROM users WHERE email = ?', [address]);
    // The cloud would take the request for an account that it doesn't know, and mail nothing.
    const isOurs = !settings.cloudOnlyDesktop && user?.in_cloud === 0;
    if (settings.isProduction && cloudAccount.isConfigured && !isOurs) {
      const answer = await cloudAccount.request('POST', '/password-reset/request', {
        json: { email: address },
        timeoutMs: 30_000,
      });
      if (!answer.ok)
        refuse(answer.status >= 400 ? answer.status : 503, toText(answer.body.error) || notSent);
      response.json(answer.body);
      return;
    }
    if (!deps.email.isConfigured) refuse(503, noEmail, { code: 'email_not_configured' });
    if (user && !(await sendToken(user))) refuse(503, notSent);
    // An unknown address gets the same answer, so that nobody learns who has an account.
    response.json({ ok: true, message: 'If an account exists, password reset instructions are ready.' });
  }

  async function confirm(request: Request, response: Response): Promise<void> {
    const body = readBody(request);
    const token = toText(body.token).trim();
    const password = toText(body.password);
    if (!token) refuse(400, 'Reset token is required');
    await deps.checkNewPassword(password);

    const confirmInCloud = () =>
      cloudAccount.request('POST', '/password-reset/confirm', {
        json: { token, password },
        timeoutMs: 15_000,
      });
    if (settings.isProduction && settings.cloudOnlyDesktop) {
      const answer = await confirmInCloud();
      if (answer.ok) {
        deps.forgetLogins();
        sessions.endAllSessions();
        sessions.clearSessionCookie(response);
      }
      response.status(answer.ok ? 200 : answer.status).json(answer.body);
      return;
    }
    const email = useToken(token, password);
    if (email === null) {
      if (!settings.isProduction) refuse(400, invalidToken);
      const answer = await confirmInCloud().catch(() => undefined);
      if (!answer?.ok) refuse(400, invalidToken);
      // The cloud doesn't say whose password it was.
      sessions.endAllSessions();
    }
    deps.forgetLogins(email ?? undefined);
    sessions.clearSessionCookie(response);
    response.json({ ok: true, message: 'Password updated. Log in with your new password.' });
  }

  /** Mails the user a fresh token. One that can't be delivered doesn't stay usable. */
  async function sendToken(user: UserRow): Promise<boolean> {
    const token = newToken();
    const { id } = db.run(
      'INSERT INTO password_reset_tokens (user_id, token_hash, expires_at) VALUES (?, ?, ?)',
      [user.id, hashToken(token), new Date(clock.millis() + tokenLifetimeMs).toISOString()],
    );
    record(user.id, 'auth.password_reset_requested');
    const agencyId = db.value<number>(
      'SELECT agency_id FROM agency_memberships WHERE user_id = ? ORDER BY created_at, agency_id LIMIT 1',
      [user.id],
    );
    const { status } = await deps.email.queueAndSendEmail({
      agencyId: agencyId ?? null,
      type: 'password_reset',
      recipient: user.email,
      ...resetMessage(user.display_name, token, settings.publicAppUrl),
    });
    if (status === 'sent') return true;
    db.run('DELETE FROM password_reset_tokens WHERE id = ?', [id]);
    return false;
  }

  /** Sets the new password when this service made the token, and signs its user out everywhere. Answers who that is. */
  function useToken(token: string, password: string): string | null {
    const now = clock.now();
    const found = db.get<{ id: number; user_id: number; email: string }>(
      `SELECT t.id, t.user_id, u.email FROM password_reset_tokens t JOIN users u ON u.id = t.user_id
       WHERE t.token_hash = ? AND t.expires_at > ? AND t.used_at IS NULL`,
      [hashToken(token), now],
    );
    if (!found) return null;
    db.transaction(() => {
      db.run('UPDATE users SET password_hash = ?, updated_at = ? WHERE id = ?', [
        hashPassword(password),
        now,
        found.user_id,
      ]);
      db.run('UPDATE password_reset_tokens SET used_at = ? WHERE id = ?', [now, found.id]);
      sessions.endSessionsOfUser(found.user_id);
      record(found.user_id, 'auth.password_reset_completed');
    });
    return found.email;
  }

  /** The user stands behind the reset, though nobody is signed in; it belongs to no agency's log. */
  function record(userId: number, action: string): void {
    recordAudit(db, { agencyId: null, userId, action, metadata: { userId } });
    accountMirror.queueUserCloudSync(userId);
  }

  /** The form shows the answer as it is, so an unexpected failure's own words stay in the log. */
  function reporting(step: 'request' | 'confirm', fallback: string, handler: RequestHandler): RequestHandler {
    return async (request, response, next) => {
      try {
        await handler(request, response, next);
      } catch (error) {
        if (error instanceof ApiError) throw error;
        deps.log.error(`password-reset/${step} failed:`, error);
        refuse(500, fallback);
      }
    };
  }
}

const resetMessage = (name: string, token: string, publicAppUrl: string) => ({
  subject: 'Reset your Dovra password',
  body: [
    `Hi ${name || 'there'},`,
    '',
    'Use this secure reset link to set a new Dovra password:',
    `${publicAppUrl}/?resetToken=${token}`,
    '',
    'If the app does not open the reset form automatically, paste this reset code manually:',
    token,
    '',
    'This code expires in 30 minutes. If you did not request this, you can ignore this email.',
  ].join('\n'),
});

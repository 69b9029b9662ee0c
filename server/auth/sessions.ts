/*
 * Issues, finds and ends the sessions kept in `user_sessions`, and writes their cookie. A new
 * session's token goes to the caller while the table gets its hash, so later calls hash the token
 * they are given to find the row. Finding one also renews its idle time. All the ways of ending
 * sessions go through `end`, which deletes the rows and then tells the registered listeners which
 * ids are gone.
 */
import type { Response } from 'express';
import type { Clock } from '../base/clock.ts';
import { boolish } from '../base/values.ts';
import type { Store } from '../store/database.ts';
import type { AuthContext } from './context.ts';
import { hashToken, newToken } from './tokens.ts';

/**
 * Serves both the stored expiry and the cookie's Max-Age, so the two run out together.
 */
export const sessionMaxAgeSeconds = 30 * 24 * 60 * 60;
/**
 * Isn't stored with a session but subtracted from the present time at each lookup, so a change
 * applies to existing sessions too.
 */
const sessionIdleMaxAgeSeconds = 7 * 24 * 60 * 60;

export type Sessions = ReturnType<typeof createSessions>;

type EndListener = (sessionIds: ReadonlySet<number>) => void;

/**
 * The issued sessions. Whatever ends sessions ends them here, so that the sockets opened with them close as well.
 */
export function createSessions(deps: { db: Store; clock: Clock; isProduction: boolean }) {
  const { db, clock } = deps;
  // Being a set, it calls a function that was registered twice only once.
  const endListeners = new Set<EndListener>();

  // The condition becomes part of the SQL text, so it must be a fixed text from this module;
  // values go in through `params`. Listeners run after the rows are deleted, and not at all when
  // nothing matched.
  function end(condition: string, params: Record<string, string | number>): void {
    const ended = db.all<{ id: number }>(`DELETE FROM user_sessions WHERE ${condition} RETURNING id`, params);
    if (!ended.length) return;
    const ids = new Set(ended.map(({ id }) => id));
    for (const listener of endListeners) listener(ids);
  }

  return {
    /** Makes a local session. The token leaves the service in the cookie alone. */
    createSession(userId: number, agencyId: number): { token: string; expiresAt: string } {
      const token = newToken();
      // ISO texts in UTC have the same width and sort like the times they name, which lets
      // `findSession` compare them as text.
      const expiresAt = new Date(clock.millis() + sessionMaxAgeSeconds * 1000).toISOString();
      // `last_seen_at` starts at the present time, or the idle check would have nothing to measure
      // the first request against.
      db.run(
        `INSERT INTO user_sessions (user_id, agency_id, token_hash, expires_at, last_seen_at)
         VALUES (@userId, @agencyId, @tokenHash, @expiresAt, @now)`,
        { userId, agencyId, tokenHash: hashToken(token), expiresAt, now: clock.now() },
      );
      db.run('UPDATE agency_memberships SET last_used_at = ? WHERE agency_id = ? AND user_id = ?', [
        clock.now(),
        agencyId,
        userId,
      ]);
      return { token, expiresAt };
    },

    /** The identity behind a live session's token. A session that answers counts as used now. */
    sessionAuthFromToken(token: string): AuthContext | null {
      if (!token) return null;
      const row = db.get<SessionRow>(findSession, {
        tokenHash: hashToken(token),
        now: clock.now(),
        idleSince: new Date(clock.millis() - sessionIdleMaxAgeSeconds * 1000).toISOString(),
      });
      // An unknown token, an expired or idle session and an inactive membership all end here, and
      // the caller can't tell them apart.
      if (!row) return null;
      // The row is already read, so the answer doesn't depend on this write. When it fails, the
      // idle time runs on from the last use that was stored.
      try {
        db.runUnsynced('UPDATE user_sessions SET last_seen_at = @now WHERE id = @id', {
          now: clock.now(),
          id: row.session_id,
        });
      } catch {
        // A full disk is no reason to refuse what may only want to read.
      }
      return authContext(row);
    },

    /** The cloud gave out the session, so its word on it counts. */
    isFromCloud: (sessionId: number): boolean =>
      db.value<number>('SELECT from_cloud FROM user_sessions WHERE id = ?', [sessionId]) === 1,

    /** Whether the session's user owns its agency now; it may have been different at the sign-in. */
    isOwners: (sessionId: number): boolean =>
      db.value<string>(
        `SELECT m.role FROM user_sessions s JOIN agency_memberships m USING (agency_id, user_id)
         WHERE s.id = ? AND m.status = 'active'`,
        [sessionId],
      ) === 'owner',

    endSession: (token: string) => end('token_hash = @tokenHash', { tokenHash: hashToken(token) }),
    endSessionsOfUser: (userId: number) => end('user_id = @userId', { userId }),
    // Sessions of the same user in other agencies go on.
    endSessionsOfMember: (userId: number, agencyId: number) =>
      end('user_id = @userId AND agency_id = @agencyId', { userId, agencyId }),
    endSessionsOfAgency: (agencyId: number) => end('agency_id = @agencyId', { agencyId }),
    endAllSessions: () => end('1 = 1', {}),
    onSessionsEnded: (listener: EndListener) => void endListeners.add(listener),

    // `setHeader` replaces a `Set-Cookie` that the response already has, so another cookie set
    // earlier would be lost.
    setSessionCookie(response: Response, token: string): void {
      // Browsers don't send a `Secure` cookie over plain HTTP, so it is asked for in production
      // only.
      const secure = deps.isProduction ? '; Secure' : '';
      response.setHeader(
        'Set-Cookie',
        `crm_session=${encodeURIComponent(token)}; HttpOnly; SameSite=Lax; Path=/; Max-Age=${sessionMaxAgeSeconds}${secure}`,
      );
    },
    // Name and path must match those of `setSessionCookie`, or the browser keeps the old cookie.
    // The row in the database stays until `endSession` deletes it.
    clearSessionCookie(response: Response): void {
      response.setHeader('Set-Cookie', 'crm_session=; HttpOnly; SameSite=Lax; Path=/; Max-Age=0');
    },
  };
}

/**
 * All joins are inner, so a session without its user, agency or active membership isn't found.
 * Both time limits are strict: last used on 1 March at 12:00:00.000, a session is still found on 8
 * March at 11:59:59.999, but not one millisecond later.
 */
const findSession = `
  SELECT s.id AS session_id, u.id AS user_id, u.email, u.display_name, u.preferred_language, u.mfa_enabled,
         a.id AS agency_id, a.name, a.slug, a.session_namespace, a.selected_platforms, a.onboarding_step,
         a.onboarding_completed, a.onboarding_completed_at, m.role, m.status
  FROM user_sessions s
  JOIN users u ON u.id = s.user_id
  JOIN agencies a ON a.id = s.agency_id
  JOIN agency_memberships m ON m.agency_id = s.agency_id AND m.user_id = s.user_id AND m.status = 'active'
  WHERE s.token_hash = @tokenHash AND s.expires_at > @now AND s.last_seen_at > @idleSince`;

/**
 * The names must equal the columns and aliases of `findSession`; the type is only asserted, so a
 * mismatch would show up as undefined values.
 */
interface SessionRow {
  session_id: number;
  user_id: number;
  email: string;
  display_name: string;
  preferred_language: string;
  mfa_enabled: number;
  agency_id: number;
  name: string;
  slug: string;
  session_namespace: string | null;
  selected_platforms: string;
  onboarding_step: string;
  onboarding_completed: number;
  onboarding_completed_at: string | null;
  role: string;
  status: string;
}

/**
 * Only `mfa_enabled` is turned into a boolean; `onboarding_completed` stays the number that the
 * database holds.
 */
const authContext = (row: SessionRow): AuthContext => ({
  sessionId: row.session_id,
  user: {
    id: row.user_id,
    email: row.email,
    display_name: row.display_name,
    preferred_language: row.preferred_language,
    mfa_enabled: boolish(row.mfa_enabled),
  },
  agency: {
    id: row.agency_id,
    name: row.name,
    slug: row.slug,
    session_namespace: row.session_namespace,
    selected_platforms: row.selected_platforms,
    onboarding_step: row.onboarding_step,
    onboarding_completed: row.onboarding_completed,
    onboarding_completed_at: row.onboarding_completed_at,
  },
  membership: { role: row.role, status: row.status },
});

/*
 * Turns an identity that the cloud has confirmed into local rows. `provisionCloudIdentity` saves
 * the user, the agency and the membership in one transaction, and reports a changed role
 * afterwards. The local ids it returns are what `createCloudBackedSession` needs to store the
 * session, so it has to run first. Every write is an upsert, so confirming the same identity again
 * updates its rows instead of adding others.
 */
import { randomBytes } from 'node:crypto';
import { hashPassword } from '../../auth/passwords.ts';
import { sessionMaxAgeSeconds } from '../../auth/sessions.ts';
import { hashToken } from '../../auth/tokens.ts';
import { type Clock, parseInstant } from '../../base/clock.ts';
import { toText } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import { newSessionNamespace } from '../../store/defaults.ts';
import type { AgencyRow, UserRow } from '../../store/rows.ts';
import type { CloudIdentity } from './client.ts';

/**
 * The rows as they stand after the write, with local ids.
 */
export interface LocalIdentity {
  user: UserRow;
  agency: AgencyRow;
  membership: { role: string; status: 'active' };
}

/**
 * The successful result of the cloud client fits here. That client has already checked that there
 * is an e-mail address and a slug or id; nothing here checks it again, and both serve as keys
 * below.
 */
interface ConfirmedSession {
  payload: CloudIdentity;
  token: string;
}

export type Provisioning = ReturnType<typeof createProvisioning>;

/**
 * Writes who the cloud says somebody is into the local tables. The user is found by e-mail and the agency by slug: the
 * cloud's own ids never become local ones.
 */
export function createProvisioning(deps: {
  db: Writer;
  clock: Clock;
  /** Somebody may have less to see in the agency than before. */
  onRoleChanged: (agencyId: number) => void;
}) {
  const { db, clock } = deps;

  // Without a password the user gets a random hash that no password matches, and it replaces a
  // hash stored earlier.
  function provisionCloudIdentity({ payload }: ConfirmedSession, password?: string): LocalIdentity {
    // Hashing is slow, so it is done before the transaction begins.
    const passwordHash = password === undefined ? unusableHash() : hashPassword(password);
    const { formerRole, ...identity } = db.transaction(() => {
      const user = saveUser(payload.user, passwordHash);
      const agency = saveAgency(payload.agency, user.id);
      const role = toText(payload.agency.role) || 'owner';
      // Has to be read before the upsert below, which overwrites the role.
      const formerRole = db.value<string>(
        'SELECT role FROM agency_memberships WHERE agency_id = ? AND user_id = ?',
        [agency.id, user.id],
      );
      // A membership that exists with another status becomes active again.
      db.run(
        `INSERT INTO agency_memberships (agency_id, user_id, role, status) VALUES (?, ?, ?, 'active')
         ON CONFLICT (agency_id, user_id) DO UPDATE SET role = excluded.role, status = 'active'`,
        [agency.id, user.id, role],
      );
      return { user, agency, membership: { role, status: 'active' as const }, formerRole };
    });
    // Runs after the transaction, so whoever is told reads the new role. Any difference counts,
    // including a first membership, which has no former role; an unchanged role stays silent.
    if (formerRole !== identity.membership.role) deps.onRoleChanged(identity.agency.id);
    return identity;
  }

  function saveUser(cloud: CloudIdentity['user'], passwordHash: string): UserRow {
    const email = toText(cloud.email).trim().toLowerCase();
    // `RETURNING *` yields the row after an insert as well as after an update, so there is always
    // one.
    return db.get<UserRow>(
      `INSERT INTO users (email, password_hash, display_name, preferred_language, mfa_enabled, updated_at, in_cloud)
       VALUES (@email, @passwordHash, @name, @language, @mfa, @now, 1)
       ON CONFLICT (email) DO UPDATE SET password_hash = excluded.password_hash, display_name = excluded.display_name,
         preferred_language = excluded.preferred_language, mfa_enabled = excluded.mfa_enabled,
         updated_at = excluded.updated_at, in_cloud = 1
       RETURNING *`,
      {
        email,
        passwordHash,
        name: toText(cloud.displayName).trim() || email,
        language: cloud.preferredLanguage === 'sv' ? 'sv' : 'en',
        mfa: Boolean(cloud.mfaEnabled),
        now: clock.now(),
      },
    )!;
  }

  // Works in two steps: first a renamed agency gets the cloud's slug, then the upsert finds it by
  // that slug. Say the agency is `north` here and `south` in the cloud, with the same namespace:
  // the update makes it `south`, and the insert then meets that row instead of creating a second
  // agency. The update does nothing when `south` is already taken here, or when the user isn't yet
  // a member of the agency with that namespace.
  function saveAgency(cloud: CloudIdentity['agency'], userId: number): AgencyRow {
    const slug = cloudSlugOf(cloud);
    // Null and not empty text: in SQL nothing equals null, so without a namespace the rename
    // matches no row, and `COALESCE` moves on to the next candidate.
    const namespace = toText(cloud.sessionNamespace) || null;
    // A renamed agency may have another slug here than there. The namespace is random and never changes.
    db.run(
      `UPDATE agencies SET slug = @slug
       WHERE NOT EXISTS (SELECT 1 FROM agencies WHERE slug = @slug) AND id = (
         SELECT MIN(a.id) FROM agencies a JOIN agency_memberships m ON m.agency_id = a.id
         WHERE a.session_namespace = @namespace AND m.user_id = @userId)`,
      { slug, namespace, userId },
    );
    // The namespace is the cloud's if it sends one, else the stored one unless that is empty, else
    // the new one. A new one is generated at each call but mostly goes unused.
    return db.get<AgencyRow>(
      `INSERT INTO agencies
         (name, slug, session_namespace, selected_platforms, onboarding_step, onboarding_completed, updated_at)
       VALUES (@name, @slug, COALESCE(@namespace, @newNamespace), @platforms, @step, @completed, @now)
       ON CONFLICT (slug) DO UPDATE SET name = excluded.name,
         -- It names the partitions in which the creators are signed in to Fansly: a new one signs them all out.
         session_namespace = COALESCE(@namespace, NULLIF(session_namespace, ''), @newNamespace),
         selected_platforms = excluded.selected_platforms, onboarding_step = excluded.onboarding_step,
         onboarding_completed = excluded.onboarding_completed, updated_at = excluded.updated_at
       RETURNING *`,
      {
        name: toText(cloud.name).trim() || 'Dovra agency',
        slug,
        namespace,
        newNamespace: newSessionNamespace(),
        platforms: JSON.stringify(
          Array.isArray(cloud.selectedPlatforms) ? cloud.selectedPlatforms : ['fansly'],
        ),
        step: toText(cloud.onboardingStep) || 'platforms',
        completed: Boolean(cloud.onboardingCompleted),
        now: clock.now(),
      },
    )!;
  }

  /** The window's cookie, the local session and the cloud's share one token. Each confirmation renews the local one. */
  function createCloudBackedSession(
    userId: number,
    agencyId: number,
    { payload, token }: ConfirmedSession,
  ): { token: string; expiresAt: string } {
    // Not a number when the cloud names no readable expiry; the session then lasts the local
    // maximum age from now.
    const given = parseInstant(toText(payload.expiresAt));
    const expiresAt = new Date(
      Number.isNaN(given) ? clock.millis() + sessionMaxAgeSeconds * 1000 : given,
    ).toISOString();
    // Only the hash of the token is stored. A token that is already known keeps its row, which
    // takes over the user, agency and expiry given now.
    db.run(
      `INSERT INTO user_sessions (user_id, agency_id, token_hash, expires_at, last_seen_at, from_cloud)
       VALUES (@userId, @agencyId, @tokenHash, @expiresAt, @now, 1)
       ON CONFLICT (token_hash) DO UPDATE SET user_id = excluded.user_id, agency_id = excluded.agency_id,
         expires_at = excluded.expires_at, last_seen_at = excluded.last_seen_at, from_cloud = 1`,
      { userId, agencyId, tokenHash: hashToken(token), expiresAt, now: clock.now() },
    );
    // The plain token goes back to the caller, since it can't be recovered from the table.
    return { token, expiresAt };
  }

  // `saveUser` and `saveAgency` stay inside, because they belong in the transaction above.
  return { provisionCloudIdentity, createCloudBackedSession };
}

/** By it an agency of the cloud's is found here. */
export const cloudSlugOf = (cloud: CloudIdentity['agency']): string =>
  toText(cloud.slug).trim() || `agency-${toText(cloud.id).trim()}`;

/** Has the form of a stored password and matches none. Making a real one costs 50 ms, at every check of a session. */
const unusableHash = (): string =>
  `scrypt:${randomBytes(16).toString('hex')}:${randomBytes(64).toString('hex')}`;

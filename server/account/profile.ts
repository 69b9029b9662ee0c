/*
 * Changes the signed-in user's name and language, and the agency's name if the user owns it. Both
 * handlers check the input, offer the change to the cloud through one helper and write to the
 * database only when that helper returns. A refusal throws, so it ends the request before anything
 * is stored. Answers are built from rows read after the write, because the objects on the request
 * still hold the old values.
 */
import type { Request, RequestHandler, Response } from 'express';
import type { Audit } from '../auth/audit.ts';
import { isOwner, signedIn } from '../auth/context.ts';
import { publicAgency, publicUser } from '../auth/public-shapes.ts';
import type { Sessions } from '../auth/sessions.ts';
import { readSessionToken } from '../auth/tokens.ts';
import type { Clock } from '../base/clock.ts';
import { errorMessage, refuse } from '../base/errors.ts';
import type { AccountMirror } from '../base/ports.ts';
import type { Settings } from '../base/settings.ts';
import { toText } from '../base/values.ts';
import { type CloudAccountClient, CloudAccountError } from '../cloud/account-service/client.ts';
import { uniqueAgencySlug } from '../cloud/account-service/agency-slugs.ts';
import type { Writer } from '../store/database.ts';
import type { AgencyRow, UserRow } from '../store/rows.ts';
import { readBody, readEmail, readLanguage } from './account-input.ts';

/**
 * What users change about themselves. The cloud account has the first word, unless a mirror database keeps the accounts
 * or no cloud is set.
 */
export function createProfileRoutes(deps: {
  db: Writer;
  clock: Clock;
  audit: Audit;
  cloudAccount: Pick<CloudAccountClient, 'isConfigured' | 'patchCloudAccount'>;
  accountMirror: AccountMirror;
  sessions: Pick<Sessions, 'isFromCloud'>;
  settings: Pick<Settings, 'cloudDatabaseUrl' | 'cloudOnlyDesktop'>;
}) {
  const { db, clock } = deps;

  // `satisfies` checks that both are request handlers and still keeps their names in the inferred
  // type, so the route table can refer to `profile.update`.
  return { update, setLanguage } satisfies Record<string, RequestHandler>;

  async function update(request: Request, response: Response): Promise<void> {
    const auth = signedIn(request);
    const { user, agency, membership } = auth;
    const body = readBody(request);
    // Trimming comes before the check, so a name of blanks counts as missing.
    const displayName = toText(body.displayName).trim();
    const agencyName = toText(body.agencyName).trim();
    const email = readEmail(body);
    if (!displayName) refuse(400, 'Your name is required');
    // Looking for an "@" is enough, since the next check demands the address that the user already
    // has.
    if (!email.includes('@')) refuse(400, 'A valid email is required');
    if (email !== user.email.toLowerCase()) {
      refuse(409, 'Email changes require a verified account-recovery request. Contact Dovra support.', {
        code: 'email_change_verification_required',
      });
    }
    // Others may leave the agency name out, because theirs is never written below.
    if (isOwner(auth) && !agencyName) refuse(400, 'Agency name is required');
    // `id <> ?` leaves out the user's own row, which would otherwise match its own address.
    if (db.get('SELECT 1 FROM users WHERE email = ? AND id <> ?', [email, user.id])) {
      refuse(409, 'That email is already used by another account');
    }
    // Must stay ahead of the transaction: if it throws, neither row has changed.
    await patchSharedAccount(request, 'profile', { displayName, email, agencyName });

    // One transaction and one timestamp, so the user and the agency change together or not at all.
    db.transaction(() => {
      const now = clock.now();
      db.run('UPDATE users SET email = ?, display_name = ?, updated_at = ? WHERE id = ?', [
        email,
        displayName,
        now,
        user.id,
      ]);
      // The slug is how the cloud and the mirror know the agency, so it changes with the name alone.
      if (isOwner(auth) && agencyName !== agency.name) {
        // A name whose slug is taken gets a number: with 'polar-night' in use, another agency
        // named 'Polar Night' becomes 'polar-night-2'.
        db.run('UPDATE agencies SET name = ?, slug = ?, updated_at = ? WHERE id = ?', [
          agencyName,
          uniqueAgencySlug(db, agencyName, agency.id),
          now,
          agency.id,
        ]);
      }
    });
    deps.audit(request, 'auth.profile_updated', { userId: user.id, agencyId: agency.id });
    // Follows the commit, as the mirror is handed the agency's id and not the new values.
    await deps.accountMirror.mirrorAccountToCloud({ agencyId: agency.id });
    response.json({
      authenticated: true,
      user: storedUser(user.id),
      agency: publicAgency(db.get<AgencyRow>('SELECT * FROM agencies WHERE id = ?', [agency.id]), membership),
    });
  }

  async function setLanguage(request: Request, response: Response): Promise<void> {
    const { user } = signedIn(request);
    // An unsupported language isn't refused: 'de' is stored as 'en', and 'SV' as 'sv'.
    const preferredLanguage = readLanguage(readBody(request).preferredLanguage);
    await patchSharedAccount(request, 'language', { preferredLanguage });
    db.run('UPDATE users SET preferred_language = ?, updated_at = ? WHERE id = ?', [
      preferredLanguage,
      clock.now(),
      user.id,
    ]);
    response.json({ user: storedUser(user.id) });
  }

  // Returning means that the caller may write: the cloud agreed, there is none to ask, or its 401
  // doesn't matter. In other cases this throws.
  async function patchSharedAccount(request: Request, path: 'profile' | 'language', body: object) {
    if (deps.settings.cloudDatabaseUrl || !deps.cloudAccount.isConfigured) return;
    try {
      await deps.cloudAccount.patchCloudAccount(readSessionToken(request), path, body);
    } catch (error) {
      // An error without a cloud status, such as a lost connection, counts as 503.
      const status = error instanceof CloudAccountError ? error.status : 503;
      // An account that was registered here has a session that the cloud can't know, and nothing to share.
      const isOurs =
        !deps.settings.cloudOnlyDesktop && !deps.sessions.isFromCloud(signedIn(request).sessionId);
      // Only a 401 is forgiven. A 409 stops the change even for an account that was made here, and
      // in cloud-only mode a 401 does so too.
      if (status === 401 && isOurs) return;
      const subject = path === 'profile' ? 'account' : 'language';
      refuse(status, errorMessage(error) || `Unable to update the shared ${subject}`);
    }
  }

  function storedUser(id: number) {
    return publicUser(db.get<UserRow>('SELECT * FROM users WHERE id = ?', [id]));
  }
}

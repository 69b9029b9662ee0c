/*
 * Answers the signed-in user's requests to export a workspace, delete it and page through its
 * audit log. Each handler takes one of two ways: with cloudOnlyDesktop set it passes the request
 * and the session token to the cloud account service, otherwise it works on the local database.
 * Both ways of deleting end in the same transaction over the local rows, after the checks or the
 * cloud's consent. Exports of both kinds leave through one streaming helper.
 */
import { pipeline } from 'node:stream/promises';
import type { Request, RequestHandler, Response } from 'express';
import { signedIn } from '../auth/context.ts';
import { verifyPassword } from '../auth/passwords.ts';
import { publicUser } from '../auth/public-shapes.ts';
import type { Sessions } from '../auth/sessions.ts';
import { readSessionToken } from '../auth/tokens.ts';
import type { Clock } from '../base/clock.ts';
import { errorMessage, refuse } from '../base/errors.ts';
import { queryText } from '../base/list-page.ts';
import type { Log } from '../base/log.ts';
import type { WorkspaceCopy } from '../base/ports.ts';
import type { Settings } from '../base/settings.ts';
import { boolish, parseJsonArray, toText } from '../base/values.ts';
import type { CloudAccountClient, CloudAnswer, CloudRequest } from '../cloud/account-service/client.ts';
import type { Reader, Writer } from '../store/database.ts';
import type { AgencyRow } from '../store/rows.ts';
import { readBody } from './account-input.ts';
import { auditPage } from './audit-log.ts';
import type { Email } from './email.ts';

const retention =
  'Passwords, session tokens, invitation tokens and internal security logs are not part of this export.';
const undeleted = 'Dovra Cloud could not complete the deletion. No local data was removed. Please try again.';

/**
 * An owner's rights over the workspace's data: take it along, have it deleted, see who did what. In cloud-only mode
 * the cloud account service holds that data and answers.
 */
export function createPrivacyRoutes(deps: {
  db: Writer;
  clock: Clock;
  log: Log;
  sessions: Sessions;
  /**
   * Needed for the local deletion only, which refuses to start when no mail can be sent.
   */
  email: Email;
  cloudAccount: Pick<CloudAccountClient, 'exchange' | 'request'>;
  /**
   * Supplies the workspace part of an export. A deletion also uses it to drop what is kept for the
   * agency, before the rows go.
   */
  workspaceCopy: WorkspaceCopy;
  settings: Pick<Settings, 'cloudOnlyDesktop'>;
}) {
  const { db, clock, sessions, workspaceCopy } = deps;
  const { cloudOnlyDesktop } = deps.settings;

  return { exportData, deleteAgency, auditLog } satisfies Record<string, RequestHandler>;

  async function exportData(request: Request, response: Response): Promise<void> {
    const { agency, user } = signedIn(request);
    if (cloudOnlyDesktop) {
      const answer = await deps.cloudAccount
        .exchange(
          'GET',
          '/privacy/export',
          { token: readSessionToken(request), timeoutMs: 30_000 },
          async (answer) => ({
            status: answer.status,
            headers: answer.headers,
            document: await answer.blob(),
          }),
        )
        .catch(() => refuse(503, 'Dovra Cloud could not prepare your export. Please try again.'));
      // The cloud's file name and status are passed on, so its refusals reach the caller as they
      // are; only a failed exchange becomes a 503.
      const disposition = answer.headers.get('content-disposition');
      if (disposition) response.set('Content-Disposition', disposition);
      response.status(answer.status);
      await sendJsonDocument(response, answer.document);
      return;
    }
    const account = JSON.stringify({
      schemaVersion: 1,
      exportedAt: clock.now(),
      requestedBy: publicUser(user),
      ...accountExport(db, agency.id),
    });
    const workspace = await workspaceCopy.desktopState(agency.id);
    // The closing brace of the account text is cut off and two more keys follow, so
    // {"schemaVersion":1,"members":[]} becomes
    // {"schemaVersion":1,"members":[],"workspace":…,"retention":"…"}. This needs an account object
    // with at least one key, and a workspace that is JSON already.
    const document = new Blob([
      `${account.slice(0, -1)},"workspace":`,
      workspace,
      `,"retention":${JSON.stringify(retention)}}`,
    ]);
    response.set('Content-Disposition', `attachment; filename="dovra-${agency.slug}-export.json"`);
    await sendJsonDocument(response, document);
  }

  async function deleteAgency(request: Request, response: Response): Promise<void> {
    if (cloudOnlyDesktop) await deleteWithCloud(request, response);
    else await deleteHere(request, response);
  }

  async function deleteWithCloud(request: Request, response: Response): Promise<void> {
    const { agency } = signedIn(request);
    // A save that was still waiting would bring the workspace back.
    const releaseSaves = workspaceCopy.holdSaves(agency.id);
    // Refusals are thrown, so only the finally block makes sure that saves are released on every
    // way out.
    try {
      const answer = await askCloud(request, 'POST', '/privacy/delete-agency', {
        json: (request.body as unknown) ?? {},
        timeoutMs: 30_000,
      });
      if (!answer) refuse(503, undeleted);
      // A refusal by the cloud goes back with its own status and body, and nothing local has been
      // touched yet.
      if (!answer.ok) {
        response.status(answer.status).json(answer.body);
        return;
      }
      workspaceCopy.forget(agency.id);
      try {
        // Local rows go only after the cloud has agreed, so a failed request leaves them in place.
        deleteAgencyRows(agency.id);
      } catch (error) {
        deps.log.error('The workspace is deleted in the cloud, but not here:', error);
        refuse(503, undeleted);
      }
    } finally {
      releaseSaves();
    }
    sessions.clearSessionCookie(response);
    response.json({ ok: true, deleted: true });
  }

  async function deleteHere(request: Request, response: Response): Promise<void> {
    const { agency, user } = signedIn(request);
    const { acknowledgePermanent, confirmation, password } = readBody(request);
    // Only the boolean true counts. For the slug 'aurora', ' aurora ' passes and 'Aurora' doesn't.
    if (acknowledgePermanent !== true || toText(confirmation).trim() !== agency.slug) {
      refuse(400, 'Type the exact workspace identifier and confirm permanent deletion.');
    }
    const stored = db.value<string>('SELECT password_hash FROM users WHERE id = ?', [user.id]);
    // An empty password is turned down before any hash is compared.
    if (!toText(password) || !verifyPassword(toText(password), stored)) {
      refuse(401, 'Current password is incorrect.');
    }
    // The last check that can refuse; from here on the data goes, so it has to stand before the
    // first removal.
    if (!deps.email.isConfigured) {
      refuse(503, 'Deletion email delivery is not configured. No data was removed.');
    }
    // Read before the deletion, because afterwards the memberships that lead to these addresses
    // are gone. The person who asks is among them.
    const members = db.all<{ email: string }>(
      'SELECT u.email FROM agency_memberships m JOIN users u ON u.id = m.user_id WHERE m.agency_id = ?',
      [agency.id],
    );
    workspaceCopy.forget(agency.id);
    deleteAgencyRows(agency.id);
    // An address that takes no mail changes nothing about the deletion.
    await Promise.all(
      members.map(({ email }) =>
        deps.email
          .sendEmailNow(
            email,
            'Your Dovra workspace was permanently deleted',
            `Your Dovra workspace ${agency.name} and its CRM data were permanently deleted at your request.`,
          )
          .catch((error: unknown) => deps.log.warn(`A deletion notice wasn't sent: ${errorMessage(error)}`)),
      ),
    );
    sessions.clearSessionCookie(response);
    response.json({ ok: true, deleted: true });
  }

  /** Removes the agency with all that belongs to it, and the people who belong to no other. */
  function deleteAgencyRows(agencyId: number): void {
    // All or nothing: if one statement fails, none of the rows are removed.
    db.transaction(() => {
      // The ids are noted while the memberships still exist; the last statement needs them once
      // the agency is gone.
      const members = db.all<{ id: number }>(
        'SELECT user_id AS id FROM agency_memberships WHERE agency_id = ?',
        [agencyId],
      );
      sessions.endSessionsOfAgency(agencyId);
      db.run('DELETE FROM audit_logs WHERE agency_id = ?', [agencyId]);
      db.run('DELETE FROM agencies WHERE id = ?', [agencyId]);
      // Runs after the agency's removal, so that only memberships elsewhere count. With members 1,
      // 2 and 3, where 3 also belongs to another agency, 1 and 2 are deleted. Passing the ids as
      // one JSON text keeps the statement the same for any number of them.
      db.run(
        `DELETE FROM users WHERE id IN (SELECT value FROM json_each(?))
         AND NOT EXISTS (SELECT 1 FROM agency_memberships m WHERE m.user_id = users.id)`,
        [JSON.stringify(members.map(({ id }) => id))],
      );
    });
  }

  async function auditLog(request: Request, response: Response): Promise<void> {
    const limit = queryText(request.query.limit);
    const cursor = queryText(request.query.cursor);
    if (!cloudOnlyDesktop) {
      response.json(auditPage(db, signedIn(request).agency.id, { limit, cursor }));
      return;
    }
    // Empty values are left out: a limit of 5 alone gives '/audit-log?limit=5', and neither of
    // them gives '/audit-log' without a question mark.
    const query = new URLSearchParams({ ...(limit && { limit }), ...(cursor && { cursor }) }).toString();
    const answer = await askCloud(request, 'GET', `/audit-log${query && `?${query}`}`, { timeoutMs: 15_000 });
    if (!answer) refuse(503, 'Dovra Cloud security activity is temporarily unavailable.');
    response.status(answer.status).json(answer.body);
  }

  /** The cloud's answer to the signed-in user; nothing when it gives none. */
  function askCloud(
    request: Request,
    method: string,
    path: string,
    options: CloudRequest,
  ): Promise<CloudAnswer | undefined> {
    // The token is set after the options, so it replaces one given there. A failed call becomes
    // undefined, which callers must tell apart from an answer that is not ok.
    return deps.cloudAccount
      .request(method, path, { ...options, token: readSessionToken(request) })
      .catch(() => undefined);
  }
}

/** A big workspace is more than one text can hold, so it is never made one. */
async function sendJsonDocument(response: Response, document: Blob): Promise<void> {
  // The size of a Blob is in bytes, as this header requires; the length of a text would be too
  // small once it holds characters beyond ASCII. The headers must be set before the first chunk is
  // written.
  response.set({ 'Content-Type': 'application/json', 'Content-Length': String(document.size) });
  // Waits until everything is written, and rejects when the stream breaks off on either side.
  await pipeline(document.stream(), response);
}

/** The agency and its people, without anything that signs somebody in. */
function accountExport(db: Reader, agencyId: number) {
  // The id comes from the signed-in user's own agency, so the row is taken to exist.
  const agency = db.get<AgencyRow>('SELECT * FROM agencies WHERE id = ?', [agencyId])!;
  // The columns are listed one by one, so the password hash is never read. Members come in the
  // order they joined, and the user id settles ties.
  const members = db.all<MemberRow>(
    `SELECT u.id, u.email, u.display_name, u.preferred_language, u.created_at, u.updated_at,
            m.role, m.status, m.created_at AS joined_at
     FROM agency_memberships m JOIN users u ON u.id = m.user_id
     WHERE m.agency_id = ? ORDER BY m.created_at, u.id`,
    [agencyId],
  );
  return {
    agency: {
      id: agency.id,
      name: agency.name,
      slug: agency.slug,
      selectedPlatforms: parseJsonArray(agency.selected_platforms, ['fansly']),
      onboardingCompleted: boolish(agency.onboarding_completed),
      createdAt: agency.created_at,
      updatedAt: agency.updated_at,
    },
    members: members.map((member) => ({
      user: {
        id: member.id,
        email: member.email,
        displayName: member.display_name,
        preferredLanguage: member.preferred_language,
        createdAt: member.created_at,
        updatedAt: member.updated_at,
      },
      role: member.role,
      status: member.status,
      joinedAt: member.joined_at,
    })),
  };
}

/**
 * One joined row: created_at and updated_at belong to the user, while role, status and joined_at
 * come from the membership.
 */
interface MemberRow {
  id: number;
  email: string;
  display_name: string;
  preferred_language: string;
  created_at: string;
  updated_at: string;
  role: string;
  status: string;
  joined_at: string;
}

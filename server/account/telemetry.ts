/*
 * Builds one handler that takes a diagnostic event from a signed-in user, cuts it down and posts
 * it to the telemetry endpoint. In cloud-only mode it first asks the cloud whether the account
 * still stands, and ends the session if not. The record is put together from short texts, creator
 * counts and a reduced event, and the outcome of the delivery decides the answer.
 */
import { createHmac } from 'node:crypto';
import type { RequestHandler } from 'express';
import { signedIn } from '../auth/context.ts';
import type { Sessions } from '../auth/sessions.ts';
import { readSessionToken } from '../auth/tokens.ts';
import { refuse } from '../base/errors.ts';
import type { Settings } from '../base/settings.ts';
import { isRecord, type JsonObject, safeJson, toText } from '../base/values.ts';
import type { CloudAccountClient } from '../cloud/account-service/client.ts';
import type { Reader } from '../store/database.ts';
import { PLACEHOLDER_CREATOR_ID } from '../store/defaults.ts';
import { readBody } from './account-input.ts';

/** Answers of the cloud that mean: this account may not go on here. */
const endedAccount = new Set([401, 403, 410, 423]);

/**
 * Relays diagnostics to the product's own endpoint. What leaves is a short list of harmless fields and a key that
 * tells workspaces apart without naming them.
 */
export function createTelemetryRoute(deps: {
  db: Reader;
  http: typeof fetch;
  sessions: Sessions;
  cloudAccount: Pick<CloudAccountClient, 'request'>;
  settings: Pick<Settings, 'telemetryApiUrl' | 'telemetryIngestSecret' | 'cloudOnlyDesktop'>;
}): RequestHandler {
  const { db, sessions, settings } = deps;
  const secret = settings.telemetryIngestSecret;

  return async (request, response) => {
    if (!secret) refuse(503, 'Diagnostics delivery is not configured', { ok: false, disabled: true });
    const agencyId = signedIn(request).agency.id;
    const token = readSessionToken(request);
    if (!token) refuse(401, 'Authentication required');
    // Runs before anything is delivered, so an ended account sends no more records. The session is
    // ended here and the cookie cleared before the refusal, because refuse doesn't return.
    if (settings.cloudOnlyDesktop && (await accountHasEnded(token))) {
      sessions.endSession(token);
      sessions.clearSessionCookie(response);
      refuse(401, 'This account is no longer active. Sign in again for details.', {
        code: 'session_revoked',
      });
    }

    const body = readBody(request);
    // The key is a keyed hash of the agency's id: the same agency gets the same key for as long as
    // the secret stays the same, and without the secret it can't be worked out from the id. 32 hex
    // digits keep 128 bits of it.
    const answer = await deliver({
      workspaceKey: createHmac('sha256', secret).update(`agency:${agencyId}`).digest('hex').slice(0, 32),
      platform: (toText(body.platform) || process.platform).slice(0, 40),
      appVersion: toText(body.appVersion).slice(0, 40),
      appBuild: toText(body.appBuild).slice(0, 40),
      ...creatorCounts(db, agencyId),
      event: isRecord(body.event) ? reducedEvent(body.event) : null,
    });
    // No answer at all is marked as retryable. An answer with an error keeps the endpoint's own
    // status and, if it gave one, its message.
    if (!answer) refuse(503, 'Diagnostics delivery unavailable', { ok: false, retryable: true });
    if (!answer.ok) refuse(answer.status, answer.error || 'Telemetry API failed');
    response.json({ ok: true });
  };

  /** An unreachable cloud signs nobody out. */
  async function accountHasEnded(token: string): Promise<boolean> {
    const answer = await deps.cloudAccount
      .request('GET', '/me', { token, timeoutMs: 5000 })
      .catch(() => undefined);
    // A 500 isn't in the set either, so a cloud that answers but is in trouble leaves the session
    // alone too.
    return answer !== undefined && endedAccount.has(answer.status);
  }

  async function deliver(record: object) {
    try {
      const answer = await deps.http(settings.telemetryApiUrl, {
        method: 'POST',
        headers: { authorization: `Bearer ${secret}`, 'content-type': 'application/json' },
        body: JSON.stringify(record),
        signal: AbortSignal.timeout(8000),
      });
      // Read inside the try, so an answer that breaks off halfway counts as not delivered.
      const body = safeJson(await answer.text());
      return { ok: answer.ok, status: answer.status, error: isRecord(body) ? toText(body.error) : '' };
    } catch {
      return null;
    }
  }
}

/**
 * The comparison yields 1 or 0 per row, so its sum counts the active creators. Over no rows SUM
 * gives NULL, which COALESCE turns into 0.
 */
const creatorCounts = (db: Reader, agencyId: number) =>
  db.get<object>(
    `SELECT COUNT(*) AS creatorCount, COALESCE(SUM(status = 'active'), 0) AS activeCreatorCount
     FROM creators WHERE agency_id = ? AND platform_creator_id <> ?`,
    [agencyId, PLACEHOLDER_CREATOR_ID],
  );

const relayedContext = [
  'feature',
  'view',
  'reason',
  'failedStep',
  'stageMode',
  'mediaCount',
  'priced',
  'httpStatus',
  'operation',
  'status',
];

/** Names and codes only: whatever may hold somebody's words or names is left out or made unreadable. */
function reducedEvent(event: JsonObject): object {
  const context = isRecord(event.context) ? event.context : {};
  // Starts from the list and not from the event, so an unlisted key can't get through. Missing
  // keys and nested objects fail the type check. In texts, whatever isn't a letter, digit or one
  // of _ . / : - becomes an underscore: "save failed (2)" leaves as "save_failed__2_".
  const shown = relayedContext
    .filter((key) => ['string', 'number', 'boolean'].includes(typeof context[key]))
    .map((key): [string, unknown] => {
      const value = context[key];
      return [key, typeof value === 'string' ? value.replaceAll(/[^\w./:-]/g, '_').slice(0, 100) : value];
    });
  // An empty event still makes a full record: severity "error", category "desktop", code
  // "unknown_error" and an empty context.
  return {
    severity: (toText(event.severity) || 'error').slice(0, 20),
    category: (toText(event.category) || 'desktop').slice(0, 60),
    code: (toText(event.code) || 'unknown_error').slice(0, 100),
    context: Object.fromEntries(shown),
  };
}

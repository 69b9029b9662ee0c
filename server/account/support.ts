/*
 * Relays two calls of a signed-in user to the support endpoint: sending a message and reading a
 * thread. Both check first that a secret is configured, take the user's identity from the session
 * and not from the request, and go through one function that adds the secret and the time limit.
 */
import type { Request, RequestHandler, Response } from 'express';
import { signedIn } from '../auth/context.ts';
import { refuse } from '../base/errors.ts';
import { queryText } from '../base/list-page.ts';
import type { Settings } from '../base/settings.ts';
import { isRecord, safeJson, toText } from '../base/values.ts';
import { readBody } from './account-input.ts';

const timeoutMs = 12_000;

/** The support chat, relayed so that the endpoint's secret never reaches the app window. */
export function createSupportRoutes(deps: {
  http: typeof fetch;
  settings: Pick<Settings, 'supportApiUrl' | 'supportAppSecret'>;
}) {
  const { supportApiUrl, supportAppSecret } = deps.settings;

  return { chat, messages } satisfies Record<string, RequestHandler>;

  async function chat(request: Request, response: Response): Promise<void> {
    requireSecret();
    const { user, agency, membership } = signedIn(request);
    const body = readBody(request);
    const message = toText(body.message).trim();
    if (!message) refuse(400, 'Message is required');
    // The window's own clientContext is spread first, so the user id, role and agency set after it
    // win over fields of the same name.
    const answer = await ask(supportApiUrl, 'Dovra support is temporarily unavailable. Try again shortly.', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({
        message,
        threadId: toText(body.threadId),
        userId: String(user.id),
        userEmail: user.email,
        clientContext: {
          ...(isRecord(body.clientContext) ? body.clientContext : {}),
          localUserId: String(user.id),
          userRole: membership.role || 'member',
          agencyId: String(agency.id),
          agencyName: agency.name,
        },
      }),
    });
    response.json(answer);
  }

  async function messages(request: Request, response: Response): Promise<void> {
    requireSecret();
    const { user } = signedIn(request);
    const threadId = queryText(request.query.threadId).trim();
    if (!threadId) refuse(400, 'threadId is required');
    // The address of the messages is derived from that of the chat: a path of /v1/chat and the
    // thread "a b" give /v1/messages?threadId=a%20b.
    const url = `${supportApiUrl.replace(/\/chat$/, '/messages')}?threadId=${encodeURIComponent(threadId)}`;
    // An "ł" in the email is character 322, and fetch rejects header values above 255. As bytes it
    // becomes the characters 197 and 130, which fit.
    const answer = await ask(url, 'Support messages are temporarily unavailable.', {
      headers: {
        'X-Dovra-User-Id': String(user.id),
        // Headers are bytes, written here one character each.
        'X-Dovra-User-Email': Buffer.from(user.email).toString('latin1'),
      },
    });
    response.json(answer);
  }

  function requireSecret(): void {
    if (!supportAppSecret) {
      refuse(503, 'Support chat is not configured. Add SUPPORT_APP_SECRET in the app server environment.');
    }
  }

  /** The endpoint's JSON. Whatever goes wrong there, the window gets our own sentence. */
  async function ask(url: string, failure: string, init: RequestInit): Promise<unknown> {
    try {
      // The secret is spread in last, so no header from a caller can replace it.
      const answer = await deps.http(url, {
        ...init,
        headers: { ...init.headers, 'X-Dovra-Support-Secret': supportAppSecret },
        signal: AbortSignal.timeout(timeoutMs),
      });
      if (answer.ok) return safeJson(await answer.text());
    } catch {
      // Answered below.
    }
    // Reached after a thrown error, a timeout and an answer that isn't ok. It stands outside the
    // try, whose catch would swallow the refusal.
    return refuse(502, failure);
  }
}

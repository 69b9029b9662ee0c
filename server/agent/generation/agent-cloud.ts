import type { Request } from 'express';
import { readSessionToken } from '../../auth/tokens.ts';
import type { Settings } from '../../base/settings.ts';
import { type JsonObject, recordOf, safeJson, toText } from '../../base/values.ts';

export type AgentCloud = ReturnType<typeof createAgentCloud>;

/** The cloud answered, but not with what was asked for. */
class AgentCloudError extends Error {
  readonly status = 502;
  constructor(
    message: string,
    readonly upstreamStatus: number,
  ) {
    super(message);
  }
}

const endpoints = {
  draft: { path: '/agent/draft', timeoutMs: 25_000, failure: 'Ondi is temporarily unavailable' },
  'voice-preview': {
    path: '/agent/voice-preview',
    timeoutMs: 20_000,
    failure: 'Ondi preview is temporarily unavailable',
  },
} as const;

/** The cloud model that writes drafts. Its endpoints stand beside the support chat's. */
export function createAgentCloud(deps: {
  http: typeof fetch;
  settings: Pick<Settings, 'supportApiUrl' | 'supportAppSecret'>;
}) {
  const { supportApiUrl, supportAppSecret } = deps.settings;

  return {
    async ask(endpoint: keyof typeof endpoints, request: Request, body: object): Promise<JsonObject> {
      const { path, timeoutMs, failure } = endpoints[endpoint];
      const address = supportApiUrl.replace(/\/support\/chat$/, path);
      if (!keepsSecrets(address)) throw new Error('The address of the Ondi engine must begin with https');
      const answer = await deps.http(address, {
        method: 'POST',
        headers: {
          'Content-Type': 'application/json',
          ...(supportAppSecret ? { 'X-Dovra-Support-Secret': supportAppSecret } : {}),
          Authorization: `Bearer ${readSessionToken(request)}`,
        },
        body: JSON.stringify(body),
        // The secret and the session would travel along.
        redirect: 'error',
        signal: AbortSignal.timeout(timeoutMs),
      });
      const result = recordOf(safeJson(await answer.text()));
      if (!answer.ok) throw new AgentCloudError(toText(result.error) || failure, answer.status);
      return result;
    },
  };
}

/** Nobody on the way can read along, or there is no way. */
function keepsSecrets(address: string): boolean {
  const { protocol, hostname } = new URL(address);
  return protocol === 'https:' || ['localhost', '127.0.0.1', '[::1]'].includes(hostname);
}

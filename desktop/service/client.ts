import type { Configuration } from '../configuration.ts';

export interface ServiceAnswer {
  ok: boolean;
  status: number;
  /** The JSON answer; an empty object when it can't be read. */
  body: Record<string, unknown>;
}

/** The shell's own calls to the service, which prove themselves with the internal token. */
export interface ServiceClient {
  post(path: string, body: object): Promise<ServiceAnswer>;
}

export function createServiceClient(
  { appUrl, internalApiToken }: Pick<Configuration, 'appUrl' | 'internalApiToken'>,
  http: typeof fetch,
): ServiceClient {
  return {
    async post(path, body) {
      const response = await http(new URL(path, appUrl), {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', 'x-dovra-internal-token': internalApiToken },
        body: JSON.stringify(body),
      });
      const answer = (await response.json().catch(() => null)) as Record<string, unknown> | null;
      return { ok: response.ok, status: response.status, body: answer ?? {} };
    },
  };
}

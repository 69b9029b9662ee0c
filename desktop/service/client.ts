import type { Configuration } from '../configuration.ts';

export interface ServiceAnswer {
  ok: boolean;
  status: number;
  /** The JSON answer; an empty object when it can't be read. */
  body: Record<string, unknown>;
}

/** The shell's own calls to the service, which prove themselves with the internal token. */
export interface ServiceClient {
  get(path: string): Promise<ServiceAnswer>;
  post(path: string, body: object): Promise<ServiceAnswer>;
}

export function createServiceClient(
  { appUrl, internalApiToken }: Pick<Configuration, 'appUrl' | 'internalApiToken'>,
  http: typeof fetch,
): ServiceClient {
  const headers = { 'Content-Type': 'application/json', 'x-dovra-internal-token': internalApiToken };
  const call = async (path: string, request: RequestInit): Promise<ServiceAnswer> => {
    const response = await http(new URL(path, appUrl), { ...request, headers });
    const answer = (await response.json().catch(() => null)) as Record<string, unknown> | null;
    return { ok: response.ok, status: response.status, body: answer ?? {} };
  };
  return {
    get: (path) => call(path, { method: 'GET' }),
    post: (path, body) => call(path, { method: 'POST', body: JSON.stringify(body) }),
  };
}

/** The service's own words about a failure, or else the status. */
export function failureOf({ status, body }: ServiceAnswer, what: string): string {
  return typeof body.error === 'string' && body.error ? body.error : `${what} HTTP ${status}`;
}

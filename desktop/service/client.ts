import { SESSION_HEADER } from '../../shared/fansly/partitions.ts';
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
  /**
   * `session` names the creator's Fansly session in which the contents were read. The service refuses them (404) once it
   * holds another agency's workspace, whose creators may go by the same ids.
   */
  post(path: string, body: object, session?: string): Promise<ServiceAnswer>;
}

export function createServiceClient(
  { appUrl, internalApiToken }: Pick<Configuration, 'appUrl' | 'internalApiToken'>,
  http: typeof fetch,
  isThere: () => boolean = () => true,
): ServiceClient {
  const call = async (path: string, request: RequestInit, session?: string): Promise<ServiceAnswer> => {
    if (!isThere()) throw new Error('The service has ended');
    const headers = {
      'Content-Type': 'application/json',
      'x-dovra-internal-token': internalApiToken,
      ...(session && { [SESSION_HEADER]: session }),
    };
    const response = await http(new URL(path, appUrl), { ...request, headers });
    const answer = (await response.json().catch(() => null)) as Record<string, unknown> | null;
    return { ok: response.ok, status: response.status, body: answer ?? {} };
  };
  return {
    get: (path) => call(path, { method: 'GET' }),
    post: (path, body, session) => call(path, { method: 'POST', body: JSON.stringify(body) }, session),
  };
}

/** The service's own words about a failure, or else the status. */
export function failureOf({ status, body }: ServiceAnswer, what: string): string {
  return typeof body.error === 'string' && body.error ? body.error : `${what} HTTP ${status}`;
}

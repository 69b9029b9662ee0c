import type { Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import type { Log } from '../../base/log.ts';
import { isReservedAddress } from '../../base/outside-http.ts';
import { type JsonObject, isRecord, safeJson, toText } from '../../base/values.ts';
import { departing, tellPieces, watchMovement } from './transfer-watch.ts';

/** Who somebody is, in the words of the cloud account service. */
export interface CloudIdentity {
  user: JsonObject;
  agency: JsonObject;
  expiresAt?: unknown;
}

export interface CloudRefusal {
  ok: false;
  /** The cloud gave no answer that counts. It may do so later, so nothing may be taken away because of it. */
  unavailable: boolean;
  status?: number;
  code?: string | null;
  error?: string;
  fields?: JsonObject | null;
}

export type CloudAccountResult = { ok: true; payload: CloudIdentity; token: string } | CloudRefusal;

export interface CloudRegistration {
  email: string;
  password: string;
  displayName: string;
  agencyName: string;
  preferredLanguage: string;
  termsAccepted: boolean;
  termsVersion: string;
}

export interface CloudAnswer {
  status: number;
  /** The status lies from 200 to 299. */
  ok: boolean;
  headers: Headers;
  text: string;
  /** The parsed text; an empty object when it is no JSON. */
  body: JsonObject;
}

export interface CloudRequest {
  /** Signs the call in with this session. */
  token?: string;
  /** Sent as JSON. */
  json?: unknown;
  /** A body that is JSON already. */
  body?: Blob;
  /** How much of `body` has left. */
  onSent?: (bytes: number) => void;
  /** Gives the call up. */
  signal?: AbortSignal;
  /** For how long nothing may move. A call that moves may take as long as it needs. */
  timeoutMs: number;
}

export type CloudAccountClient = ReturnType<typeof createCloudAccountClient>;

/**
 * Speaks to the cloud account service, the authority for identities. A refusal (`unavailable` false) ends a session,
 * an outage keeps it, so the two are never mixed up.
 */
export function createCloudAccountClient(deps: {
  http: typeof fetch;
  baseUrl: string;
  clock: Clock;
  log: Log;
}) {
  const { http, baseUrl, clock, log } = deps;
  /** How far the cloud's clock is ahead of the steady one, as its last answer told. */
  let aheadMs: number | undefined;

  /** Sends one request and hands the open answer to `read`; the time-out counts in both. Throws on a network failure. */
  async function exchange<T>(
    method: string,
    path: string,
    { token, json, body, onSent, signal, timeoutMs }: CloudRequest,
    read: (answer: Response) => Promise<T>,
  ): Promise<T> {
    const hasBody = json !== undefined || body !== undefined;
    const abort = new AbortController();
    const movement = watchMovement(clock, timeoutMs, () =>
      abort.abort(new Error(`Dovra Cloud gave no answer within ${timeoutMs / 1000} s`)),
    );
    try {
      const call: RequestInit & { duplex: 'half' } = {
        method,
        headers: {
          ...(hasBody ? { 'content-type': 'application/json' } : {}),
          // Without its length a stream would be sent in a form that not every server takes.
          ...(body ? { 'content-length': String(body.size) } : {}),
          ...(token ? { cookie: `crm_session=${encodeURIComponent(token)}` } : {}),
        },
        body: body
          ? departing(body, clock, movement, onSent)
          : json === undefined
            ? undefined
            : JSON.stringify(json),
        duplex: 'half',
        signal: signal ? AbortSignal.any([signal, abort.signal]) : abort.signal,
      };
      const answer = await http(`${baseUrl}${path}`, call);
      movement.moved();
      const answeredAt = Date.parse(answer.headers.get('date') ?? '');
      if (answeredAt) aheadMs = answeredAt - clock.steady();
      return await read(new Response(answer.body && tellPieces(answer.body, movement.moved), answer));
    } catch (error) {
      // The runtime's own words for a failed connection tell a user nothing.
      if (!(error instanceof TypeError)) throw error;
      throw new Error('Dovra Cloud could not be reached. Please try again.', { cause: error });
    } finally {
      movement.end();
    }
  }

  /** Any call to the service. Throws on a network failure or time-out alone; every status is an answer. */
  const request = (method: string, path: string, options: CloudRequest): Promise<CloudAnswer> =>
    exchange(method, path, options, async (answer) => {
      const text = await answer.text();
      const { status, ok, headers } = answer;
      return { status, ok, headers, text, body: safeJson(text) as JsonObject };
    });

  async function authenticateWithCloud(
    email: string,
    password: string,
    mfaCode = '',
  ): Promise<CloudAccountResult> {
    if (!email || !password) return { ok: false, unavailable: false };
    try {
      const answer = await request('POST', '/login', {
        json: { email, password, mfaCode },
        timeoutMs: 8000,
      });
      if (!answer.ok) {
        const unavailable = answer.status >= 500;
        return refusal(
          answer,
          unavailable ? 'Dovra Cloud is temporarily unavailable' : 'Wrong email or password',
        );
      }
      return (
        signedIn(answer, cloudSessionToken(answer)) ?? {
          ok: false,
          unavailable: true,
          error: 'Cloud login returned an incomplete session',
        }
      );
    } catch (error) {
      log.warn(`Cloud login unavailable: ${errorMessage(error)}`);
      return { ok: false, unavailable: true, error: errorMessage(error) };
    }
  }

  /** Asks whether a session still stands, and whose it is. */
  async function restoreCloudSession(token: string): Promise<CloudAccountResult> {
    if (!token) return { ok: false, unavailable: false, status: 401 };
    try {
      const answer = await request('GET', '/me', { token, timeoutMs: 8000 });
      if (!answer.ok) {
        // Too many requests or a slow one say nothing about the session.
        const { unavailable, ...rest } = refusal(answer, 'Cloud session is no longer active');
        return { ...rest, unavailable: unavailable || answer.status === 429 || answer.status === 408 };
      }
      return (
        signedIn(answer, token) ?? {
          ok: false,
          unavailable: true,
          status: 503,
          error: 'Cloud session returned an incomplete identity',
        }
      );
    } catch (error) {
      log.warn(`Cloud session restore unavailable: ${errorMessage(error)}`);
      return { ok: false, unavailable: true, status: 503, error: errorMessage(error) };
    }
  }

  async function registerWithCloud(input: CloudRegistration): Promise<CloudAccountResult> {
    const unavailable = (error: string): CloudRefusal => ({
      ok: false,
      unavailable: true,
      status: 503,
      error,
    });
    try {
      const answer = await request('POST', '/register', { json: input, timeoutMs: 15_000 });
      if (!answer.ok) return refusal(answer, 'Cloud registration failed');
      return (
        signedIn(answer, cloudSessionToken(answer)) ??
        unavailable('Cloud registration returned an incomplete session')
      );
    } catch {
      return unavailable('Cloud registration is temporarily unavailable');
    }
  }

  /** Changes the account's own data. A refusal is thrown with the answer's `status`, a network failure without one. */
  async function patchCloudAccount(
    token: string,
    path: 'profile' | 'language',
    json: object,
  ): Promise<JsonObject> {
    const answer = await request('PATCH', `/${path}`, { token, json, timeoutMs: 8000 });
    if (answer.ok) return answer.body;
    throw new CloudAccountError(
      toText(answer.body.error) || `Cloud account update failed (${answer.status})`,
      answer.status,
    );
  }

  return {
    /** An address has been set. */
    isConfigured: !isReservedAddress(baseUrl),
    /** The cloud's time to a second or so, which is the same on all machines. Their own until it has told any. */
    millis: () => (aheadMs === undefined ? clock.millis() : Math.round(clock.steady() + aheadMs)),
    exchange,
    request,
    authenticateWithCloud,
    restoreCloudSession,
    registerWithCloud,
    patchCloudAccount,
  };
}

export class CloudAccountError extends Error {
  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message);
  }
}

/** The session token that an answer sets, empty when it sets none. */
function cloudSessionToken(answer: { headers: Headers }): string {
  for (const cookie of answer.headers.getSetCookie()) {
    const value = /(?:^|;\s*)crm_session=([^;]*)/.exec(cookie)?.[1];
    if (value === undefined) continue;
    try {
      return decodeURIComponent(value);
    } catch {
      return '';
    }
  }
  return '';
}

function refusal({ status, body }: CloudAnswer, fallback: string): CloudRefusal {
  return {
    ok: false,
    unavailable: status >= 500,
    status,
    code: toText(body.code) || null,
    error: toText(body.error) || fallback,
    fields: isRecord(body.fields) ? body.fields : null,
  };
}

/** An identity without an address or a workspace would be stored as a row that strangers share, so it counts as none. */
function signedIn({ body }: CloudAnswer, token: string): CloudAccountResult | null {
  const { authenticated, user, agency, expiresAt } = body;
  if (authenticated !== true || !token || !isRecord(user) || !isRecord(agency)) return null;
  if (!toText(user.email).trim() || !(toText(agency.slug).trim() || toText(agency.id).trim())) return null;
  return { ok: true, payload: { user, agency, expiresAt }, token };
}

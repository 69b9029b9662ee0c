/**
 * The one way to Fansly's web API. Fansly must never see more from a page than a busy person would cause: one request
 * at a time, starts 1.5 s apart, urgent ones first, and silence for as long as Fansly asks for it (HTTP 429).
 *
 *     const groups = await gateway.fetchFanslyResponse(`${site.apiOrigin}/api/v1/messaging/groups?ngsw-bypass=true`);
 */
import type { PageContext } from '../context.ts';
import { createAnswerFeed, type AnswerListener } from './answer-feed.ts';
import { createApiHeaders } from './api-headers.ts';
import { createRateLimit } from './rate-limit.ts';
import { createRequestQueue } from './request-queue.ts';
import { readEnvelope } from './envelope.ts';

export interface FanslyRequestOptions extends Omit<RequestInit, 'priority' | 'window'> {
  /** `interactive` goes ahead of everything, `idle` after it. Without one a request is background work. */
  dovraPriority?: RequestPriority;
  /** From the start of the request until its headers are here: 1 to 60 s, 20 s without a value. */
  dovraTimeoutMs?: number;
  /** Called when the request's turn has come, just before it leaves. It doesn't leave when this throws. */
  dovraOnLeaving?: () => void;
}

export type RequestPriority = 'interactive' | 'idle' | number;

/** What those who read Fansly's API on behalf of others hand through. */
export interface RequestOptions {
  priority?: RequestPriority;
}

export interface Gateway {
  /**
   * Queues a request and answers the response once its headers are here; its body must arrive within another 60 s.
   * An error status is no failure. Fails with `FANSLY_RATE_LIMITED`, an abort or a network error.
   */
  dovraFanslyFetch(address: string, options?: FanslyRequestOptions): Promise<Response>;
  /** Reads one envelope and answers its `response`. Fails with Fansly's own words when there is none. */
  fetchFanslyResponse(
    address: string,
    headers?: Record<string, string>,
    timeoutMs?: number,
    options?: RequestOptions,
  ): Promise<unknown>;
  /** The same for an answer that must be a list. */
  fetchFanslyJson(address: string, headers?: Record<string, string>): Promise<unknown[]>;
  /** The headers of the signed-in session. Without `authorization` nobody is signed in. */
  readFanslyApiHeaders(): Record<string, string>;
  /** Whether the headers of a signed-in session are known. */
  hasAuthorization(): boolean;
  /** What the shell caught of the page's own requests. */
  rememberFanslyApiHeaders(headers: unknown): void;
  /** Whether Fansly has asked for silence, and it still lasts. */
  isCoolingDown(): boolean;
  /**
   * Whether work that nobody has asked for may begin. Right after a load it waits a moment for the page's own requests,
   * and with them for the headers that sign ours.
   */
  isReadyForOwnWork(): boolean;
  /** Hears every JSON answer to the gateway's own requests. */
  onAnswer(listener: AnswerListener): void;
}

const FIRST_REQUESTS_MS = 1_000;

type GatewayNeeds = Pick<PageContext, 'clock' | 'storage' | 'fetch' | 'site' | 'log'>;

export function createGateway({ clock, storage, fetch, site, log }: GatewayNeeds): Gateway {
  const loadedAt = clock.millis();
  const rateLimit = createRateLimit({ clock, storage: storage.local, log });
  const headers = createApiHeaders(storage.local);
  const answers = createAnswerFeed();
  const queue = createRequestQueue({
    clock,
    rateLimit,
    async send(address, options) {
      const response = await fetch(address, options);
      rateLimit.noteFanslyRateLimitResponse(response, address);
      answers.hear(address, response);
      return response;
    },
  });

  const fetchFanslyResponse: Gateway['fetchFanslyResponse'] = async (
    address,
    given = headers.readFanslyApiHeaders(),
    timeoutMs = 12_000,
    { priority } = {},
  ) => {
    const response = await queue.dovraFanslyFetch(address, {
      credentials: 'include',
      cache: 'no-store',
      headers: given,
      dovraTimeoutMs: timeoutMs,
      ...(priority !== undefined && { dovraPriority: priority }),
    });
    return readEnvelope(response);
  };

  return {
    ...headers,
    async dovraFanslyFetch(address, options) {
      if (new URL(address).origin !== site.apiOrigin)
        throw new Error(`Not an address of the API: ${address}`);
      return queue.dovraFanslyFetch(address, options);
    },
    fetchFanslyResponse,
    async fetchFanslyJson(address, given) {
      const response = await fetchFanslyResponse(address, given);
      if (!Array.isArray(response)) throw new Error('Fansly returned an unexpected response');
      return response as unknown[];
    },
    isCoolingDown: () => rateLimit.isCoolingDown(),
    isReadyForOwnWork() {
      const isSettled = headers.hasCaughtHeaders() || clock.millis() - loadedAt >= FIRST_REQUESTS_MS;
      return isSettled && headers.hasAuthorization() && !rateLimit.isCoolingDown();
    },
    onAnswer: answers.onAnswer,
  };
}

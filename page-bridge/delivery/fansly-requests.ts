/** What deliveries ask of Fansly's API. Reads never fail: what can't be read counts as not there. */
import { recordOf, type FanslyRecord } from '../../shared/fansly/records.ts';
import type { PageContext } from '../context.ts';
import type { Gateway, RequestOptions } from '../gateway/gateway.ts';
import { recordsOf } from './fansly-answers.ts';

export interface PostResult {
  /**
   * Stricter than the HTTP status: a 200 whose body lacks `success: true` still counts as not ok.
   */
  ok: boolean;
  status: number;
  /** The parsed answer, or null. */
  payload: FanslyRecord | null;
}

export interface PostOptions extends RequestOptions {
  timeoutMs?: number;
  /** Keeps the request from leaving. Once it has left, its answer is waited for. */
  signal?: AbortSignal;
  /** Called when the request leaves. */
  onLeaving?: () => void;
}

export interface FanslyRequests {
  /**
   * Unlike the reads below, a post rejects when its request does or when `signal` keeps it from
   * leaving, so callers must expect an exception besides a result.
   */
  postFanslyJson(path: string, body: unknown, options?: PostOptions): Promise<PostResult>;
  fetchAccountMediaRow(accountMediaId: string, options?: RequestOptions): Promise<FanslyRecord | null>;
  /** The chat's newest messages with their media; null when they can't be read. */
  readMessages(
    groupId: string,
    options?: RequestOptions & { limit?: number; timeoutMs?: number },
  ): Promise<ChatMessages | null>;
}

export interface ChatMessages {
  messages: FanslyRecord[];
  accountMedia: FanslyRecord[];
  accountMediaBundles: FanslyRecord[];
}

type RequestNeeds = Pick<PageContext, 'site'> & {
  gateway: Pick<Gateway, 'dovraFanslyFetch' | 'fetchFanslyResponse' | 'readFanslyApiHeaders'>;
};

export function createFanslyRequests({ site, gateway }: RequestNeeds): FanslyRequests {
  // The bypass parameter makes Angular's service worker let the request through. It joins an
  // existing query with `&`, as in `/message?groupId=…`, and starts one with `?` on a bare path
  // such as `/account/media`.
  const address = (path: string) =>
    `${site.apiOrigin}/api/v1${path}${path.includes('?') ? '&' : '?'}ngsw-bypass=true`;
  const read = (path: string, timeoutMs: number, options: RequestOptions) =>
    gateway.fetchFanslyResponse(address(path), undefined, timeoutMs, options).catch(() => null);

  return {
    async postFanslyJson(path, body, { priority, timeoutMs = 20_000, signal, onLeaving } = {}) {
      const response = await gateway.dovraFanslyFetch(address(path), {
        method: 'POST',
        credentials: 'include',
        headers: { ...gateway.readFanslyApiHeaders(), 'Content-Type': 'application/json' },
        body: JSON.stringify(body),
        dovraTimeoutMs: timeoutMs,
        // The signal is checked first, so that `onLeaving` isn't called for a request that an
        // abort has stopped. Throwing here is what holds it back.
        dovraOnLeaving() {
          signal?.throwIfAborted();
          onLeaving?.();
        },
        ...(priority !== undefined && { dovraPriority: priority }),
      });
      // An unreadable body becomes null but the status is kept, since `fateOfPost` needs both: a
      // 502 without JSON is `unknown`, a 400 without JSON is `refused`.
      const payload = (await response.json().catch(() => null)) as FanslyRecord | null;
      return { ok: response.ok && payload?.success === true, status: response.status, payload };
    },

    async fetchAccountMediaRow(accountMediaId, options = {}) {
      // An empty id is answered without a request.
      if (!accountMediaId) return null;
      const rows = await read(`/account/media?ids=${encodeURIComponent(accountMediaId)}`, 20_000, options);
      return recordsOf(rows)[0] ?? null;
    },

    async readMessages(groupId, { limit = 30, timeoutMs = 8_000, ...options } = {}) {
      const path = `/message?groupId=${encodeURIComponent(groupId)}&limit=${limit}`;
      const response = await read(path, timeoutMs, options);
      // Null must stay distinct from empty lists: `sendOndiActionToFansly` sends nothing when the
      // chat couldn't be read, but may write into an empty one.
      if (!response) return null;
      const { messages, accountMedia, accountMediaBundles } = recordOf(response);
      return {
        messages: recordsOf(messages),
        accountMedia: recordsOf(accountMedia),
        accountMediaBundles: recordsOf(accountMediaBundles),
      };
    },
  };
}

import { recordOf } from '../../shared/fansly/records.ts';
import type { PageContext } from '../context.ts';
import type { Gateway } from '../gateway/gateway.ts';
import type { IngestVaultApi } from './feed.ts';

export interface ReadFailure {
  url: string;
  status?: number;
  error?: unknown;
}

/** How a reading went so far. */
export interface Reading {
  failures: ReadFailure[];
  answers: number;
  /** Something was answered at none of its addresses. */
  hasGap: boolean;
  /** Nobody waits for any of it. */
  isForLater?: boolean;
}

/** Answers with the first address that works, and keeps what it tells. Null without one. */
export type Read = (...paths: string[]) => Promise<unknown>;

/** The albums and what was uploaded of late: who presses "Sync vault" waits for these. */
const FIRST_ANSWERS = 3;
/** Before what the page asks by itself, after the messages that people send. */
const AWAITED = 10;

interface ReadNeeds extends Pick<PageContext, 'site'> {
  gateway: Pick<Gateway, 'dovraFanslyFetch' | 'readFanslyApiHeaders'>;
  ingestVaultApi: IngestVaultApi;
}

export const createVaultRead =
  ({ site, gateway, ingestVaultApi }: ReadNeeds) =>
  (reading: Reading): Read => {
    const { failures } = reading;
    const headers = gateway.readFanslyApiHeaders();
    return async (...paths) => {
      for (const path of paths) {
        const url = `${site.apiOrigin}/api/v1${path}`;
        const isAwaited = !reading.isForLater && reading.answers < FIRST_ANSWERS;
        try {
          const response = await gateway.dovraFanslyFetch(url, {
            headers,
            credentials: 'include',
            cache: 'no-store',
            dovraPriority: isAwaited ? AWAITED : 'idle',
            dovraTimeoutMs: 10_000,
          });
          const { status } = response;
          if (!response.ok) {
            failures.push({ url, status });
            continue;
          }
          const answer = recordOf(await response.json());
          if (answer.success && answer.response) {
            reading.answers += 1;
            ingestVaultApi(new URL(url), answer);
            return answer.response;
          }
          failures.push({ url, status, error: answer.error || 'invalid_response' });
        } catch (error) {
          failures.push({ url, error: (error as Error).message || 'fetch_failed' });
        }
      }
      reading.hasGap = true;
      return null;
    };
  };

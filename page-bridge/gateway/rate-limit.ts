import type { PageContext } from '../context.ts';

const DOVRA_FANSLY_MIN_BACKOFF_MS = 60_000;
const DOVRA_FANSLY_MAX_BACKOFF_MS = 1_800_000;
const DOVRA_FANSLY_BACKOFF_STORAGE_KEY = 'dovraFanslyRateLimitState';
const MAX_HITS = 6;

/** The pause that Fansly asks for with HTTP 429. It is stored, since a reload is no reason to ask again. */
export interface RateLimit {
  isCoolingDown(): boolean;
  fanslyRateLimitError(): FanslyRateLimitError;
  /** True when the response was a 429. */
  noteFanslyRateLimitResponse(response: Response, address: string): boolean;
}

export class FanslyRateLimitError extends Error {
  override name = 'FanslyRateLimitError';
  readonly code = 'FANSLY_RATE_LIMITED';
  constructor(readonly retryAfterMs: number) {
    super(`fansly_rate_limited_retry_after_${Math.max(1, Math.ceil(retryAfterMs / 1000))}s`);
  }
}

interface PauseState {
  until: number;
  hits: number;
  lastHitAt: number;
}

export function createRateLimit({
  clock,
  storage,
  log,
}: {
  clock: PageContext['clock'];
  storage: Storage;
  log: PageContext['log'];
}): RateLimit {
  let pause = readPause(storage);
  const remaining = () => Math.max(0, pause.until - clock.millis());

  function noteFanslyRateLimitResponse(response: Response, address: string) {
    if (response.status !== 429) return false;
    const now = clock.millis();
    const hits = now - pause.lastHitAt > DOVRA_FANSLY_MAX_BACKOFF_MS ? 1 : pause.hits + 1;
    const doubling = DOVRA_FANSLY_MIN_BACKOFF_MS * 2 ** Math.min(MAX_HITS - 1, hits - 1);
    const cooldown = Math.max(
      fanslyRetryAfterMs(response, now),
      Math.min(DOVRA_FANSLY_MAX_BACKOFF_MS, doubling),
    );
    pause = { until: Math.max(pause.until, now + cooldown), hits, lastHitAt: now };
    try {
      storage.setItem(DOVRA_FANSLY_BACKOFF_STORAGE_KEY, JSON.stringify(pause));
    } catch {
      // The pause then holds for this page alone.
    }
    log(`Requests are paused for ${remaining()} ms after ${address.split('?')[0]}`);
    return true;
  }

  return {
    isCoolingDown: () => remaining() > 0,
    fanslyRateLimitError: () => new FanslyRateLimitError(remaining()),
    noteFanslyRateLimitResponse,
  };
}

/** The wait that the header `Retry-After` asks for, in seconds or as a date. */
function fanslyRetryAfterMs(response: Response, now: number): number {
  const value = response.headers.get('retry-after')?.trim();
  if (!value) return 0;
  const seconds = Number(value);
  if (seconds >= 0) return Number.isFinite(seconds) ? Math.ceil(seconds * 1000) : 0;
  return Math.max(0, Date.parse(value) - now) || 0;
}

function readPause(storage: Storage): PauseState {
  let stored = null as Partial<Record<keyof PauseState, unknown>> | null;
  try {
    stored = JSON.parse(storage.getItem(DOVRA_FANSLY_BACKOFF_STORAGE_KEY) ?? 'null') as typeof stored;
  } catch {
    // An unreadable pause is none.
  }
  const count = (value: unknown) => Math.max(0, Number(value) || 0);
  return {
    until: count(stored?.until),
    hits: Math.min(MAX_HITS, count(stored?.hits)),
    lastHitAt: count(stored?.lastHitAt),
  };
}

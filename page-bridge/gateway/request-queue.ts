import { sleepMs, type PageContext } from '../context.ts';
import type { FanslyRequestOptions, RequestPriority } from './gateway.ts';
import type { RateLimit } from './rate-limit.ts';

const DOVRA_FANSLY_REQUEST_GAP_MS = 1_500;
const NAMED = { interactive: 100, idle: -1 };
const BODY_DEADLINE_MS = 60_000;
/** A page may always find something to read in the background. Idle requests that have waited this long are part of it. */
const IDLE_MS = 30_000;

interface Entry {
  priority: number;
  since: number;
  run(): Promise<void>;
}

interface QueueNeeds {
  clock: PageContext['clock'];
  rateLimit: Pick<RateLimit, 'isCoolingDown' | 'fanslyRateLimitError'>;
  send: (address: string, options: RequestInit) => Promise<Response>;
}

export function createRequestQueue({ clock, rateLimit, send }: QueueNeeds) {
  const entries: Entry[] = [];
  let running = false;
  /** Settles when the next request may start. */
  let gap = Promise.resolve();
  /** The idle request that is under way. */
  let idle: AbortController | null = null;

  function dovraFanslyFetch(address: string, options: FanslyRequestOptions = {}): Promise<Response> {
    const { dovraPriority, dovraTimeoutMs, dovraOnLeaving, ...request } = options;
    const priority = priorityOf(dovraPriority);
    const ask = (init: RequestInit) => start(address, init, deadlineOf(dovraTimeoutMs), dovraOnLeaving);
    return new Promise((resolve, reject) => {
      const run = () =>
        (priority < 0 ? askIdly(ask, request, again) : ask(request)).then(
          (response) => void (response && resolve(response)),
          reject,
        );
      const since = clock.millis();
      const again = () => void entries.push({ priority, since, run });
      again();
      // Fansly may take seconds for what nobody waits for.
      if (priority > 0) idle?.abort();
      void pumpDovraFanslyRequestQueue();
    });
  }

  /** Gives way to what a person waits for, and then comes once more. */
  async function askIdly(
    ask: (init: RequestInit) => Promise<Response>,
    request: RequestInit,
    again: () => void,
  ): Promise<Response | null> {
    const way = (idle = new AbortController());
    const signal = request.signal ? AbortSignal.any([request.signal, way.signal]) : way.signal;
    try {
      return await ask({ ...request, signal });
    } catch (error) {
      if (!way.signal.aborted) throw error;
      again();
      return null;
    } finally {
      idle = null;
    }
  }

  async function pumpDovraFanslyRequestQueue() {
    if (running) return;
    running = true;
    while (entries.length > 0) {
      // Chosen after the wait, so that what has become urgent meanwhile goes first.
      if (!rateLimit.isCoolingDown()) await gap;
      await takeMostUrgent(entries, clock.millis()).run();
    }
    running = false;
  }

  async function start(address: string, request: RequestInit, deadlineMs: number, onLeaving?: () => void) {
    if (rateLimit.isCoolingDown()) throw rateLimit.fanslyRateLimitError();
    request.signal?.throwIfAborted();
    onLeaving?.();
    gap = sleepMs(clock, DOVRA_FANSLY_REQUEST_GAP_MS);

    const deadline = new AbortController();
    const expire = (part: string) => () =>
      deadline.abort(new DOMException(`Fansly's ${part} took too long`, 'AbortError'));
    const signal = request.signal ? AbortSignal.any([request.signal, deadline.signal]) : deadline.signal;
    const timer = clock.after(deadlineMs, expire('answer'));
    try {
      const response = await send(address, { ...request, signal });
      // The caller reads the body while the next request runs. A body that has arrived can't be aborted any more.
      clock.after(BODY_DEADLINE_MS, expire('body'));
      return response;
    } finally {
      timer.cancel();
    }
  }

  return { dovraFanslyFetch };
}

/** Among equals the one that has waited longest. */
function takeMostUrgent(entries: Entry[], now: number): Entry {
  const urgency = ({ priority, since }: Entry) => (priority < 0 && now - since >= IDLE_MS ? 0 : priority);
  const highest = Math.max(...entries.map(urgency));
  const index = entries.findIndex((entry) => urgency(entry) === highest);
  return entries.splice(index, 1)[0]!;
}

const priorityOf = (priority: RequestPriority = 0) =>
  typeof priority === 'string' ? NAMED[priority] : Math.max(0, priority || 0);

const deadlineOf = (timeoutMs?: number) => Math.min(60_000, Math.max(1_000, timeoutMs || 20_000));

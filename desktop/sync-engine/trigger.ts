import type { Clock } from '../../shared/clock.ts';
import type { Rounds } from './rounds.ts';

/** Who waits behind a pending or busy sync gets one more after it. */
const REPEAT_MS = 10_000;

export interface SyncTrigger {
  /** Asks for a sync of all creators. Requests that come together share one. */
  triggerBackgroundSync: (delayMs?: number) => void;
  /** Until then nobody is heard. */
  start(): void;
  stop(): void;
}

export function createSyncTrigger(
  { syncAllCreators }: Pick<Rounds, 'syncAllCreators'>,
  clock: Pick<Clock, 'after'>,
): SyncTrigger {
  let isPending = false;
  let isQueued = false;
  let isRunning = false;

  async function run() {
    isPending = false;
    const { busy } = await syncAllCreators({ reason: 'requested' });
    isQueued ||= busy === true;
    if (!isQueued) return;
    isQueued = false;
    triggerBackgroundSync(REPEAT_MS);
  }

  function triggerBackgroundSync(delayMs = 2_500) {
    if (isPending) isQueued = true;
    if (isPending || !isRunning) return;
    isPending = true;
    clock.after(delayMs, () => {
      if (isRunning) void run();
    });
  }

  return {
    triggerBackgroundSync,
    start: () => void (isRunning = true),
    stop: () => void (isRunning = false),
  };
}

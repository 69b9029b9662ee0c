/** When creators are synced: in rounds, or one on request, and always one after the other. */
import type { Clock, Timer } from '../../shared/clock.ts';
import type { CreatorSyncResult, SyncRound, SyncStatus } from '../../shared/desktop-bridge.ts';
import type { CreatorDirectory, SyncCreatorEntry } from '../service/creators.ts';
import type { CreatorSync } from './creator-sync.ts';
import type { Pause } from './pauses.ts';

const DEFAULT_SYNC_INTERVAL_MS = 300_000;
const LEAST_INTERVAL_MS = 60_000;
const BUSY_DELAY_MS = 15_000;

export interface Rounds {
  /** Reads the creators from the service. Where that fails, the earlier ones stay. */
  refreshCreators(): Promise<readonly SyncCreatorEntry[]>;
  syncAllCreators(options?: { reason?: string }): Promise<SyncRound>;
  syncCreatorById(creatorId: number, options?: { reason?: string }): Promise<SyncRound>;
  getStatus(): SyncStatus;
  start(): void;
  /** For good. The creator whose turn it is stays the last one. */
  stop(): void;
}

interface RoundOptions {
  creators: CreatorDirectory;
  syncCreator: CreatorSync['syncCreator'];
  onCreatorResult: (result: CreatorSyncResult, creator: SyncCreatorEntry) => void;
  intervalMs: number;
  pause: Pause;
  clock: Clock;
  log: (message: string) => void;
}

export function createRounds(options: RoundOptions): Rounds {
  const { creators, onCreatorResult, intervalMs, pause, clock, log } = options;
  const lastResults = new Map<number, CreatorSyncResult>();
  let [isRunning, isStopped, isBusy] = [false, false, false];
  let timer: Timer | null = null;
  let lastRun: SyncRound | null = null;

  async function refreshCreators() {
    try {
      await creators.refreshCreators();
    } catch (error) {
      log(`Sync engine cloud creator refresh failed: ${(error as Error).message}`);
    }
    return creators.getCreators();
  }

  async function syncCreator(creator: SyncCreatorEntry, reason: string) {
    const result = await options.syncCreator(creator, reason);
    // The page was closed under it, which says nothing of the creator.
    if (isStopped) return result;
    lastResults.set(creator.id, result);
    try {
      onCreatorResult(result, creator);
    } catch (error) {
      log(`Sync result callback failed creator ${creator.id}: ${(error as Error).message}`);
    }
    return result;
  }

  /** `work` syncs whom it wants, or answers null for a creator that isn't there. */
  async function run(
    reason: string,
    work: (results: CreatorSyncResult[]) => Promise<unknown>,
  ): Promise<SyncRound> {
    if (isBusy) return { ok: false, busy: true, reason, results: [] };
    isBusy = true;
    try {
      const startedAt = clock.now();
      const results: CreatorSyncResult[] = [];
      if ((await work(results)) === null) {
        return { ok: false, busy: false, reason: 'creator_not_found', results };
      }
      const ok = results.every((result) => result.ok);
      const round = { ok, busy: false, reason, startedAt, finishedAt: clock.now(), results };
      lastRun = round;
      return round;
    } finally {
      isBusy = false;
    }
  }

  const syncAllCreators: Rounds['syncAllCreators'] = ({ reason = 'background' } = {}) =>
    run(reason, async (results) => {
      for (const creator of await refreshCreators()) {
        if (isStopped) break;
        results.push(await syncCreator(creator, reason));
        await pause(1_200, 2_800);
      }
    });

  const syncCreatorById: Rounds['syncCreatorById'] = (creatorId, { reason = 'manual' } = {}) =>
    run(reason, async (results) => {
      await refreshCreators();
      const creator = creators.getCreatorById(creatorId);
      return creator && results.push(await syncCreator(creator, reason));
    });

  function scheduleNextRound(delayMs: number) {
    timer?.cancel();
    if (isStopped) return;
    timer = clock.after(delayMs, () => {
      const startedAt = clock.millis();
      void syncAllCreators().then(({ busy }) =>
        scheduleNextRound(busy ? BUSY_DELAY_MS : nextCadenceDelay(intervalMs, startedAt, clock.millis())),
      );
    });
  }

  return {
    refreshCreators,
    syncAllCreators,
    syncCreatorById,
    getStatus: () => ({
      running: isRunning,
      syncing: isBusy,
      lastRun,
      creators: [...lastResults.values()],
    }),
    start() {
      if (isRunning || isStopped) return;
      isRunning = true;
      scheduleNextRound(1_000);
    },
    stop() {
      isStopped = true;
      isRunning = false;
      timer?.cancel();
    },
  };
}

/** Rounds begin one interval apart, however long each one takes. */
function nextCadenceDelay(intervalMs: number, startedAt: number, now: number): number {
  const interval = Math.max(LEAST_INTERVAL_MS, intervalMs || DEFAULT_SYNC_INTERVAL_MS);
  return Math.max(1_000, interval - Math.max(0, now - startedAt));
}

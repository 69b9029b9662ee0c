/**
 * When creators are synced: in rounds, or one on request, and always one after the other. What a person asks for goes
 * first: it waits for the creator at work and no other, and the round in the background goes on after it.
 */
import type { Clock, Timer } from '../../shared/clock.ts';
import type { CreatorSyncResult, SyncRound, SyncStatus } from '../../shared/desktop-bridge.ts';
import type { CreatorDirectory, SyncCreatorEntry } from '../service/creators.ts';
import { isSignedOut, type CreatorSync } from './creator-sync.ts';
import type { Pause } from './pauses.ts';

const DEFAULT_SYNC_INTERVAL_MS = 300_000;
const LEAST_INTERVAL_MS = 60_000;
const BUSY_DELAY_MS = 15_000;
/** The reason of a sync that a person has asked for. */
const PERSONAL = 'manual';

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
  let [isRunning, isStopped] = [false, false];
  /** At most one sync of each kind. The promises never fail. */
  const underWay: Record<'personal' | 'background', Promise<unknown> | null> = {
    personal: null,
    background: null,
  };
  /** The last turn that the background has begun. */
  let turn: Promise<CreatorSyncResult> | null = null;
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

  const isKnownSignedOut = ({ id }: SyncCreatorEntry) => isSignedOut(lastResults.get(id));

  async function syncCreator(creator: SyncCreatorEntry, reason: string) {
    const wasSignedOut = isKnownSignedOut(creator);
    const result = await options.syncCreator(creator, { reason, wasSignedOut });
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

  /** Null when the work has ended before her turn came. */
  async function takeTurn(creator: SyncCreatorEntry, reason: string, roundStartedAt: string) {
    if (reason === PERSONAL) await turn;
    else while (underWay.personal) await underWay.personal;
    if (isStopped) return null;
    if (reason === PERSONAL) return syncCreator(creator, reason);
    // What a person's sync has brought since the round began isn't fetched again.
    const last = lastResults.get(creator.id);
    if (last?.ok && last.startedAt > roundStartedAt) return last;
    return (turn = syncCreator(creator, reason));
  }

  /** `work` syncs whom it wants, or answers null for a creator that isn't there. */
  async function run(
    reason: string,
    work: (results: CreatorSyncResult[], startedAt: string) => Promise<unknown>,
  ): Promise<SyncRound> {
    const kind = reason === PERSONAL ? 'personal' : 'background';
    if (underWay.personal || underWay[kind]) return { ok: false, busy: true, reason, results: [] };
    let end = () => {};
    underWay[kind] = new Promise<void>((resolve) => (end = resolve));
    try {
      const startedAt = clock.now();
      const results: CreatorSyncResult[] = [];
      if ((await work(results, startedAt)) === null) {
        return { ok: false, busy: false, reason: 'creator_not_found', results };
      }
      const ok = results.every((result) => result.ok);
      const round = { ok, busy: false, reason, startedAt, finishedAt: clock.now(), results };
      lastRun = round;
      return round;
    } finally {
      underWay[kind] = null;
      end();
    }
  }

  const syncAllCreators: Rounds['syncAllCreators'] = ({ reason = 'background' } = {}) =>
    run(reason, async (results, startedAt) => {
      for (const creator of await refreshCreators()) {
        const wasSignedOut = isKnownSignedOut(creator);
        const result = await takeTurn(creator, reason, startedAt);
        if (!result) break;
        results.push(result);
        // One look at a sign-in page is no load that has to be spread.
        if (!(wasSignedOut && isSignedOut(result))) await pause(1_200, 2_800);
      }
    });

  const syncCreatorById: Rounds['syncCreatorById'] = (creatorId, { reason = PERSONAL } = {}) =>
    run(reason, async (results, startedAt) => {
      await refreshCreators();
      const creator = creators.getCreatorById(creatorId);
      if (!creator) return null;
      const result = await takeTurn(creator, reason, startedAt);
      return result ? results.push(result) : 0;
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
      syncing: Boolean(underWay.personal ?? underWay.background),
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

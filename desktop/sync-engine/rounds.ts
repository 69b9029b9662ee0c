/**
 * When creators are synced: in rounds, or one on request, and always one after the other. What a person asks for goes
 * first, then a creator whose sign-in is to be tried again: they wait for the creator at work and no other, and the
 * round in the background goes on after them.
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
/** The most urgent first. */
const [ASKED_FOR, SINGLE, EVERYBODY] = [0, 1, 2];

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

interface Request {
  reason: string;
  urgency: number;
  startedAt: string;
  /** Never fails. */
  ended: Promise<void>;
}

export function createRounds(options: RoundOptions): Rounds {
  const { creators, onCreatorResult, intervalMs, pause, clock, log } = options;
  const lastResults = new Map<number, CreatorSyncResult>();
  let [isRunning, isStopped] = [false, false];
  const underWay = new Set<Request>();
  /** The creator at work. */
  let turn: Promise<CreatorSyncResult> | undefined;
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
  async function takeTurn(creator: SyncCreatorEntry, { reason, urgency, startedAt }: Request) {
    const whoIsFirst = () => turn ?? [...underWay].find((other) => other.urgency < urgency)?.ended;
    for (let first = whoIsFirst(); first; first = whoIsFirst()) await first;
    if (isStopped) return null;
    // What another sync has brought meanwhile isn't fetched again.
    const last = lastResults.get(creator.id);
    if (urgency !== ASKED_FOR && last?.ok && last.startedAt > startedAt) return last;
    turn = syncCreator(creator, reason).finally(() => (turn = undefined));
    return turn;
  }

  /** `work` syncs whom it wants, or answers null for a creator that isn't there. */
  async function run(
    reason: string,
    ofBackground: number,
    work: (results: CreatorSyncResult[], request: Request) => Promise<unknown>,
  ): Promise<SyncRound> {
    const urgency = reason === PERSONAL ? ASKED_FOR : ofBackground;
    // A single creator waits for her turn. Another sync of everybody would only repeat what is being done.
    const isRepeated = ({ urgency: other }: Request) => other !== SINGLE && other <= urgency;
    if (urgency !== SINGLE && [...underWay].some(isRepeated)) {
      return { ok: false, busy: true, reason, results: [] };
    }
    let end = () => {};
    const ended = new Promise<void>((resolve) => (end = resolve));
    const startedAt = clock.now();
    const request = { reason, urgency, startedAt, ended };
    underWay.add(request);
    try {
      const results: CreatorSyncResult[] = [];
      if ((await work(results, request)) === null) {
        return { ok: false, busy: false, reason: 'creator_not_found', results };
      }
      const ok = results.every((result) => result.ok);
      const round = { ok, busy: false, reason, startedAt, finishedAt: clock.now(), results };
      lastRun = round;
      return round;
    } finally {
      underWay.delete(request);
      end();
    }
  }

  const syncAllCreators: Rounds['syncAllCreators'] = ({ reason = 'background' } = {}) =>
    run(reason, EVERYBODY, async (results, request) => {
      for (const creator of await refreshCreators()) {
        const wasSignedOut = isKnownSignedOut(creator);
        const result = await takeTurn(creator, request);
        if (!result) break;
        results.push(result);
        // One look at a sign-in page is no load that has to be spread.
        if (!(wasSignedOut && isSignedOut(result))) await pause(1_200, 2_800);
      }
    });

  const syncCreatorById: Rounds['syncCreatorById'] = (creatorId, { reason = PERSONAL } = {}) =>
    run(reason, SINGLE, async (results, request) => {
      await refreshCreators();
      const creator = creators.getCreatorById(creatorId);
      if (!creator) return null;
      const result = await takeTurn(creator, request);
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
      syncing: underWay.size > 0,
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

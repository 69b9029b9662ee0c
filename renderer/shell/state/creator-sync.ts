import { createStore, type StoreApi } from 'zustand/vanilla';
import { every, type Clock, type Timer } from '../../../shared/clock.ts';
import type { DesktopBridge, SyncRound, SyncStatus } from '../../../shared/desktop-bridge.ts';
import type { Workspace } from './workspace.ts';

/** How the creators' revenue sync stands, in the words that the screens show. */
export type SyncState = 'idle' | 'syncing' | 'done' | 'busy' | 'login' | 'issue';

export interface CreatorSync {
  /** While the user's own request is under way, there is nothing more to ask for. */
  state: StoreApi<{ sync: SyncState; isRequested: boolean }>;
  /** Follows the shell's sync and reloads the creators with it, until the function returned is called. */
  follow(): () => void;
  /** The user asks for a sync of one creator, or of all without an id. */
  request(creatorId?: number): Promise<void>;
}

const pollInterval = 15_000;
/** How long the outcome of a requested sync is shown. */
const outcomeTime = 3_500;

export function createCreatorSync(bridge: DesktopBridge, clock: Clock, workspace: Workspace): CreatorSync {
  const state = createStore<{ sync: SyncState; isRequested: boolean }>(() => ({
    sync: 'idle',
    isRequested: false,
  }));
  let clearing: Timer | undefined;

  return {
    state,
    follow() {
      if (!bridge.getCreatorSyncStatus) return () => undefined;
      let stopped = false;
      const poll = async () => {
        const status = await bridge.getCreatorSyncStatus?.().catch(() => null);
        if (stopped) return;
        const sync = syncStateOf(status);
        if (sync) state.setState({ sync });
        await workspace.reloadCreators().catch(() => undefined);
      };
      void poll();
      const polling = every(clock, pollInterval, () => void poll());
      return () => {
        stopped = true;
        polling.cancel();
      };
    },
    async request(creatorId) {
      if (!bridge.requestCreatorSync) return;
      clearing?.cancel();
      state.setState({ sync: 'syncing', isRequested: true });
      let outcome: SyncState = 'issue';
      try {
        const round = await bridge.requestCreatorSync(creatorId);
        await workspace.reloadCreators();
        outcome = outcomeOf(round);
      } catch {
        // What went wrong is told by the outcome.
      }
      state.setState({ sync: outcome, isRequested: false });
      // A missing login stays on screen until the next poll finds it mended.
      if (outcome !== 'login') clearing = clock.after(outcomeTime, () => state.setState({ sync: 'idle' }));
    },
  };
}

function outcomeOf(round: SyncRound): SyncState {
  if (round.busy) return 'busy';
  if (round.ok) return 'done';
  return needsLogin(firstFailure(round) ?? '') ? 'login' : 'issue';
}

/** What the shell's status says, or null when it says nothing new. */
export function syncStateOf(status: SyncStatus | null | undefined): SyncState | null {
  if (status?.syncing) return 'syncing';
  const results = status?.lastRun?.results ?? [];
  if (!results.length) return null;
  const reason = firstFailure(status?.lastRun);
  if (reason === undefined) return 'done';
  if (needsLogin(reason)) return 'login';
  return reason ? 'issue' : null;
}

const firstFailure = (round: SyncRound | null | undefined) => {
  const failed = round?.results?.find((result) => !result.ok);
  return failed && (failed.reason ?? '');
};

const needsLogin = (reason: string) => /login|session|wrong_account/i.test(reason);

import { createStore, type StoreApi } from 'zustand/vanilla';
import type { DesktopBridge, SyncRound, SyncStatus } from '../../../shared/desktop-bridge.ts';
import type { Clock } from '../environment.ts';
import type { Workspace } from './workspace.ts';

/** How the creators' revenue sync stands, in the words that the screens show. */
export type SyncState = 'idle' | 'syncing' | 'done' | 'busy' | 'login' | 'issue';

export interface CreatorSync {
  state: StoreApi<{ sync: SyncState }>;
  /** Follows the shell's sync and reloads the creators with it, until the function returned is called. */
  follow(): () => void;
}

const pollInterval = 15_000;

export function createCreatorSync(bridge: DesktopBridge, clock: Clock, workspace: Workspace): CreatorSync {
  const state = createStore<{ sync: SyncState }>(() => ({ sync: 'idle' }));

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
      const stopPolling = clock.every(pollInterval, () => void poll());
      return () => {
        stopped = true;
        stopPolling();
      };
    },
  };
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

const needsLogin = (reason: string) => /login|session/i.test(reason);

import { createStore, type StoreApi } from 'zustand/vanilla';
import type { AgentMode, CycleDiagnostics } from '../../../shared/agent.ts';
import type { Clock } from '../../../shared/clock.ts';

export const ondiCycleIntervalMs = 30_000;

export const nextCheck = (clock: Clock): string =>
  new Date(clock.millis() + ondiCycleIntervalMs).toISOString();

export type Phase = 'starting' | 'checking' | 'evaluating' | 'sending' | 'idle' | 'degraded' | 'error';

export interface SyncCounts {
  ok: boolean;
  checkedAt: string;
  inboxRowsRead: number;
  groupsChecked: number;
  imported: number;
  needsReply: number;
  durationMs: number;
}

export interface Activity {
  level: 'info' | 'warning' | 'error';
  message: string;
}

/** What the runner is doing for one creator, and how it went. */
export interface OndiRuntimeStatus {
  creatorId: number;
  phase: Phase;
  mode?: AgentMode;
  lastCycleStartedAt: string | null;
  lastCycleCompletedAt: string | null;
  nextCheckAt: string | null;
  lastError: string;
  lastDeliveryAt?: string | null;
  sync: Partial<SyncCounts>;
  diagnostics: Partial<CycleDiagnostics>;
  /** Newest first. */
  activity: (Activity & { id: string; at: string })[];
}

type Patch = Partial<Omit<OndiRuntimeStatus, 'creatorId' | 'activity'>>;

export interface RuntimeStatuses {
  state: StoreApi<Readonly<Record<number, OndiRuntimeStatus>>>;
  /** What a patch leaves out stays, also inside `sync` and `diagnostics`. */
  updateOndiRuntimeStatus: (creatorId: number, patch?: Patch, activity?: Activity) => void;
}

const statusEvent = 'dovra:ondi-runtime-status';
const mostActivities = 20;

/** The runner's latest word on every creator, for as long as the page lives. Each change is told in the window. */
export function createRuntimeStatuses(clock: Clock, announce: (event: Event) => void): RuntimeStatuses {
  const state = createStore<Record<number, OndiRuntimeStatus>>(() => ({}));
  let entries = 0;
  return {
    state,
    updateOndiRuntimeStatus(creatorId, patch = {}, activity) {
      if (!creatorId) return;
      const before = state.getState()[creatorId] ?? blankStatus;
      const entry = activity && {
        ...activity,
        message: activity.message.slice(0, 240),
        id: `${clock.millis()}:${++entries}`,
        at: clock.now(),
      };
      const status: OndiRuntimeStatus = {
        ...before,
        ...patch,
        creatorId,
        sync: { ...before.sync, ...patch.sync },
        diagnostics: { ...before.diagnostics, ...patch.diagnostics },
        activity: entry ? [entry, ...before.activity].slice(0, mostActivities) : before.activity,
      };
      state.setState({ [creatorId]: status });
      announce(new CustomEvent(statusEvent, { detail: status }));
    },
  };
}

const blankStatus: OndiRuntimeStatus = {
  creatorId: 0,
  phase: 'starting',
  lastCycleStartedAt: null,
  lastCycleCompletedAt: null,
  nextCheckAt: null,
  lastError: '',
  sync: {},
  diagnostics: {},
  activity: [],
};

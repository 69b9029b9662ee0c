import type { Clock, Timer } from '../base/clock.ts';

/** All that this process knows about one agency's copy in the cloud. An agency is bound while it has a tie. */
export interface Tie {
  readonly agencyId: number;
  /** The cloud session that the copy is read and written with. */
  token: string;
  /** The revision of the copy that the local workspace stands on. */
  revision: number;
  /** When the cloud last gave or took the workspace. */
  verifiedAt: number;

  /** Something has changed since the last save began. */
  dirty: boolean;
  /** The next save. */
  queued?: Timer;
  /** Another try after a failed save; it doesn't keep pulls away. */
  retry?: Timer;
  failures: number;
  /** Why the last save failed. What it should have taken up may exist nowhere else. */
  failure?: 'outage' | 'signed out' | 'refused';
  saving?: Promise<SaveOutcome>;
  pulling?: Promise<RefreshOutcome>;
  /** Requests under way that may have changed something already. */
  changing: number;
  /** While somebody holds them, saves wait. */
  holds: number;
  /** Fingerprints of the states whose save got no answer: any of them may have arrived. */
  readonly unanswered: Set<string>;
}

export interface SaveOutcome {
  ok?: boolean;
  skipped?: true;
  coalesced?: true;
  revision?: number;
}

export interface RefreshOutcome {
  ok: boolean;
  skipped?: true;
  unchanged?: true;
  localChangesPending?: true;
  updated?: true;
  revision?: number;
}

export type WorkspaceTies = ReturnType<typeof createWorkspaceTies>;

const atRest = { dirty: false, failures: 0, changing: 0, holds: 0 };

export function createWorkspaceTies(clock: Clock) {
  const ties = new Map<number, Tie>();
  const listeners = new Set<(agencyId: number) => void>();

  function unbind(agencyId: number): void {
    const tie = ties.get(agencyId);
    if (!tie) return;
    ties.delete(agencyId);
    stopTimers(tie);
    for (const listener of listeners) listener(agencyId);
  }

  return {
    get: (agencyId: number) => ties.get(agencyId),
    all: () => [...ties.values()],
    /** Binds the agency, or gives its tie a new session and revision. */
    bind(agencyId: number, token: string, revision: number): void {
      const verified = { token, revision, verifiedAt: clock.millis() };
      const tie = ties.get(agencyId);
      if (tie) Object.assign(tie, verified);
      else ties.set(agencyId, { agencyId, ...verified, ...atRest, unanswered: new Set() });
    },
    unbind,
    onUnbound: (listener: (agencyId: number) => void) => void listeners.add(listener),
  };
}

export function stopTimers(tie: Tie): void {
  tie.queued?.cancel();
  tie.retry?.cancel();
  tie.queued = tie.retry = undefined;
}

/** A pull may not overwrite these. */
export const hasChanges = (tie: Tie): boolean =>
  tie.dirty || Boolean(tie.queued ?? tie.saving) || tie.changing > 0;

/** Rows that only this process has, as far as it knows. */
export const isUnsaved = (tie: Tie): boolean => tie.dirty || Boolean(tie.queued ?? tie.saving ?? tie.retry);

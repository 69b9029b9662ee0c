import type { Clock, Timer } from '../../base/clock.ts';
import { type Moment, momentOf } from '../../base/moments.ts';
import type { Writer } from '../../store/database.ts';

/** All that this process knows about one agency's copy in the cloud. An agency is bound while it has a tie. */
export interface Tie {
  readonly agencyId: number;
  /** The cloud session that the copy is read and written with. */
  token: string;
  /** The revision of the copy that the local workspace stands on. */
  revision: number;
  /** When the cloud last gave or took the workspace; like all moments here by the clock that nobody can set. */
  verifiedAt: number;
  /** Since when this revision is known here. */
  changedAt: number;

  /** When the last byte of the last save had left. No other device can know of it for longer. */
  leftAt: Moment;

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
  /** The upload under way. */
  upload?: Upload;
  /** Since when there is something that the cloud doesn't have. */
  unsavedSince?: number;
  /** Who waits for the next save. */
  readonly passengers: Set<Passenger>;
  /** When the cloud last took a save from here, and how long the last one took. */
  savedAt: number;
  saveMs: number;
  /** The size of the last upload, whatever became of it. */
  bytes: number;
  /** How many of its last saves needed a common pause. */
  pausesInRow: number;
  pulling?: Promise<RefreshOutcome>;
  /** When the last pull began, and how long the last one took that brought something. */
  pulledAt: number;
  pullMs: number;
  /** Callers that can't wait for this machine's turn. */
  hurries: number;
  endWait?: () => void;
  /** Lets a save that waits in a pause see whether it still has to. */
  wake?: () => void;
  /** Requests under way that may have changed something already. */
  readonly changing: Set<Promise<void>>;
  /** While somebody holds them, saves wait. */
  holds: number;
}

export interface Upload {
  /** By which a copy tells that it holds this save; 0 until it is being written. */
  number: number;
  beganAt: number;
  /** The others are pausing for it. */
  isInPause?: boolean;
  /** How much there is, and how much of it has left. Both are 0 while it is being written. */
  bytes: number;
  sent: number;
}

/** What the next save has to bring along, or it isn't done. */
export interface Cargo {
  /** Right before each upload. False when there is nothing to bring. */
  load(): boolean;
  /** It didn't get there. `load` is called again. */
  unload(): void;
}

export interface Passenger {
  cargo: Cargo;
  isAboard: boolean;
  resolve(outcome: SaveOutcome): void;
  reject(error: unknown): void;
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

export function createWorkspaceTies({ db, clock }: { db: Writer; clock: Clock }) {
  const ties = new Map<number, Tie>();
  /** Ties whose last session ended with rows here that the cloud doesn't have. */
  const signedOut = new Map<number, Tie>();
  const listeners = new Set<(agencyId: number) => void>();

  function unbind(agencyId: number): void {
    signedOut.delete(agencyId);
    const tie = ties.get(agencyId);
    if (!tie) return;
    ties.delete(agencyId);
    stopTimers(tie);
    for (const listener of listeners) listener(agencyId);
  }

  /** The cloud and the local tables have just been found to hold the same revision. */
  function standOn(tie: Tie, revision: number): void {
    if (tie.revision !== revision) tie.changedAt = clock.steady();
    tie.revision = revision;
    tie.verifiedAt = clock.steady();
    if (ties.get(tie.agencyId) !== tie) return;
    db.run(
      `INSERT INTO cloud_revisions (agency_id, revision) VALUES (?, ?)
       ON CONFLICT DO UPDATE SET revision = excluded.revision`,
      [tie.agencyId, revision],
    );
  }

  function tieOf(agencyId: number, token: string, revision: number): Tie {
    const tie: Tie = ties.get(agencyId) ?? {
      agencyId,
      token,
      revision,
      verifiedAt: -Infinity,
      changedAt: clock.steady(),
      leftAt: momentOf(clock),
      dirty: false,
      failures: 0,
      passengers: new Set(),
      savedAt: -Infinity,
      saveMs: 0,
      bytes: 0,
      pausesInRow: 0,
      pulledAt: -Infinity,
      pullMs: 0,
      hurries: 0,
      changing: new Set(),
      holds: 0,
    };
    ties.set(agencyId, tie);
    tie.token = token;
    return tie;
  }

  /** The revision that the agency's rows stood on when an earlier run of the service left them. */
  const storedRevision = (agencyId: number) =>
    db.value<number>('SELECT revision FROM cloud_revisions WHERE agency_id = ?', [agencyId]);

  return {
    get: (agencyId: number) => ties.get(agencyId),
    all: () => [...ties.values()],
    /** Binds the agency, or gives its tie a new session and revision. */
    bind(agencyId: number, token: string, revision: number): Tie {
      const tie = tieOf(agencyId, token, revision);
      standOn(tie, revision);
      return tie;
    },
    /** Takes up the tie of an earlier run, if there was one. */
    resume(agencyId: number, token: string): Tie | undefined {
      const revision = storedRevision(agencyId);
      return revision === undefined ? undefined : tieOf(agencyId, token, revision);
    },
    standOn,
    storedRevision,
    unbind,
    /** Unbinds every other agency and tells which they were. */
    unbindOthers(agencyId: number): number[] {
      signedOut.clear();
      const others = [...ties.keys()].filter((id) => id !== agencyId);
      others.forEach(unbind);
      return others;
    },
    /** Unbinds the agency, but for changes that were made until its session had ended: the next one can save them. */
    signOut(agencyId: number): void {
      const tie = ties.get(agencyId);
      if (!tie) return;
      unbind(agencyId);
      if (!isUnsaved(tie) && !tie.changing.size && tie.failure !== 'signed out') return;
      tie.dirty = true;
      signedOut.set(agencyId, tie);
    },
    /** The agency's tie, for a session that the cloud has just confirmed. */
    signIn(agencyId: number, token: string): Tie | undefined {
      const tie = ties.get(agencyId) ?? signedOut.get(agencyId);
      if (!tie) return undefined;
      signedOut.delete(agencyId);
      ties.set(agencyId, tie);
      tie.token = token;
      return tie;
    },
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
  tie.dirty || Boolean(tie.queued ?? tie.saving) || tie.changing.size > 0;

/** Only this process has some of the rows, as far as it knows, and another try may bring them to the cloud. */
export const isUnsaved = (tie: Tie): boolean =>
  tie.dirty || Boolean(tie.queued ?? tie.saving) || tie.failure === 'outage';

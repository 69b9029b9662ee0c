/** What changing code needs of the parts that are wired to it later. Each is as narrow as its callers allow. */

export interface StateChange {
  agencyId: number;
  fanId?: number | null;
  creatorId?: number | null;
  /** The change came from live Fansly data, so the window marks its figures as live. */
  isRealtime?: boolean;
}

export interface FreshState {
  /**
   * Tells an agency's open windows what has changed, and queues the copy of its workspace. Call it once per change,
   * after all writes are done.
   */
  emitState(change: StateChange): void;
  /** Announces a purchase or tip in the agency's open windows. */
  emitPurchase(agencyId: number, purchase: object): void;
}

/** Keeps the agency's copy outside this process up to date. Each does nothing where there is no such copy. */
export interface WorkspaceSync {
  /** A save of the workspace to the cloud account it is bound to. */
  queueDesktopStateSync(agencyId: number, options?: { immediate?: boolean }): void;
  /** The same in cloud-only mode; otherwise a run of the PostgreSQL mirror. */
  queueAgencyCloudSync(agencyId: number, options?: { immediate?: boolean }): void;
}

/** Copies account and team changes to the mirror database, where there is one. Its failures stay its own. */
export interface AccountMirror {
  mirrorAccountToCloud(target: { agencyId: number }): Promise<unknown>;
  /** Queues a copy of every agency that the user belongs to. */
  queueUserCloudSync(userId: number): void;
}

/** What taking a workspace along and deleting it need of its copy in the cloud. */
export interface WorkspaceCopy {
  /** The whole workspace as one JSON document; a big agency's has hundreds of megabytes. */
  desktopState(agencyId: number): Promise<Blob>;
  /** Uploads nothing of the agency until the returned function is called; then what changed meanwhile is saved. */
  holdSaves(agencyId: number): () => void;
  /** The workspace is deleted: no timer and no waiting save uploads it any more, and nothing of it is kept. */
  forget(agencyId: number): void;
}

/**
 * Decides which of the machines that share a workspace does something of which there may be only one. `note` looks at
 * the workspace, notes what is about to be done and answers how to take that back, or nothing when there is nothing to
 * do. It is called again whenever another machine was faster, on top of what that one has saved. Once the others can
 * know of the note the answer tells for how long they may have known.
 *
 * `undefined`: the others couldn't be told, and nothing is noted. With `evenAlone` the work goes on all the same.
 */
export type Claim = (
  agencyId: number,
  note: () => (() => void) | undefined,
  options?: { evenAlone?: boolean },
) => Promise<{ knownForMs: number } | undefined>;

/** Fans by their Fansly ids. */
export type LeftToPeople = readonly string[] | 'all';

/** Which of the machines that share a workspace answers a creator's fans by itself. */
export interface AnswerLeases {
  /** Something is due: whether another machine does it, and this one neither drafts nor sends for her. */
  isForAnother(creator: { agencyId: number; creatorId: number }): boolean;
  /** Whether a person here may write to the fan, as far as that machine is concerned. */
  isLeftToPeople(creator: { agencyId: number; creatorId: number }, fan: string | null): boolean;
  /** There is something to answer, so the next save takes the creator over, or keeps her. */
  want(creator: { agencyId: number; creatorId: number }, left: LeftToPeople): void;
  /** This machine can't. */
  letGo(creator: { agencyId: number; creatorId: number }): void;
  /** For how long this machine may write to the fan without a claim. */
  leftMs(creator: { agencyId: number; creatorId: number }, fan: string | null): number;
}

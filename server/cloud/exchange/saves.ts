import type { Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import type { Log } from '../../base/log.ts';
import type { Store } from '../../store/database.ts';
import type { CloudAccountClient } from '../account-service/client.ts';
import type { Leases } from '../agreements/leases.ts';
import type { TeamAccess } from '../agreements/team-access.ts';
import type { KeptWork } from '../changes/kept-work.ts';
import type { OwnChanges } from '../changes/own-changes.ts';
import type { SaveMarks } from '../changes/save-marks.ts';
import { desktopStateRows } from '../copy/export.ts';
import type { WorkspacePauses } from './pauses.ts';
import type { WorkspacePulls } from './pulls.ts';
import type { SessionOwner } from './session-owner.ts';
import { type Cargo, type SaveOutcome, type Tie, type WorkspaceTies, isUnsaved, stopTimers } from './ties.ts';
import type { WorkspaceTurns } from './turns.ts';
import { createWorkspaceUpload, failureOf } from './upload.ts';

const immediateMs = 250;
const debounceMs = 1500;
const firstRetryMs = 5000;
const lastRetryMs = 5 * 60_000;

export type WorkspaceSaves = ReturnType<typeof createWorkspaceSaves>;

/**
 * Sends bound workspaces to the cloud after their changes: the whole workspace each time, with the revision that it
 * stands on, so that the cloud can refuse one that another device has overtaken. Then the other's copy is pulled first.
 */
export function createWorkspaceSaves(deps: {
  db: Store;
  clock: Clock;
  log: Log;
  cloudAccount: CloudAccountClient;
  ties: WorkspaceTies;
  pulls: WorkspacePulls;
  turns: WorkspaceTurns;
  pauses: Pick<WorkspacePauses, 'board'>;
  sessionOwner: SessionOwner;
  ownChanges: OwnChanges;
  keptWork: Pick<KeptWork, 'keep' | 'renew'>;
  marks: SaveMarks;
  teamAccess: Pick<TeamAccess, 'note'>;
  leases: Leases;
  /** What has to be right, or needn't be there, in each copy. */
  tidyBeforeCopy: (agencyId: number) => void;
}) {
  const { db, clock, log, ties, ownChanges } = deps;

  function desktopState(agencyId: number): Promise<Blob> {
    deps.tidyBeforeCopy(agencyId);
    deps.teamAccess.note(agencyId);
    return desktopStateRows(db, agencyId);
  }

  /** The workspace for its owner to take away, without what only the agency's machines need. */
  function exportedState(agencyId: number): Promise<Blob> {
    deps.tidyBeforeCopy(agencyId);
    return desktopStateRows(db, agencyId, ['creatorAccess', 'ondiLeases', 'workspaceSaves']);
  }

  const upload = createWorkspaceUpload({ ...deps, desktopState });

  /** Does work that needs the save at once: somebody leaves, or other rows are about to take the place of these. */
  async function hurry<Result>(hurried: Tie[], work: () => Promise<Result>): Promise<Result> {
    for (const tie of hurried) {
      tie.hurries += 1;
      tie.endWait?.();
    }
    try {
      return await work();
    } finally {
      for (const tie of hurried) tie.hurries -= 1;
    }
  }

  function save(tie: Tie): Promise<SaveOutcome> {
    stopTimers(tie);
    const saving = upload(tie)
      .then(
        (outcome) => {
          tie.failures = 0;
          tie.failure = undefined;
          return outcome;
        },
        (error: unknown) => {
          tie.failure = failureOf(error);
          if (tie.failure === 'outage' && ties.get(tie.agencyId) === tie) retryLater(tie);
          throw error;
        },
      )
      .finally(() => {
        tie.saving = undefined;
        // They came when it was on its way already.
        if (tie.passengers.size) saveForPassengers(tie);
      });
    return (tie.saving = saving);
  }

  /** They hear themselves what becomes of it. */
  const saveForPassengers = (tie: Tie): void => void save(tie).catch(() => undefined);

  function retryLater(tie: Tie): void {
    const delay = Math.min(lastRetryMs, firstRetryMs * 2 ** tie.failures);
    tie.failures += 1;
    tie.retry = clock.after(delay, () => tryAgain(tie));
  }

  /** The cloud may be back. */
  function tryAgain(tie: Tie): void {
    if (!tie.retry) return;
    tie.retry.cancel();
    tie.retry = undefined;
    saveInBackground(tie.agencyId);
  }

  const saveInBackground = (agencyId: number): void =>
    void syncDesktopStateToCloud(agencyId).catch((error: unknown) =>
      log.warn(`Cloud workspace save failed: ${errorMessage(error)}`),
    );

  /** Whether the agency has anything that the cloud lacks and no save is bringing there. Nothing else is uploaded. */
  function isWorthSaving({ agencyId, saving }: Tie): boolean {
    deps.teamAccess.note(agencyId);
    return saving ? ownChanges.hasUnsent(agencyId) : ownChanges.has(agencyId);
  }

  /** Saves now, or joins the save under way and, when there are changes since, the one after it. */
  async function syncDesktopStateToCloud(agencyId: number): Promise<SaveOutcome> {
    const tie = ties.get(agencyId);
    if (!tie) return { ok: false, skipped: true };
    if (tie.holds > 0) {
      tie.dirty = true;
      return { ok: false, skipped: true };
    }
    if (!tie.saving && !isWorthSaving(tie)) {
      tie.dirty = false;
      tie.unsavedSince = undefined;
      // The save that got no answer has arrived.
      if (tie.failure === 'outage') tie.failure = undefined;
      return { ok: true, coalesced: true, revision: tie.revision };
    }
    if (!tie.saving) return save(tie);
    tie.dirty = true;
    await tie.saving;
    if (tie.dirty) return syncDesktopStateToCloud(agencyId);
    // Somebody else who waited has begun the next one, and it isn't there yet.
    await tie.saving;
    return { ok: true, coalesced: true, revision: tie.revision };
  }

  function queueDesktopStateSync(agencyId: number, { immediate = false } = {}): void {
    void deps.keptWork.keep();
    const tie = ties.get(agencyId);
    if (!tie || !isWorthSaving(tie)) return;
    tie.dirty = true;
    tie.unsavedSince ??= clock.steady();
    tie.queued?.cancel();
    tie.queued = clock.after(immediate ? immediateMs : debounceMs, () => {
      tie.queued = undefined;
      saveInBackground(agencyId);
    });
  }

  /** The same as `syncDesktopStateToCloud`, in the place of the save that is queued. Who leaves waits for no turn. */
  function saveNow(agencyId: number, { isLeaving = false } = {}): Promise<SaveOutcome> {
    const tie = ties.get(agencyId);
    tie?.queued?.cancel();
    if (tie) tie.queued = undefined;
    return hurry(tie && isLeaving ? [tie] : [], () => syncDesktopStateToCloud(agencyId));
  }

  /**
   * Saves the workspace with something that only counts once the cloud has it. Any number may come along with one save,
   * until its upload begins; whoever is later comes along with the next.
   */
  async function saveWith(tie: Tie, cargo: Cargo): Promise<SaveOutcome> {
    // Mostly there is nothing, and whoever asks needn't wait for the cloud to learn that.
    if (!cargo.load()) return { ok: false, skipped: true };
    // What is on its way already lacks it, and what is coming may decide otherwise about it.
    const isLate = Boolean(tie.upload ?? tie.pulling);
    if (isLate) cargo.unload();
    return new Promise((resolve, reject) => {
      tie.passengers.add({ cargo, isAboard: !isLate, resolve, reject });
      if (tie.saving) tie.wake?.();
      else saveForPassengers(tie);
    });
  }

  /**
   * Saves every workspace that has unsaved changes, or those of some. Fails when the cloud is away; what it refuses for
   * good doesn't hold anybody up.
   */
  async function saveAll(among = ties.all()): Promise<void> {
    const unsaved = among.filter(isUnsaved);
    unsaved.forEach(stopTimers);
    const saves = await hurry(unsaved, () =>
      Promise.allSettled(unsaved.map((tie) => syncDesktopStateToCloud(tie.agencyId))),
    );
    const errors = saves.flatMap((save) => (save.status === 'rejected' ? [save.reason as Error] : []));
    const outage = errors.find((error) => failureOf(error) === 'outage');
    if (outage) throw outage;
    for (const error of errors) log.warn(`Cloud workspace save refused: ${errorMessage(error)}`);
  }

  /** Goes on with a session that the cloud has just confirmed. The one before may have ended with changes unsaved. */
  function takeOver(agencyId: number, token: string): void {
    const tie = ties.signIn(agencyId, token);
    if (tie?.failure !== 'signed out') return;
    tie.failure = undefined;
    queueDesktopStateSync(agencyId, { immediate: true });
  }

  function holdSaves(agencyId: number): () => void {
    const tie = ties.get(agencyId);
    if (!tie) return () => {};
    tie.holds += 1;
    return () => {
      tie.holds -= 1;
      if (tie.dirty) queueDesktopStateSync(agencyId, { immediate: true });
    };
  }

  return { exportedState, queueDesktopStateSync, saveNow, saveWith, saveAll, takeOver, tryAgain, holdSaves };
}

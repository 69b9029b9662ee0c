import type { Clock } from '../base/clock.ts';
import { CodedError, errorMessage } from '../base/errors.ts';
import type { Log } from '../base/log.ts';
import { toText } from '../base/values.ts';
import type { Store } from '../store/database.ts';
import { type CloudAccountClient, CloudAccountError, type CloudAnswer } from './account-client.ts';
import { desktopStateRows } from './desktop-state-export.ts';
import { readEnvelope } from './desktop-state-reader.ts';
import type { KeptWork } from './kept-work.ts';
import type { OwnChanges } from './own-changes.ts';
import { stateFingerprint } from './own-saves.ts';
import { workspaceInTheWay } from './other-workspaces.ts';
import type { TeamAccess } from './team-access.ts';
import type { WorkspacePulls } from './workspace-pulls.ts';
import { type SaveOutcome, type Tie, type WorkspaceTies, isUnsaved, stopTimers } from './workspace-ties.ts';

const immediateMs = 250;
const debounceMs = 1500;
const firstRetryMs = 5000;
const lastRetryMs = 5 * 60_000;

/** What the next save has to bring along, or it isn't done. */
export interface Cargo {
  /** Right before each upload. False when there is nothing to bring. */
  load(): boolean;
  /** It didn't get there. `load` is called again. */
  unload(): void;
}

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
  ownChanges: OwnChanges;
  keptWork: Pick<KeptWork, 'keep' | 'renew'>;
  teamAccess: Pick<TeamAccess, 'note'>;
  /** What has to be right, or needn't be there, in each copy. */
  tidyBeforeCopy: (agencyId: number) => void;
}) {
  const { db, clock, log, cloudAccount, ties, ownChanges } = deps;

  function desktopState(agencyId: number): Promise<Blob> {
    deps.tidyBeforeCopy(agencyId);
    deps.teamAccess.note(agencyId);
    return desktopStateRows(db, agencyId);
  }

  /** The workspace for its owner to take away, without what only the agency's machines need. */
  function exportedState(agencyId: number): Promise<Blob> {
    deps.tidyBeforeCopy(agencyId);
    return desktopStateRows(db, agencyId, ['creatorAccess']);
  }

  async function performDesktopStateSync(tie: Tie, cargo?: Cargo): Promise<SaveOutcome> {
    for (let conflicts = 0; ; conflicts++) {
      if (conflicts > 0) cargo?.load();
      const { revision } = tie;
      const answer = await send(tie);
      if (!answer) return { ok: false, skipped: true };
      if (answer.status !== 409) {
        // Otherwise a pull has already brought what was saved on top of it.
        if (tie.revision === revision) {
          db.transaction(() => {
            ownChanges.forgetSent(tie.agencyId);
            ties.standOn(tie, Number(answer.body.revision) || revision + 1);
          });
          deps.keptWork.renew(tie.agencyId);
        }
        return answer.body;
      }
      cargo?.unload();
      if (tie.revision !== revision) continue;
      // Once it has had to wait, it tries again until it gets through.
      if (conflicts === 0) await untilPullIsDue(tie);
      // A pull that began before the other's save may bring nothing of it.
      await tie.pulling?.catch(() => undefined);
      if (tie.revision !== revision) continue;
      await deps.pulls.refreshDesktopStateFromCloud(tie.agencyId, { force: true });
      if (tie.revision === revision) {
        throw new CodedError(
          'Cloud workspace changed on another device. Reload before saving again.',
          'CLOUD_STATE_CONFLICT',
        );
      }
    }
  }

  /** Uploads the workspace as it is now; nothing when nobody wants that any more. */
  async function send(tie: Tie): Promise<CloudAnswer | undefined> {
    const { revision, token } = tie;
    tie.dirty = false;
    ownChanges.finish();
    const exported = desktopState(tie.agencyId);
    ownChanges.markSent(tie.agencyId);
    const state = await exported;
    if (ties.get(tie.agencyId) !== tie) return undefined;
    if (tie.holds > 0) {
      tie.dirty = true;
      return undefined;
    }
    try {
      const body = new Blob([`{"revision":${revision},"state":`, state, '}']);
      const answer = await cloudAccount.request('PUT', '/desktop-state', { token, body, timeoutMs: 30_000 });
      if (!answer.ok && answer.status !== 409) {
        const error = toText(answer.body.error) || `Cloud workspace save failed (${answer.status})`;
        throw new CloudAccountError(error, answer.status);
      }
      if (answer.text.trimStart().startsWith('<'))
        throw new Error('Something else answered in place of the cloud');
      return answer;
    } catch (error) {
      if (failureOf(error) === 'outage') {
        const sent = await readEnvelope(new Blob(['{"state":', state, '}']).stream());
        tie.unanswered.add(await stateFingerprint(sent.state!));
      }
      throw error;
    }
  }

  /** Where others save all the time, not each of their saves is worth a download, unless somebody can't wait. */
  function untilPullIsDue(tie: Tie): Promise<void> | undefined {
    const waitMs = deps.pulls.waitMs(tie);
    if (waitMs <= 0 || tie.hurries > 0) return undefined;
    return new Promise((resolve) => {
      const timer = clock.after(waitMs, resolve);
      tie.endWait = () => {
        timer.cancel();
        resolve();
      };
    });
  }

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

  function failureOf(error: unknown): NonNullable<Tie['failure']> {
    // Changes can be made again on top of the other device's, so a later try may succeed.
    if (error instanceof CodedError) return error.code === workspaceInTheWay ? 'refused' : 'outage';
    // Without an answer, or with one that decides nothing, another try may succeed.
    if (!(error instanceof CloudAccountError) || error.status >= 500 || [408, 429].includes(error.status)) {
      return 'outage';
    }
    return error.status === 401 ? 'signed out' : 'refused';
  }

  function save(tie: Tie, cargo?: Cargo): Promise<SaveOutcome> {
    tie.retry?.cancel();
    tie.retry = undefined;
    const saving = performDesktopStateSync(tie, cargo)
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
      .finally(() => (tie.saving = undefined));
    return (tie.saving = saving);
  }

  function retryLater(tie: Tie): void {
    const delay = Math.min(lastRetryMs, firstRetryMs * 2 ** tie.failures);
    tie.failures += 1;
    tie.retry = clock.after(delay, () => {
      tie.retry = undefined;
      saveInBackground(tie.agencyId);
    });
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
      return { ok: true, coalesced: true, revision: tie.revision };
    }
    if (!tie.saving) return save(tie);
    tie.dirty = true;
    await tie.saving;
    return tie.dirty
      ? syncDesktopStateToCloud(agencyId)
      : { ok: true, coalesced: true, revision: tie.revision };
  }

  function queueDesktopStateSync(agencyId: number, { immediate = false } = {}): void {
    void deps.keptWork.keep();
    const tie = ties.get(agencyId);
    if (!tie || !isWorthSaving(tie)) return;
    tie.dirty = true;
    tie.queued?.cancel();
    tie.queued = clock.after(immediate ? immediateMs : debounceMs, () => {
      tie.queued = undefined;
      saveInBackground(agencyId);
    });
  }

  /** The same as `syncDesktopStateToCloud`, in the place of the save that is queued. */
  function saveNow(agencyId: number): Promise<SaveOutcome> {
    const tie = ties.get(agencyId);
    tie?.queued?.cancel();
    if (tie) tie.queued = undefined;
    return hurry(tie ? [tie] : [], () => syncDesktopStateToCloud(agencyId));
  }

  /** Saves the workspace with something that only counts once the cloud has it. */
  async function saveWith(tie: Tie, cargo: Cargo): Promise<SaveOutcome> {
    // Mostly there is nothing, and whoever asks needn't wait for the cloud to learn that.
    if (!cargo.load()) return { ok: false, skipped: true };
    return hurry([tie], async () => {
      if (tie.saving) {
        // What is on its way already lacks it.
        cargo.unload();
        while (tie.saving !== undefined) await tie.saving.catch(() => undefined);
        if (!cargo.load()) return { ok: false, skipped: true };
      }
      tie.queued?.cancel();
      tie.queued = undefined;
      return save(tie, cargo);
    });
  }

  /**
   * Saves every workspace that has unsaved changes, or those of some. Fails when the cloud is away; what it refuses for good is lost and
   * doesn't hold anybody up.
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

  return { exportedState, queueDesktopStateSync, saveNow, saveWith, saveAll, takeOver, holdSaves };
}

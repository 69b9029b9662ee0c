/*
 * Compares the cloud's copy of a bound workspace with the revision that the local rows stand on,
 * and swaps the rows when the cloud's is higher. Unless the pull is forced, pending changes, a
 * recent answer or a workspace in the way end the call before any request. The tie carries the
 * shared state: its revision, the pull under way and the times that space pulls out. Saves read
 * those times through waitMs after a conflict.
 */
import type { Clock } from '../base/clock.ts';
import type { Settings } from '../base/settings.ts';
import { type CloudAccountClient, CloudAccountError } from './account-client.ts';
import type { HydrateDesktopState } from './desktop-state-load.ts';
import { noRows } from './desktop-state-reader.ts';
import { requestDesktopState } from './desktop-state-request.ts';
import type { OtherWorkspaces } from './other-workspaces.ts';
import type { KeptWork } from './kept-work.ts';
import type { OwnChanges } from './own-changes.ts';
import { isOwnSave } from './own-saves.ts';
import { type RefreshOutcome, type Tie, type WorkspaceTies, hasChanges } from './workspace-ties.ts';

/**
 * With an interval of 10 seconds and nextPullAt 50 seconds ahead, waitMs gives 50 - 40 = 10
 * seconds; at 40 or less there is no wait.
 */
const pullsAhead = 4;

export type WorkspacePulls = ReturnType<typeof createWorkspacePulls>;

/** Brings what other devices have saved into the workspace that is here. */
export function createWorkspacePulls(deps: {
  clock: Clock;
  cloudAccount: CloudAccountClient;
  ties: WorkspaceTies;
  hydrateDesktopState: HydrateDesktopState;
  ownChanges: OwnChanges;
  keptWork: Pick<KeptWork, 'renew'>;
  otherWorkspaces: OtherWorkspaces;
  settings: Pick<Settings, 'stateRefreshIntervalMs'>;
  onRenewed: (agencyId: number) => void;
}) {
  const { clock, cloudAccount, ties, ownChanges, settings } = deps;

  /** Pulls the workspace if it is due, or in any case when forced. Callers share a pull under way. */
  async function refreshDesktopStateFromCloud(
    agencyId: number,
    { force = false } = {},
  ): Promise<RefreshOutcome> {
    const tie = ties.get(agencyId);
    if (!tie) return { ok: false, skipped: true };
    // The save that is coming finds out itself whether there is anything newer.
    if (!force && hasChanges(tie)) return { ok: true, unchanged: true, localChangesPending: true };
    const isFresh = clock.millis() - tie.verifiedAt < settings.stateRefreshIntervalMs;
    if (!force && (isFresh || clock.millis() < tie.nextPullAt)) {
      return { ok: true, unchanged: true };
    }
    if (!force && deps.otherWorkspaces.isInTheWay(agencyId)) return { ok: true, unchanged: true };
    return (tie.pulling ??= pull(tie).finally(() => (tie.pulling = undefined)));
  }

  async function pull(tie: Tie): Promise<RefreshOutcome> {
    // Counts on from a time still ahead, so forced pulls add up: two in a row around second 100,
    // 10 seconds apart by interval, move this to about 120.
    tie.nextPullAt = Math.max(tie.nextPullAt, clock.millis()) + settings.stateRefreshIntervalMs;
    const envelope = await requestDesktopState(cloudAccount, tie.token).catch((error: unknown) => {
      if (error instanceof CloudAccountError && error.status === 401) tie.failure = 'signed out';
      throw error;
    });
    const { revision, state } = envelope;
    tie.verifiedAt = clock.millis();
    // Moving the tie up to the revision makes the comparison below end the pull, so the rows stay
    // as they are.
    if (await isOwnSave(tie, envelope)) ties.standOn(tie, revision);
    let outcome: RefreshOutcome = { ok: true, unchanged: true, revision };
    if (revision <= tie.revision) return outcome;
    deps.otherWorkspaces.refuseAny(tie.agencyId);
    await deps.hydrateDesktopState(tie.agencyId, state ?? noRows, (incoming) => {
      // During the load somebody may have signed out, or a save may have moved the tie on. The
      // loaded copy is then dropped and the outcome stays unchanged.
      if (ties.get(tie.agencyId) !== tie || revision <= tie.revision) return;
      deps.otherWorkspaces.refuseAny(tie.agencyId);
      ownChanges.renew(tie.agencyId, revision, incoming);
      ties.standOn(tie, revision);
      deps.keptWork.renew(tie.agencyId);
      outcome = { ok: true, updated: true, revision };
    });
    if (outcome.updated) deps.onRenewed(tie.agencyId);
    return outcome;
  }

  /** How long a pull should wait that nobody has asked for. A few may come ahead of their time. */
  const waitMs = (tie: Tie): number =>
    tie.nextPullAt - clock.millis() - pullsAhead * settings.stateRefreshIntervalMs;

  return { refreshDesktopStateFromCloud, waitMs };
}

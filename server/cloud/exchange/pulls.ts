/*
 * Asks the cloud for an agency's copy and, if its revision is newer than the tie's, puts it in the
 * place of the local rows. A pull runs through download, session check and hydration, and the tie
 * moves to the new revision only in the callback of the hydration. The tie carries the shared
 * state: the pull under way, the moments that tell when the next is due, and the failure that a
 * lost session leaves behind. `isOvertaken` compares revisions only and changes nothing on the
 * tie.
 */
import type { Clock } from '../../base/clock.ts';
import type { Settings } from '../../base/settings.ts';
import { type CloudAccountClient, CloudAccountError } from '../account-service/client.ts';
import type { KeptWork } from '../changes/kept-work.ts';
import type { OwnChanges } from '../changes/own-changes.ts';
import type { HydrateDesktopState } from '../copy/hydrate.ts';
import { type ReceivedEnvelope, noRows } from '../copy/reader.ts';
import { requestDesktopState } from './download.ts';
import type { OtherWorkspaces } from './other-workspaces.ts';
import type { SessionOwner } from './session-owner.ts';
import { type RefreshOutcome, type Tie, type WorkspaceTies, hasChanges } from './ties.ts';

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
  sessionOwner: SessionOwner;
  onRenewed: (agencyId: number) => void;
  /** The cloud answers, and what it has is here. */
  onReached: (tie: Tie) => void;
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
    // A pull counts from its beginning, so after a failed one unforced calls also wait a full
    // interval. On a resumed tie both moments are -Infinity, which makes its first pull due at
    // once.
    const lastAt = Math.max(tie.verifiedAt, tie.pulledAt);
    if (!force && clock.steady() - lastAt < settings.stateRefreshIntervalMs)
      return { ok: true, unchanged: true };
    // An unforced pull gives way quietly here; a forced one fails in `pull` if there is a newer
    // copy.
    if (!force && deps.otherWorkspaces.isInTheWay(agencyId)) return { ok: true, unchanged: true };
    // `pulling` is cleared on failure too, or every later call would get the same rejected
    // promise. `onReached` runs only after success, even when nothing was newer.
    return (tie.pulling ??= pull(tie)
      .finally(() => (tie.pulling = undefined))
      .then((outcome) => {
        deps.onReached(tie);
        return outcome;
      }));
  }

  async function requestNewer(tie: Tie): Promise<ReceivedEnvelope> {
    const envelope = await requestDesktopState(
      cloudAccount,
      tie.token,
      (revision) => revision > tie.revision,
    );
    // Compared anew, as a save from here may have moved the tie on during the download. A session
    // that was moved would bring another agency's rows, so its owner is confirmed before they are
    // used.
    if (envelope.revision > tie.revision) await deps.sessionOwner.confirm(tie);
    return envelope;
  }

  async function pull(tie: Tie): Promise<RefreshOutcome> {
    tie.pulledAt = clock.steady();
    const envelope = await requestNewer(tie).catch((error: unknown) => {
      // A 401 from the download or from `confirm` marks the tie, so that `signOut` keeps it for
      // the next session.
      if (error instanceof CloudAccountError && error.status === 401) tie.failure = 'signed out';
      throw error;
    });
    const { revision, state } = envelope;
    tie.verifiedAt = clock.steady();
    let outcome: RefreshOutcome = { ok: true, unchanged: true, revision };
    if (revision <= tie.revision) return outcome;
    deps.otherWorkspaces.refuseAny(tie.agencyId);
    await deps.hydrateDesktopState(tie.agencyId, state ?? noRows, (incoming) => {
      // While the copy was being prepared, the agency may have been unbound or its tie may have
      // reached this revision. The outcome then stays `unchanged`, and `onRenewed` isn't called.
      if (ties.get(tie.agencyId) !== tie || revision <= tie.revision) return;
      // Asked again, since another workspace may have got rows since the first check.
      deps.otherWorkspaces.refuseAny(tie.agencyId);
      ownChanges.renew(tie.agencyId, revision, incoming);
      ties.standOn(tie, revision);
      tie.pullMs = clock.steady() - tie.pulledAt;
      deps.keptWork.renew(tie.agencyId);
      outcome = { ok: true, updated: true, revision };
    });
    if (outcome.updated) deps.onRenewed(tie.agencyId);
    return outcome;
  }

  /** Whether somebody else has saved. The answer begins with the revision, and nobody waits for the rest of it. */
  async function isOvertaken(tie: Tie): Promise<boolean> {
    const { revision } = await requestDesktopState(cloudAccount, tie.token, () => false);
    return revision > tie.revision;
  }

  return { refreshDesktopStateFromCloud, isOvertaken };
}

import type { Sessions } from '../auth/sessions.ts';
import type { Clock } from '../base/clock.ts';
import type { Settings } from '../base/settings.ts';
import type { Store } from '../store/database.ts';
import { PLACEHOLDER_CREATOR_ID } from '../store/defaults.ts';
import type { CloudAccountClient } from './account-client.ts';
import { createHydrateDesktopState } from './desktop-state-load.ts';
import type { ReceivedState } from './desktop-state-reader.ts';
import { requestDesktopState } from './desktop-state-request.ts';
import { isOwnSave } from './own-saves.ts';
import type { WorkspaceSaves } from './workspace-saves.ts';
import {
  type RefreshOutcome,
  type Tie,
  type WorkspaceTies,
  hasChanges,
  isUnsaved,
} from './workspace-ties.ts';

const loadAttempts = 3;
const noRows: ReceivedState = { rows: () => [] };

export type WorkspacePulls = ReturnType<typeof createWorkspacePulls>;

/** Brings workspaces from the cloud into the local tables, which hold one agency's at a time. */
export function createWorkspacePulls(deps: {
  db: Store;
  clock: Clock;
  cloudAccount: CloudAccountClient;
  ties: WorkspaceTies;
  sessions: Pick<Sessions, 'endSessionsOfAgency'>;
  saves: Pick<WorkspaceSaves, 'saveAll'>;
  settings: Pick<Settings, 'cloudOnlyDesktop' | 'stateRefreshIntervalMs'>;
}) {
  const { db, clock, cloudAccount, ties, saves, settings } = deps;
  const hydrateDesktopState = createHydrateDesktopState(db);
  const loads = new Map<string, Promise<void>>();

  /** Loads the workspace of a cloud session and binds the agency to it. Parallel calls share one load. */
  function loadDesktopStateFromCloud(agencyId: number, token: string): Promise<void> {
    const key = `${agencyId} ${token}`;
    const running = loads.get(key) ?? load(agencyId, token).finally(() => loads.delete(key));
    loads.set(key, running);
    return running;
  }

  async function load(agencyId: number, token: string): Promise<void> {
    // The session that the agency is bound to may have ended with changes still unsaved.
    const tie = ties.get(agencyId);
    if (tie?.failure === 'signed out') tie.token = token;
    for (let attempt = 1; ; attempt++) {
      // The rows that are about to go have to be in the cloud first, this agency's and any other's.
      await saves.saveAll();
      const { body, state } = await requestDesktopState(cloudAccount, token);
      const revision = Number(body.revision) || 0;
      if (!settings.cloudOnlyDesktop) {
        if (!state) {
          // A durable database keeps its rows; the next save brings them to the cloud.
          ties.bind(agencyId, token, revision);
          ties.get(agencyId)!.dirty = true;
          return;
        }
        if (holdsRowsOfOthers(agencyId)) {
          throw new Error('Another workspace on this computer is stored nowhere else');
        }
      }
      const isCurrent = () =>
        attempt === loadAttempts ||
        (!ties.all().some(isUnsaved) && (ties.get(agencyId)?.revision ?? 0) <= revision);
      if (!(await hydrateDesktopState(agencyId, state ?? noRows, isCurrent))) continue;
      ties.bind(agencyId, token, revision);
      // Their rows are gone. Saved like this they would empty their copies, so they are loaded again when next used.
      for (const other of ties.all()) {
        if (other.agencyId === agencyId) continue;
        ties.unbind(other.agencyId);
        // Outside cloud-only mode only the next sign-in loads them.
        if (!settings.cloudOnlyDesktop) deps.sessions.endSessionsOfAgency(other.agencyId);
      }
      return;
    }
  }

  /** Whether an agency that isn't safe in the cloud has anything to lose. */
  function holdsRowsOfOthers(agencyId: number): boolean {
    const saved = ties.all().filter((tie) => !isUnsaved(tie) && !tie.failure);
    const safe = [agencyId, ...saved.map((tie) => tie.agencyId)];
    return (
      db.value(
        `SELECT 1 FROM agencies a
         WHERE a.id NOT IN (SELECT value FROM json_each(?)) AND (
           EXISTS (SELECT 1 FROM creators c WHERE c.agency_id = a.id AND (
             c.platform_creator_id <> '${PLACEHOLDER_CREATOR_ID}' OR EXISTS (SELECT 1 FROM fans WHERE creator_id = c.id)))
           -- Every start gives the default agency its tags and scripts anew.
           OR a.slug <> 'local-agency' AND (
             EXISTS (SELECT 1 FROM scripts WHERE agency_id = a.id) OR EXISTS (SELECT 1 FROM tags WHERE agency_id = a.id)))
         LIMIT 1`,
        [JSON.stringify(safe)],
      ) === 1
    );
  }

  /** Pulls the workspace if it is due, or in any case when forced. Callers share a pull under way. */
  async function refreshDesktopStateFromCloud(
    agencyId: number,
    { force = false } = {},
  ): Promise<RefreshOutcome> {
    const tie = ties.get(agencyId);
    if (!tie) return { ok: false, skipped: true };
    if (!force && hasChanges(tie)) return { ok: true, unchanged: true, localChangesPending: true };
    if (!force && clock.millis() - tie.verifiedAt < settings.stateRefreshIntervalMs) {
      return { ok: true, unchanged: true };
    }
    return (tie.pulling ??= pull(tie, force).finally(() => (tie.pulling = undefined)));
  }

  async function pull(tie: Tie, force: boolean): Promise<RefreshOutcome> {
    const envelope = await requestDesktopState(cloudAccount, tie.token);
    tie.verifiedAt = clock.millis();
    const revision = Number(envelope.body.revision) || 0;
    // What a save under way has just stored is no news, and changes made since then aren't in it.
    await tie.saving?.catch(() => {});
    if (revision <= tie.revision || (await isOwnSave(tie, envelope))) {
      return { ok: true, unchanged: true, revision };
    }
    const isWanted = () => ties.get(tie.agencyId) === tie && (force || !hasChanges(tie));
    if (!(await hydrateDesktopState(tie.agencyId, envelope.state ?? noRows, isWanted))) {
      return { ok: true, unchanged: true, localChangesPending: true, revision };
    }
    tie.revision = revision;
    return { ok: true, updated: true, revision };
  }

  return { loadDesktopStateFromCloud, refreshDesktopStateFromCloud };
}

import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Sessions } from '../auth/sessions.ts';
import type { Settings } from '../base/settings.ts';
import type { Store } from '../store/database.ts';
import { PLACEHOLDER_CREATOR_ID } from '../store/defaults.ts';
import type { CloudAccountClient } from './account-client.ts';
import type { HydrateDesktopState } from './desktop-state-load.ts';
import { noRows } from './desktop-state-reader.ts';
import { requestDesktopState } from './desktop-state-request.ts';
import type { OwnChanges } from './own-changes.ts';
import type { TeamAccess } from './team-access.ts';
import type { WorkspaceSaves } from './workspace-saves.ts';
import { type WorkspaceTies, isUnsaved } from './workspace-ties.ts';

const saveRounds = 5;
const loadRounds = 5;
const stillChanging = 'The workspace that is here is still being changed';

export type WorkspaceLoads = ReturnType<typeof createWorkspaceLoads>;

/** Brings workspaces from the cloud into the local tables, which hold one agency's at a time. */
export function createWorkspaceLoads(deps: {
  db: Store;
  cloudAccount: CloudAccountClient;
  ties: WorkspaceTies;
  hydrateDesktopState: HydrateDesktopState;
  ownChanges: OwnChanges | undefined;
  teamAccess: TeamAccess;
  sessions: Pick<Sessions, 'endSessionsOfAgency'>;
  saves: Pick<WorkspaceSaves, 'saveAll' | 'takeOver' | 'queueDesktopStateSync'>;
  settings: Pick<Settings, 'cloudOnlyDesktop'>;
}) {
  const { db, cloudAccount, ties, saves, ownChanges, settings } = deps;
  const loads = new Map<string, Promise<void>>();
  let lastLoad: Promise<unknown> = Promise.resolve();

  /** Loads the workspace of a cloud session and binds the agency to it. Parallel calls share one load. */
  function loadDesktopStateFromCloud(agencyId: number, token: string): Promise<void> {
    const key = `${agencyId} ${token}`;
    let running = loads.get(key);
    if (!running) {
      // One at a time: what comes from the cloud is out of date as soon as another load has saved the agency's changes.
      running = lastLoad.then(() => load(agencyId, token)).finally(() => loads.delete(key));
      loads.set(key, running);
      // Whoever waited for these rows gets to see them before the next ones come.
      lastLoad = running.catch(() => {}).then(() => nextTurn());
    }
    return running;
  }

  async function load(agencyId: number, token: string): Promise<void> {
    for (let round = 0; round < loadRounds; round++) {
      // The rows that are about to go have to be in the cloud first, this agency's and any other's.
      await saveChanges(agencyId, token);
      if (!(await replaceRows(agencyId, token))) continue;
      // Where the rows were here already, somebody else has signed in to them.
      deps.teamAccess.note(agencyId);
      if (deps.teamAccess.follow(agencyId)) saves.queueDesktopStateSync(agencyId, { immediate: true });
      return;
    }
    throw new Error(stillChanging);
  }

  /** False when something was changed meanwhile that would be lost. */
  async function replaceRows(agencyId: number, token: string): Promise<boolean> {
    const known = ties.get(agencyId);
    const knownRevision = known?.revision;
    const { revision, state } = await requestDesktopState(cloudAccount, token);
    if (!settings.cloudOnlyDesktop) {
      const isHere = !known && ties.storedRevision(agencyId) === revision;
      if (!state || isHere) {
        // A durable database keeps its rows; the next save brings them to the cloud.
        ties.bind(agencyId, token, revision).dirty = true;
        return true;
      }
      refuseLosses(agencyId);
    }
    let isDone = false;
    await deps.hydrateDesktopState(agencyId, state ?? noRows, (swapIn) => {
      const tie = ties.get(agencyId);
      if (tie !== known) throw new Error('Somebody signed out of the workspace meanwhile');
      const inDanger = ties.all().filter((other) => !ownChanges || other !== tie);
      if (inDanger.some((other) => isUnsaved(other) || other.changing.size > 0)) return;
      isDone = true;
      if (tie && tie.revision !== knownRevision) {
        // What was loaded is the older copy.
        tie.token = token;
        return;
      }
      if (!settings.cloudOnlyDesktop) refuseLosses(agencyId);
      const hasOwnChanges = ownChanges ? ownChanges.renew(agencyId, swapIn) : void swapIn();
      ties.bind(agencyId, token, revision);
      if (hasOwnChanges) saves.queueDesktopStateSync(agencyId, { immediate: true });
      // Their rows are gone. Saved like this they would empty their copies, so they are loaded again when next used.
      for (const other of ties.unbindOthers(agencyId)) {
        // Outside cloud-only mode only the next sign-in loads them.
        if (!settings.cloudOnlyDesktop) deps.sessions.endSessionsOfAgency(other);
      }
    });
    return isDone;
  }

  /** Brings to the cloud what isn't there yet, and what is changed meanwhile, until nothing could get lost. */
  async function saveChanges(agencyId: number, token: string): Promise<void> {
    for (let round = 0; round < saveRounds; round++) {
      saves.takeOver(agencyId, token);
      const changing = ties.all().flatMap((tie) => [...tie.changing]);
      if (!changing.length && !ties.all().some(isUnsaved)) return;
      await Promise.all(changing);
      await saves.saveAll();
    }
    throw new Error(stillChanging);
  }

  /** Stops a load that would remove rows which were never in the cloud, or not in their present state. */
  function refuseLosses(agencyId: number): void {
    const safe = ties.all().filter((tie) => !isUnsaved(tie) && !tie.failure);
    const ids = safe.map((tie) => tie.agencyId);
    // Whatever it was changed to since, the cloud's newer copy comes first.
    if (ties.storedRevision(agencyId) !== undefined) ids.push(agencyId);
    const inDanger = db.value<string>(
      `SELECT a.name FROM agencies a
       WHERE a.id NOT IN (SELECT value FROM json_each(@ids)) AND (
         EXISTS (SELECT 1 FROM creators c WHERE c.agency_id = a.id AND (
           c.platform_creator_id <> '${PLACEHOLDER_CREATOR_ID}' OR EXISTS (SELECT 1 FROM fans WHERE creator_id = c.id)))
         -- Every new agency gets scripts, and the default one its tags and scripts anew at every start.
         OR a.slug <> 'local-agency' AND a.id <> @agencyId AND (
           EXISTS (SELECT 1 FROM scripts WHERE agency_id = a.id) OR EXISTS (SELECT 1 FROM tags WHERE agency_id = a.id)))
       LIMIT 1`,
      { ids: JSON.stringify(ids), agencyId },
    );
    if (inDanger !== undefined)
      throw new Error(`The workspace ${inDanger} on this computer is stored nowhere else`);
  }

  return { loadDesktopStateFromCloud };
}

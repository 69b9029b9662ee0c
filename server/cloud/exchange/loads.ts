import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Sessions } from '../../auth/sessions.ts';
import { errorMessage } from '../../base/errors.ts';
import type { Log } from '../../base/log.ts';
import type { Settings } from '../../base/settings.ts';
import type { CloudAccountClient } from '../account-service/client.ts';
import type { TeamAccess } from '../agreements/team-access.ts';
import type { KeptWork } from '../changes/kept-work.ts';
import type { OwnChanges } from '../changes/own-changes.ts';
import type { HydrateDesktopState } from '../copy/hydrate.ts';
import { noRows } from '../copy/reader.ts';
import { requestDesktopState } from './download.ts';
import type { OtherWorkspaces } from './other-workspaces.ts';
import type { WorkspaceSaves } from './saves.ts';
import { type WorkspaceTies, isUnsaved } from './ties.ts';

const saveRounds = 5;
const loadRounds = 5;
const stillChanging = 'The workspace that is here is still being changed';

export type WorkspaceLoads = ReturnType<typeof createWorkspaceLoads>;

/** Brings workspaces from the cloud into the local tables, which hold one agency's at a time. */
export function createWorkspaceLoads(deps: {
  cloudAccount: CloudAccountClient;
  ties: WorkspaceTies;
  hydrateDesktopState: HydrateDesktopState;
  ownChanges: OwnChanges;
  keptWork: Pick<KeptWork, 'isOn' | 'keep' | 'read' | 'renew'>;
  log: Log;
  otherWorkspaces: OtherWorkspaces;
  teamAccess: TeamAccess;
  sessions: Pick<Sessions, 'endSessionsOfAgency'>;
  saves: Pick<WorkspaceSaves, 'saveAll' | 'takeOver' | 'queueDesktopStateSync'>;
  settings: Pick<Settings, 'cloudOnlyDesktop'>;
}) {
  const { cloudAccount, ties, saves, ownChanges, otherWorkspaces, keptWork, settings } = deps;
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
      if (await replaceRows(agencyId, token)) return;
    }
    throw new Error(stillChanging);
  }

  /** False when something was changed meanwhile that would be lost. */
  async function replaceRows(agencyId: number, token: string): Promise<boolean> {
    const known = ties.get(agencyId);
    const knownRevision = known?.revision;
    const { revision, state } = await requestDesktopState(cloudAccount, token);
    if (!settings.cloudOnlyDesktop) {
      const isHere = ties.storedRevision(agencyId) === revision;
      if (!state || isHere) {
        // A durable database keeps its rows; the next save brings them to the cloud.
        ties.bind(agencyId, token, revision);
        if (!isHere) ownChanges.unfollow(agencyId);
        // Somebody else may have signed in to them.
        deps.teamAccess.update(agencyId);
        saves.queueDesktopStateSync(agencyId, { immediate: true });
        return true;
      }
      otherWorkspaces.refuseLosses(agencyId);
    }
    const left = await keptWork.read(agencyId, state ?? noRows);
    let isDone = false;
    await deps.hydrateDesktopState(agencyId, state ?? noRows, (incoming) => {
      const tie = ties.get(agencyId);
      if (tie !== known) throw new Error('Somebody signed out of the workspace meanwhile');
      const inDanger = ties.all().filter((other) => other !== tie);
      void keptWork.keep();
      if (inDanger.some((other) => other.changing.size > 0 || (isUnsaved(other) && !keptWork.isOn))) return;
      isDone = true;
      if (tie && tie.revision !== knownRevision) {
        // What was loaded is the older copy.
        tie.token = token;
        return;
      }
      if (!settings.cloudOnlyDesktop) otherWorkspaces.refuseLosses(agencyId);
      const others = otherWorkspaces.tied(agencyId);
      if (!settings.cloudOnlyDesktop) ownChanges.adopt(agencyId);
      // Tables that still hold the agency's rows know all of it themselves.
      const returning = ties.storedRevision(agencyId) === undefined ? left : undefined;
      const hasOwnChanges = ownChanges.renew(agencyId, revision, incoming, returning);
      if (returning) deps.teamAccess.bringBack(agencyId, returning);
      ties.bind(agencyId, token, revision);
      keptWork.renew(agencyId);
      if (hasOwnChanges || returning) saves.queueDesktopStateSync(agencyId, { immediate: true });
      // Their rows are gone. Saved like this they would empty their copies, so they are loaded again when next used.
      ties.unbindOthers(agencyId);
      // Outside cloud-only mode only the next sign-in loads them.
      if (!settings.cloudOnlyDesktop) others.forEach((other) => deps.sessions.endSessionsOfAgency(other));
    });
    return isDone;
  }

  /** Brings to the cloud what isn't there yet, and what is changed meanwhile, until nothing could get lost. */
  async function saveChanges(agencyId: number, token: string): Promise<void> {
    for (let round = 0; round < saveRounds; round++) {
      saves.takeOver(agencyId, token);
      // Its own are made again on top of what is loaded. Only others' rows are about to go.
      const inDanger = ties.all().filter((tie) => !keptWork.isOn || tie.agencyId !== agencyId);
      const changing = inDanger.flatMap((tie) => [...tie.changing]);
      if (!changing.length && !inDanger.some(isUnsaved)) return;
      await Promise.all(changing);
      try {
        await saves.saveAll(inDanger);
      } catch (error) {
        if (!keptWork.isOn) throw error;
        // It goes up when its agency signs in again. Nobody has to stay outside until then.
        deps.log.warn(`Unsaved work stays on this computer: ${errorMessage(error)}`);
        return;
      }
    }
    if (keptWork.isOn) return;
    throw new Error(stillChanging);
  }

  return { loadDesktopStateFromCloud };
}

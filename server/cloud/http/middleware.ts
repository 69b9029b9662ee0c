import type { RequestHandler, Response } from 'express';
import type { Sessions } from '../../auth/sessions.ts';
import { readSessionToken } from '../../auth/tokens.ts';
import type { Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import type { Log } from '../../base/log.ts';
import type { Settings } from '../../base/settings.ts';
import type { KeptWork } from '../changes/kept-work.ts';
import type { OwnChanges } from '../changes/own-changes.ts';
import type { WorkspaceLoads } from '../exchange/loads.ts';
import type { WorkspacePulls } from '../exchange/pulls.ts';
import type { WorkspaceSaves } from '../exchange/saves.ts';
import type { WorkspaceTies } from '../exchange/ties.ts';

const sessionPath = '/api/auth/me';

interface GateDeps {
  clock: Clock;
  log: Log;
  ties: WorkspaceTies;
  loads: WorkspaceLoads;
  pulls: WorkspacePulls;
  settings: Pick<Settings, 'cloudOnlyDesktop' | 'stateRefreshIntervalMs' | 'stateVerifiedGraceMs'>;
}

/**
 * In cloud-only mode, reads are answered from a workspace that the cloud has confirmed within the last minutes. They
 * wait for a download only when it is older than that, and get 503 when there is none to be had. A workspace in a file
 * never keeps them waiting.
 */
export function cloudSnapshotReadGate(deps: GateDeps): RequestHandler {
  const { clock, log, ties, loads, pulls, settings } = deps;
  const warn = (what: string) => (error: unknown) => log.warn(`${what}: ${errorMessage(error)}`);

  return async (request, response, next) => {
    const { auth } = request;
    if (request.method !== 'GET' || !auth || !request.path.startsWith('/api/')) {
      next();
      return;
    }
    const agencyId = auth.agency.id;
    if (!settings.cloudOnlyDesktop) {
      if (ties.get(agencyId)?.failure !== 'signed out') {
        pulls.refreshDesktopStateFromCloud(agencyId).catch(warn('Cloud workspace background refresh failed'));
      }
      next();
      return;
    }
    if (!ties.get(agencyId) && request.path === sessionPath && request.cloudAuthValidation.validated) {
      await loads
        .loadDesktopStateFromCloud(agencyId, readSessionToken(request))
        .catch(warn('Cloud workspace revision verification failed'));
    }
    const tie = ties.get(agencyId);
    const age = clock.steady() - (tie?.verifiedAt ?? -Infinity);
    if (age < settings.stateVerifiedGraceMs) {
      if (age >= settings.stateRefreshIntervalMs) {
        pulls.refreshDesktopStateFromCloud(agencyId).catch(warn('Cloud workspace background refresh failed'));
      }
      next();
      return;
    }
    try {
      await pulls.refreshDesktopStateFromCloud(agencyId, { force: true });
      if (ties.get(agencyId) !== tie) throw new Error('Another workspace has taken its place');
    } catch (error) {
      warn('Cloud workspace refresh failed')(error);
      response.status(503).json({
        authenticated: false,
        code: 'cloud_workspace_unavailable',
        error: 'Your cloud workspace is temporarily unavailable. No unverified local data was used.',
      });
      return;
    }
    next();
  };
}

/**
 * A workspace in a file outlasts a restart, and so do its sessions: their first request binds it to the cloud again, and
 * brings what was changed before to it.
 */
export const resumeTies =
  (deps: {
    ties: WorkspaceTies;
    saves: Pick<WorkspaceSaves, 'queueDesktopStateSync'>;
    ownChanges: Pick<OwnChanges, 'has'>;
    sessions: Pick<Sessions, 'isFromCloud'>;
    settings: Pick<Settings, 'cloudOnlyDesktop'>;
  }): RequestHandler =>
  (request, _response, next) => {
    const { auth } = request;
    const { ties, ownChanges } = deps;
    if (auth && !deps.settings.cloudOnlyDesktop && !ties.get(auth.agency.id)) {
      const { agency, sessionId } = auth;
      const tie = deps.sessions.isFromCloud(sessionId) && ties.resume(agency.id, readSessionToken(request));
      if (tie && ownChanges.has(agency.id)) {
        deps.saves.queueDesktopStateSync(agency.id, { immediate: true });
      }
    }
    next();
  };

/** Whoever hears that a change is made can rely on it, even if the machine goes down the next moment. */
export const answerOnceKept =
  ({ keptWork }: { keptWork: Pick<KeptWork, 'keep'> }): RequestHandler =>
  (request, response, next) => {
    if (request.method !== 'GET') {
      const end = response.end.bind(response) as (...content: unknown[]) => Response;
      response.end = (...content: unknown[]) => {
        const keeping = keptWork.keep();
        if (!keeping) return end(...content);
        void keeping.then(() => end(...content));
        return response;
      };
    }
    next();
  };

/** Keeps loads of another workspace from dropping what a request has written before its answer queues the save. */
export const holdPullsDuringChanges =
  ({ ties }: { ties: WorkspaceTies }): RequestHandler =>
  (request, response, next) => {
    // Signing in changes no workspace, and it waits for loads, which wait for changes.
    const isChange = request.method !== 'GET' && !request.path.startsWith('/api/auth/');
    const tie = isChange && request.auth ? ties.get(request.auth.agency.id) : undefined;
    if (tie) {
      const change = new Promise<void>((resolve) => response.once('close', resolve));
      tie.changing.add(change);
      void change.then(() => tie.changing.delete(change));
    }
    next();
  };

import type { RequestHandler } from 'express';
import { readSessionToken } from '../auth/tokens.ts';
import type { Clock } from '../base/clock.ts';
import { errorMessage } from '../base/errors.ts';
import type { Log } from '../base/log.ts';
import type { Settings } from '../base/settings.ts';
import type { WorkspaceLoads } from './workspace-loads.ts';
import type { WorkspacePulls } from './workspace-pulls.ts';
import type { WorkspaceTies } from './workspace-ties.ts';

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
 * wait for a download only when it is older than that, and get 503 when there is none to be had.
 */
export function cloudSnapshotReadGate(deps: GateDeps): RequestHandler {
  const { clock, log, ties, loads, pulls, settings } = deps;
  const warn = (what: string) => (error: unknown) => log.warn(`${what}: ${errorMessage(error)}`);

  return async (request, response, next) => {
    const { auth } = request;
    if (
      !settings.cloudOnlyDesktop ||
      request.method !== 'GET' ||
      !auth ||
      !request.path.startsWith('/api/')
    ) {
      next();
      return;
    }
    const agencyId = auth.agency.id;
    if (!ties.get(agencyId) && request.path === sessionPath && request.cloudAuthValidation.validated) {
      await loads
        .loadDesktopStateFromCloud(agencyId, readSessionToken(request))
        .catch(warn('Cloud workspace revision verification failed'));
    }
    const tie = ties.get(agencyId);
    const age = clock.millis() - (tie?.verifiedAt ?? -Infinity);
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

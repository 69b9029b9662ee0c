/*
 * Serves the requests that save the workspace and report how its copies stand. `sync` waits for a
 * save in cloud-only mode, and otherwise only queues one for the cloud database. `health` reads
 * the times kept in the agency's tie, which are on the steady clock, and goes through its cases in
 * order, so that the first match gives the answer. `status` looks at the cloud database alone,
 * through the mirror.
 */
import type { Request, RequestHandler, Response } from 'express';
import { resolveAgencyIdInput } from '../../auth/agency-input.ts';
import type { ActiveAgencyId } from '../../auth/guards.ts';
import type { Sessions } from '../../auth/sessions.ts';
import type { Clock } from '../../base/clock.ts';
import { CodedError, errorMessage } from '../../base/errors.ts';
import type { WorkspaceSync } from '../../base/ports.ts';
import type { Settings } from '../../base/settings.ts';
import { recordOf } from '../../base/values.ts';
import type { Reader } from '../../store/database.ts';
import type { CloudAccountClient } from '../account-service/client.ts';
import type { OwnChanges } from '../changes/own-changes.ts';
import type { OtherWorkspaces } from '../exchange/other-workspaces.ts';
import type { WorkspaceSaves } from '../exchange/saves.ts';
import type { WorkspaceTies } from '../exchange/ties.ts';
import type { Mirror } from '../mirror/mirror.ts';

/**
 * How old the cloud's last confirmation may get in cloud-only mode. At exactly 15 minutes, 900,000
 * ms, it already counts as stale.
 */
const staleMs = 15 * 60_000;
/** Changes of which colleagues should have heard by now. */
const lateMs = 2 * 60_000;

/** The state of the workspace's copies outside this process, and the order to bring them up to date now. */
export function createCopiesRoutes(deps: {
  db: Reader;
  clock: Clock;
  activeAgencyId: ActiveAgencyId;
  cloudAccount: Pick<CloudAccountClient, 'isConfigured'>;
  ties: WorkspaceTies;
  sessions: Pick<Sessions, 'isFromCloud'>;
  otherWorkspaces: Pick<OtherWorkspaces, 'findLoss'>;
  ownChanges: Pick<OwnChanges, 'has'>;
  saves: Pick<WorkspaceSaves, 'saveNow'>;
  mirror: Mirror;
  workspaceSync: WorkspaceSync;
  settings: Pick<Settings, 'cloudOnlyDesktop' | 'cloudDatabaseUrl'>;
}) {
  const { clock, mirror, settings } = deps;

  return { sync, health, status } satisfies Record<string, RequestHandler>;

  async function sync(request: Request, response: Response): Promise<void> {
    const body = recordOf(request.body);
    const agencyId = resolveAgencyIdInput(deps.db, body.agencyId);
    // Here the answer waits until the save has gone through, whereas the queued sync further down
    // is answered before its work is done.
    if (settings.cloudOnlyDesktop) {
      try {
        response.json({ ok: true, cloudOnly: true, ...(await deps.saves.saveNow(agencyId)) });
      } catch (error) {
        // Only a conflict gets 409. Any other failure, coded or not, gets 503.
        const isConflict = error instanceof CodedError && error.code === 'CLOUD_STATE_CONFLICT';
        response.status(isConflict ? 409 : 503).json({ error: errorMessage(error) });
      }
      return;
    }
    if (!settings.cloudDatabaseUrl) {
      response.json({ ok: true, queued: false, message: 'Supabase not configured.' });
      return;
    }
    // Only the boolean true counts: a body with `immediate: 'true'` or `force: 1` queues an
    // ordinary sync.
    const immediate = body.immediate === true || body.force === true;
    deps.workspaceSync.queueAgencyCloudSync(agencyId, { immediate });
    response.json({ ok: true, queued: true, immediate });
  }

  /** What is done in a workspace in a file stays there, and no later try brings it to the cloud. */
  function isApart({ auth }: Request): boolean {
    // A request without a session is never apart, and `health` relies on that when it reads
    // `request.auth!` after this check.
    if (!auth || !deps.cloudAccount.isConfigured) return false;
    const { id } = auth.agency;
    const tie = deps.ties.get(id);
    // A tie without a failure, or with one other than these two, still counts as connected to the
    // cloud, so what follows is asked only when there is no tie or the cloud has turned the
    // session away.
    if (tie && tie.failure !== 'refused' && tie.failure !== 'signed out') return false;
    // Whoever signs in while the cloud is away gets a session that it doesn't know.
    return deps.ties.storedRevision(id) === undefined
      ? deps.sessions.isFromCloud(auth.sessionId)
      : deps.ownChanges.has(id);
  }

  async function health(request: Request, response: Response): Promise<void> {
    // Without an active agency the lookup goes to id 0. All uses of `tie` below cope with
    // undefined.
    const tie = deps.ties.get(deps.activeAgencyId(request) ?? 0);
    // Each case answers through this helper, so an upload that the tie holds is reported whatever
    // the status is.
    const state = (
      mode: string,
      status: 'connected' | 'degraded',
      code: string,
      { lastSuccess, ...more }: { lastSuccess?: number; workspace?: string; waitingSince?: string } = {},
    ) =>
      response.json({
        status,
        code,
        lastSuccessAt: lastSuccess === undefined ? null : new Date(lastSuccess).toISOString(),
        mode,
        ...more,
        ...(tie?.upload && { upload: { sent: tie.upload.sent, bytes: tie.upload.bytes } }),
      });
    const mode = settings.cloudOnlyDesktop ? 'cloud-only' : 'local';
    // Turns a reading of the steady clock into wall time by taking its age off the present. If the
    // steady clock stands at 500,000 and the reading is 380,000, the result is 120,000 ms before
    // now.
    const millisOf = (steady: number) => clock.millis() - (clock.steady() - steady);
    // This comes before the other cases, so that changes which have waited two minutes degrade the
    // answer even if the cloud was confirmed a moment ago.
    if (tie?.unsavedSince !== undefined && clock.steady() - tie.unsavedSince >= lateMs) {
      // A workspace that was never saved may have no finite `savedAt`, and `toISOString` throws on
      // such a date. It is told as null instead.
      state(mode, 'degraded', 'cloud_changes_waiting', {
        lastSuccess: Number.isFinite(tie.savedAt) ? millisOf(tie.savedAt) : undefined,
        waitingSince: new Date(millisOf(tie.unsavedSince)).toISOString(),
      });
    } else if (settings.cloudOnlyDesktop) {
      if (!tie || !Number.isFinite(tie.verifiedAt)) state(mode, 'degraded', 'cloud_session_unavailable');
      else {
        const isFresh = clock.steady() - tie.verifiedAt < staleMs;
        state(
          mode,
          isFresh ? 'connected' : 'degraded',
          isFresh ? 'cloud_state_verified' : 'cloud_state_stale',
          { lastSuccess: millisOf(tie.verifiedAt) },
        );
      }
    } else if (isApart(request)) {
      // If another workspace is found to be in the way, the answer names it. Otherwise signing in
      // is what is needed.
      const workspace = deps.otherWorkspaces.findLoss(request.auth!.agency.id);
      if (workspace === undefined) state('local', 'degraded', 'cloud_sign_in_needed');
      else state('local', 'degraded', 'cloud_workspace_in_the_way', { workspace });
    } else if (!settings.cloudDatabaseUrl) {
      state('local', 'degraded', 'cloud_not_configured');
    } else if (await mirror.ensureCloudSchema()) {
      // The schema check has only just succeeded, so the present moment is the last success.
      state('replicated', 'connected', 'cloud_database_verified', { lastSuccess: clock.millis() });
    } else {
      state('replicated', 'degraded', 'cloud_database_unavailable');
    }
  }

  async function status(_request: Request, response: Response): Promise<void> {
    if (!settings.cloudDatabaseUrl) {
      response.json({
        configured: false,
        connected: false,
        message: 'Set DATABASE_URL or SUPABASE_DB_URL in .env.local to enable Supabase.',
      });
      return;
    }
    try {
      response.json({ configured: true, connected: true, ...(await mirror.describe()) });
    } catch (error) {
      // `configured` stays true here, so that a reader can tell a database that doesn't answer
      // from one that was never set up.
      response.status(503).json({ configured: true, connected: false, error: errorMessage(error) });
    }
  }
}

import type { CloudAuthValidation, SessionValidator } from '../../auth/context.ts';
import type { Sessions } from '../../auth/sessions.ts';
import { hashToken } from '../../auth/tokens.ts';
import type { Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import type { Log } from '../../base/log.ts';
import type { Settings } from '../../base/settings.ts';
import type { CloudAccountClient } from '../account-service/client.ts';
import type { Provisioning } from '../account-service/provisioning.ts';
import type { WorkspaceLoads } from '../exchange/loads.ts';
import type { WorkspaceSaves } from '../exchange/saves.ts';
import type { WorkspaceTies } from '../exchange/ties.ts';

/** The cloud's last word on one session token. */
interface Check {
  sessionId: number;
  agencyId: number;
  checkedAt: number;
  /** The last time that the cloud confirmed the session; an outage doesn't move it. */
  lastValidAt: number;
}

/** What a check with the cloud comes to; the identity is looked up afterwards, as it may have changed. */
type Verdict = Omit<CloudAuthValidation, 'auth'> & { signedIn: boolean };

/**
 * In cloud-only mode the cloud decides whether a session still stands. It is asked once in a while for each token, and
 * an outage leaves a session usable for a day after its last confirmation.
 */
export function createSessionChecks(deps: {
  clock: Clock;
  log: Log;
  sessions: Sessions;
  cloudAccount: Pick<CloudAccountClient, 'restoreCloudSession'>;
  provisioning: Provisioning;
  loads: Pick<WorkspaceLoads, 'loadDesktopStateFromCloud'>;
  saves: Pick<WorkspaceSaves, 'takeOver'>;
  ties: WorkspaceTies;
  settings: Pick<Settings, 'cloudOnlyDesktop' | 'sessionValidationTtlMs' | 'sessionOfflineGraceMs'>;
}) {
  const { clock, log, sessions, ties, settings } = deps;
  const checks = new Map<string, Check>();
  const underWay = new Map<string, Promise<Verdict>>();

  sessions.onSessionsEnded((ended) => forget(({ sessionId }) => ended.has(sessionId)));
  // The agency's workspace is gone from here: its next request has to bring it back.
  ties.onUnbound((unbound) => forget(({ agencyId }) => agencyId === unbound));

  function forget(isOver: (check: Check) => boolean): void {
    for (const [key, check] of checks) if (isOver(check)) checks.delete(key);
  }

  const validateCloudBackedSession: SessionValidator = async (token, localAuth) => {
    if (!settings.cloudOnlyDesktop) return { auth: localAuth, validated: false };
    if (!token || !localAuth) return { auth: null, validated: false };

    const key = hashToken(token);
    const check = checks.get(key);
    if (check && clock.steady() - check.checkedAt < settings.sessionValidationTtlMs) {
      return { auth: localAuth, validated: true, cached: true };
    }
    const verdict = underWay.get(key) ?? askCloud(key, token).finally(() => underWay.delete(key));
    underWay.set(key, verdict);
    const { signedIn, ...answer } = await verdict;
    return { auth: signedIn ? sessions.sessionAuthFromToken(token) : null, ...answer };
  };

  async function askCloud(key: string, token: string): Promise<Verdict> {
    const askedAt = clock.steady();
    const result = await deps.cloudAccount.restoreCloudSession(token);
    if (result.ok) {
      const { user, agency } = deps.provisioning.provisionCloudIdentity(result);
      deps.provisioning.createCloudBackedSession(user.id, agency.id, result);
      try {
        if (ties.get(agency.id)) deps.saves.takeOver(agency.id, token);
        else await deps.loads.loadDesktopStateFromCloud(agency.id, token);
      } catch (error) {
        log.warn(`Cloud workspace revision verification failed: ${errorMessage(error)}`);
        return {
          signedIn: false,
          validated: false,
          unavailable: true,
          code: 'cloud_workspace_unavailable',
          error: 'Your Dovra workspace could not be restored. Please reconnect and try again.',
        };
      }
      rememberCloudSessionValidation(token);
      return { signedIn: true, validated: true };
    }

    if (!result.unavailable) {
      sessions.endSession(token);
      return {
        signedIn: false,
        validated: true,
        revoked: true,
        code: result.code || 'session_revoked',
        error: result.error || 'Cloud session is no longer active',
      };
    }

    const check = checks.get(key);
    if (check && askedAt - check.lastValidAt <= settings.sessionOfflineGraceMs) {
      checks.set(key, { ...check, checkedAt: askedAt });
      return { signedIn: true, validated: false, unavailable: true, degraded: true };
    }
    return {
      signedIn: false,
      validated: false,
      unavailable: true,
      code: 'cloud_auth_unavailable',
      error: 'Dovra Cloud could not verify this session. Please reconnect and try again.',
    };
  }

  /** Records that the cloud has just confirmed the session. */
  function rememberCloudSessionValidation(token: string): void {
    const auth = sessions.sessionAuthFromToken(token);
    if (!auth) return;
    const now = clock.steady();
    checks.set(hashToken(token), {
      sessionId: auth.sessionId,
      agencyId: auth.agency.id,
      checkedAt: now,
      lastValidAt: now,
    });
  }

  return { validateCloudBackedSession, rememberCloudSessionValidation };
}

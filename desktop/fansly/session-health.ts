/**
 * Whether each creator's sign-in to Fansly still works, judged by how work in their pages ends. A failed sign-in is
 * first given a chance to recover in the background; when it stands, the window hears of it and the user gets a notice.
 * Nothing is stored: at a start all sign-ins are taken as good.
 */
import type { Clock } from '../../shared/clock.ts';
import type { FanslySessionHealth, HealthSource, SyncRound } from '../../shared/desktop-bridge.ts';
import type { Desktop } from '../platform/platform.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';
import type { CreatorDirectory } from '../service/creators.ts';
import { nothing, type WindowChannels } from '../window/channels.ts';
import type { MainWindow } from '../window/main-window.ts';
import { type MaySeeCreator, onlySeen } from '../window/may-see.ts';

const NOTICE_PAUSE_MS = 30 * 60_000;
/** A signed-out page says so again and again, and each recovery loads Fansly's pages anew. */
const RECOVERY_PAUSE_MS = 5 * 60_000;
/** A page can look signed in although Fansly refuses its session. */
const SIGN_IN_CHECK_PAUSE_MS = 60_000;

interface OperationResult {
  ok?: boolean;
  reason?: string | null;
}

export interface SessionHealth {
  /** Takes note of how an operation with a creator's sign-in ended. Answers what it has published, if anything. */
  recordFanslyOperationResult: (
    creatorId: number,
    result: OperationResult | null | undefined,
    source?: HealthSource,
  ) => FanslySessionHealth | null;
  /** A creator's page looks signed in: where the sign-in counts as ended, a sync finds out whether it works again. */
  noteSignedInPage: (creatorId: number) => void;
}

interface HealthOptions {
  channels: WindowChannels;
  creators: Pick<CreatorDirectory, 'getCreatorById'>;
  maySeeCreator: MaySeeCreator;
  mainWindow: Pick<MainWindow, 'push' | 'focusDesktopApp'>;
  desktop: Pick<Desktop, 'supportsNotices' | 'showNotice'>;
  /** Syncs one creator in the background; its own result comes back here. */
  recover: (creatorId: number) => Promise<SyncRound>;
  clock: Clock;
  log: WriteRuntimeLog;
}

export const isFanslyAuthenticationFailure = (reason: string | null | undefined): boolean =>
  /fansly_session_not_(logged_in|authenticated)|fansly_login_surface|fansly_(groups|api_rejected)_40[13]/i.test(
    reason ?? '',
  );

export function createSessionHealth(options: HealthOptions): SessionHealth {
  const { channels, creators, maySeeCreator, mainWindow, desktop, recover, clock, log } = options;
  const loginRequired = new Map<number, FanslySessionHealth>();
  const noticedAt = new Map<number, number>();
  const recoveries = new Map<number, { startedAt: number; running: boolean }>();

  channels.answer('fansly:session-health', nothing, async () => ({
    ok: true,
    sessions: await onlySeen([...loginRequired.values()], maySeeCreator),
  }));

  // The next workspace's creators may go by the same ids.
  channels.listen('sync:signed-out', nothing, () => {
    for (const memory of [loginRequired, noticedAt, recoveries]) memory.clear();
  });

  function recordFanslyOperationResult(
    creatorId: number,
    result: OperationResult | null | undefined,
    source: HealthSource = 'fansly_operation',
  ) {
    if (!(creatorId > 0)) return null;
    if (result?.ok) return publish(creatorId, 'active', result.reason || 'ok', source);
    if (!isFanslyAuthenticationFailure(result?.reason)) return null;
    if (source !== 'background_sync' && startRecovery(creatorId)) return null;
    return publish(creatorId, 'login_required', result?.reason || 'fansly_authentication_failed', source);
  }

  /** True while a recovery runs: its own result will tell. */
  function startRecovery(creatorId: number, pauseMs = RECOVERY_PAUSE_MS): boolean {
    const last = recoveries.get(creatorId);
    if (last?.running) return true;
    if (last && clock.millis() - last.startedAt < pauseMs) return false;
    const recovery = { startedAt: clock.millis(), running: true };
    recoveries.set(creatorId, recovery);
    recover(creatorId)
      .then(({ busy }) => {
        // It never began, so the next failure may try again.
        if (busy) recoveries.delete(creatorId);
      })
      .catch((error: Error) =>
        log('fansly-session', `Immediate recovery failed creator ${creatorId}: ${error.message}`),
      )
      .finally(() => (recovery.running = false));
    return true;
  }

  function publish(
    creatorId: number,
    status: FanslySessionHealth['status'],
    reason: string,
    source: HealthSource,
  ): FanslySessionHealth {
    const creator = creators.getCreatorById(creatorId);
    const creatorName = creator?.display_name || creator?.handle || `Creator ${creatorId}`;
    const health = { creatorId, creatorName, status, reason, source, detectedAt: clock.now() };
    const wasRequired = loginRequired.has(creatorId);
    if (status === 'active') {
      if (!loginRequired.delete(creatorId)) return health;
      log('fansly-session', `Session recovered for creator ${creatorId} source=${source}`);
    } else {
      loginRequired.set(creatorId, health);
      log('fansly-session', `Login required for creator ${creatorId} reason=${reason} source=${source}`);
    }
    void tell(health, wasRequired);
    return health;
  }

  async function tell(health: FanslySessionHealth, wasRequired: boolean) {
    const { creatorId, status } = health;
    if (!(await maySeeCreator(creatorId))) return;
    // A later state may have been told meanwhile.
    if (loginRequired.has(creatorId) !== (status === 'login_required')) return;
    mainWindow.push('dovra:fansly-session-state', health);
    if (status === 'login_required') notify(health, wasRequired);
  }

  function notify(health: FanslySessionHealth, wasRequired: boolean) {
    const { creatorId, creatorName } = health;
    const now = clock.millis();
    const recently = now - (noticedAt.get(creatorId) ?? -Infinity) < NOTICE_PAUSE_MS;
    if (!desktop.supportsNotices || (wasRequired && recently)) return;
    noticedAt.set(creatorId, now);
    desktop.showNotice({
      title: `Fansly-inloggning krävs · ${creatorName}`,
      body: 'Ondi är pausad för modellen tills Fansly-sessionen har kopplats igen.',
      onClick: () => {
        void mainWindow.focusDesktopApp();
        // Somebody else may sit there by now.
        void maySeeCreator(creatorId).then(
          (isSeen) => isSeen && mainWindow.push('dovra:fansly-session-open', health),
        );
      },
    });
  }

  return {
    recordFanslyOperationResult,
    noteSignedInPage(creatorId) {
      if (loginRequired.has(creatorId)) startRecovery(creatorId, SIGN_IN_CHECK_PAUSE_MS);
    },
  };
}

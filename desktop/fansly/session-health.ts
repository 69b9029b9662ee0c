/**
 * Whether each creator's sign-in to Fansly still works, judged by how work in their pages ends, and is to her own
 * account. A failed sign-in is first given a chance to recover in the background; when it stands, the window hears of it
 * and the user gets a notice. Nothing is stored: at a start all sign-ins are taken as good.
 */
import type { Clock } from '../../shared/clock.ts';
import type { FanslySessionHealth, HealthSource, SyncRound } from '../../shared/desktop-bridge.ts';
import type { Desktop } from '../platform/platform.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';
import type { CreatorDirectory, SyncCreatorEntry } from '../service/creators.ts';
import { type OthersAccount, WRONG_ACCOUNT } from '../sessions/accounts.ts';
import { nothing, type WindowChannels } from '../window/channels.ts';
import type { MainWindow } from '../window/main-window.ts';
import { type MaySeeCreator, onlySeen } from '../window/may-see.ts';

const NOTICE_PAUSE_MS = 30 * 60_000;
/** A signed-out page says so again and again, and each recovery loads Fansly's pages anew. */
const RECOVERY_PAUSE_MS = 5 * 60_000;
/** A page can look signed in although Fansly refuses its session. It is asked often, a whole sync takes its time. */
const SIGN_IN_CHECK_PAUSE_MS = 5_000;
const SIGN_IN_SYNC_PAUSE_MS = 60_000;

interface OperationResult {
  ok?: boolean;
  reason?: string | null;
  /** When it began, if it took long enough to matter. */
  startedAt?: string;
}

export interface SessionHealth {
  /** Takes note of how an operation with a creator's sign-in ended. Answers what it has published, if anything. */
  recordFanslyOperationResult: (
    creatorId: number,
    result: OperationResult | null | undefined,
    source?: HealthSource,
  ) => FanslySessionHealth | null;
  /** A creator's page looks signed in: where the sign-in counts as ended, Fansly is asked whether it works again. */
  noteSignedInPage: (creatorId: number) => void;
  /** Whose account a creator's session is signed in to; null when it is her own. */
  noteAccount: (creator: SyncCreatorEntry, account: OthersAccount | null) => void;
}

interface HealthOptions {
  channels: WindowChannels;
  creators: Pick<CreatorDirectory, 'getCreatorById'>;
  maySeeCreator: MaySeeCreator;
  mainWindow: Pick<MainWindow, 'push' | 'focusDesktopApp'>;
  desktop: Pick<Desktop, 'supportsNotices' | 'showNotice'>;
  /** Whether Fansly takes the sign-in of the creator's open page. */
  isAccepted: (creatorId: number) => Promise<boolean>;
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
  const { channels, creators, maySeeCreator, mainWindow, desktop, isAccepted, recover, clock, log } = options;
  /** The creators whose sign-in doesn't work, or isn't theirs. */
  const troubled = new Map<number, FanslySessionHealth>();
  /** What was noted last of each creator's account. */
  const accounts = new Map<number, OthersAccount | null>();
  const noticedAt = new Map<number, number>();
  const recoveries = new Map<number, { startedAt: number; running: boolean }>();
  const checkedAt = new Map<number, number>();
  /** When Fansly last took a sign-in that had counted as ended. */
  const acceptedAt = new Map<number, number>();

  channels.answer('fansly:session-health', nothing, async () => ({
    ok: true,
    sessions: await onlySeen([...troubled.values()], maySeeCreator),
  }));

  // The next workspace's creators may go by the same ids.
  channels.listen('sync:signed-out', nothing, () => {
    for (const memory of [troubled, accounts, noticedAt, recoveries, checkedAt, acceptedAt]) memory.clear();
  });

  function recordFanslyOperationResult(
    creatorId: number,
    result: OperationResult | null | undefined,
    source: HealthSource = 'fansly_operation',
  ) {
    if (!(creatorId > 0)) return null;
    if (result?.ok) return publish(creatorId, 'active', result.reason || 'ok', source);
    if (!isFanslyAuthenticationFailure(result?.reason)) return null;
    // What began before the sign-in may still find none.
    if (Date.parse(result?.startedAt ?? '') < (acceptedAt.get(creatorId) ?? 0)) return null;
    // A recovery's own result decides, also for those who ask again soon after it.
    if (source !== 'background_sync' && (startRecovery(creatorId) || !troubled.has(creatorId))) return null;
    return publish(creatorId, 'login_required', result?.reason || 'fansly_authentication_failed', source);
  }

  async function checkSignIn(creatorId: number) {
    const now = clock.millis();
    if (now - (checkedAt.get(creatorId) ?? -Infinity) < SIGN_IN_CHECK_PAUSE_MS) return;
    checkedAt.set(creatorId, now);
    if (!(await isAccepted(creatorId)) || troubled.get(creatorId)?.status !== 'login_required') return;
    acceptedAt.set(creatorId, clock.millis());
    recordFanslyOperationResult(creatorId, { ok: true });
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
    account?: FanslySessionHealth['account'],
  ): FanslySessionHealth {
    const creator = creators.getCreatorById(creatorId);
    const creatorName = creator?.display_name || creator?.handle || `Creator ${creatorId}`;
    const detectedAt = clock.now();
    const health = {
      creatorId,
      creatorName,
      status,
      reason,
      source,
      detectedAt,
      ...(account && { account }),
    };
    const before = troubled.get(creatorId)?.status;
    if (status === 'active') {
      if (!troubled.delete(creatorId)) return health;
      log('fansly-session', `Session recovered for creator ${creatorId} source=${source}`);
    } else {
      troubled.set(creatorId, health);
      const what = status === 'login_required' ? 'Login required' : 'Wrong account';
      // Everybody who looks into the session finds the same again.
      if (before !== status)
        log('fansly-session', `${what} for creator ${creatorId} reason=${reason} source=${source}`);
    }
    void tell(health, before === status);
    return health;
  }

  async function tell(health: FanslySessionHealth, isRepeated: boolean) {
    const { creatorId, status } = health;
    if (!(await maySeeCreator(creatorId))) return;
    // A later state may have been told meanwhile.
    if ((troubled.get(creatorId)?.status ?? 'active') !== status) return;
    mainWindow.push('dovra:fansly-session-state', health);
    if (status !== 'active') notify(health, isRepeated);
  }

  function notify(health: FanslySessionHealth, isRepeated: boolean) {
    const { creatorId, creatorName, status } = health;
    const now = clock.millis();
    const recently = now - (noticedAt.get(creatorId) ?? -Infinity) < NOTICE_PAUSE_MS;
    if (!desktop.supportsNotices || (isRepeated && recently)) return;
    noticedAt.set(creatorId, now);
    const [title, body] =
      status === 'login_required'
        ? ['Fansly-inloggning krävs', 'Ondi är pausad för modellen tills Fansly-sessionen har kopplats igen.']
        : ['Fel Fansly-konto', 'Inget läses eller skickas för modellen förrän rätt konto är inloggat.'];
    desktop.showNotice({
      title: `${title} · ${creatorName}`,
      body,
      onClick: () => {
        void mainWindow.focusDesktopApp();
        // Somebody else may sit there by now.
        void maySeeCreator(creatorId).then(
          (isSeen) => isSeen && mainWindow.push('dovra:fansly-session-open', health),
        );
      },
    });
  }

  async function noteOthers(creatorId: number, others: OthersAccount) {
    const { username, owner } = others;
    // Who works with one creator doesn't learn of the others.
    const isOwnerSeen = owner !== null && (await maySeeCreator(owner.id));
    const name = isOwnerSeen ? owner.display_name || owner.handle : '';
    if (accounts.get(creatorId) !== others) return;
    const account = { handle: username && `@${username}`, owner: name ?? '' };
    publish(creatorId, 'wrong_account', WRONG_ACCOUNT, 'account', account);
  }

  return {
    recordFanslyOperationResult,
    noteSignedInPage(creatorId) {
      if (troubled.get(creatorId)?.status !== 'login_required') return;
      void checkSignIn(creatorId);
      startRecovery(creatorId, SIGN_IN_SYNC_PAUSE_MS);
    },
    noteAccount({ id }, account) {
      accounts.set(id, account);
      if (account) void noteOthers(id, account);
      else if (troubled.get(id)?.status === 'wrong_account') publish(id, 'active', 'ok', 'account');
    },
  };
}

/** Everything that the app window and the desktop shell say to each other: each channel and what it carries. */
import type {
  BackgroundRuntime,
  FanEarningsRequest,
  FanslySessionHealth,
  DevicePreferences,
  HistoryScanRequest,
  LastSave,
  OndiSendRequest,
  OndiSyncRequest,
  PageOperationResult,
  PartitionSession,
  PurchaseAlert,
  PurchaseNotificationHealth,
  SessionMigration,
  SyncRound,
  SyncStatus,
  UpdateState,
  WindowState,
} from './desktop-bridge.ts';

/**
 * Pairs what a channel takes with what comes back, so that both ends can look up their types under
 * one channel name: WindowRequests['sync:creator'] gives number as payload and SyncRound as
 * answer. A void payload marks a channel that is asked without data. The answer is the settled
 * value, not a promise of it. The other two maps need no such pair, since their channels run one
 * way and name the payload alone. All of this exists for the type checker only: nothing here tests
 * a value at run time, and a payload typed unknown must be narrowed by whoever receives it.
 */
interface Request<Payload, Answer> {
  payload: Payload;
  answer: Answer;
}

/** The window asks, the shell answers. */
export interface WindowRequests {
  'window:get-state': Request<void, WindowState>;
  'window:minimize': Request<void, { ok: true }>;
  'window:toggle-fullscreen': Request<void, WindowState & { ok?: true }>;
  'window:close': Request<void, { ok: true }>;
  'app:quit-now': Request<void, { ok: true }>;
  'app:version': Request<void, string>;
  'preferences:get-features': Request<void, DevicePreferences>;
  'preferences:set-features': Request<object, DevicePreferences>;
  'updater:get-state': Request<void, UpdateState>;
  'updater:check': Request<void, UpdateState>;
  'updater:download': Request<void, UpdateState>;
  'updater:install': Request<void, { ok: boolean; state: UpdateState }>;
  'notifications:purchase-health': Request<void, PurchaseNotificationHealth>;
  'fansly:session-health': Request<void, { ok: true; sessions: FanslySessionHealth[] }>;
  'fansly:fan-earnings': Request<FanEarningsRequest, PageOperationResult>;
  'fansly:revenue-lab-scan': Request<HistoryScanRequest, PageOperationResult>;
  'fansly:ondi-sync': Request<OndiSyncRequest, PageOperationResult>;
  'fansly:ondi-send': Request<OndiSendRequest, PageOperationResult>;
  'ondi:background-runtime': Request<boolean, BackgroundRuntime>;
  'sync:creator': Request<number, SyncRound>;
  'sync:all-creators': Request<void, SyncRound>;
  'sync:get-status': Request<void, SyncStatus>;
  'fansly:clear-partition': Request<string, { ok: true }>;
  'fansly:partition-session': Request<string, PartitionSession>;
  'fansly:migrate-partition': Request<{ from: string; to: string; creatorId: number }, SessionMigration>;
  'fansly:sync-vault': Request<unknown, PageOperationResult>;
  'fansly:stage-composer': Request<
    { partition: string; creatorId: string; composerPayload: unknown },
    PageOperationResult
  >;
  'fansly:probe-stage': Request<
    { partition: string; creatorId: string; probePayload: unknown },
    PageOperationResult
  >;
}

/** The window tells the shell, and nothing comes back. */
export interface WindowMessages {
  'dovra:purchase-detected': unknown;
  'sync:creator-switch': number;
  'sync:authenticated': void;
  'sync:signed-out': void;
  'revenue:visible-snapshot': { creatorId: number; snapshot: unknown };
  'revenue:earnings-api': { creatorId: number; url: string; payload: unknown };
}

/** The shell tells the window. */
export interface WindowPushes {
  'window:state': WindowState;
  'app:last-save': LastSave;
  'updater:state': UpdateState;
  'dovra:fansly-session-state': FanslySessionHealth;
  'dovra:fansly-session-open': FanslySessionHealth;
  'dovra:purchase-alert': PurchaseAlert;
  'dovra:purchase-named': PurchaseAlert;
  'dovra:purchase-open': PurchaseAlert;
}

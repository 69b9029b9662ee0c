/** The object `crmDesktop`, through which the app window reaches the desktop shell. */
import type { FanslyAccount } from './fansly/account.ts';

/** How much of how many bytes has left of the save that the app waits for before it ends. */
export interface LastSave {
  sent: number;
  bytes: number;
}

export interface WindowState {
  platform: string;
  fullscreen: boolean;
  minimized: boolean;
}

export type UpdateStatus =
  | 'development'
  | 'idle'
  | 'unsupported'
  | 'checking'
  | 'available'
  | 'up-to-date'
  | 'downloading'
  | 'downloaded'
  | 'installing'
  | 'error';

export interface UpdateState {
  status: UpdateStatus;
  currentVersion: string;
  /** What the feed offers; null when it has nothing newer. */
  availableVersion: string | null;
  /** How much is downloaded, 0 to 100. */
  percent: number;
  error: string | null;
  /** The feed's part for this machine; null when it has none. */
  channel: string | null;
  /** When the last check began, in milliseconds since the epoch. */
  lastCheckedAt: number | null;
}

/** The switches of this device, in the order in which the settings show them. */
export interface FeaturePreferences {
  fanEarningsPanel: boolean;
  chatScriptsButton: boolean;
  chatEmojiButton: boolean;
  dailyBriefAutoOpen: boolean;
  diagnosticsTelemetry: boolean;
}

/** Whom the user works with: ids as text. */
export interface CreatorChoice {
  /** One creator, or "all". */
  activeCreatorId: string;
  /** The one chosen last, also while all are shown; empty before. */
  lastCreatorId: string;
}

/** What this device remembers of the people who sign in on it, by their e-mail address. */
export interface PersonalNotes {
  /** Chosen while the cloud was away, which has yet to hear of it. */
  unstoredLanguages: Record<string, 'en' | 'sv'>;
  /** The day on which the brief was shown last. */
  briefDays: Record<string, string>;
}

/** What this device keeps for the next start. */
export type DevicePreferences = FeaturePreferences & Partial<CreatorChoice & PersonalNotes>;

/** Whether sales are seen and announced. Times are empty until something happened. */
export interface PurchaseNotificationHealth {
  /** Whether the system shows notices. */
  supported: boolean;
  lastSignalAt: string;
  lastTransport: string;
  lastAmountCents: number;
  /** From the sale to its alert; null when the signal didn't tell its time. */
  lastDetectionLatencyMs: number | null;
  lastNativeShownAt: string;
  lastNativeError: string;
  monitoredCreators: number;
  liveMonitors: PurchaseMonitorStatus[];
  appHidden: boolean;
}

/** The hidden page that watches a creator's notifications. */
export interface PurchaseMonitorStatus {
  creatorId: number;
  connected: boolean;
  /** The last finished load. */
  connectedAt: string;
  /** Why it has to load again; empty once it has. */
  lastError: string;
  rendererType: string;
  url: string;
}

export interface FanslySessionHealth {
  creatorId: number;
  creatorName: string;
  status: 'active' | 'login_required' | 'wrong_account';
  /** What the operation said that showed it. */
  reason: string;
  /** Of `wrong_account`: who is signed in there, and which of the user's creators that is. Empty when unknown. */
  account?: { handle: string; owner: string };
  source: HealthSource;
  detectedAt: string;
}

/** The operations whose results tell whether a creator's sign-in works. */
export type HealthSource =
  'account' | 'ondi_sync' | 'ondi_send' | 'background_sync' | 'purchase_monitor' | 'fansly_operation';

/** A sale, as it is announced. Texts that nobody told are empty. */
export interface PurchaseAlert {
  amountCents: number;
  /** Three letters. */
  currency: string;
  buyer: string;
  /** The creator's name. */
  creator: string;
  kind: 'purchase' | 'tip';
  rawText: string;
  fingerprint: string;
  /** How the shell heard of it. */
  transport: string;
  creatorId: number | null;
  /** The buyer's chat, when it was open. */
  chatGroupId: string;
  chatAccountId: string;
  chatHandle: string;
  fanslyMediaId: string;
  /** The file that the bought copy was made from. */
  fanslyFileId?: string;
  chatDisplayName: string;
  chatIdentityVerified: boolean;
  detectedAt: string;
}

/** The outcome of syncing one or several creators. */
export interface SyncRound {
  ok?: boolean;
  busy?: boolean;
  /** What it was begun for, or why it wasn't. */
  reason?: string;
  startedAt?: string;
  finishedAt?: string;
  results?: (Pick<CreatorSyncResult, 'ok'> & Partial<CreatorSyncResult>)[];
}

export interface CreatorSyncResult {
  creatorId: number;
  ok: boolean;
  reason: string;
  startedAt: string;
  finishedAt: string;
}

export interface SyncStatus {
  running?: boolean;
  syncing: boolean;
  lastRun: SyncRound | null;
  /** The last result of each creator. */
  creators?: CreatorSyncResult[];
}

/** How an operation in a creator's Fansly page went; `reason` is a code or an error's text. The rest is the operation's own. */
export interface PageOperationResult {
  ok: boolean;
  reason?: string | null;
  [field: string]: unknown;
}

export interface FanEarningsRequest {
  creatorId: number;
  partition: string;
  platformFanId: string;
  handle: string;
  displayName: string;
  avatarUrl: string;
  force: boolean;
}

export interface HistoryScanRequest {
  creatorId: number;
  force: boolean;
  groupLimit: number;
  groupOffset: number;
}

export type OndiSyncRequest = Omit<HistoryScanRequest, 'groupOffset'>;

export interface OndiMediaItem {
  role?: string;
  [field: string]: unknown;
}

export interface OndiSendRequest {
  creatorId: number;
  groupId: string;
  platformFanId: string;
  text: string;
  action: 'offer' | 'reply';
  priceCents: number;
  mediaItems: OndiMediaItem[];
  draftId: number;
  triggerKind: string;
  /** Fansly's ids of the fan's messages that this answers. With any other one waiting in the chat, nothing is sent. */
  readMessages: string[];
  /** Since when this very message may be in the chat already, empty when it can't. */
  orderedAt: string;
  /** With a later message of the creator's in the chat, nothing is sent. Empty where she may have written. */
  silentSince: string;
  /** Too late from then on, as somebody else may have got the order. Empty without such a time. */
  sendBefore: string;
  /** Look for the message, and send nothing. */
  onlyLook: boolean;
}

export interface BackgroundRuntime {
  ok: boolean;
  enabled: boolean;
  blockingIdleSleep: boolean;
}

export interface PartitionSession {
  ok: true;
  cookieCount: number;
  hasAuthSession: boolean;
  authCookieNames: string[];
  /** Who is signed in, where that is known. */
  account?: FanslyAccount;
}

export interface SessionCopy {
  /** The destination is signed in. */
  ok: boolean;
  /** How many cookies were written. */
  copied: number;
  hasAuthSession: boolean;
  sourceHasAuthSession: boolean;
}

export interface SessionMigration extends SessionCopy {
  /** The service's answer when it marked the creator connected. */
  connection: unknown;
}

export type Subscribe<Payload> = (callback: (payload: Payload) => void) => () => void;

export interface CrmDesktop {
  isDesktop: true;
  /** The operating system, such as "win32" or "darwin". */
  platform: string;

  getWindowState(): Promise<WindowState>;
  minimizeWindow(): Promise<unknown>;
  toggleWindowFullscreen(): Promise<unknown>;
  closeWindow(): Promise<unknown>;
  onWindowState: Subscribe<WindowState>;
  /** The app is ending. */
  onLastSave?: Subscribe<LastSave>;
  /** Doesn't wait for the last save. */
  quitNow?(): Promise<unknown>;

  getAppVersion(): Promise<string>;
  getFeaturePreferences(): Promise<DevicePreferences>;
  setFeaturePreferences(patch?: Partial<DevicePreferences>): Promise<DevicePreferences>;

  getUpdateState(): Promise<UpdateState>;
  checkForUpdates(): Promise<UpdateState>;
  downloadUpdate(): Promise<UpdateState>;
  installUpdate(): Promise<{ ok: boolean; state: UpdateState }>;
  onUpdateState: Subscribe<UpdateState>;

  notifyPurchaseAlert(payload?: unknown): void;
  testPurchaseAlert(): void;
  getPurchaseNotificationHealth(): Promise<PurchaseNotificationHealth>;
  getFanslySessionHealth(): Promise<{ sessions: FanslySessionHealth[] }>;
  onFanslySessionState: Subscribe<FanslySessionHealth>;
  /** The user clicked the notice that a creator needs a new login. */
  onFanslySessionOpen: Subscribe<FanslySessionHealth>;
  onPurchaseAlert: Subscribe<PurchaseAlert>;
  /** An alert that named nobody, once its buyer is known. It is no new purchase. */
  onPurchaseNamed: Subscribe<PurchaseAlert>;
  onPurchaseOpen: Subscribe<PurchaseAlert>;

  /** Where the script lies that the shell runs in each Fansly page; empty when it can embed none. */
  webviewPreloadPath: string;
  notifyCreatorSwitch(creatorId: number): void;
  submitVisibleRevenue(creatorId: number, snapshot?: unknown): void;
  submitEarningsApi(creatorId: number, payload?: unknown): void;
  getFanEarnings(payload: Partial<FanEarningsRequest>): Promise<PageOperationResult>;
  scanRevenueLab(payload: Partial<HistoryScanRequest>): Promise<PageOperationResult>;
  syncOndi(payload: Partial<OndiSyncRequest>): Promise<PageOperationResult>;
  sendOndiAction(payload: Partial<OndiSendRequest>): Promise<PageOperationResult>;
  setOndiBackgroundRuntime(enabled: boolean): Promise<BackgroundRuntime>;
  /** Syncs one creator, or all without an id. */
  requestCreatorSync(creatorId?: number): Promise<SyncRound>;
  notifyAuthenticated(): void;
  notifySignedOut(): void;
  getCreatorSyncStatus(): Promise<SyncStatus>;
  notifyFanslySessionReady(creatorId: number): void;
  clearFanslyPartition(partition: string): Promise<{ ok: true }>;
  migrateFanslyPartition(from: string, to: string, creatorId: number): Promise<SessionMigration>;
  checkFanslyPartitionSession(partition: string): Promise<PartitionSession>;
  syncFanslyVault(payload?: unknown): Promise<PageOperationResult>;
  stageFanslyComposer(
    partition: string,
    composerPayload?: unknown,
    creatorId?: number | string | null,
  ): Promise<PageOperationResult>;
  probeFanslyStage(
    partition: string,
    probePayload?: unknown,
    creatorId?: number | string | null,
  ): Promise<PageOperationResult>;
}

/** What the shell hands to the script that makes the object. */
export type WindowBridgeData = Pick<CrmDesktop, 'platform' | 'webviewPreloadPath'>;

/**
 * The object as the window sees it. All members are optional: the window also runs in a plain browser, and a shell
 * that lacks a member only lacks its feature.
 */
export type DesktopBridge = Partial<CrmDesktop>;

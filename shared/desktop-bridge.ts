/** The object `crmDesktop`, through which the app window reaches the desktop shell. */

export interface WindowState {
  platform: string;
  fullscreen: boolean;
  minimized: boolean;
}

export interface UpdateState {
  status: string;
}

/** The switches of this device, in the order in which the settings show them. */
export interface FeaturePreferences {
  fanEarningsPanel: boolean;
  chatScriptsButton: boolean;
  chatEmojiButton: boolean;
  dailyBriefAutoOpen: boolean;
  diagnosticsTelemetry: boolean;
}

export interface PurchaseNotificationHealth {
  supported: boolean;
  lastNativeShownAt: string | null;
  lastNativeError: string;
  monitoredCreators: number;
}

export interface FanslySessionHealth {
  creatorId: number;
  creatorName: string;
  status: 'active' | 'login_required';
}

export interface PurchaseAlert {
  kind: 'purchase' | 'tip';
  amountCents: number;
  currency: string;
  buyer: string;
  rawText: string;
  creatorId?: number | null;
  creatorName?: string;
}

/** The outcome of syncing one or several creators. */
export interface SyncRound {
  ok?: boolean;
  busy?: boolean;
  results?: { ok: boolean; reason?: string }[];
}

export interface SyncStatus {
  syncing: boolean;
  lastRun: SyncRound | null;
}

type Subscribe<Payload> = (callback: (payload: Payload) => void) => () => void;

/**
 * The members that the window uses. All are optional: the window also runs in a plain browser, and a shell
 * that lacks a member only lacks its feature.
 */
export type DesktopBridge = Partial<{
  isDesktop: boolean;
  platform: string;
  webviewPreloadPath: string;
  getWindowState(): Promise<WindowState>;
  onWindowState: Subscribe<WindowState>;
  minimizeWindow(): Promise<unknown>;
  toggleWindowFullscreen(): Promise<unknown>;
  closeWindow(): Promise<unknown>;
  getAppVersion(): Promise<string>;
  getFeaturePreferences(): Promise<Partial<FeaturePreferences>>;
  setFeaturePreferences(patch: Partial<FeaturePreferences>): Promise<Partial<FeaturePreferences>>;
  getUpdateState(): Promise<UpdateState>;
  checkForUpdates(): Promise<unknown>;
  notifyPurchaseAlert(payload: unknown): void;
  testPurchaseAlert(): void;
  getPurchaseNotificationHealth(): Promise<PurchaseNotificationHealth>;
  onPurchaseAlert: Subscribe<PurchaseAlert>;
  onPurchaseOpen: Subscribe<PurchaseAlert>;
  getFanslySessionHealth(): Promise<{ sessions: FanslySessionHealth[] }>;
  onFanslySessionState: Subscribe<FanslySessionHealth>;
  onFanslySessionOpen: Subscribe<FanslySessionHealth>;
  notifyAuthenticated(): void;
  notifyCreatorSwitch(creatorId: number): void;
  requestCreatorSync(creatorId?: number): Promise<SyncRound>;
  getCreatorSyncStatus(): Promise<SyncStatus>;
}>;

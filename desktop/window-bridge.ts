/**
 * Runs in the app window ahead of the page and gives it the object `crmDesktop`, its only way to the shell.
 * Each member shapes its arguments, sends them on one channel and hands back what the shell answers.
 */
import type { CrmDesktop, Subscribe, WindowBridgeData } from '../shared/desktop-bridge.ts';
import type { WindowMessages, WindowPushes, WindowRequests } from '../shared/desktop-channels.ts';
import { limitOndiMediaItems } from '../shared/ondi-media.ts';
import type { PageHost } from '../shared/page-host.ts';

/**
 * Only declared here: the host must have put it in scope before the script starts, because the
 * next statement reads from it at once.
 */
declare const pageHost: PageHost;

const { platform, webviewPreloadPath } = pageHost.data as WindowBridgeData;

/**
 * Ties the payload and the answer to the channel's name for the type checker. The cast checks
 * nothing at run time, so the channel table has to match what the shell really answers.
 */
function ask<Channel extends keyof WindowRequests>(
  channel: Channel,
  payload: WindowRequests[Channel]['payload'],
) {
  return pageHost.request(channel, payload) as Promise<WindowRequests[Channel]['answer']>;
}

/**
 * Nothing comes back, so a caller doesn't learn whether the shell took the message. Where the
 * outcome matters, `ask` is the one to use.
 */
function tell<Channel extends keyof WindowMessages>(channel: Channel, payload: WindowMessages[Channel]) {
  pageHost.send(channel, payload);
}

/**
 * Builds the subscribing function for one channel, and calling that hands back the host's function
 * to end the subscription. Every call wraps the callback anew, so a callback given twice is heard
 * twice, and each subscription ends by itself.
 */
const hear =
  <Channel extends keyof WindowPushes>(channel: Channel): Subscribe<WindowPushes[Channel]> =>
  (callback) =>
    pageHost.on(channel, (payload) => callback(payload as WindowPushes[Channel]));

/**
 * Missing, null and empty values become 0 and `'12'` becomes 12, but a text like `'x'` comes out
 * as NaN and a negative number stays negative. Callers that need a limit set it themselves.
 */
const number = (value: unknown) => Number(value || 0);
const text = (value?: string) => String(value || '');

const crmDesktop: CrmDesktop = {
  isDesktop: true,
  platform,

  getWindowState: () => ask('window:get-state', undefined),
  minimizeWindow: () => ask('window:minimize', undefined),
  toggleWindowFullscreen: () => ask('window:toggle-fullscreen', undefined),
  closeWindow: () => ask('window:close', undefined),
  onWindowState: hear('window:state'),
  onLastSave: hear('app:last-save'),
  quitNow: () => ask('app:quit-now', undefined),

  getAppVersion: () => ask('app:version', undefined),
  getFeaturePreferences: () => ask('preferences:get-features', undefined),
  setFeaturePreferences: (patch) => ask('preferences:set-features', patch ?? {}),

  getUpdateState: () => ask('updater:get-state', undefined),
  checkForUpdates: () => ask('updater:check', undefined),
  downloadUpdate: () => ask('updater:download', undefined),
  installUpdate: () => ask('updater:install', undefined),
  onUpdateState: hear('updater:state'),

  notifyPurchaseAlert: (payload) => tell('dovra:purchase-detected', payload ?? {}),
  // Takes the same channel as `notifyPurchaseAlert`, so it exercises the same path in the shell.
  // The amount in cents and the $15 in the text describe one sum and should change together. The
  // time in the fingerprint sets tests apart unless they fall in the same millisecond.
  testPurchaseAlert: () =>
    tell('dovra:purchase-detected', {
      amountCents: 1500,
      currency: 'USD',
      buyer: 'Test customer',
      creatorName: 'Dovra test',
      kind: 'purchase',
      rawText: 'Test customer has purchased content for $15',
      fingerprint: `test:${Date.now()}`,
    }),
  getPurchaseNotificationHealth: () => ask('notifications:purchase-health', undefined),
  getFanslySessionHealth: () => ask('fansly:session-health', undefined),
  onFanslySessionState: hear('dovra:fansly-session-state'),
  onFanslySessionOpen: hear('dovra:fansly-session-open'),
  onPurchaseAlert: hear('dovra:purchase-alert'),
  onPurchaseNamed: hear('dovra:purchase-named'),
  onPurchaseOpen: hear('dovra:purchase-open'),

  webviewPreloadPath,
  notifyCreatorSwitch: (creatorId) => tell('sync:creator-switch', creatorId),
  submitVisibleRevenue: (creatorId, snapshot) =>
    tell('revenue:visible-snapshot', { creatorId: number(creatorId), snapshot: snapshot ?? {} }),
  // Accepts two forms. `{ url: '/stats', payload: [1] }` is taken apart, while `{ total: 1 }` has
  // no `payload` and is sent whole as the payload with an empty url. A `payload` that is null
  // counts as missing too, so the wrapper itself is then sent.
  submitEarningsApi(creatorId, payload) {
    const captured = (payload ?? {}) as { url?: string; payload?: unknown };
    tell('revenue:earnings-api', {
      creatorId: number(creatorId),
      url: captured.url || '',
      payload: captured.payload ?? captured,
    });
  },
  getFanEarnings: (payload) =>
    ask('fansly:fan-earnings', {
      creatorId: number(payload?.creatorId),
      partition: text(payload?.partition),
      platformFanId: text(payload?.platformFanId),
      handle: text(payload?.handle),
      displayName: text(payload?.displayName),
      avatarUrl: text(payload?.avatarUrl),
      force: Boolean(payload?.force),
    }),
  // A limit that is missing or 0 becomes 100, so 0 can't be used to ask for no groups. The offset
  // starts at 0.
  scanRevenueLab: (payload) =>
    ask('fansly:revenue-lab-scan', {
      creatorId: number(payload?.creatorId),
      force: Boolean(payload?.force),
      groupLimit: Number(payload?.groupLimit || 100),
      groupOffset: number(payload?.groupOffset),
    }),
  syncOndi: (payload) =>
    ask('fansly:ondi-sync', {
      creatorId: number(payload?.creatorId),
      force: Boolean(payload?.force),
      groupLimit: Number(payload?.groupLimit || 100),
    }),
  // Every action but `'offer'` goes out as a reply, and a price of -5 becomes 0. `onlyLook` needs
  // the boolean true, whereas `force` in the calls above takes any truthy value.
  sendOndiAction: (payload) =>
    ask('fansly:ondi-send', {
      creatorId: number(payload?.creatorId),
      groupId: text(payload?.groupId),
      platformFanId: text(payload?.platformFanId),
      text: text(payload?.text),
      action: payload?.action === 'offer' ? 'offer' : 'reply',
      priceCents: Math.max(0, number(payload?.priceCents)),
      mediaItems: limitOndiMediaItems(payload?.mediaItems),
      draftId: number(payload?.draftId),
      triggerKind: text(payload?.triggerKind),
      readMessages: payload?.readMessages ?? [],
      orderedAt: text(payload?.orderedAt),
      silentSince: text(payload?.silentSince),
      sendBefore: text(payload?.sendBefore),
      onlyLook: payload?.onlyLook === true,
    }),
  setOndiBackgroundRuntime: (enabled) => ask('ondi:background-runtime', enabled === true),
  // NaN fails `id > 0` just as 0 and negative numbers do, so an unusable id starts a sync of all
  // creators instead of an error.
  requestCreatorSync(creatorId) {
    const id = number(creatorId);
    return id > 0 ? ask('sync:creator', id) : ask('sync:all-creators', undefined);
  },
  notifyAuthenticated: () => tell('sync:authenticated', undefined),
  notifySignedOut: () => tell('sync:signed-out', undefined),
  getCreatorSyncStatus: () => ask('sync:get-status', undefined),
  // Shares its channel with `notifyCreatorSwitch`, so the shell can't tell the two apart by
  // channel; here the id is turned into a number first.
  notifyFanslySessionReady: (creatorId) => tell('sync:creator-switch', number(creatorId)),
  clearFanslyPartition: (partition) => ask('fansly:clear-partition', text(partition)),
  migrateFanslyPartition: (from, to, creatorId) =>
    ask('fansly:migrate-partition', { from: text(from), to: text(to), creatorId: number(creatorId) }),
  checkFanslyPartitionSession: (partition) => ask('fansly:partition-session', text(partition)),
  // Sent unshaped, because the shell reads the fields itself: it trims `partition`, and drops a
  // malformed `stored` without refusing the request.
  syncFanslyVault: (payload) => ask('fansly:sync-vault', payload ?? {}),
  // The id travels as text here, unlike in most calls: 7 becomes `'7'`, and null or undefined
  // becomes an empty string. Because of `??`, an id of 0 is kept as `'0'`.
  stageFanslyComposer: (partition, composerPayload, creatorId) =>
    ask('fansly:stage-composer', {
      partition: text(partition),
      creatorId: String(creatorId ?? ''),
      composerPayload: composerPayload ?? {},
    }),
  probeFanslyStage: (partition, probePayload, creatorId) =>
    ask('fansly:probe-stage', {
      partition: text(partition),
      creatorId: String(creatorId ?? ''),
      probePayload: probePayload ?? {},
    }),
};

// Nothing that runs in the page later may put itself between the window and the shell.
Object.defineProperty(window, 'crmDesktop', { value: Object.freeze(crmDesktop), enumerable: true });

if (platform === 'win32') {
  // Listening on the window in the capture phase lets this run ahead of handlers on elements in
  // the page, so they can't stop the key before it gets here.
  window.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'F11') return;
      // Comes before the check for repeats, so that a held F11 doesn't set off the built-in action
      // either, though only the first press toggles.
      event.preventDefault();
      if (!event.repeat) void crmDesktop.toggleWindowFullscreen();
    },
    { capture: true },
  );
}

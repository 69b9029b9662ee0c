/**
 * The desktop app, from its start to its end. Everything it consists of is put together here; what each part does
 * stands in its own module.
 */
import { calendarOf } from '../shared/calendar.ts';
import type { Clock } from '../shared/clock.ts';
import { createIsFanslyUrl, type FanslySite } from '../shared/fansly/site.ts';
import { createBackgroundRuntime } from './agent/background-runtime.ts';
import { watchBrowserEnd } from './browser-end.ts';
import { createHiddenViews } from './browser-view-lifecycle.ts';
import type { Configuration } from './configuration.ts';
import { createAccountLookup } from './fansly/account-lookup.ts';
import { createFanslyPages, type FanslyPageScript } from './fansly/pages.ts';
import { answerPageOperations } from './page-operations.ts';
import { LOAD_ABORTED, type Platform } from './platform/platform.ts';
import { watchPurchases } from './purchases/purchases.ts';
import { createRuntimeLog } from './runtime/log.ts';
import { prepareRuntimePaths } from './runtime/paths.ts';
import { createServiceClient } from './service/client.ts';
import { createCreatorDirectory } from './service/creators.ts';
import { createServiceDoor } from './service/door.ts';
import { killProcessOnPort } from './service/port.ts';
import { launchService } from './service/process.ts';
import { createServiceSupervisor } from './service/supervisor.ts';
import { createSessionAccounts } from './sessions/accounts.ts';
import { createCacheMaintenance } from './sessions/cache-maintenance.ts';
import { createFanslySessionCopy } from './sessions/copy.ts';
import { createSessionHolders } from './sessions/holders.ts';
import { createSessionKeeper } from './sessions/keeper.ts';
import { restorePendingFanslySessionMigrations } from './sessions/pending-migrations.ts';
import { answerPartitionRequests } from './sessions/requests.ts';
import { scheduleStageProbeIfRequested } from './stage-probe/harness.ts';
import { readProbeSettings } from './stage-probe/settings.ts';
import { reportStartupFailure, type FailureChoice } from './startup-failure.ts';
import { answerSyncRequests } from './sync-engine/requests.ts';
import { parseNetworkRevenuePayload } from './sync-engine/revenue-parser.ts';
import { createSyncEngine } from './sync-engine/sync-engine.ts';
import { updateFeed, releaseKey } from './updater/feed-settings.ts';
import { createInstallation } from './updater/installation.ts';
import { createReleaseFeed } from './updater/release-feed.ts';
import { answerUpdateRequests } from './updater/requests.ts';
import { createUpdater, getUpdateChannel } from './updater/updater.ts';
import { createWindowChannels, nothing } from './window/channels.ts';
import { createLastSaveNotice } from './window/last-save.ts';
import { createMainWindow } from './window/main-window.ts';
import { createMaySeeCreator } from './window/may-see.ts';
import { answerWindowRequests } from './window/requests.ts';
import { createSenderChecks } from './window/senders.ts';
import { takeStartupPictures } from './window/startup-picture.ts';

export interface DesktopAppOptions {
  platform: Platform;
  configuration: Configuration;
  env: NodeJS.ProcessEnv;
  clock: Clock;
  http: typeof fetch;
  system: NodeJS.Platform;
  home: string;
  folders: { userData: string; logs: string };
  appVersion: string;
  packaged: boolean;
  /** The folder of the app, and the service's script. */
  appRoot: string;
  serviceScript: string;
  site: FanslySite;
  fanslyPageScript: FanslyPageScript | null;
  /** False leaves the creators' sessions to the pages in the window: no hidden page works in them by itself. */
  worksInBackground?: boolean;
  /** Called once, when the app has ended everything it started. The code is 0 unless the app could not start. */
  onEnded: (exitCode: number) => void;
}

export interface DesktopApp {
  /** Starts the app, or brings the one forward that runs already. Done when the window is open. */
  start(args: readonly string[]): Promise<void>;
  /** Ends the app in order: sign-ins are on disk and the service has saved the last change. */
  quit(): Promise<void>;
  /** The same where nobody can wait, as when the computer shuts down: the last save gets some seconds and no more. */
  quitSoon(): Promise<void>;
}

export function createDesktopApp(options: DesktopAppOptions): DesktopApp {
  const { platform, configuration, env, clock, http, system, folders, packaged, site, onEnded } = options;
  const { desktop } = platform;
  const userDataPath = folders.userData;
  const { worksInBackground = true } = options;
  let ending: Promise<void> | null = null;
  let isSaved = false;
  let isOpen = false;
  let exitCode = 0;

  const log = createRuntimeLog({ folder: folders.logs, clock, secrets: [configuration.internalApiToken] });
  const isFanslyUrl = createIsFanslyUrl(site);
  const preparePaths = () => prepareRuntimePaths({ env, packaged, userDataPath, home: options.home, clock });
  const supervisor = createServiceSupervisor({
    configuration,
    env,
    clock,
    http,
    prepareRuntimePaths: preparePaths,
    launch: (environment) => launchService(options.serviceScript, options.appRoot, environment),
    door: createServiceDoor(),
    killProcessOnPort,
    // An empty page calls nobody, and its reload neither.
    onReusedServiceChange: (isThere) =>
      void mainWindow.page?.load(isThere ? configuration.appUrl : 'about:blank').catch(() => undefined),
  });

  const sessions = createSessionKeeper({
    platform,
    userDataPath,
    site,
    isFanslyUrl,
    onToken: (session, token) => accounts.heardToken(session, token),
    clock,
    log,
  });
  const cacheMaintenance = createCacheMaintenance({
    platform,
    userDataPath,
    isFanslyUrl,
    sessions,
    clock,
    log,
  });
  const copyFanslySession = createFanslySessionCopy(platform, site);

  const fanslyPages = createFanslyPages({
    platform,
    script: options.fanslyPageScript,
    isFanslyUrl,
    sessions,
  });
  const mainWindow = createMainWindow({
    platform,
    system,
    configuration,
    isFanslyUrl,
    fanslyPages,
    mayEnd: () => isSaved,
    onClosed: () => void quit(),
    log,
  });
  const maySeeCreator = createMaySeeCreator(mainWindow, clock);
  const senders = createSenderChecks({
    windowPage: () => mainWindow.page,
    appOrigin: configuration.appOrigin,
  });
  const channels = createWindowChannels({ messages: platform.messages, senders, log });
  const lastSave = createLastSaveNotice({
    channels,
    mainWindow,
    clock,
    leaveNow: () => supervisor.stopNow(),
  });
  answerWindowRequests(channels, { mainWindow, system, userDataPath, appVersion: options.appVersion });
  const updater = createUpdater({
    clock,
    log,
    appVersion: options.appVersion,
    packaged,
    channel: getUpdateChannel(system, process.arch),
    enabled: env.DOVRA_DISABLE_AUTO_UPDATES !== '1',
    feed: createReleaseFeed({
      http,
      address: updateFeed,
      publicKey: releaseKey,
    }),
    installation: createInstallation(options.appRoot),
    publish: (state) => mainWindow.push('updater:state', state),
    restart() {
      platform.relaunch();
      void quit();
    },
  });
  answerUpdateRequests(channels, updater);
  const client = createServiceClient(configuration, http, () => supervisor.isThere);
  const holders = createSessionHolders({
    platform,
    userDataPath,
    service: client,
    clock,
    log: (message) => log('fansly-session', message),
  });
  const directory = createCreatorDirectory(client, (session) => holders.isLeft(session));
  const lookUpAccount = createAccountLookup({ site, http, clock });
  const accounts = createSessionAccounts({
    platform,
    site,
    creators: directory,
    lookUpAccount,
    service: client,
    apiHeaders: (session) => sessions.apiHeadersOf(session),
    onJudged: (creator, account) => operations.sessionHealth.noteAccount(creator, account),
    clock,
    log: (message) => log('fansly-session', message),
  });
  const service = accounts.fromOwnAccounts(client);
  const creators = accounts.ofOwnAccounts(directory);
  channels.listen('sync:signed-out', nothing, () => accounts.leaveWorkspace());
  for (const change of ['sync:authenticated', 'sync:signed-out'] as const) {
    channels.listen(change, nothing, () => void holders.check());
  }
  answerPartitionRequests(channels, {
    platform,
    site,
    service,
    creators,
    accounts,
    lookUpAccount,
    copyFanslySession,
    log,
  });
  const views = createHiddenViews(fanslyPages);
  const sync = createSyncEngine({
    site,
    service,
    creators,
    views,
    http,
    accounts,
    intervalMs: Number(env.DOVRA_SYNC_INTERVAL_MS),
    checkpointCreatorSession: (partition, reason) =>
      sessions.checkpointFanslySession(sessions.protectFanslySession(partition), reason),
    apiHeaders: (partition) => sessions.apiHeadersOf(partition),
    onCreatorResult: (result, { id }) =>
      operations.sessionHealth.recordFanslyOperationResult(id, result, 'background_sync'),
    random: Math.random,
    now: () => operations.siteClock.onFansly(clock.millis()),
    clock,
    log: (message) => log('sync', message),
  });
  answerSyncRequests(channels, {
    sync,
    creators,
    maySeeCreator,
    sessions,
    onSignedInPage: (id) => operations.sessionHealth.noteSignedInPage(id),
    log: (message) => log('sync', message),
  });
  const backgroundRuntime = createBackgroundRuntime(channels, { desktop, system, packaged, log });
  const operations = answerPageOperations({
    platform,
    env,
    site,
    isFanslyUrl,
    channels,
    mainWindow,
    views,
    accounts,
    service,
    creators,
    maySeeCreator,
    sync,
    clock,
    log,
  });
  const purchases = watchPurchases({
    ...operations,
    platform,
    env,
    site,
    channels,
    mainWindow,
    views,
    service,
    creators,
    maySeeCreator,
    userDataPath,
    sync,
    readIncome: (answer, url) =>
      // An answer is only compared with the one before, and any one calendar will do for that.
      parseNetworkRevenuePayload(answer, url, clock.millis(), calendarOf('UTC'))?.totals.total ?? 0,
    keepsWatch: worksInBackground,
    clock,
    log,
  });

  const browserEnd = watchBrowserEnd(env, clock, desktop);

  async function start(args: readonly string[]) {
    // A link of the app's own scheme starts it a second time too. It only brings the window forward.
    platform.on('second-start', () => {
      // While it ends, the next start waits for it, and the user sees here what for.
      if (!ending || lastSave.isShown) void mainWindow.focusDesktopApp();
    });
    platform.on('lost', ({ reason }) => {
      log('window', `The browser has ended: ${reason}`);
      // Until the window is open, it is the start that has failed.
      if (isOpen) void comeBack();
    });
    try {
      if (!(await platform.claimSingleInstance(args))) {
        console.log('Dovra is running already; its window comes to the front.');
        return await quit();
      }
      await startDesktopApp();
    } catch (error) {
      if (!ending) await handleStartupFailure(error);
    }
  }

  async function startDesktopApp() {
    await platform.start();
    await desktop.registerLinkScheme('dovra').catch((error: Error) => {
      log('window', `Links can't open the app: ${error.message}`);
    });
    const { databasePath } = preparePaths();
    await supervisor.startLocalServiceWithRetry();
    void sync.refreshCreators();
    await restorePendingFanslySessionMigrations(databasePath, copyFanslySession);
    await sessions.checkpointAllFanslySessions('startup');

    if (worksInBackground) sync.start();
    purchases.start();
    holders.start();
    const window = await mainWindow.createWindow();
    isOpen = true;
    browserEnd.explain();
    window.on('closed', () => void quit());
    // Loading the page again after the service has ended leaves nothing that could tell so.
    const release = window.page.on('load-failed', ({ code, description }) => {
      if (code === LOAD_ABORTED || ending) return;
      release();
      void handleStartupFailure(new Error(`window_not_loaded: ${description}`));
    });
    window.page.on('load-finished', () => sync.triggerBackgroundSync(4_000));
    window.on('focused', () => updater.checkForUpdatesWhenDue());
    platform.on('resume', () => void clock.after(3_000, () => updater.checkForUpdatesWhenDue()));
    updater.configureAutoUpdates();
    scheduleStageProbeIfRequested({
      ...operations,
      settings: readProbeSettings(env, userDataPath),
      platform,
      site,
      databasePath,
      clock,
      quit: () => void quit(),
    });
    const picturePath = env.DOVRA_CAPTURE_STARTUP?.trim();
    if (picturePath) takeStartupPictures(window, picturePath, clock, log);
    if (!platform.hasDisplay) {
      console.log(`There is no display, so Dovra runs without one. Its page: ${configuration.appUrl}`);
    }

    cacheMaintenance.scheduleFanslyCacheMaintenance();
    sessions.scheduleFanslySessionCheckpoints();
    platform.on('suspend', () => void sessions.checkpointAllFanslySessions('system-suspend'));
    platform.on('screen-lock', () => void sessions.checkpointAllFanslySessions('screen-lock'));
  }

  async function handleStartupFailure(failure: unknown) {
    const choice = await reportStartupFailure(failure, userDataPath, desktop, log);
    exitCode = choice === 'restart' ? 0 : 1;
    await leaveAs(choice);
  }

  async function comeBack() {
    const choice = await browserEnd.decide();
    if (!ending) await leaveAs(choice, browserEnd.traces());
  }

  async function leaveAs(choice: FailureChoice, traces?: Record<string, string>) {
    if (choice === 'diagnostics') desktop.openFolder(userDataPath);
    if (choice === 'restart') platform.relaunch(traces);
    await quit();
  }

  function quit(): Promise<void> {
    ending ??= shutdownDesktopApp().finally(() => onEnded(exitCode));
    return ending;
  }

  function quitSoon(): Promise<void> {
    lastSave.waitNoMore();
    return quit();
  }

  async function shutdownDesktopApp() {
    const letNextStart = platform.leave();
    cacheMaintenance.stop();
    backgroundRuntime.stop();
    sync.stop();
    sessions.stop();
    updater.stop();
    await holders.stop();
    await purchases.stop();
    await supervisor.stop(lastSave.follow());
    isSaved = true;
    await platform.close();
    supervisor.leavePort();
    await updater.finishInstallation();
    letNextStart();
  }

  return { start, quit, quitSoon };
}

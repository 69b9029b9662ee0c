import type { AuthPayload } from '../../shared/accounts.ts';
import type { Clock } from '../../shared/clock.ts';
import { RELOAD_ASKED } from '../../shared/reload.ts';
import type { ResourceCache } from './data/resource.ts';
import { createService, type Service } from './data/service.ts';
import type { Environment } from './environment.ts';
import { createPurchaseChime } from './live/chime.ts';
import { createNotices, type Notices } from './live/notices.ts';
import { joinRealtime, type RealtimeHandlers } from './live/realtime.ts';
import { type CloudWatch, watchCloud } from './live/cloud-watch.ts';
import { type LastSaveWatch, watchLastSave } from './live/last-save.ts';
import { keepAskingService, watchForServiceEnd } from './live/service-watch.ts';
import {
  createDiagnosticsReporter,
  platformName,
  watchForFaults,
  type ReportDiagnostics,
} from './live/telemetry.ts';
import { watchForUpdates } from './live/update-checks.ts';
import { whileSignedIn } from './live/while-signed-in.ts';
import { keepAccountLanguage } from './state/account-language.ts';
import type { ScreenGroup } from './screen-group.ts';
import { keepCreatorChoice } from './state/creator-choice.ts';
import { createCreatorSync, type CreatorSync } from './state/creator-sync.ts';
import { followFanslyClock } from './state/fansly-clock.ts';
import { createNavigation, type Navigation } from './state/navigation.ts';
import { createPreferences, type Preferences, type Theme } from './state/preferences.ts';
import { createReload, type Reload } from './state/reload.ts';
import { createSession, isOwner, type Session } from './state/session.ts';
import { createWorkspace, type Workspace } from './state/workspace.ts';
import { followCalendar, type CalendarState } from './state/workspace-calendar.ts';
import { textsFor, type Texts } from './texts/texts.tsx';

/** The window's state and the actions on it. Screens read it; none of it needs a page to be tested. */
export interface AppWindow {
  environment: Environment;
  service: Service;
  /** The texts of the language that is chosen at the time of the call. */
  texts: () => Texts;
  cache: ResourceCache;
  session: Session;
  preferences: Preferences;
  navigation: Navigation;
  workspace: Workspace;
  /** Whatever is a day in the window is one of the workspace's calendar, not of this computer's. */
  calendar: CalendarState;
  /** The service dates by Fansly's time, so its times are compared with this clock, never with the computer's. */
  fanslyClock: Clock;
  sync: CreatorSync;
  notices: Notices;
  serviceEnd: ReturnType<typeof watchForServiceEnd>;
  cloud: CloudWatch;
  reload: Reload;
  lastSave: LastSaveWatch;
  report: ReportDiagnostics;
  /**
   * Finishes a sign-in, a registration or an accepted invitation: the page starts anew, signed in. Whose session has
   * ended in the middle of their work goes on with it.
   */
  completeSignIn(payload: AuthPayload): void;
}

export function createAppWindow(environment: Environment, theme: Theme): AppWindow {
  const { bridge, clock, memory, page } = environment;
  const cache: ResourceCache = new Map();
  const preferences = createPreferences(memory, bridge, theme);
  const texts = () => textsFor(preferences.state.getState().language);
  const service = createService(environment, () =>
    texts().say(
      'Dovra did not answer. Check your connection and try again.',
      'Dovra svarade inte. Kontrollera anslutningen och försök igen.',
    ),
  );
  const navigation = createNavigation(memory);
  const workspace = createWorkspace(service, cache);
  const forgetWorkspace = () => {
    cache.clear();
    workspace.clear();
    navigation.reset();
  };
  const session = createSession({
    service,
    clock,
    page,
    texts,
    // Whoever signs in next may belong to another agency, so the shell lets go of this one's creators at once.
    onSignedOut: () => bridge.notifySignedOut?.(),
    onEnded(address) {
      forgetWorkspace();
      page.leaveFor(address);
    },
  });
  const accountLanguage = keepAccountLanguage({ service, session, preferences, bridge, clock });
  const report = createDiagnosticsReporter(
    service,
    platformName(environment.navigator),
    () => preferences.state.getState().appVersion,
    () =>
      session.state.getState().auth.authenticated &&
      preferences.state.getState().features.diagnosticsTelemetry,
  );

  return {
    environment,
    service,
    texts,
    cache,
    session,
    preferences,
    navigation,
    workspace,
    calendar: followCalendar(service),
    fanslyClock: followFanslyClock(service, clock),
    report,
    serviceEnd: watchForServiceEnd(service),
    cloud: watchCloud(service, clock),
    reload: createReload({
      page,
      session,
      texts,
      hasOpenDraft: () => document.querySelector('[data-unsaved="true"]') !== null,
    }),
    lastSave: watchLastSave({ bridge, service, session, clock }),
    sync: createCreatorSync(bridge, clock, workspace),
    notices: createNotices(
      bridge,
      clock,
      navigation,
      createPurchaseChime(() => new AudioContext()),
    ),
    completeSignIn(payload) {
      if (session.resume(payload)) return;
      forgetWorkspace();
      if (payload.isNewAccount) navigation.expectWelcome();
      accountLanguage.adopt(payload.user);
      session.suspend();
      clock.after(40, () => page.reload());
    },
  };
}

/** Starts what keeps the window in step with the service and the desktop shell, for the life of the page. */
export function startAppWindow(app: AppWindow, groups: readonly ScreenGroup[], window: Window) {
  const { environment, navigation, notices, preferences, service, session, sync, workspace } = app;
  const { bridge, clock } = environment;

  notices.start();
  app.lastSave.start();
  // Whoever is paused, hidden or taken from the user needs no new login any more.
  workspace.creators.state.subscribe(() => notices.refreshSessions());
  preferences.start();
  keepCreatorChoice(bridge, navigation, workspace);
  watchForUpdates(bridge, clock, window);
  if (environment.showsShell) keepAskingService(service, clock, app.serviceEnd);
  whileSignedIn(session, (identity) => {
    const owner = isOwner(identity.agency);
    void workspace.loadCreators();
    if (owner) void workspace.loadEmployees();
    bridge.notifyAuthenticated?.();
    const stopFollowing = sync.follow();
    const stopWatching = app.cloud.follow();
    // The service admits only owners to the channel.
    const leaveRealtime = owner
      ? joinRealtime([ownRealtime(app), ...groups.map(({ realtime = {} }) => realtime)])
      : undefined;
    return () => {
      stopFollowing();
      stopWatching();
      leaveRealtime?.();
    };
  });
  whileSignedIn(
    session,
    (identity) => {
      const stopGroups = groups.map((group) => group.whileSignedIn?.(identity));
      return () => stopGroups.forEach((stop) => stop?.());
    },
    { outlastsSession: true },
  );
  announceCreatorSwitches(app);

  window.addEventListener(RELOAD_ASKED, (event) => {
    event.preventDefault();
    app.reload.hear(groups);
  });
  // Elsewhere the key closes what is in front. Here that is a dialog, never the app.
  window.addEventListener('keydown', ({ key, ctrlKey, altKey }) => {
    if (ctrlKey && !altKey && key.toLowerCase() === 'w')
      window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', cancelable: true }));
  });

  watchForFaults(window, service, () => navigation.state.getState().view, app.report);

  session.start();
}

const ownRealtime = ({ workspace, environment: { bridge } }: AppWindow): RealtimeHandlers => ({
  'creators:update': (creators) => workspace.creators.set(creators),
  // The shell knows which purchases it has announced already, so it decides whether this one is news.
  'purchase:detected': (purchase) => bridge.notifyPurchaseAlert?.(purchase),
});

/** The shell secures a creator's Fansly session when the user turns to that creator. */
function announceCreatorSwitches({ environment, navigation, session }: AppWindow) {
  let announced = 'all';
  const announce = () => {
    const { authenticated } = session.state.getState().auth;
    const creator = authenticated ? navigation.state.getState().activeCreatorId : 'all';
    if (creator === announced) return;
    announced = creator;
    if (creator !== 'all') environment.bridge.notifyCreatorSwitch?.(Number(creator));
  };
  session.state.subscribe(announce);
  navigation.state.subscribe(announce);
}

/** The one window of the app: it shows the app page, and in it an embedded Fansly page for each creator. */
import type { WindowBridgeData, WindowState } from '../../shared/desktop-bridge.ts';
import type { WindowPushes } from '../../shared/desktop-channels.ts';
import type { IsFanslyUrl } from '../../shared/fansly/site.ts';
import type { Configuration } from '../configuration.ts';
import type { FanslyPages } from '../fansly/pages.ts';
import type { AppWindow, Page, Platform, Release } from '../platform/platform.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';
import windowBridge from '../window-bridge.ts?script';
import { professionalWindowedBounds } from './bounds.ts';
import { guardAppPage } from './guards.ts';

export interface MainWindow {
  /** The window's page while it is open. */
  readonly page: Page | null;
  readonly current: AppWindow | null;
  /** Opens the window on the app page. */
  createWindow(): Promise<AppWindow>;
  /** Brings the window forward, if there is one. */
  focusDesktopApp(): Promise<void>;
  /** Until this is released, a window that the user closes only goes out of sight. */
  holdOpen(): Release;
  getMainWindowState(): WindowState;
  /** Tells the page something; dropped while there is no window. */
  push<Channel extends keyof WindowPushes>(channel: Channel, payload: WindowPushes[Channel]): void;
}

interface MainWindowOptions {
  platform: Pick<Platform, 'openWindow'>;
  system: NodeJS.Platform;
  configuration: Configuration;
  isFanslyUrl: IsFanslyUrl;
  fanslyPages: Pick<FanslyPages, 'embed' | 'scriptAddress'>;
  /** Nothing of the window is needed any more. */
  mayEnd: () => boolean;
  /** The user has closed the window, which ends the app, but on macOS. */
  onClosed: () => void;
  log: WriteRuntimeLog;
}

export function createMainWindow(options: MainWindowOptions): MainWindow {
  const { platform, system, configuration, isFanslyUrl, fanslyPages, mayEnd, log } = options;
  const { appUrl, appOrigin } = configuration;
  const onWindows = system === 'win32';
  let window: AppWindow | null = null;
  let holds = 0;

  const bridgeData: WindowBridgeData = {
    platform: system,
    webviewPreloadPath: fanslyPages.scriptAddress,
  };

  async function createWindow() {
    const opened = await platform.openWindow({
      title: 'Dovra',
      url: appUrl,
      width: 1500,
      height: 940,
      minWidth: onWindows ? 960 : 1180,
      minHeight: onWindows ? 620 : 760,
      backgroundColor: '#0c0f14',
      fullscreen: onWindows,
      script: { source: windowBridge, data: bridgeData },
      guard: guardAppPage(appOrigin, isFanslyUrl),
      embed: fanslyPages.embed,
      // It only goes out of sight at first: the last save may take so long that it has to say so.
      mayClose() {
        if (!mayEnd() && system !== 'darwin' && holds === 0) options.onClosed();
        return mayEnd();
      },
    });
    window = opened;
    opened.on('closed', () => {
      if (window === opened) window = null;
    });
    followState(opened);
    return opened;
  }

  function followState(opened: AppWindow) {
    let { fullscreen } = opened.state;
    opened.on('state-changed', (state) => {
      const left = fullscreen && !state.fullscreen;
      ({ fullscreen } = state);
      void (async () => {
        if (onWindows && left) await opened.setBounds(professionalWindowedBounds(await opened.workArea()));
      })()
        .catch((error: Error) => log('window', `The window kept its size: ${error.message}`))
        .finally(() => push('window:state', getMainWindowState()));
    });
    // Windows has two states, windowed and full screen. A maximised window would be a third one.
    if (onWindows) opened.on('maximized', () => void opened.setFullscreen(true));
  }

  function holdOpen() {
    holds += 1;
    return () => {
      holds -= 1;
      const wasClosed = window?.state.visible === false;
      if (holds === 0 && wasClosed && system !== 'darwin') void window?.close();
    };
  }

  function getMainWindowState(): WindowState {
    return {
      platform: system,
      fullscreen: window?.state.fullscreen ?? false,
      minimized: window?.state.minimized ?? false,
    };
  }

  function push<Channel extends keyof WindowPushes>(channel: Channel, payload: WindowPushes[Channel]) {
    window?.page.send(channel, payload);
  }

  return {
    get current() {
      return window;
    },
    get page() {
      return window?.page ?? null;
    },
    createWindow,
    focusDesktopApp: async () => window?.focus(),
    holdOpen,
    getMainWindowState,
    push,
  };
}

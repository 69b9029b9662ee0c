/** The window's own controls and what it asks about the app. */
import { z } from 'zod';
import { readFeaturePreferences, writeFeaturePreferences } from '../feature-preferences.ts';
import { nothing, type WindowChannels } from './channels.ts';
import type { MainWindow } from './main-window.ts';

interface RequestOptions {
  mainWindow: MainWindow;
  system: NodeJS.Platform;
  userDataPath: string;
  appVersion: string;
}

export function answerWindowRequests(channels: WindowChannels, options: RequestOptions): void {
  const { mainWindow, system, userDataPath, appVersion } = options;

  channels.answer('window:get-state', nothing, () => mainWindow.getMainWindowState());
  channels.answer('window:minimize', nothing, async () => {
    await mainWindow.current?.minimize();
    return { ok: true };
  });
  // Elsewhere the window's own frame has the control for it.
  channels.answer('window:toggle-fullscreen', nothing, async () => {
    if (system !== 'win32') return mainWindow.getMainWindowState();
    await mainWindow.current?.setFullscreen(!mainWindow.getMainWindowState().fullscreen);
    return { ok: true, ...mainWindow.getMainWindowState() };
  });
  channels.answer('window:close', nothing, () => {
    // The answer has to leave before the page that waits for it goes.
    setImmediate(() => void mainWindow.current?.close());
    return { ok: true };
  });

  channels.answer('app:version', nothing, () => appVersion);
  channels.answer('preferences:get-features', nothing, () => readFeaturePreferences(userDataPath));
  channels.answer('preferences:set-features', z.looseObject({}), (patch) =>
    writeFeaturePreferences(userDataPath, patch),
  );
}

import type { Clock } from '../../shared/clock.ts';
import type { OnLastSave } from '../service/process.ts';
import { nothing, type WindowChannels } from './channels.ts';
import type { MainWindow } from './main-window.ts';

/** Mostly the last save is done before anybody would miss the window. */
const inSilenceMs = 1500;

/**
 * Whoever quits while their work is still on its way to the cloud gets the window back, which shows how far that is and
 * lets them leave at once.
 */
export function createLastSaveNotice(options: {
  channels: WindowChannels;
  mainWindow: Pick<MainWindow, 'current' | 'focusDesktopApp' | 'push'>;
  clock: Clock;
  leaveNow: () => void;
}) {
  const { mainWindow, clock } = options;
  options.channels.answer('app:quit-now', nothing, () => {
    options.leaveNow();
    return { ok: true };
  });
  let isShown = false;
  let mayWait = true;
  return {
    /** The window says what the app still waits for. */
    get isShown() {
      return isShown;
    },
    /** The computer shuts down, say, and what isn't saved is kept on it. */
    waitNoMore: () => void (mayWait = false),
    follow(): OnLastSave {
      const beganAt = clock.steady();
      return ({ sent, bytes }) => {
        if (!mainWindow.current || !mayWait) return false;
        if (clock.steady() - beganAt < inSilenceMs) return true;
        mainWindow.push('app:last-save', { sent, bytes });
        if (!isShown) void mainWindow.focusDesktopApp();
        isShown = true;
        return true;
      };
    },
  };
}

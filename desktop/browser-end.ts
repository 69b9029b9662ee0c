/**
 * The browser that shows the app can end by itself. The app then comes back once without a question and says why; when
 * that happens again soon, the user reads what to do.
 */
import type { Clock } from '../shared/clock.ts';
import type { Desktop } from './platform/platform.ts';
import { failureButtons, failureChoices, type FailureChoice } from './startup-failure.ts';

/** Tells the next start when this one came to its end. */
const ENDED_AT = 'DOVRA_BROWSER_ENDED_AT';
const SOON_MS = 15 * 60_000;
/** A system that shuts down ends this process too, a moment later. */
const SHUTDOWN_MS = 1_000;

export interface BrowserEnd {
  /** What to do now that the browser has ended. */
  decide(): Promise<FailureChoice>;
  /** The environment in which the app comes back. */
  traces(): Record<string, string>;
  /** The window is open again. */
  explain(): void;
}

export function watchBrowserEnd(
  env: NodeJS.ProcessEnv,
  clock: Pick<Clock, 'millis' | 'after'>,
  desktop: Pick<Desktop, 'showMessageBox'>,
): BrowserEnd {
  const endedBefore = Number(env[ENDED_AT] ?? 0);
  return {
    async decide() {
      await new Promise<void>((resolve) => void clock.after(SHUTDOWN_MS, resolve));
      if (clock.millis() - endedBefore > SOON_MS) return 'restart';
      const choice = await desktop.showMessageBox({
        kind: 'error',
        title: "Dovra's browser has ended again",
        message: 'The browser that shows Dovra has ended twice within a short time.',
        detail:
          'This computer may be short of memory: close other programs first. Then bring Chromium, Chrome or Edge up to ' +
          'date, or name another browser in the setting DOVRA_BROWSER_PATH. If it goes on, send the latest log in the ' +
          'diagnostics folder to support.',
        buttons: failureButtons,
        primary: 0,
        cancel: 2,
      });
      return failureChoices[choice] ?? 'quit';
    },
    traces: () => ({ [ENDED_AT]: String(clock.millis()) }),
    explain() {
      if (!endedBefore) return;
      void desktop.showMessageBox({
        kind: 'info',
        title: 'Dovra has started again',
        message: 'The browser that shows Dovra had ended by itself.',
        detail: 'What was saved is still there. Look into the last chat whether your message has gone out.',
        buttons: ['OK'],
        primary: 0,
        cancel: 0,
      });
    },
  };
}

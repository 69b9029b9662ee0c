import { every, type Clock } from '../../../shared/clock.ts';
import type { DesktopBridge } from '../../../shared/desktop-bridge.ts';

const minimumGap = 60_000;
const interval = 600_000;
/** In these states the shell already has an update in hand. */
const busyStates = new Set(['checking', 'available', 'downloading', 'downloaded']);

/** Asks the shell for updates now and then, and when the user comes back or clicks something. */
export function watchForUpdates(bridge: DesktopBridge, clock: Clock, window: Window) {
  const { getUpdateState, checkForUpdates } = bridge;
  if (!getUpdateState || !checkForUpdates) return;
  let running = false;
  let lastStart = -Infinity;

  const check = async ({ forced = false } = {}) => {
    if (running || (!forced && clock.millis() - lastStart < minimumGap)) return;
    running = true;
    lastStart = clock.millis();
    try {
      const state = await getUpdateState().catch(() => null);
      if (!busyStates.has(state?.status ?? '')) await checkForUpdates();
    } catch {
      // The shell reports its failures through the update state.
    } finally {
      running = false;
    }
  };

  clock.after(500, () => void check({ forced: true }));
  every(clock, interval, () => void check());
  window.addEventListener('focus', () => void check());
  window.document.addEventListener('visibilitychange', () => {
    if (window.document.visibilityState === 'visible') void check();
  });
  const onClick = ({ target }: MouseEvent) => {
    if (target instanceof Element && target.closest('button, [role="button"]')) void check();
  };
  window.addEventListener('click', onClick, { capture: true });
}

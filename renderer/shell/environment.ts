import { systemClock, type Clock } from '../../shared/clock.ts';
import type { DesktopBridge } from '../../shared/desktop-bridge.ts';
import { createMemoryStorage, type MemoryStorage } from './memory-storage.ts';

/** Everything that the window's state asks of the world around it. */
export interface Environment {
  fetch: typeof globalThis.fetch;
  clock: Clock;
  memory: MemoryStorage;
  bridge: DesktopBridge;
  /** Whether the window shows the shell's views: in the desktop app, and in a browser that previews it. */
  showsShell: boolean;
  navigator: Pick<Navigator, 'platform' | 'userAgent'>;
  page: Page;
}

export interface Page {
  reload(): void;
  /** Shows the address at once and then loads it, so that nothing of the old page is left. */
  leaveFor(address: string): void;
  onOnline(listener: () => void): () => void;
}

export function browserEnvironment(window: Window): Environment {
  const { location, history, navigator } = window;
  const bridge = (window as { crmDesktop?: DesktopBridge }).crmDesktop ?? {};
  const isPreview =
    new URLSearchParams(location.search).has('desktopPreview') ||
    ['localhost', '127.0.0.1'].includes(location.hostname);
  return {
    fetch: (input, init) => window.fetch(input, init),
    clock: systemClock,
    memory: createMemoryStorage(window),
    bridge,
    showsShell: Boolean(bridge.webviewPreloadPath) || isPreview,
    navigator,
    page: {
      reload: () => location.reload(),
      leaveFor(address) {
        history.replaceState(null, '', address);
        systemClock.after(50, () => location.assign(address));
      },
      onOnline(listener) {
        window.addEventListener('online', listener);
        return () => window.removeEventListener('online', listener);
      },
    },
  };
}

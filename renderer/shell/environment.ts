import type { DesktopBridge } from '../../shared/desktop-bridge.ts';
import { createMemoryStorage, type MemoryStorage } from './memory-storage.ts';

/** Everything that the window's state asks of the world around it. */
export interface Environment {
  fetch: typeof globalThis.fetch;
  clock: Clock;
  memory: MemoryStorage;
  bridge: DesktopBridge;
  page: Page;
}

export interface Clock {
  now(): number;
  /** Runs the task once after the delay; the function returned calls it off. */
  after(milliseconds: number, task: () => void): () => void;
  every(milliseconds: number, task: () => void): () => void;
}

export interface Page {
  reload(): void;
  /** Shows the address at once and then loads it, so that nothing of the old page is left. */
  leaveFor(address: string): void;
  onOnline(listener: () => void): () => void;
}

export const browserClock: Clock = {
  now: () => Date.now(),
  after(milliseconds, task) {
    const timer = setTimeout(task, milliseconds);
    return () => clearTimeout(timer);
  },
  every(milliseconds, task) {
    const timer = setInterval(task, milliseconds);
    return () => clearInterval(timer);
  },
};

export function browserEnvironment(window: Window): Environment {
  const { location, history } = window;
  return {
    fetch: (input, init) => window.fetch(input, init),
    clock: browserClock,
    memory: createMemoryStorage(window),
    bridge: (window as { crmDesktop?: DesktopBridge }).crmDesktop ?? {},
    page: {
      reload: () => location.reload(),
      leaveFor(address) {
        history.replaceState(null, '', address);
        browserClock.after(50, () => location.assign(address));
      },
      onOnline(listener) {
        window.addEventListener('online', listener);
        return () => window.removeEventListener('online', listener);
      },
    },
  };
}

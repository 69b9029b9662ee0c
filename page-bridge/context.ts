import type { Clock } from '../shared/clock.ts';
import type { FanslySite } from '../shared/fansly/site.ts';
import type { PageHost } from '../shared/page-host.ts';

/**
 * All that the script has of the world around it. It is made once, in main.ts. A module takes what it needs:
 * `createGateway({ clock, site }: Pick<PageContext, 'clock' | 'site'>)`.
 */
export interface PageContext {
  window: Window;
  document: Document;
  clock: Clock;
  /** 0 up to 1, for pauses that vary. */
  random: () => number;
  /** The page's own storage. Any use of it may throw. */
  storage: { local: Storage; session: Storage };
  fetch: typeof fetch;
  site: FanslySite;
  shell: PageHost;
  log: PageLog;
}

/** The page's console. Nothing secret belongs there: the page itself can read it. */
export type PageLog = (message: string, details?: unknown) => void;

/** Settles after the delay. */
export const sleepMs = (clock: Clock, delayMs: number): Promise<void> =>
  new Promise((resolve) => void clock.after(delayMs, resolve));

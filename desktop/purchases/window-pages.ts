/**
 * The creators' pages in the window. They stay open also while nobody looks at them, and one that is at work hears of
 * sales as well as a hidden page would: watching it costs no second page.
 */
import type { Clock, Timer } from '../../shared/clock.ts';
import { LOAD_ABORTED, type Page, type Platform } from '../platform/platform.ts';
import { showsSignIn } from './sign-in-page.ts';

/** How long the window takes to open its pages, and to open them again when it loads anew. */
export const WINDOW_PAGES_MS = 3_000;

/** A page that hears of a creator's sales. */
export interface WatchedPage {
  page: Page;
  /** When it last finished loading; empty before. */
  connectedAt: string;
}

export interface WindowPages {
  /** The page of that session, unless it has stopped, failed to load or waits for a sign-in. */
  find(partition: string): WatchedPage | null;
  /** Looks which pages ask for a sign-in. */
  inspect(): void;
}

interface WindowPage extends WatchedPage {
  isBroken: boolean;
  asksForSignIn: boolean;
}

export function createWindowPages(options: {
  platform: Pick<Platform, 'on'>;
  clock: Clock;
  /** `find` may answer otherwise than before. */
  onChange: () => void;
}): WindowPages {
  const { platform, clock, onChange } = options;
  const pages = new Set<WindowPage>();
  let settling: Timer | null = null;

  /** Where pages come and go together, nobody needs to act on each. */
  function changeSoon() {
    settling?.cancel();
    settling = clock.after(WINDOW_PAGES_MS, onChange);
  }

  platform.on('page-created', ({ page }) => {
    if (page.kind !== 'embedded') return;
    const entry: WindowPage = { page, connectedAt: '', isBroken: false, asksForSignIn: false };
    const breaks = () => {
      entry.isBroken = true;
      // The others are as they were, so this one's creator can have a hidden page at once.
      onChange();
    };
    page.on('load-finished', () => {
      entry.connectedAt = clock.now();
      entry.isBroken = false;
      changeSoon();
      void inspectPage(entry);
    });
    page.on('load-failed', ({ code }) => code !== LOAD_ABORTED && breaks());
    page.on('crashed', breaks);
    page.on('closed', () => {
      pages.delete(entry);
      changeSoon();
    });
    pages.add(entry);
    changeSoon();
  });

  async function inspectPage(entry: WindowPage) {
    // A page that can't answer is about to load or to go, and says so itself.
    const asks = await showsSignIn(entry.page).catch(() => entry.asksForSignIn);
    if (asks === entry.asksForSignIn) return;
    entry.asksForSignIn = asks;
    changeSoon();
  }

  return {
    find: (partition) =>
      [...pages].find(
        ({ page, isBroken, asksForSignIn }) =>
          page.partition?.name === partition && !isBroken && !asksForSignIn,
      ) ?? null,
    inspect() {
      // A page that has crashed would never answer.
      for (const entry of pages) if (!entry.isBroken) void inspectPage(entry);
    },
  };
}

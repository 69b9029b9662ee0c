/**
 * The creators' pages in the window. They stay open also while nobody looks at them, and one that is at work hears of
 * sales as well as a hidden page would: watching it costs no second page.
 */
import type { Clock, Timer } from '../../shared/clock.ts';
import { LOAD_ABORTED, type Page, type Platform } from '../platform/platform.ts';
import { showsSignIn } from './sign-in-page.ts';

/** How long the window takes to open its pages, and to open them again when it loads anew. */
export const WINDOW_PAGES_MS = 3_000;
/** A page that takes longer may never load, or never answer. */
const LOAD_MS = 20_000;
export const ANSWER_MS = 10_000;

/** A page that hears of a creator's sales. */
export interface WatchedPage {
  page: Page;
  /** When it last finished loading; empty before. */
  connectedAt: string;
}

export interface WindowPages {
  /** The page of that session, unless it has stopped, hangs, doesn't load or waits for a sign-in. */
  find(partition: string): WatchedPage | null;
  /** Looks which pages ask for a sign-in. */
  inspect(): void;
}

interface WindowPage extends WatchedPage {
  isBroken: boolean;
  /** It was asked something, and hasn't answered in time. */
  hangs: boolean;
  /** Runs out when the load under way takes too long. */
  loading: Timer | null;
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
    const entry: WindowPage = {
      page,
      connectedAt: '',
      isBroken: false,
      hangs: false,
      loading: null,
      asksForSignIn: false,
    };
    const loads = () => {
      entry.loading?.cancel();
      entry.loading = clock.after(LOAD_MS, breaks);
    };
    const breaks = () => {
      entry.isBroken = true;
      // The others are as they were, so this one's creator can have a hidden page at once.
      onChange();
    };
    page.on('load-finished', () => {
      entry.connectedAt = clock.now();
      entry.isBroken = false;
      entry.hangs = false;
      entry.loading?.cancel();
      changeSoon();
      void inspectPage(entry);
    });
    page.on('navigated', ({ withinPage }) => withinPage || loads());
    page.on('load-failed', ({ code }) => code !== LOAD_ABORTED && breaks());
    page.on('crashed', breaks);
    page.on('closed', () => {
      pages.delete(entry);
      entry.loading?.cancel();
      changeSoon();
    });
    pages.add(entry);
    loads();
    changeSoon();
  });

  async function inspectPage(entry: WindowPage) {
    const patience = clock.after(ANSWER_MS, () => {
      entry.hangs = true;
      onChange();
    });
    // A page that can't be asked is about to load or to go, and says so itself.
    const asks = await showsSignIn(entry.page).catch(() => entry.asksForSignIn);
    patience.cancel();
    if (asks === entry.asksForSignIn && !entry.hangs) return;
    entry.asksForSignIn = asks;
    entry.hangs = false;
    changeSoon();
  }

  return {
    find: (partition) =>
      [...pages].find(
        ({ page, isBroken, hangs, asksForSignIn }) =>
          page.partition?.name === partition && !isBroken && !hangs && !asksForSignIn,
      ) ?? null,
    inspect() {
      // A page that has crashed would never answer, and one that hangs has been asked.
      for (const entry of pages) if (!entry.isBroken && !entry.hangs) void inspectPage(entry);
    },
  };
}

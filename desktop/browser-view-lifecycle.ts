/**
 * Hidden pages of creators, from their opening to their end. A hidden page lives in the creator's own session, beside
 * the page that the user works in, and never moves that one.
 *
 *     await views.withHiddenView({ partition, ...desktopSize }, async (page) => { await page.load(…) });
 */
import { creatorIdFromPartition } from '../shared/fansly/partitions.ts';
import type { FanslyPages, HiddenFanslyPage } from './fansly/pages.ts';
import type { HiddenPage, Page } from './platform/platform.ts';

/** Fansly's pages leave parts out on small screens. */
export const desktopSize = { width: 1280, height: 900 };

export interface HiddenViews {
  /** For a page that stays; whoever opens it disposes of it. Blank at first. */
  openHiddenView(view: HiddenFanslyPage): Promise<HiddenPage>;
  /** For a page that lives as long as one piece of work. */
  withHiddenView<Result>(
    view: HiddenFanslyPage,
    work: (page: HiddenPage) => Promise<Result>,
  ): Promise<Result>;
  /** Also for a page that has gone already, as all have when the app ends. */
  disposeHiddenView(page: HiddenPage | null): Promise<void>;
}

export function createHiddenViews(fanslyPages: Pick<FanslyPages, 'openHidden'>): HiddenViews {
  const disposeHiddenView = async (page: HiddenPage | null) => page?.close();

  return {
    openHiddenView: (view) => fanslyPages.openHidden(view),
    disposeHiddenView,
    async withHiddenView(view, work) {
      const page = await fanslyPages.openHidden(view);
      try {
        return await work(page);
      } finally {
        await disposeHiddenView(page);
      }
    },
  };
}

/** The creator whose page it is, as its session proves; 0 for a page of none. */
export const creatorIdFromWebContents = ({ partition }: Pick<Page, 'partition'>): number =>
  creatorIdFromPartition(partition?.name ?? '');

import type { Page, Sender } from '../platform/platform.ts';
import { isFanslyPartition, type IsFanslyUrl } from '../sessions/names.ts';

export interface SenderChecks {
  /** The top document of the window's own page, at the app's own origin. */
  isMainRenderer(sender: Sender): boolean;
  requireMainRenderer(sender: Sender): void;
  /** A page in which a creator is signed in to Fansly, embedded or hidden, that shows Fansly still. */
  isFanslyWebviewRenderer(sender: Sender): boolean;
}

interface SenderOptions {
  windowPage: () => Page | null;
  appOrigin: string;
  isFanslyUrl: IsFanslyUrl;
}

/** Tells the window, Fansly pages and strangers apart, by what the platform proves and not by what they say. */
export function createSenderChecks({ windowPage, appOrigin, isFanslyUrl }: SenderOptions): SenderChecks {
  const isMainRenderer = ({ page, origin }: Sender) =>
    page === windowPage() && page.alive && origin === appOrigin;
  return {
    isMainRenderer,
    requireMainRenderer(sender) {
      if (!isMainRenderer(sender)) throw new Error('IPC request did not originate from the Dovra window');
    },
    isFanslyWebviewRenderer: ({ page, url }) =>
      page.alive &&
      (page.kind === 'embedded' || page.kind === 'hidden') &&
      isFanslyUrl(url) &&
      isFanslyUrl(page.url) &&
      isFanslyPartition(page.partition?.name ?? ''),
  };
}

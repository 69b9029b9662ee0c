import type { Page, Sender } from '../platform/platform.ts';

export interface SenderChecks {
  /** The top document of the window's own page, at the app's own origin. */
  isMainRenderer(sender: Sender): boolean;
  requireMainRenderer(sender: Sender): void;
}

interface SenderOptions {
  windowPage: () => Page | null;
  appOrigin: string;
}

/** Tells the window from strangers, by what the platform proves and not by what they say. */
export function createSenderChecks({ windowPage, appOrigin }: SenderOptions): SenderChecks {
  const isMainRenderer = ({ page, origin }: Sender) =>
    page === windowPage() && page.alive && origin === appOrigin;
  return {
    isMainRenderer,
    requireMainRenderer(sender) {
      if (!isMainRenderer(sender)) throw new Error('IPC request did not originate from the Dovra window');
    },
  };
}

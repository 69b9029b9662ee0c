import type { SyncRound } from '../../shared/desktop-bridge.ts';

/** What the rest of the shell wants of the sync that runs in the background. */
export interface BackgroundSync {
  /** Refused as busy while another sync runs. */
  syncCreatorById(creatorId: number, options: { reason: string }): Promise<SyncRound>;
  /** Asks for a sync of all creators. Requests that come together share one. */
  triggerBackgroundSync(delayMs?: number): void;
  /**
   * Takes one of Fansly's answers about a creator's income, whatever page it was meant for. False when the address is
   * none of income or the answer says nothing of any.
   */
  ingestNetworkRevenue(creatorId: number, answer: unknown, url: string): boolean;
}

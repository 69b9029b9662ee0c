/** Tells the sync of a creator whether Fansly's answers have told their revenue since it began. */
import type { Clock } from '../../shared/clock.ts';
import type { SyncCreatorEntry } from '../service/creators.ts';
import type { ApiParts } from './api-parts.ts';

const POLL_MS = 500;
/** The longest that any sync waits for Fansly's answers. */
export const CAPTURE_MS = 12_000;

export interface RevenueCapture {
  /** Only what comes from now on counts. */
  begin(creatorId: number): void;
  noteSaved: (creatorId: number) => void;
  /**
   * Waits for the answers up to the limit, and until the service has them. Only the list of earnings tells of today, so
   * while it is due even a sync in a hurry waits for it, whatever else is saved by then.
   */
  waitForRevenueCapture(
    creator: SyncCreatorEntry,
    limitMs: number,
    isListDue: () => boolean,
  ): Promise<boolean>;
}

export function createRevenueCapture(apiParts: () => ApiParts, clock: Clock): RevenueCapture {
  const saved = new Set<number>();
  return {
    begin(creatorId) {
      saved.delete(creatorId);
      apiParts().forget(creatorId);
    },
    noteSaved: (creatorId) => void saved.add(creatorId),
    async waitForRevenueCapture(creator, limitMs, isListDue) {
      const start = clock.millis();
      const isTold = () => saved.has(creator.id) || apiParts().isComplete(creator.id);
      const isWithin = (ms: number) => clock.millis() - start < ms;
      while (isListDue() ? isWithin(CAPTURE_MS) : isWithin(limitMs) && !isTold()) {
        await new Promise<void>((resolve) => void clock.after(POLL_MS, resolve));
      }
      return (await apiParts().flush(creator)) || saved.has(creator.id);
    },
  };
}

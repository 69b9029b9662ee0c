/**
 * Finds what was sold while the app was closed. Fansly lists it among the notifications, with its number, its chat and
 * what was bought. So the list is read back until it comes to a sale that the service knows.
 */
import { z } from 'zod';
import type { CreatorDirectory } from '../service/creators.ts';
import type { ServiceClient } from '../service/client.ts';
import { tellPage } from '../fansly/page-channels.ts';
import type { CapturedPurchase, PastSales } from './capture/network-interceptor.ts';
import { creatorIdFromWebContents } from '../browser-view-lifecycle.ts';

/** A page of the list has some dozen entries. */
const MOST_PAGES = 20;

const answer = z.object({ known: z.array(z.string()) });

interface MissedOptions {
  service: Pick<ServiceClient, 'post'>;
  forCreatorOf: CreatorDirectory['forCreatorOf'];
  book: (sale: CapturedPurchase) => void;
}

/** Hears what each list tells of the time before the watch. */
export function createMissedSales({ service, forCreatorOf, book }: MissedOptions) {
  /** How many pages may still be read, by creator. */
  const left = new Map<number, number>();

  return async ({ page, past, last, url }: PastSales): Promise<void> => {
    const creatorId = creatorIdFromWebContents(page);
    const session = page.partition?.name ?? '';
    // The list of one kind of entries lacks sales of another.
    if (last === '' && past.length === 0) return;
    if (!new URL(url).pathname.endsWith('/notifications') || new URL(url).searchParams.get('type')) return;
    const hashes = past.map(({ fingerprint }) => fingerprint);
    const asked = hashes.length > 0 ? await askService() : { known: [] };
    if (!asked) return;
    const missed = past.filter(({ fingerprint }) => !asked.known.includes(fingerprint));
    forCreatorOf(session, () => {
      for (const sale of missed) book(sale);
      const pages = left.get(creatorId) ?? MOST_PAGES;
      const goesOn = asked.known.length === 0 && last !== '' && pages > 0;
      left.set(creatorId, goesOn ? pages - 1 : 0);
      if (goesOn) tellPage(page, 'dovra:purchase-probe', { before: last });
    });

    async function askService() {
      const told = await service
        .post('/api/internal/known-sales', { creatorId, hashes }, session)
        .catch(() => null);
      return answer.safeParse(told?.body).data;
    }
  };
}

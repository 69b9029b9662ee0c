/**
 * Older builds booked sales that only a text had told of, to whoever it named. Once after each start those are looked for
 * that read like somebody's name, and what has proved to be one is taken back. All else may well have been paid, by a fan of
 * that name whom nobody knows yet.
 */
import { z } from 'zod';
import { creatorIdFromWebContents } from '../browser-view-lifecycle.ts';
import type { SearchSale } from '../fansly/sale-search.ts';
import type { Page } from '../platform/platform.ts';
import type { ServiceClient } from '../service/client.ts';

const listed = z.object({
  sales: z.array(
    z.object({ sourceHash: z.string(), text: z.string(), amountCents: z.number(), agoMs: z.number() }),
  ),
});

interface UnprovenOptions {
  service: Pick<ServiceClient, 'post'>;
  searchSale: SearchSale;
}

/** Hears of each page that is signed in and answers. */
export function createUnprovenSales({ service, searchSale }: UnprovenOptions) {
  const done = new Set<number>();

  return async (page: Page): Promise<void> => {
    const creatorId = creatorIdFromWebContents(page);
    const session = page.partition?.name ?? '';
    if (done.has(creatorId)) return;
    done.add(creatorId);
    const answer = await service.post('/api/internal/unproven-sales', { creatorId }, session);
    for (const { sourceHash, ...sale } of listed.safeParse(answer.body).data?.sales ?? []) {
      const found = await searchSale(page, sale);
      if (found?.isName && !found.isTold)
        await service.post('/api/internal/withdrawn-sales', { creatorId, hashes: [sourceHash] }, session);
    }
  };
}

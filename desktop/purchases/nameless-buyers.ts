/**
 * A sale is booked as soon as its buyer's account is known. What they are called follows here, also for those whom
 * another machine or an earlier run has left without a name.
 */
import { z } from 'zod';
import { creatorIdFromWebContents } from '../browser-view-lifecycle.ts';
import type { DoPageWork } from '../fansly/page-work.ts';
import type { Page } from '../platform/platform.ts';
import type { ServiceClient } from '../service/client.ts';

/** So many fit into one request to Fansly. */
const AT_ONCE = 50;

const listed = z.object({ accountIds: z.array(z.string()) });
const found = z.object({ ok: z.literal(true), fans: z.array(z.unknown()) });

interface NamelessOptions {
  service: Pick<ServiceClient, 'post'>;
  doPageWork: DoPageWork;
}

/** Has a page find the names that its creator's buyers lack. Never fails: the next call makes up for it. */
export function createNameBuyers({ service, doPageWork }: NamelessOptions) {
  /** A deleted account never gets a name, and is asked for once. */
  const answered = new Set<string>();
  const running = new Set<Page>();

  /** Whether there may be more. */
  async function nameSome(page: Page): Promise<boolean> {
    const creatorId = creatorIdFromWebContents(page);
    const session = page.partition?.name ?? '';
    const { body } = await service.post('/api/internal/nameless-buyers', { creatorId }, session);
    const accountIds = listed
      .parse(body)
      .accountIds.filter((id) => !answered.has(`${session} ${id}`))
      .slice(0, AT_ONCE);
    if (accountIds.length === 0) return false;
    const { fans } = found.parse(await doPageWork(page, 'fan-names', { accountIds }));
    const { ok } = await service.post('/api/internal/buyer-names', { creatorId, fans }, session);
    if (ok) for (const id of accountIds) answered.add(`${session} ${id}`);
    return ok;
  }

  return async (page: Page): Promise<void> => {
    if (running.has(page)) return;
    running.add(page);
    let isMore = true;
    while (isMore) isMore = await nameSome(page).catch(() => false);
    running.delete(page);
  };
}

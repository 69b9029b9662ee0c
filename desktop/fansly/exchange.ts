/**
 * Has work done by the script in a Fansly page:
 *
 *     const answer = await exchange.ask(page, { job: 'ondi-sync', fields: { force, groupLimit } }, 45_000);
 *     if ('lost' in answer) …   // there will be none
 *     else answer.result        // what the page says, unchecked
 *
 * Any number of requests may wait at once, on one page too.
 */
import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import type { Clock } from '../../shared/clock.ts';
import { pageJobs, type PageJob, type PageJobFields } from '../../shared/fansly/page-channels.ts';
import type { Page } from '../platform/platform.ts';
import type { SessionAccounts } from '../sessions/accounts.ts';
import type { PageChannels } from './page-channels.ts';

export interface PageRequest<Job extends PageJob> {
  job: Job;
  fields: PageJobFields[Job];
}

/**
 * `lost` tells why no answer will come: the time is up, or the document that was asked has gone. What it had begun may
 * be done or not. In another account than the creator's nothing was begun.
 */
export type PageAnswer =
  { result: unknown } | { lost: 'timeout' | 'closed' | 'crashed' | 'replaced' | 'wrong account' };

export interface PageExchange {
  /** Never fails. The answer is that of this very page to this very request. */
  ask<Job extends PageJob>(page: Page, request: PageRequest<Job>, timeoutMs: number): Promise<PageAnswer>;
}

interface Waiting {
  page: Page;
  job: PageJob;
  settle: (answer: PageAnswer) => void;
}

const answerShape = z.object({ requestId: z.string(), result: z.unknown().optional() });

export function createPageExchange(
  channels: Pick<PageChannels, 'listen'>,
  accounts: Pick<SessionAccounts, 'isOthers'>,
  clock: Clock,
): PageExchange {
  const waiting = new Map<string, Waiting>();

  for (const job of Object.keys(pageJobs) as PageJob[]) {
    channels.listen(pageJobs[job].answer, answerShape, ({ requestId, result }, page) => {
      const request = waiting.get(requestId);
      if (request?.page === page && request.job === job) request.settle({ result });
    });
  }

  return {
    async ask(page, { job, fields }, timeoutMs) {
      const isOthers = accounts.isOthers(page.partition?.name ?? '');
      if (isOthers && (await isOthers)) return { lost: 'wrong account' };
      const id = `${job}-${clock.millis()}-${randomBytes(6).toString('hex')}`;
      return new Promise((resolve) => {
        if (!page.alive) return resolve({ lost: 'closed' });
        const ends = [
          page.on('closed', () => settle({ lost: 'closed' })),
          page.on('crashed', () => settle({ lost: 'crashed' })),
          page.on('navigated', ({ withinPage }) => withinPage || settle({ lost: 'replaced' })),
        ];
        const timer = clock.after(timeoutMs, () => settle({ lost: 'timeout' }));
        waiting.set(id, { page, job, settle });
        // A page that still loads would else begin when nobody waits any more, and send a message twice.
        ends.push(page.send(pageJobs[job].request, { ...fields, __requestId: id }));

        function settle(answer: PageAnswer) {
          waiting.delete(id);
          timer.cancel();
          for (const release of ends) release();
          resolve(answer);
        }
      });
    },
  };
}

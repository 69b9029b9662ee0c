/**
 * Finds what was sold while the app was closed. Fansly lists it among the notifications, with its number, its chat and
 * what was bought. So after a start the list is read back until the service knows all that it tells. Whatever was found
 * is booked only then, the oldest first: wherever this is cut short, nothing newer hides what is still missing.
 */
import { z } from 'zod';
import type { Clock } from '../../shared/clock.ts';
import type { CreatorDirectory } from '../service/creators.ts';
import type { ServiceClient } from '../service/client.ts';
import { tellPage } from '../fansly/page-channels.ts';
import type { CapturedPurchase, PastSales } from './capture/network-interceptor.ts';
import { creatorIdFromWebContents } from '../browser-view-lifecycle.ts';

const day = 24 * 60 * 60_000;
/** So far back the app may have been closed in the middle of a reading, or have failed to book a sale. */
const DOUBTFUL_MS = 2 * day;
/** No script's offer waits any longer. */
const OLDEST_MS = 30 * day;
/** A page of the list has some dozen entries, and most are no sales. */
const MOST_PAGES = 300;
/** The page that was reading may have gone, or Fansly has refused. The newest entries are read each minute anyway. */
const STUCK_MS = 90_000;

const answer = z.object({ known: z.array(z.string()) });

interface MissedOptions {
  service: Pick<ServiceClient, 'post'>;
  forCreatorOf: CreatorDirectory['forCreatorOf'];
  book: (sale: CapturedPurchase) => void;
  clock: Pick<Clock, 'millis' | 'steady'>;
}

interface Reading {
  /** The page of the list that comes next begins behind this entry. */
  before: string;
  askedAt: number;
  pages: number;
  missed: CapturedPurchase[];
}

/** Hears what each list tells of the time before the watch. */
export function createMissedSales({ service, forCreatorOf, book, clock }: MissedOptions) {
  const readings = new Map<number, Reading | 'done'>();

  return async (list: PastSales): Promise<void> => {
    const { page, past, last, lastAt, url } = list;
    const { pathname, searchParams } = new URL(url);
    // The list of one kind of entries lacks sales of another.
    if (!pathname.endsWith('/notifications') || searchParams.get('type')) return;
    const creatorId = creatorIdFromWebContents(page);
    const session = page.partition?.name ?? '';
    const before = searchParams.get('before') ?? '0';
    const reading = readings.get(creatorId) ?? { before: '0', askedAt: 0, pages: 0, missed: [] };
    if (reading === 'done') return;
    readings.set(creatorId, reading);
    if (before !== reading.before) {
      if (before === '0' && clock.steady() - reading.askedAt > STUCK_MS) ask(reading);
      return;
    }
    const known = past.length > 0 ? await askService() : [];
    if (!known || readings.get(creatorId) !== reading || reading.before !== before) return;
    const missed = past.filter(({ fingerprint }) => !known.includes(fingerprint));
    forCreatorOf(session, () => {
      reading.missed.push(...missed);
      reading.pages += 1;
      const age = clock.millis() - lastAt;
      const isAllKnown = known.length > 0 && missed.length === 0 && age > DOUBTFUL_MS;
      if (last !== '' && age < OLDEST_MS && !isAllKnown && reading.pages < MOST_PAGES) {
        reading.before = last;
        ask(reading);
      } else {
        readings.set(creatorId, 'done');
        for (const sale of reading.missed.reverse()) book(sale);
      }
    });

    function ask(next: Reading) {
      next.askedAt = clock.steady();
      tellPage(page, 'dovra:purchase-probe', { before: next.before });
    }

    async function askService() {
      const hashes = past.map(({ fingerprint }) => fingerprint);
      const told = await service
        .post('/api/internal/known-sales', { creatorId, hashes }, session)
        .catch(() => null);
      return answer.safeParse(told?.body).data?.known;
    }
  };
}

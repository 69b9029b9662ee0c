/**
 * Fansly's page asks for one page of the list of earnings, and a good month has more. The sync reads on from there, in
 * the creator's own page and as slowly as it posts: back to the month's beginning, or to the day that the last sync has
 * read up to. Once in the app's life it reads the whole history, the rest of a long one with the next rounds.
 */
import { type Clock, localDay } from '../../shared/clock.ts';
import { interactivePartitionForCreator } from '../../shared/fansly/partitions.ts';
import { type FanslyRecord, recordOf, recordsOf } from '../../shared/fansly/records.ts';
import type { Page } from '../platform/platform.ts';
import type { SyncCreatorEntry } from '../service/creators.ts';
import type { ApiHeaders } from '../sessions/keeper.ts';
import { toBatch } from './api-parts.ts';
import type { ReadPage } from './page-text.ts';
import type { Pause } from './pauses.ts';
import type { RevenuePosts } from './revenue-posts.ts';
import { earningsIn, hasNextPage, monthStartDay } from './wallet-answers.ts';

const PAGE_SIZE = 1_000;
/** Of one reading: other creators wait for their turn. */
const MAX_PAGES = 60;
const BEGINNING = '1970-01-01';
/** After every day that there can be. */
const TODAY_TOO = '9999-12-31';

/** One of Fansly's own requests for earnings, and its answer. */
export interface EarningsList {
  url: string;
  answer: unknown;
}

/** Goes on where the list stops. What can't be read is left to the next sync. */
export type ReadEarlierEarnings = (
  creator: SyncCreatorEntry,
  page: Page,
  list: EarningsList,
) => Promise<void>;

interface EarlierOptions {
  readPage: ReadPage;
  /** The headers with which the session's own pages sign their requests. */
  apiHeaders: (partition: string) => ApiHeaders | undefined;
  posts: Pick<RevenuePosts, 'postSnapshotBatch'>;
  pause: Pause;
  clock: Clock;
  log: (message: string) => void;
}

export function createReadEarlierEarnings(options: EarlierOptions): ReadEarlierEarnings {
  const { readPage, apiHeaders, posts, pause, clock, log } = options;
  /** The days that were read without a gap, by session: another workspace may number its creators alike. */
  const known = new Map<string, { from: string; upTo: string }>();

  return async (creator, page, list) => {
    const now = new Date(clock.millis());
    const partition = interactivePartitionForCreator(creator);
    const before = known.get(partition);
    const isCut = hasNextPage(list.answer, list.url);
    const first = earningsIn(list.answer, list.url, now, isCut);
    // Where one day fills the page, it is read anew together with those after it.
    let from = !isCut ? BEGINNING : first?.days.length ? first.told.fromDay : TODAY_TOO;
    const wanted = before ? [monthStartDay(now), before.upTo].sort()[0]! : BEGINNING;

    if (from > wanted) from = await readBack(from, wanted);
    if (from > wanted && before) return;
    if (before) {
      from = [from, before.from].sort()[0]!;
      if (from > BEGINNING) from = await readBack(from, BEGINNING);
    }
    known.set(partition, { from, upTo: localDay(now.getTime()) });

    /** Tells the service the days before `day`, down to `wanted` if possible. Answers how far it came. */
    async function readBack(day: string, wanted: string): Promise<string> {
      const address = new URL(list.url);
      address.searchParams.set('before', String(Math.min(new Date(`${day}T00:00`).getTime(), now.getTime())));
      address.searchParams.set('limit', String(PAGE_SIZE));
      const { rows, hasMore } = await readRows(address, wanted);
      const earnings = earningsIn({ response: rows }, address.href, now, hasMore);
      if (!earnings) return day;
      await posts.postSnapshotBatch(creator, {
        pageUrl: list.url,
        lifetimeTotalCents: 0,
        ...toBatch(earnings, now),
      });
      return hasMore ? earnings.told.fromDay : BEGINNING;
    }

    async function readRows(address: URL, wanted: string) {
      const rows: FanslyRecord[] = [];
      for (let count = 0; count < MAX_PAGES; count++) {
        address.searchParams.set('offset', String(rows.length));
        await pause(700, 2_200);
        let answer: unknown;
        try {
          answer = JSON.parse(await readPage(page, requestScript(address.href, apiHeaders(partition))));
        } catch (error) {
          log(`Sync could not read all earnings of creator ${creator.id}: ${(error as Error).message}`);
          break;
        }
        const found = recordsOf(recordOf(answer).response);
        for (const row of found) rows.push(row);
        if (!hasNextPage(answer, address.href)) return { rows, hasMore: false };
        if (localDay(Number(found.at(-1)!.timestamp)) < wanted) break;
      }
      return { rows, hasMore: true };
    }
  };
}

/** Runs in the creator's page, as if that asked itself. */
const requestScript = (address: string, headers: ApiHeaders = {}): string => {
  const request = {
    credentials: 'include',
    cache: 'no-store',
    headers: { Accept: 'application/json', ...headers },
  };
  return `fetch(${JSON.stringify(address)}, ${JSON.stringify(request)}).then((answer) => {
    if (!answer.ok) throw new Error('fansly_earnings_' + answer.status);
    return answer.text();
  })`;
};

/**
 * Fansly's page asks for one page of the list of earnings, and a good month has more. The sync reads on from there, in
 * the creator's own page and as slowly as it posts, until the month is whole. Whole days that the service has been told
 * before are not read again, and older ones a few pages at a time: a long history takes many rounds, and no other
 * creator waits for it.
 */
import { calendarOf, monthStartOf } from '../../shared/calendar.ts';
import { interactivePartitionForCreator } from '../../shared/fansly/partitions.ts';
import { type FanslyRecord, recordOf, recordsOf } from '../../shared/fansly/records.ts';
import type { Page } from '../platform/platform.ts';
import type { SyncCreatorEntry } from '../service/creators.ts';
import type { ApiHeaders } from '../sessions/keeper.ts';
import { toBatch } from './api-parts.ts';
import type { ReadPage } from './page-text.ts';
import type { Pause } from './pauses.ts';
import type { RevenuePosts } from './revenue-posts.ts';
import { earningsIn, hasNextPage, toldPeriod } from './wallet-answers.ts';

const PAGE_SIZE = 1_000;
/** Of one sync. A day that has more is read to its end all the same, for only whole days count. */
const MONTH_PAGES = 60;
const HISTORY_PAGES = 5;
/** After every day that there can be. */
const TODAY_TOO = '9999-12-31';

/** One of Fansly's own requests for earnings, and its answer. */
export interface EarningsList {
  url: string;
  answer: unknown;
}

/** Goes on where the list stops, to the month's beginning alone when somebody waits. Never fails: the next sync goes on. */
export type ReadEarlierEarnings = (
  creator: SyncCreatorEntry,
  page: Page,
  list: EarningsList,
  isAwaited: boolean,
) => Promise<void>;

interface EarlierOptions {
  readPage: ReadPage;
  /** The headers with which the session's own pages sign their requests. */
  apiHeaders: (partition: string) => ApiHeaders | undefined;
  posts: Pick<RevenuePosts, 'postSnapshotBatch'>;
  pause: Pause;
  /** The time on Fansly. */
  now: () => number;
  log: (message: string) => void;
}

export function createReadEarlierEarnings(options: EarlierOptions): ReadEarlierEarnings {
  const { readPage, apiHeaders, posts, pause, log } = options;

  return async (creator, page, list, isAwaited) => {
    if (!hasNextPage(list.answer, list.url)) return;
    const now = options.now();
    const calendar = calendarOf(creator.time_zone);
    const today = calendar.dayOf(now);
    const dayOf = (time: unknown) => calendar.dayOf(new Date(time as string | number));
    const partition = interactivePartitionForCreator(creator);
    const known = creator.told_periods ?? [];
    const beginning = toldPeriod(list.url, now, calendar)?.fromDay ?? TODAY_TOO;
    const monthStart = monthStartOf(today);
    const first = earningsIn(list.answer, list.url, { now, calendar, hasMore: true });
    // Where one day fills the page, that is told together with what follows.
    let day = passKnown(first?.days.length ? first.told.fromDay : TODAY_TOO);
    try {
      if (day > monthStart) day = await readBack(day, monthStart, MONTH_PAGES);
      if (day > monthStart || day <= beginning || isAwaited) return;
      await readBack(day, beginning, HISTORY_PAGES);
    } catch (error) {
      log(`Sync could not read all earnings of creator ${creator.id}: ${(error as Error).message}`);
    }

    /** The first day of those that are known without a gap up to this one. */
    function passKnown(day: string): string {
      const period = known.find(({ fromDay, until }) => fromDay <= day && day <= dayOf(until));
      return period?.fromDay ?? day;
    }

    /** Tells the service of the days before `day`, down to `wanted` or to those that it knows. Answers how far it came. */
    async function readBack(day: string, wanted: string, pages: number): Promise<string> {
      const ends = known.map(({ until }) => dayOf(until)).filter((end) => end < day);
      const lowest = [wanted, ...ends].sort().at(-1)!;
      const address = new URL(list.url);
      address.searchParams.set('limit', String(PAGE_SIZE));
      const isAfterList = day === TODAY_TOO;
      if (!isAfterList) address.searchParams.set('before', String(calendar.startOf(day)));
      const rows: FanslyRecord[] = isAfterList ? rowsAfter([], list.answer) : [];
      let hasMore = true;
      const isEnough = (count: number) => {
        const oldest = rows.length ? dayOf(rows.at(-1)!.timestamp) : TODAY_TOO;
        return oldest < lowest || (count >= pages && oldest < dayOf(rows[0]!.timestamp));
      };
      let reached = day;
      try {
        for (let count = 0; hasMore && !isEnough(count); count++) {
          address.searchParams.set('offset', String(rows.length));
          await pause(700, 2_200);
          const answer: unknown = JSON.parse(
            await readPage(page, requestScript(address.href, apiHeaders(partition))),
          );
          rows.push(...rowsAfter(rows, answer));
          hasMore = hasNextPage(answer, address.href);
        }
      } finally {
        // What came before a failure counts. An empty list would clear everything.
        const earnings = rows.length
          ? earningsIn({ response: rows }, address.href, { now, calendar, hasMore })
          : null;
        if (earnings) {
          const batch = { pageUrl: list.url, lifetimeTotalCents: null, ...toBatch(earnings, today) };
          await posts.postSnapshotBatch(creator, batch);
          reached = earnings.told.fromDay;
        }
      }
      return passKnown(reached);
    }
  };
}

/** The next page's rows. A refusal, or the same page again, would pass for the end of the list or double the income. */
function rowsAfter(rows: readonly FanslyRecord[], answer: unknown): FanslyRecord[] {
  const { response } = recordOf(answer);
  const next = recordsOf(response);
  const isNext = !rows.length || !next.length || Number(next[0]!.timestamp) <= Number(rows.at(-1)!.timestamp);
  if (!Array.isArray(response) || !isNext) throw new Error('fansly_earnings_unreadable');
  return next;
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

/** Takes in what pages show and Fansly answers about creators' revenue, wherever in the shell it was seen. */
import { calendarOf, monthStartOf } from '../../shared/calendar.ts';
import { isFanslyRevenueUrl } from '../../shared/fansly/revenue-address.ts';
import { type FanslyRecord, firstText, recordOf } from '../../shared/fansly/records.ts';
import type { CreatorDirectory, SyncCreatorEntry } from '../service/creators.ts';
import type { ApiParts, ApiRevenueParts } from './api-parts.ts';
import {
  isEarningsPageUrl,
  parseDomRevenueSnapshot,
  parseNetworkRevenuePayload,
  revenueAnswerOf,
} from './revenue-parser.ts';
import {
  locationHrefFromSnapshot,
  normalizeSnapshotTotals,
  sanitizeCurrency,
  type SyncSnapshot,
} from './snapshot.ts';
import type { SnapshotQueue } from './snapshot-queue.ts';
import { earningsIn, hasNextPage, monthsIn } from './wallet-answers.ts';

/**
 * Both methods answer whether something was taken in, not whether the service has stored it.
 */
export interface RevenueIntake {
  /** What a page shows. False when it isn't taken. */
  ingestVisibleSnapshot(creatorId: number, snapshot: unknown, options?: { source?: string }): boolean;
  /** One of Fansly's answers. False when its address is none of income or it says nothing of any. */
  ingestNetworkRevenue(creatorId: number, answer: unknown, url: string): boolean;
}

interface IntakeOptions {
  creators: Pick<CreatorDirectory, 'getCreatorById'>;
  apiParts: Pick<ApiParts, 'add'>;
  queue: Pick<SnapshotQueue, 'queueSnapshot'>;
  /** Hears of creators whose revenue an answer has told, once it is on its way to the service. */
  onSaved: (creatorId: number) => void;
  /** The time on Fansly. */
  now: () => number;
  log: (message: string) => void;
}

/**
 * Page snapshots go straight to the queue. Of Fansly's answers, the lists of months and earnings
 * go to the API parts, while any other answer is turned into a snapshot and takes the same way as
 * a page's.
 */
export function createRevenueIntake(options: IntakeOptions): RevenueIntake {
  const { creators, apiParts, queue, onSaved, now, log } = options;
  // The day in the creator's own time zone, worked out anew at each call, so that a change of day
  // or month is noticed while the app runs.
  const todayOf = (creator: SyncCreatorEntry) => calendarOf(creator.time_zone).dayOf(now());

  function ingestVisibleSnapshot(creatorId: number, value: unknown, { source = '' } = {}) {
    const creator = creators.getCreatorById(creatorId);
    if (!creator) {
      log(`Visible snapshot ignored: creator ${creatorId} not found`);
      return false;
    }
    const snapshot = withExplicitTotal(recordOf(value), todayOf(creator));
    if (!snapshot) {
      log(`Visible snapshot ignored: missing explicit total for creator ${creatorId}`);
      return false;
    }
    // From here on the day is filled in, which the month check below relies on: a snapshot of the
    // earnings page must carry the first day of the creator's current month or it is dropped.
    const reading = toSyncSnapshot(snapshot, todayOf(creator));
    // The page goes by this machine's month, which may not be the workspace's yet, or no more.
    if (isEarningsPageUrl(reading.pageUrl) && reading.day !== monthStartOf(todayOf(creator))) return false;
    // The caller's source goes before the one in the snapshot, and the last name is for snapshots
    // that carry neither.
    queue.queueSnapshot(creator, reading, source || firstText(snapshot.source) || 'visible-webview');
    return true;
  }

  // Lets a snapshot through unchanged if it claims an explicit total, comes from the API or
  // belongs to another page. Otherwise the total is read again from the page's text or buckets,
  // and null means that none was found.
  function withExplicitTotal(snapshot: FanslyRecord, today: string): FanslyRecord | null {
    const pageUrl = locationHrefFromSnapshot(snapshot);
    if (snapshot.hasExplicitTotal || snapshot.source === 'fansly-api' || !isEarningsPageUrl(pageUrl))
      return snapshot;
    const reading = parseDomRevenueSnapshot(
      {
        text: firstText(snapshot.text),
        pageUrl,
        profileHandle: firstText(snapshot.profileHandle, snapshot.handle),
        buckets: snapshot.buckets ? recordOf(snapshot.buckets) : null,
      },
      today,
    );
    // What was just read overrides the sender's fields of the same name, including day, mode and
    // totals. The others are kept.
    return reading && { ...snapshot, ...reading };
  }

  function ingestNetworkRevenue(creatorId: number, answer: unknown, url: string) {
    const creator = creators.getCreatorById(creatorId);
    if (!creator || !isFanslyRevenueUrl(url)) return false;
    // Only this branch reports the creator as saved, and only after the snapshot was queued. An
    // answer that goes to the API parts doesn't call onSaved here.
    if (revenueAnswerOf(url) === 'other') {
      const snapshot = parseNetworkRevenuePayload(answer, url, now(), calendarOf(creator.time_zone));
      if (!snapshot || !ingestVisibleSnapshot(creatorId, snapshot, { source: snapshot.source })) return false;
      onSaved(creatorId);
      return true;
    }
    const part = readPart(answer, url, creator);
    if (part) apiParts.add(creator, { pageUrl: url, ...part });
    return part !== null;
  }

  // Null means that the answer is no usable part: its response is no list, it is a later page of
  // earnings, or the earnings can't be read. A missing offset counts as 0 and so as the first
  // page.
  function readPart(
    answer: unknown,
    url: string,
    creator: SyncCreatorEntry,
  ): Omit<ApiRevenueParts, 'pageUrl'> | null {
    if (!Array.isArray(recordOf(answer).response)) return null;
    // Months are returned before the check of the offset, which therefore concerns earnings alone.
    if (revenueAnswerOf(url) === 'months') {
      return { months: monthsIn(answer) };
    }
    // Where a later page begins, its address doesn't say.
    if (Number(URL.parse(url)?.searchParams.get('offset')) > 0) return null;
    // Whether more pages follow is passed along, because a first page by itself may not reach back
    // over the whole period that its address names.
    const earnings = earningsIn(answer, url, {
      now: now(),
      calendar: calendarOf(creator.time_zone),
      hasMore: hasNextPage(answer, url),
    });
    return earnings && { earnings };
  }

  return { ingestVisibleSnapshot, ingestNetworkRevenue };
}

/**
 * Fills in what the snapshot leaves out. With today at 2026-12-15 and neither day nor mode given,
 * the earnings page yields 2026-12-01 and absolute, any other page 2026-12-15 and delta.
 */
export function toSyncSnapshot(snapshot: FanslyRecord, today: string): SyncSnapshot {
  const pageUrl = locationHrefFromSnapshot(snapshot);
  const isMonth = isEarningsPageUrl(pageUrl);
  // A mode that is given decides alone, and anything but "absolute" then counts as delta. The
  // address matters only when there is none.
  const isAbsolute = snapshot.mode ? snapshot.mode === 'absolute' : isMonth;
  return {
    day: firstText(snapshot.day) || (isMonth ? monthStartOf(today) : today),
    currency: sanitizeCurrency(snapshot.currency),
    pageUrl,
    totals: normalizeSnapshotTotals(snapshot.totals),
    mode: isAbsolute ? 'absolute' : 'delta',
    profileHandle: firstText(snapshot.profileHandle, snapshot.handle),
    hasExplicitTotal: Boolean(snapshot.hasExplicitTotal),
  };
}

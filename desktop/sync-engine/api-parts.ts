/**
 * Fansly tells a creator's income in two answers, one of months and one of single earnings. They are gathered here and
 * posted together, 2.5 seconds after the last one came.
 */
import { calendarOf, monthStartOf } from '../../shared/calendar.ts';
import type { Clock, Timer } from '../../shared/clock.ts';
import type { SyncCreatorEntry } from '../service/creators.ts';
import type { CloudSaves } from './cloud-saves.ts';
import type { RevenuePosts, SnapshotBatch } from './revenue-posts.ts';
import { dollarsToCents, dollarsToUnits, normalizeSnapshotTotals, type SyncSnapshot } from './snapshot.ts';
import { type DayRevenue, type Earnings, isTold, lastDayOf } from './wallet-answers.ts';

const API_PARTS_FLUSH_MS = 2_500;
/** Several watch the same pages, and some tell of an answer later than others. */
const ECHO_MS = 10_000;

export interface ApiRevenueParts {
  /** The address of the last answer. */
  pageUrl: string;
  months?: DayRevenue[];
  earnings?: Earnings;
}

export interface ApiParts {
  add(creator: SyncCreatorEntry, parts: ApiRevenueParts): void;
  /** Both answers are there. */
  isComplete(creatorId: number): boolean;
  /** Posts at once what there is, and waits for a post under way. False when there was nothing to post. */
  flush(creator: SyncCreatorEntry): Promise<boolean>;
  forget(creatorId: number): void;
  stop(): void;
}

interface PartsOptions {
  posts: Pick<RevenuePosts, 'postSnapshot' | 'postSnapshotBatch' | 'postLifetimeTotal'>;
  cloudSaves: Pick<CloudSaves, 'queueSupabaseSync'>;
  onSaved: (creatorId: number) => void;
  /** The time on Fansly. */
  now: () => number;
  clock: Clock;
  log: (message: string) => void;
}

export function createApiParts({ posts, cloudSaves, onSaved, now, clock, log }: PartsOptions): ApiParts {
  const pending = new Map<number, ApiRevenueParts>();
  const timers = new Map<number, Timer>();
  const flushing = new Map<number, Promise<boolean>>();
  /** When each answer was heard last, by creator. */
  const heard = new Map<number, Map<string, number>>();

  /** Stored once more, an answer would take off what was sold since. */
  function isEcho(creatorId: number, { months, earnings }: ApiRevenueParts) {
    // Both are empty where there is no income yet, and neither is an echo of the other.
    const text = JSON.stringify({ months, days: earnings?.days });
    const recent = [...(heard.get(creatorId) ?? [])].filter(([, at]) => clock.millis() - at < ECHO_MS);
    const isKnown = recent.some(([known]) => known === text);
    heard.set(creatorId, new Map(isKnown ? recent : [...recent, [text, clock.millis()]]));
    return isKnown;
  }

  function add(creator: SyncCreatorEntry, parts: ApiRevenueParts) {
    if (isEcho(creator.id, parts)) return;
    pending.set(creator.id, merge(pending.get(creator.id), parts));
    timers.get(creator.id)?.cancel();
    const timer = clock.after(API_PARTS_FLUSH_MS, () => {
      flush(creator).catch((error: Error) =>
        log(`Could not save the captured revenue of creator ${creator.id}: ${error.message}`),
      );
    });
    timers.set(creator.id, timer);
  }

  async function flush(creator: SyncCreatorEntry): Promise<boolean> {
    const before = await flushing.get(creator.id)?.catch(() => false);
    timers.get(creator.id)?.cancel();
    const parts = pending.get(creator.id);
    if (!parts) return before ?? false;
    // What arrives from now on belongs to the next flush.
    pending.delete(creator.id);
    const work = post(creator, parts).catch((error: unknown) => {
      pending.set(creator.id, merge(parts, pending.get(creator.id)));
      throw error;
    });
    flushing.set(creator.id, work);
    try {
      const hasPosted = await work;
      if (hasPosted) onSaved(creator.id);
      return hasPosted;
    } finally {
      if (flushing.get(creator.id) === work) flushing.delete(creator.id);
    }
  }

  async function post(creator: SyncCreatorEntry, { pageUrl, months, earnings }: ApiRevenueParts) {
    const lifetimeTotalCents = lifetimeOf(months, earnings);
    if (months && lifetimeTotalCents !== null) {
      const gross = months.reduce((sum, month) => sum + (month.gross ?? 0), 0);
      await posts.postLifetimeTotal(creator, lifetimeTotalCents, dollarsToCents(gross));
    }
    const today = calendarOf(creator.time_zone).dayOf(now());
    const monthStart = monthStartOf(today);
    const month = months?.find(({ day }) => day === monthStart);
    // An empty list would clear everything, so it must agree with the months.
    if (earnings && (earnings.days.length > 0 || months?.every(({ totals }) => !totals.total))) {
      await posts.postSnapshotBatch(creator, {
        pageUrl,
        lifetimeTotalCents,
        ...toBatch(earnings, today),
      });
    } else if (month) {
      await posts.postSnapshot(creator, toMonthSnapshot(month, pageUrl), 'fansly-api-monthly');
    } else if (!lifetimeTotalCents) return false;
    cloudSaves.queueSupabaseSync(creator.agency_id, { immediate: true });
    return true;
  }

  function forget(creatorId: number) {
    timers.get(creatorId)?.cancel();
    pending.delete(creatorId);
    heard.delete(creatorId);
  }

  return {
    add,
    isComplete(creatorId) {
      const { months, earnings } = pending.get(creatorId) ?? {};
      return months !== undefined && earnings !== undefined;
    },
    flush,
    forget,
    stop() {
      for (const creatorId of pending.keys()) forget(creatorId);
    },
  };
}

/**
 * The months tell it, which may be nothing or less after refunds. When there are none, or they aren't known, the list of
 * earnings does. A part of that says nothing of the whole.
 */
function lifetimeOf(months?: readonly DayRevenue[], earnings?: Earnings): number | null {
  const isWhole = earnings?.told.fromDay === '1970-01-01';
  const rows = months?.length ? months : isWhole ? earnings.days : null;
  return rows && dollarsToCents(rows.reduce((sum, { totals }) => sum + totals.total, 0));
}

export function toBatch({ days, told }: Earnings, today: string): Pick<SnapshotBatch, 'rows' | 'told'> {
  const monthStart = monthStartOf(today);
  const isWholeMonth = isTold(told, monthStart) && isTold(told, today);
  const firstOfMonth = isWholeMonth ? days.find(({ day }) => day >= monthStart) : undefined;
  const rows = days.map((row) => ({
    day: row.day,
    totals: normalizeSnapshotTotals(row.totals),
    units: dollarsToUnits(row.totals.total),
    replaceMonth: row === firstOfMonth,
  }));
  return { rows, told };
}

const toMonthSnapshot = ({ day, totals }: DayRevenue, pageUrl: string): SyncSnapshot => ({
  day,
  currency: 'USD',
  pageUrl,
  totals: normalizeSnapshotTotals(totals),
  mode: 'absolute',
  profileHandle: '',
  hasExplicitTotal: true,
  replaceMonth: true,
});

/**
 * Newer answers replace older ones, unless they tell of a shorter time within theirs. Days of another zone than the
 * workspace's by now would be refused for ever.
 */
function merge(older: ApiRevenueParts | undefined, newer: ApiRevenueParts | undefined): ApiRevenueParts {
  const { earnings } = { ...older };
  const told = newer?.earnings?.told;
  const isWider =
    earnings?.told.timeZone === told?.timeZone &&
    earnings &&
    told &&
    earnings.told.fromDay < told.fromDay &&
    isTold(earnings.told, lastDayOf(told));
  return { pageUrl: '', ...older, ...newer, ...(isWider && { earnings }) };
}

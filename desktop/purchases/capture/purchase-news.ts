/**
 * Tells new sales from old ones. Fansly's lists hold what happened before as well: of the first answer of each list only
 * that is news which has happened since the watch began, and a sleeping computer may get that answer hours later.
 */
import type { Clock } from '../../../shared/clock.ts';
import type { PurchaseSignal } from '../../../shared/fansly/purchase-text.ts';
import { firstText, recordOf, recordsOf } from '../../../shared/fansly/records.ts';
import type { SiteClock } from '../../fansly/site-clock.ts';
import { isNumbered } from '../purchase-alert.ts';
import { eventTimestamp } from '../signal-fields.ts';
import { parseFanslyPurchasePayload } from '../purchase-signal.ts';

const MEMORY_MS = 24 * 60 * 60_000;
const STARTING_MS = 5 * 60_000;

export interface ListedSales {
  news: PurchaseSignal[];
  /** The others, as far as Fansly numbers and dates them. */
  past: PurchaseSignal[];
  /** Where such a list goes on: the number of its last entry. */
  last: string;
  /** When that happened; no number when it isn't told. */
  lastAt: number;
}

export interface PurchaseNews {
  /** There is a page of the creator now. */
  watch(creatorId: number): void;
  /** The sales in an answer of Fansly's API. */
  inAnswer(creatorId: number, url: string, payload: unknown): ListedSales;
  /** The sales in a message of Fansly's socket, which tells no history: an equal one is another sale. */
  inMessage(creatorId: number, url: string, text: string): PurchaseSignal[];
}

export function createPurchaseNews(clock: Clock, siteClock: SiteClock): PurchaseNews {
  const startedAt = clock.millis();
  /** Since when each creator's sales are news. */
  const watchedSince = new Map<number, number>();
  const listed = new Map<string, Set<string>>();
  const passedOn = new Map<string, number>();
  let messages = 0;

  /** The signals that weren't passed on before: a sale on the socket comes up in the list too. */
  function fresh(creatorId: number, signals: PurchaseSignal[]): PurchaseSignal[] {
    const now = clock.millis();
    for (const [key, at] of passedOn) if (now - at > MEMORY_MS) passedOn.delete(key);
    return signals.filter(({ fingerprint }) => {
      const key = `${creatorId}:${fingerprint}`;
      if (passedOn.has(key)) return false;
      passedOn.set(key, now);
      return true;
    });
  }

  return {
    watch(creatorId) {
      if (watchedSince.has(creatorId)) return;
      const now = clock.millis();
      // After a start the pages come one by one. Who comes later is new, and all that she has sold is old.
      watchedSince.set(creatorId, now - startedAt < STARTING_MS ? startedAt : now);
    },
    inAnswer(creatorId, url, payload) {
      if (recordOf(payload).success === false) return { news: [], past: [], last: '', lastAt: NaN };
      const signals = parseFanslyPurchasePayload(payload, { now: clock.now(), sourceUrl: url });
      const list = `${creatorId}:${listOf(url)}`;
      const before = listed.get(list);
      listed.set(list, new Set([...(before ?? []), ...signals.map(({ fingerprint }) => fingerprint)]));
      const isOlder = isOlderPage(url);
      const isSince = ({ happenedAt }: PurchaseSignal) =>
        happenedAt !== undefined &&
        Date.parse(happenedAt) > siteClock.onFansly(watchedSince.get(creatorId) ?? startedAt);
      const isNews = (signal: PurchaseSignal) =>
        !isOlder && (before ? !before.has(signal.fingerprint) : isSince(signal));
      const isPast = (signal: PurchaseSignal) =>
        !isNews(signal) && isNumbered(signal) && signal.happenedAt !== undefined;
      const entry = recordsOf(recordOf(payload).response).at(-1);
      return {
        news: fresh(creatorId, signals.filter(isNews)),
        past: signals.filter(isPast),
        last: firstText(entry?.id),
        lastAt: Date.parse(eventTimestamp(entry ?? {})),
      };
    },
    inMessage(creatorId, url, text) {
      messages += 1;
      const signals = parseFanslyPurchasePayload(text, { now: clock.now(), sourceUrl: url });
      return fresh(
        creatorId,
        signals.map((signal) =>
          isNumbered(signal) ? signal : { ...signal, fingerprint: `${signal.fingerprint}:${messages}` },
        ),
      );
    },
  };
}

/** The address without its query, but for the kind of entries that it asks for: each kind has a history of its own. */
function listOf(address: string): string {
  const { origin, pathname, searchParams } = new URL(address);
  return `${origin}${pathname}?${searchParams.get('type') ?? ''}`;
}

/** Who scrolls down a list reads what happened long ago. */
const isOlderPage = (address: string): boolean => {
  const { searchParams } = new URL(address);
  return Number(searchParams.get('before') ?? 0) > 0 || Number(searchParams.get('offset') ?? 0) > 0;
};

/** Notices that a creator's income has risen, from one answer of Fansly's statistics to the next. */
import type { Clock } from '../../../shared/clock.ts';
import { recordOf, recordsOf } from '../../../shared/fansly/records.ts';

const MAX_RISE_CENTS = 10_000_000;

/** The total of an answer in dollars; 0 when it holds none. */
export type ReadIncome = (payload: unknown, url: string) => number;

export interface IncomeRise {
  amountCents: number;
  /** When the total before was first read. */
  risenSince: string;
  previousTotalCents: number;
  totalCents: number;
}

export interface IncomeReading {
  /** False for an answer that tells the same as the one before. */
  isNew: boolean;
  rise: IncomeRise | null;
}

interface Known {
  totalCents: number;
  readAt: string;
  /** Entries after this time are new. It only matters for answers whose entries have times. */
  newest: number;
  /** Which time the answer was asked for. */
  range: string;
}

export function createIncomeRises(readIncome: ReadIncome, clock: Pick<Clock, 'millis' | 'now'>) {
  const known = new Map<string, Known>();

  /** `key` names the statistic, and the creator. */
  function read(key: string, url: string, payload: unknown): IncomeReading {
    const totalCents = totalOf(payload, url);
    if (totalCents === null) return { isNew: true, rise: null };
    const before = known.get(key);
    // An empty list has told of everything up to now.
    const newest = Math.max(before?.newest ?? 0, ...timesIn(payload)) || clock.millis();
    if (before?.totalCents === totalCents && before.newest === newest) return { isNew: false, rise: null };

    const now: Known = { totalCents, readAt: clock.now(), newest, range: rangeOf(url) };
    known.set(key, now);
    const amountCents = before ? riseBetween(before, now, payload, url) : 0;
    if (!before || amountCents <= 0 || amountCents > MAX_RISE_CENTS) return { isNew: true, rise: null };
    const previousTotalCents = totalCents - amountCents;
    return {
      isNew: true,
      rise: { amountCents, risenSince: before.readAt, previousTotalCents, totalCents },
    };
  }

  function totalOf(payload: unknown, url: string): number | null {
    const cents = Math.round(readIncome(payload, url) * 100);
    if (cents > 0) return cents;
    const { response, total_cents, totalCents, total, totals } = recordOf(payload);
    // A creator who has sold nothing yet has an income of nothing.
    if (Array.isArray(response)) return 0;
    const sums = recordOf(totals);
    const candidates = [
      total_cents,
      totalCents,
      recordOf(total).cents,
      sums.total_cents,
      sums.totalCents,
      sums.total,
      sums.amount,
    ];
    const found = candidates.find((value) => value !== undefined && value !== null && value !== '');
    return Number.isFinite(Number(found)) ? Number(found) : null;
  }

  function riseBetween(before: Known, now: Known, payload: unknown, url: string): number {
    const rise = now.totalCents - before.totalCents;
    if (timesIn(payload).length === 0) return before.range === now.range ? rise : 0;
    // Who looks at a longer time sees more income, but no more sales. And in a full list a new sale takes the place of an
    // old one, which may have been worth more.
    const response = recordsOf(recordOf(payload).response).filter(
      ({ timestamp }) => Number(timestamp) > before.newest,
    );
    if (response.length === 0) return 0;
    return Math.round(readIncome({ ...recordOf(payload), response }, url) * 100);
  }

  return { read };
}

const timesIn = (payload: unknown): number[] =>
  recordsOf(recordOf(payload).response)
    .map(({ timestamp }) => Number(timestamp))
    .filter((time) => time > 0);

function rangeOf(address: string): string {
  const { searchParams } = new URL(address);
  return [searchParams.get('after'), searchParams.get('before')].join();
}

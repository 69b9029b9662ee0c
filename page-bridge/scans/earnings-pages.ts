/** All that Fansly's ledger holds for one fan. */
import { fanslyTimestampToIso } from '../../shared/fansly/earnings.ts';
import { type FanslyRecord, recordsOf } from '../../shared/fansly/records.ts';
import type { PageContext } from '../context.ts';
import type { FanslyClock } from '../delivery/fansly-clock.ts';
import type { Gateway } from '../gateway/gateway.ts';

const FAN_EARNINGS_PAGE_SIZE = 1_000;
const FAN_EARNINGS_MAX_PAGES = 20;

export interface FanEarningsPages {
  rows: unknown[];
  /** There are more rows than are read. */
  partial: boolean;
  /** Up to when they go, by Fansly's time. */
  until: string;
}

export type ReadFanEarningsPages = (
  platformFanId: string,
  headers: Record<string, string>,
) => Promise<FanEarningsPages>;

interface PagesNeeds extends Pick<PageContext, 'site'> {
  fanslyClock: Pick<FanslyClock, 'now' | 'latest'>;
  gateway: Pick<Gateway, 'fetchFanslyJson'>;
}

export function createReadFanEarningsPages({ fanslyClock, site, gateway }: PagesNeeds): ReadFanEarningsPages {
  return async (platformFanId, headers) => {
    const askedAt = fanslyClock.now();
    // Fansly's time is known to some seconds only, and the newest sale belongs to the answer.
    let before = fanslyClock.latest();
    const rows: unknown[] = [];
    for (let page = 0; page < FAN_EARNINGS_MAX_PAGES; page++) {
      const query = new URLSearchParams({
        correlationAccountId: platformFanId,
        before: String(before),
        after: '0',
        limit: String(FAN_EARNINGS_PAGE_SIZE),
        offset: String(page * FAN_EARNINGS_PAGE_SIZE),
        'ngsw-bypass': 'true',
      });
      const address = `${site.apiOrigin}/api/v1/account/wallets/earnings/stats/accounts?${query}`;
      const found = await gateway.fetchFanslyJson(address, headers);
      rows.push(...found);
      // The same instant for all further pages, so that a sale meanwhile moves no row from one to the next. Just after
      // the newest row, which is among those before it.
      if (page === 0) before = Math.max(askedAt, ...recordsOf(found).map(paidAt)) + 1;
      if (found.length < FAN_EARNINGS_PAGE_SIZE) return { rows, partial: false, until: isoOf(before) };
    }
    return { rows, partial: true, until: isoOf(before) };
  };
}

const paidAt = ({ timestamp }: FanslyRecord) => Date.parse(fanslyTimestampToIso(timestamp)) || 0;
const isoOf = (millis: number) => new Date(millis).toISOString();

/** Why a reading has failed, as the answer tells it. */
export const earningsFailure = (error: unknown): string => {
  const { name, message } = error as Error;
  return name === 'AbortError' || name === 'TimeoutError' ? 'fansly_earnings_timeout' : message;
};

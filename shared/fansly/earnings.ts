/** The income that Fansly reports, and what it has from one fan. */
import { fanslySite } from './site.ts';
import { normalizeFanslyAccountId } from './profile-links.ts';
import { recordsOf } from './records.ts';

const FANSLY_EARNING_TYPES = {
  15001: 'subscription',
  2110: 'media',
  2116: 'media_set',
  7101: 'tip',
  7001: 'live',
  7002: 'live',
  7003: 'live',
} as const;

export type FanEarningType = (typeof FANSLY_EARNING_TYPES)[keyof typeof FANSLY_EARNING_TYPES] | 'other';

export const fanEarningType = (fanslyType: unknown): FanEarningType =>
  (FANSLY_EARNING_TYPES as Record<string, FanEarningType>)[String(fanslyType)] ?? 'other';

/** Fansly counts thousandths of a dollar. Half a cent is rounded up. */
export function fanslyWalletUnitsToCents(units: unknown): number {
  const cents = Math.round(Number(units) / 10);
  return cents > 0 && cents < Infinity ? cents : 0;
}

/** Fansly counts some times in seconds, others in milliseconds. */
export function fanslyTimestampToIso(value: unknown): string {
  const number = Number(value);
  if (!(number > 0)) return '';
  const date = new Date(number < 10_000_000_000 ? number * 1_000 : number);
  return Number.isNaN(date.getTime()) ? '' : date.toISOString();
}

/** Tells one fan's earnings from the creator's own: they must never count as the creator's revenue. */
export function isFanslyFanEarningsUrl(address: string): boolean {
  const url = URL.parse(address);
  return (
    url?.origin === fanslySite.apiOrigin &&
    /\/api\/v1\/account\/wallets\/earnings\/(monthlystats|stats)\/accounts$/i.test(url.pathname) &&
    url.searchParams.has('correlationAccountId')
  );
}

/** What a fan has paid for one kind of thing at one time, without a word on what it was. */
export interface FanslyEarningsRow {
  id: string;
  type: FanEarningType;
  sourceType: string;
  amountCents: number;
  netAmountCents: number;
  currency: 'USD';
  createdAt: string;
  description: string;
  aggregated: true;
  media: null;
}

/** One fan's rows, the newest first. */
export function normalizedFanEarningRows(rows: unknown, platformFanId: unknown): FanslyEarningsRow[] {
  const fanId = normalizeFanslyAccountId(platformFanId);
  if (!fanId) return [];
  const found = new Map<string, FanslyEarningsRow>();
  for (const { correlationAccountId, timestamp, type, totalGross, totalNet } of recordsOf(rows)) {
    const createdAt = fanslyTimestampToIso(timestamp);
    if (normalizeFanslyAccountId(correlationAccountId) !== fanId || !createdAt || !Number(type)) continue;
    const amountCents = fanslyWalletUnitsToCents(totalGross || totalNet);
    const netAmountCents = fanslyWalletUnitsToCents(totalNet || totalGross);
    if (amountCents === 0 && netAmountCents === 0) continue;
    const sourceType = String(Number(type));
    const id = `fansly-earnings:${fanId}:${Number(timestamp)}:${sourceType}`;
    found.set(id, {
      id,
      type: fanEarningType(sourceType),
      sourceType,
      amountCents,
      netAmountCents,
      currency: 'USD',
      createdAt,
      description: 'Fansly earnings activity',
      aggregated: true,
      media: null,
    });
  }
  return newestFirst([...found.values()], ({ createdAt }) => createdAt);
}

/** That somebody has paid something, and when. Fansly may sum up an hour or a day. */
export interface FanPayment {
  paidAt: string;
  amountCents: number;
}

/**
 * All payments of one fan but subscriptions, for finding a sale among them. What was paid back is there too: it had been
 * paid. Null where Fansly tells no more than the creator's share, among which no price can be found.
 */
export function fanPaymentsIn(rows: unknown, platformFanId: unknown): FanPayment[] | null {
  const fanId = normalizeFanslyAccountId(platformFanId);
  const theirs = recordsOf(rows).filter(
    ({ correlationAccountId, type }) =>
      normalizeFanslyAccountId(correlationAccountId) === fanId && fanEarningType(type) !== 'subscription',
  );
  if (!fanId || theirs.some(({ totalGross }) => !Number(totalGross))) return null;
  return theirs.map(({ timestamp, totalGross }) => ({
    paidAt: fanslyTimestampToIso(timestamp),
    amountCents: Math.round(Math.abs(Number(totalGross)) / 10),
  }));
}

/** Entries without a time come last. */
export const newestFirst = <Entry>(entries: readonly Entry[], time: (entry: Entry) => string): Entry[] =>
  entries.toSorted((a, b) => (time(a) === time(b) ? 0 : time(a) > time(b) ? -1 : 1));

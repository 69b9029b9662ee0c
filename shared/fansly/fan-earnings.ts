/**
 * What one fan has really spent with the creator. Fansly's earnings are the truth; priced messages of the chat only
 * explain them, and only where their prices add up exactly to what the fan paid for media.
 */
import {
  type FanEarningType,
  type FanPayment,
  fanPaymentsIn,
  type FanslyEarningsRow,
  newestFirst,
  normalizedFanEarningRows,
} from './earnings.ts';
import type { FanslyPpvPurchase } from './ppv-purchases.ts';
import { cleanIdentity, normalizeFanslyAccountId } from './profile-links.ts';

export type FanPurchase = FanslyEarningsRow | FanslyPpvPurchase;

const BUCKETS = ['media', 'media_set', 'tip', 'subscription', 'live', 'locked_text', 'other'] as const;
type Buckets = Record<(typeof BUCKETS)[number], number>;

export interface FanEarningsContext {
  ok: true;
  matched: true;
  verified: true;
  source: 'fansly-earnings-api';
  /** There were more rows than are read. */
  partial: boolean;
  fan: {
    id: null;
    creatorId: null;
    platformFanId: string;
    handle: string;
    displayName: string;
    avatarUrl: string;
    totalSpendCents: number;
  };
  totals: Buckets & {
    totalCents: number;
    netTotalCents: number;
    transactionCount: number;
    activityCount: number;
    currency: 'USD';
    netByType: Buckets;
  };
  /** The newest first. */
  purchases: FanPurchase[];
  mediaPurchases: FanslyPpvPurchase[];
  /** Null when not all are known. */
  payments: FanPayment[] | null;
  syncedAt: string;
  /** Up to when the ledger was read, by Fansly's time. */
  until: string;
}

interface ContextOptions {
  platformFanId: unknown;
  rows: unknown;
  mediaPurchases?: readonly FanslyPpvPurchase[];
  handle?: unknown;
  displayName?: unknown;
  avatarUrl?: unknown;
  partial?: boolean;
  until: string;
  fetchedAt: string;
}

export function buildFanslyFanEarningsContext(
  options: ContextOptions,
): FanEarningsContext | { ok: false; reason: 'invalid_fan_identity' } {
  const platformFanId = normalizeFanslyAccountId(options.platformFanId);
  if (!platformFanId) return { ok: false, reason: 'invalid_fan_identity' };
  const rows = normalizedFanEarningRows(options.rows, platformFanId);
  const purchases = mergeFanslyPpvsWithEarnings(rows, options.mediaPurchases ?? []);

  const gross = sumByType(purchases, ({ amountCents }) => amountCents);
  const net = sumByType(purchases, ({ netAmountCents }) => netAmountCents ?? 0);
  const avatarUrl = cleanIdentity(options.avatarUrl, 2_000);
  const totalCents = sum(Object.values(gross));
  return {
    ok: true,
    matched: true,
    verified: true,
    source: 'fansly-earnings-api',
    partial: options.partial ?? false,
    fan: {
      id: null,
      creatorId: null,
      platformFanId,
      handle: cleanIdentity(options.handle, 100),
      displayName: cleanIdentity(options.displayName, 120),
      avatarUrl: /^https:\/\//i.test(avatarUrl) ? avatarUrl : '',
      totalSpendCents: totalCents,
    },
    totals: {
      totalCents,
      netTotalCents: sum(Object.values(net)),
      transactionCount: purchases.length,
      activityCount: purchases.length,
      currency: 'USD',
      ...gross,
      netByType: net,
    },
    purchases,
    mediaPurchases: purchases.filter(isPpv),
    payments: options.partial ? null : fanPaymentsIn(options.rows, platformFanId),
    syncedAt: options.fetchedAt,
    until: options.until,
  };
}

const isPpv = (purchase: FanPurchase): purchase is FanslyPpvPurchase =>
  !purchase.aggregated && purchase.amountCents > 0;

const sum = (amounts: readonly number[]) => amounts.reduce((total, amount) => total + amount, 0);

function sumByType(purchases: readonly FanPurchase[], amount: (purchase: FanPurchase) => number): Buckets {
  const buckets = Object.fromEntries(BUCKETS.map((type) => [type, 0])) as Buckets;
  for (const purchase of purchases) buckets[purchase.type] += amount(purchase);
  return buckets;
}

/** Puts the priced messages in the place of the earnings that they explain, each with its share of the net. */
function mergeFanslyPpvsWithEarnings(
  earnings: readonly FanslyEarningsRow[],
  ppvs: readonly FanslyPpvPurchase[],
): FanPurchase[] {
  if (ppvs.length === 0) return [...earnings];
  const others = earnings.filter(({ type }) => type !== 'media' && type !== 'media_set');
  return newestFirst(
    [...others, ...explain('media', earnings, ppvs), ...explain('media_set', earnings, ppvs)],
    ({ createdAt }) => createdAt,
  );
}

function explain(
  type: Extract<FanEarningType, 'media' | 'media_set'>,
  earnings: readonly FanslyEarningsRow[],
  ppvs: readonly FanslyPpvPurchase[],
): FanPurchase[] {
  const rows = earnings.filter((row) => row.type === type);
  const gross = sum(rows.map(({ amountCents }) => amountCents));
  const net = sum(rows.map(({ netAmountCents }) => netAmountCents));
  const matched = selectReconciledMediaPurchases(
    rows,
    ppvs.filter((ppv) => ppv.type === type),
  );
  const matchedGross = sum(matched.map(({ amountCents }) => amountCents));
  if (gross === 0 || matched.length === 0 || matchedGross > gross) return rows;

  let shared = 0;
  const withNet = matched.map((purchase, index) => {
    // The last one gets what rounding has left.
    const isRest = matchedGross === gross && index === matched.length - 1;
    const share = isRest ? net - shared : Math.round((purchase.amountCents / gross) * net);
    const netAmountCents = Math.max(0, share);
    shared += netAmountCents;
    return { ...purchase, netAmountCents };
  });
  const residual = gross - matchedGross;
  if (residual === 0) return withNet;
  const rest: FanslyEarningsRow = {
    ...newestFirst(rows, ({ createdAt }) => createdAt)[0]!,
    id: `fansly-earnings:${type}:remaining:${residual}`,
    amountCents: residual,
    netAmountCents: Math.max(0, net - shared),
    // What is left of many days has no single date.
    createdAt: rows.length === 1 ? rows[0]!.createdAt : '',
  };
  return [...withNet, rest];
}

/**
 * Finds for each row of the earnings the purchases that add up to exactly its amount, those of its day first. No
 * purchase is used twice.
 */
function selectReconciledMediaPurchases(
  earnings: readonly FanslyEarningsRow[],
  candidates: readonly FanslyPpvPurchase[],
): FanslyPpvPurchase[] {
  const timeOf = ({ sentAt, createdAt }: FanslyPpvPurchase) => sentAt || createdAt;
  let remaining = newestFirst(
    candidates.filter(({ amountCents }) => amountCents > 0),
    timeOf,
  );
  const targets = newestFirst(
    earnings.filter(({ amountCents }) => amountCents > 0),
    ({ createdAt }) => createdAt,
  );
  return targets.flatMap(({ amountCents, createdAt }) => {
    const isSameDay = (purchase: FanslyPpvPurchase) =>
      timeOf(purchase).slice(0, 10) === createdAt.slice(0, 10);
    const ordered = [...remaining.filter(isSameDay), ...remaining.filter((one) => !isSameDay(one))];
    const matched = exactSum(ordered, amountCents);
    remaining = remaining.filter((purchase) => !matched.includes(purchase));
    return matched;
  });
}

/** The first way in which some of the purchases make up the target; empty when none does. */
function exactSum(purchases: readonly FanslyPpvPurchase[], target: number): FanslyPpvPurchase[] {
  /** Each sum within reach, with the purchase that first led to it. */
  const reached = new Map<number, FanslyPpvPurchase | null>([[0, null]]);
  for (const purchase of purchases) {
    for (const base of [...reached.keys()]) {
      const next = base + purchase.amountCents;
      if (next <= target && !reached.has(next)) reached.set(next, purchase);
    }
    if (reached.has(target)) break;
  }
  const way: FanslyPpvPurchase[] = [];
  for (let last = reached.get(target); last; last = reached.get(target)) {
    way.unshift(last);
    target -= last.amountCents;
  }
  return way;
}

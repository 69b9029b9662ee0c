/*
 * Answers questions about a creator's income and notifications. The earnings routes start from the
 * same filtered ledger, newest entry first, and then either cut a page from it or add it up by
 * month. Times bound the ledger, while ids bound the notifications. Nothing here changes the
 * creator's records.
 */
import type { Earning } from '../records.ts';
import { type ApiRequest, type ApiRoute, newestFirst, slice } from './route.ts';

/** The ledger between the dates asked for, the newest first. */
function ledger({ creator, query }: ApiRequest): Earning[] {
  // A missing or zero `before` becomes Infinity, so the range stays open upwards. Both ends are
  // inclusive: an entry stamped exactly `before` or `after` is kept.
  const until = Number(query.before || 0) || Infinity;
  const since = Number(query.after || 0);
  const fan = query.correlationAccountId;
  // `filter` yields a new array, so the sort in place leaves `creator.earnings` in its own order.
  return creator.earnings
    .filter(({ timestamp }) => timestamp <= until && timestamp >= since)
    .filter(({ correlationAccountId }) => !fan || correlationAccountId === fan)
    .sort((a, b) => b.timestamp - a.timestamp);
}

/** One sum for each month, in the world's own time zone. */
function byMonth(request: ApiRequest) {
  // A Map keeps the order of insertion, and the ledger comes newest first, so the latest month
  // leads the answer. Refund rows carry negative totals and lower the sum of the month they are
  // stamped with.
  const months = new Map<string, { year: number; month: number; totalNet: number; totalGross: number }>();
  for (const { timestamp, totalNet, totalGross } of ledger(request)) {
    const date = new Date(timestamp);
    const [year, month] = [date.getUTCFullYear(), date.getUTCMonth() + 1];
    const sum = months.get(`${year}-${month}`) ?? { year, month, totalNet: 0, totalGross: 0 };
    months.set(`${year}-${month}`, {
      ...sum,
      totalNet: sum.totalNet + totalNet,
      totalGross: sum.totalGross + totalGross,
    });
  }
  return [...months.values()];
}

const withoutFan = ({ timestamp, type, totalNet, totalGross }: Earning) => ({
  timestamp,
  type,
  totalNet,
  totalGross,
});

const notifications: ApiRoute = ({ creator, query }) => {
  // Ids are compared as BigInt because they may exceed what a Number holds exactly. Unlike the
  // ledger's times, both bounds are exclusive, and 0n for `before` means no upper bound.
  const until = BigInt(query.before || 0);
  const since = BigInt(query.after || 0);
  const wanted = newestFirst(creator.notifications).filter(
    ({ id, type }) =>
      (!until || BigInt(id) < until) && BigInt(id) > since && (!query.type || query.type === String(type)),
  );
  return slice(wanted, query, 50);
};

export const incomeRoutes: Record<string, ApiRoute> = {
  'GET /account/wallets/earnings/monthlystats': byMonth,
  'GET /account/wallets/earnings/stats': (request) => {
    const { creator, query } = request;
    // Asking for 5000 with `earningsPerAnswer` at 1000 gives 1000 entries, as does asking without
    // a limit. The caller has to page on with `offset`.
    const limit = Math.min(Number(query.limit ?? Infinity), creator.earningsPerAnswer);
    return slice(ledger(request), { ...query, limit: String(limit) }).map(withoutFan);
  },
  'GET /account/wallets/earnings/stats/accounts': (request) => slice(ledger(request), request.query, 1000),
  'GET /account/wallets/earnings/monthlystats/accounts': (request) =>
    byMonth(request).map((sum) => ({ ...sum, correlationAccountId: request.query.correlationAccountId })),
  'GET /notifications': notifications,
};

import type { DashboardPayload, DailyRevenueRow, RevenueTypeTotal } from '../../shared/dashboard.ts';
import type { Clock } from '../base/clock.ts';
import type { Reader } from '../store/database.ts';
import { DAILY_STATS_TRANSACTION_ONLY } from '../store/revenue-history.ts';
import type { EventRow, FanRow } from '../store/rows.ts';
import { currentMonthWindow } from './days.ts';
import { revenueGoalForScope } from './goals.ts';
import { type ScopeCreator, idList, scopeCreators } from './scope-creators.ts';
import { dashboardYesterdayHighlights } from './yesterday.ts';

const topFansShown = 8;
const recentEventsShown = 12;

/** The scope filter of the day totals; `@creators` is a JSON list of ids. */
const ofScope = 'creator_id IN (SELECT value FROM json_each(@creators))';
const ofMonth = 'day >= @monthStart AND day < @monthEnd';
const bucketSums = `
  COALESCE(SUM(subscription_cents), 0) AS subscription_cents, COALESCE(SUM(media_cents), 0) AS media_cents,
  COALESCE(SUM(tip_cents), 0) AS tip_cents, COALESCE(SUM(live_cents), 0) AS live_cents,
  COALESCE(SUM(locked_text_cents), 0) AS locked_text_cents, COALESCE(SUM(adjusted_cents), 0) AS adjusted_cents`;

interface Buckets {
  subscription_cents: number;
  media_cents: number;
  tip_cents: number;
  live_cents: number;
  locked_text_cents: number;
  adjusted_cents: number;
}
type CreatorSums = Buckets & { creator_id: number; total_cents: number };

export type Dashboard = (scope: string | number, agencyId: number) => DashboardPayload;
export type SmartLists = (
  scope: string | number,
  agencyId: number,
) => Pick<DashboardPayload, 'smartLists' | 'smartListCounts'>;

/**
 * Every figure of the overview, insights and income screens for one scope, from the database as it stands. It is built
 * after each change, so nothing here reads a table from end to end: sums over fans and events come from running totals.
 */
export function createDashboard(deps: { db: Reader; clock: Clock; smartLists: SmartLists }): Dashboard {
  const { db, clock } = deps;
  return (scope, agencyId) => {
    const creators = scopeCreators(db, scope, agencyId);
    const within = { creators: idList(creators) };
    const month = { ...within, ...currentMonthWindow(clock) };

    const monthSums = creatorSums(db, ofMonth, month);
    const allSums = creatorSums(db, '1 = 1', within);
    const allTimeTotal = totalOfAllTime(db, creators, within);
    return {
      totals: fanTotals(db, clock, within),
      eventTotals: db.all<RevenueTypeTotal>(
        `SELECT type, SUM(amount_cents) AS amount_cents, SUM(event_count) AS count
         FROM event_totals WHERE ${ofScope} GROUP BY type HAVING SUM(event_count) > 0`,
        within,
      ),
      monthlyEventTotals: bucketRows(sumBuckets([...monthSums.values()])),
      monthlyTotal: db.get<{ amount_cents: number; count: number }>(
        `SELECT COALESCE(SUM(total_cents), 0) AS amount_cents, COUNT(*) AS count
         FROM daily_stats WHERE ${ofScope} AND ${ofMonth}`,
        month,
      )!,
      monthlyCreatorRevenue: monthlyCreatorRevenue(db, creators, month),
      monthlyCreatorBreakdown: monthlyBreakdown(db, creators, monthSums, month),
      allTimeCreatorBreakdown: byTotal(
        creators.map((creator) => {
          const sums = allSums.get(creator.id);
          return {
            ...breakdownNames(creator),
            followers_count: creator.followers_count,
            total_cents: Math.max(creator.lifetime_revenue_cents, sums?.total_cents ?? 0),
            ...breakdownBuckets(sums),
          };
        }),
      ),
      allTimeTotal,
      allTimeEventTotals: allTimeEventTotals(db, within, allTimeTotal.amount_cents),
      allTimeFollowersTotal: creators.reduce((sum, { followers_count }) => sum + followers_count, 0),
      allTimeDailyRevenue: allTimeDailyRevenue(db, within),
      topFans: topRows(
        creators,
        topFansShown,
        ({ id }) =>
          db.all<FanRow>('SELECT * FROM fans WHERE creator_id = ? ORDER BY total_spend_cents DESC LIMIT ?', [
            id,
            topFansShown,
          ]),
        (a, b) => b.total_spend_cents - a.total_spend_cents,
      ),
      recentEvents: topRows(
        creators,
        recentEventsShown,
        (creator) =>
          db
            .all<EventRow>(
              `SELECT e.*, f.handle, f.display_name FROM events e LEFT JOIN fans f ON f.id = e.fan_id
               WHERE e.creator_id = ? ORDER BY e.created_at DESC LIMIT ?`,
              [creator.id, recentEventsShown],
            )
            .map((event) => ({ ...event, creator_name: creator.display_name })),
        (a, b) => compareText(b.created_at, a.created_at),
      ),
      dailyRevenue: db.all<DailyRevenueRow>(
        `SELECT day AS date, SUM(total_cents) AS amount_cents, SUM(total_cents) / 100.0 AS amount, ${bucketSums},
                  1 AS count, SUM(total_cents + adjusted_cents) AS row_total
           FROM daily_stats WHERE ${ofScope} AND ${ofMonth} GROUP BY day ORDER BY day`,
        month,
      ),
      revenueGoal: revenueGoalForScope(db, clock, scope, agencyId),
      yesterdayHighlights: dashboardYesterdayHighlights(db, clock, scope, agencyId),
      ...deps.smartLists(scope, agencyId),
    };
  };
}

type Scoped = Record<string, string>;

function fanTotals(db: Reader, clock: Clock, within: Scoped): DashboardPayload['totals'] {
  const weekAgo = new Date(clock.millis() - 7 * 86_400_000).toISOString().slice(0, 19).replace('T', ' ');
  return {
    ...db.get<{ fan_count: number; total_spend_cents: number }>(
      `SELECT COALESCE(SUM(fan_count), 0) AS fan_count, COALESCE(SUM(spend_cents), 0) AS total_spend_cents
       FROM fan_totals WHERE ${ofScope}`,
      within,
    )!,
    new_this_week: db.value<number>(`SELECT COUNT(*) FROM fans WHERE ${ofScope} AND created_at > @weekAgo`, {
      ...within,
      weekAgo,
    })!,
  };
}

function creatorSums(db: Reader, period: string, params: Scoped): Map<number, CreatorSums> {
  const rows = db.all<CreatorSums>(
    `SELECT creator_id, SUM(total_cents) AS total_cents, ${bucketSums}
     FROM daily_stats WHERE ${ofScope} AND ${period} GROUP BY creator_id`,
    params,
  );
  return new Map(rows.map((row) => [row.creator_id, row]));
}

/** The day totals' buckets with the names their sums are shown under, in the order of showing. */
const bucketTypes = [
  ['subscription', 'subscription_cents'],
  ['media', 'media_cents'],
  ['tip', 'tip_cents'],
  ['live', 'live_cents'],
  ['locked_text', 'locked_text_cents'],
  ['other', 'adjusted_cents'],
] as const;

const bucketRows = (sums: Buckets): RevenueTypeTotal[] =>
  bucketTypes
    .map(([type, column]) => ({ type, amount_cents: sums[column], count: 1 }))
    .filter(({ amount_cents }) => amount_cents > 0);

const sumBuckets = (rows: Buckets[]): Buckets =>
  Object.fromEntries(
    bucketTypes.map(([, column]) => [column, rows.reduce((sum, row) => sum + row[column], 0)]),
  ) as unknown as Buckets;

const breakdownNames = (creator: ScopeCreator) => ({
  creator_id: creator.id,
  creator_name: creator.display_name,
  creator_handle: creator.handle,
});

const breakdownBuckets = (sums: Buckets | undefined) => ({
  subscription_cents: sums?.subscription_cents ?? 0,
  media_cents: sums?.media_cents ?? 0,
  media_set_cents: 0,
  tip_cents: sums?.tip_cents ?? 0,
  live_cents: sums?.live_cents ?? 0,
  locked_text_cents: sums?.locked_text_cents ?? 0,
});

/** Highest first; equal ones stay in the creators' order, newest change first. */
const byTotal = <Row extends { total_cents: number }>(rows: Row[]): Row[] =>
  rows.sort((a, b) => b.total_cents - a.total_cents);

function monthlyCreatorRevenue(db: Reader, creators: ScopeCreator[], month: Scoped) {
  const rows = db.all<{ creator_id: number; amount_cents: number; count: number }>(
    `SELECT creator_id, SUM(amount_cents) AS amount_cents, COUNT(*) AS count
     FROM events WHERE ${ofScope} AND created_at >= @monthStart AND created_at < @monthEnd GROUP BY creator_id`,
    month,
  );
  const sums = new Map(rows.map((row) => [row.creator_id, row]));
  return creators
    .map(({ id, display_name }) => ({
      creator_id: id,
      creator_name: display_name,
      amount_cents: sums.get(id)?.amount_cents ?? 0,
      count: sums.get(id)?.count ?? 0,
    }))
    .sort((a, b) => b.amount_cents - a.amount_cents);
}

function monthlyBreakdown(
  db: Reader,
  creators: ScopeCreator[],
  sums: Map<number, CreatorSums>,
  month: Scoped,
) {
  const spreads = new Map(
    db
      .all<{ creator_id: number; spread: number }>(
        `SELECT creator_id, MAX(followers_count) - MIN(followers_count) AS spread
         FROM creator_metrics WHERE ${ofScope} AND ${ofMonth} GROUP BY creator_id`,
        month,
      )
      .map(({ creator_id, spread }) => [creator_id, spread]),
  );
  return byTotal(
    creators.map((creator) => ({
      ...breakdownNames(creator),
      followers_count_all_time: creator.followers_count,
      followers_count: spreads.get(creator.id) ?? 0,
      total_cents: sums.get(creator.id)?.total_cents ?? 0,
      ...breakdownBuckets(sums.get(creator.id)),
    })),
  );
}

/** Fansly's own lifetime figures once there are any, else what the day totals add up to. */
function totalOfAllTime(db: Reader, creators: ScopeCreator[], within: Scoped) {
  const lifetime = creators.reduce((sum, creator) => sum + creator.lifetime_revenue_cents, 0);
  const stats = db.get<{ amount_cents: number; count: number }>(
    `SELECT COALESCE(SUM(total_cents), 0) AS amount_cents, COUNT(DISTINCT creator_id) AS count
     FROM daily_stats WHERE ${ofScope} ${DAILY_STATS_TRANSACTION_ONLY}`,
    within,
  )!;
  return { amount_cents: lifetime || stats.amount_cents, count: Math.max(creators.length, stats.count) };
}

/** The buckets of all time. What Fansly's lifetime figure has beyond them counts as "other". */
function allTimeEventTotals(db: Reader, within: Scoped, total: number): RevenueTypeTotal[] {
  const rows = bucketRows(
    db.get<Buckets>(
      `SELECT ${bucketSums} FROM daily_stats WHERE ${ofScope} ${DAILY_STATS_TRANSACTION_ONLY}`,
      within,
    )!,
  );
  const gap = total - rows.reduce((sum, { amount_cents }) => sum + amount_cents, 0);
  if (gap <= 0) return rows;
  const other = rows.find(({ type }) => type === 'other');
  if (other) other.amount_cents += gap;
  else rows.push({ type: 'other', amount_cents: gap, count: 1 });
  return rows;
}

function allTimeDailyRevenue(db: Reader, within: Scoped): DailyRevenueRow[] {
  const rows = db.all<DailyRevenueRow>(
    `SELECT day AS date, SUM(total_cents) AS amount_cents, SUM(total_cents) / 100.0 AS amount, ${bucketSums},
            COUNT(*) AS count, 0 AS followers_count, 0 AS new_followers
     FROM daily_stats WHERE ${ofScope} ${DAILY_STATS_TRANSACTION_ONLY} GROUP BY day`,
    within,
  );
  const byDay = new Map(rows.map((row) => [row.date, row]));
  const followerDays = db.all<{ day: string; followers_count: number; new_followers: number }>(
    `SELECT day, SUM(followers_count) AS followers_count, SUM(COALESCE(followers_count - earlier, 0)) AS new_followers
     FROM (SELECT day, followers_count,
                  LAG(followers_count) OVER (PARTITION BY creator_id ORDER BY day) AS earlier
           FROM creator_metrics WHERE ${ofScope})
     GROUP BY day`,
    within,
  );
  for (const { day, followers_count, new_followers } of followerDays) {
    const row = byDay.get(day) ?? emptyDay(day);
    byDay.set(day, { ...row, followers_count, new_followers });
  }
  return [...byDay.values()].sort((a, b) => compareText(a.date, b.date));
}

const emptyDay = (date: string): DailyRevenueRow => ({
  date,
  amount_cents: 0,
  amount: 0,
  subscription_cents: 0,
  media_cents: 0,
  tip_cents: 0,
  live_cents: 0,
  locked_text_cents: 0,
  adjusted_cents: 0,
  count: 0,
});

/** The first rows over all creators, from the first few of each, so that an index serves every read. */
function topRows<Row>(
  creators: ScopeCreator[],
  limit: number,
  read: (creator: ScopeCreator) => Row[],
  order: (a: Row, b: Row) => number,
): Row[] {
  return creators.flatMap(read).sort(order).slice(0, limit);
}

const compareText = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0);

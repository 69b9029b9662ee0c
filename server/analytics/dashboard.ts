/*
 * Builds the whole dashboard payload for one scope and agency in a single call, by reading the
 * database and never writing to it. The scope is first resolved to a list of creators, and their
 * ids, as JSON, filter nearly every query. Month figures share one parameter object holding both
 * day and instant bounds. The per-creator sums and the list of all-time days are each read once
 * and then reused by several parts of the payload. Small helpers turn those sums into rows,
 * filling in zeros where a creator or day has no data.
 */
import { instantsOf, monthOf } from '../../shared/calendar.ts';
import type {
  DailyRevenueRow,
  DashboardEvent,
  DashboardFan,
  DashboardPayload,
  RevenueTypeTotal,
} from '../../shared/dashboard.ts';
import type { Scope } from '../auth/scope.ts';
import type { Clock } from '../base/clock.ts';
import { workspaceCalendar } from '../store/calendars.ts';
import type { Reader } from '../store/database.ts';
import { type Bucket, bucketOf } from '../store/revenue-buckets.ts';
import { DAILY_STATS_TRANSACTION_ONLY } from '../store/revenue-history.ts';
import { revenueGoalForScope } from './goals.ts';
import { type ScopeCreator, idList, scopeCreators } from './scope-creators.ts';
import { dashboardYesterdayHighlights } from './yesterday.ts';

/**
 * Both limits count rows over the whole scope. They also cap how many candidates topRows takes
 * from each creator.
 */
const topFansShown = 8;
const recentEventsShown = 12;

/** The scope filter of the day totals; `@creators` is a JSON list of ids. */
const ofScope = 'creator_id IN (SELECT value FROM json_each(@creators))';
/**
 * Half-open, so monthEnd itself is excluded and no day can fall into two months.
 */
const ofMonth = 'day >= @monthStart AND day < @monthEnd';
/**
 * SUM gives NULL when it has nothing to add, so each column is coalesced to 0. The aliases repeat
 * the column names because the result rows are read by those names.
 */
const bucketSums = `
  COALESCE(SUM(subscription_cents), 0) AS subscription_cents, COALESCE(SUM(media_cents), 0) AS media_cents,
  COALESCE(SUM(tip_cents), 0) AS tip_cents, COALESCE(SUM(live_cents), 0) AS live_cents,
  COALESCE(SUM(locked_text_cents), 0) AS locked_text_cents, COALESCE(SUM(adjusted_cents), 0) AS adjusted_cents`;

/**
 * The keys are the column names that bucketSums selects. The compiler can't check the SQL text, so
 * a bucket missing there arrives as undefined and turns the sums in sumBuckets into NaN.
 */
type Buckets = Record<Bucket, number>;
type CreatorSums = Buckets & { creator_id: number; total_cents: number };

export type Dashboard = (scope: Scope, agencyId: number) => DashboardPayload;
/**
 * Handed in from outside and spread into the payload last, with the same scope and agency as the
 * rest.
 */
export type SmartLists = (
  scope: Scope,
  agencyId: number,
) => Pick<DashboardPayload, 'smartLists' | 'smartListCounts'>;

/**
 * Every figure of the overview, insights and income screens for one scope, from the database as it stands. It is built
 * after each change, so nothing here reads a table from end to end: sums over fans and events come from running totals.
 */
export function createDashboard(deps: { db: Reader; clock: Clock; smartLists: SmartLists }): Dashboard {
  // Nothing is read here. The returned function queries the database and the clock afresh on each
  // call.
  const { db, clock } = deps;
  return (scope, agencyId) => {
    const creators = scopeCreators(db, scope, agencyId);
    // With no creators in scope the id list is empty, the IN filter matches nothing and the sums
    // come out as 0.
    const within = { creators: idList(creators) };
    const calendar = workspaceCalendar(db, agencyId);
    // The current month follows the workspace's calendar, so near midnight it can differ from the
    // month in UTC.
    const { monthStart, monthEnd } = monthOf(calendar.dayOf(clock.millis()));
    // Carries two kinds of bounds: monthStart and monthEnd for tables keyed by day, and the start
    // and end that monthlyCreatorRevenue compares with the created_at of events.
    const month = { ...within, monthStart, monthEnd, ...instantsOf(calendar, monthStart, monthEnd) };

    const monthSums = creatorSums(db, ofMonth, month);
    // The condition that is always true fills the period slot, so the same query covers all days.
    const allSums = creatorSums(db, '1 = 1', within);
    // Read once for three uses: the all-time total, the all-time buckets and the daily series.
    // That keeps them based on the same rows.
    const days = transactionDays(db, within);
    const allTimeTotal = totalOfAllTime(creators, days);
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
          // Undefined for a creator without day totals. The larger of the lifetime figure and the
          // days' sum is shown: a lifetime of 50000 cents against 62000 from the days gives 62000.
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
      allTimeEventTotals: allTimeEventTotals(days, allTimeTotal.amount_cents),
      allTimeFollowersTotal: creators.reduce((sum, { followers_count }) => sum + followers_count, 0),
      allTimeDailyRevenue: withFollowers(db, within, days),
      topFans: topRows<DashboardFan>(db, creators, topFansShown, {
        first:
          'SELECT id, total_spend_cents AS rank FROM fans WHERE creator_id = ? ORDER BY rank DESC LIMIT ?',
        whole: 'SELECT * FROM fans WHERE id = ?',
      }),
      recentEvents: topRows<DashboardEvent>(db, creators, recentEventsShown, {
        first: 'SELECT id, created_at AS rank FROM events WHERE creator_id = ? ORDER BY rank DESC LIMIT ?',
        whole: `SELECT e.*, f.handle, f.display_name, c.display_name AS creator_name
                FROM events e JOIN creators c ON c.id = e.creator_id LEFT JOIN fans f ON f.id = e.fan_id
                WHERE e.id = ?`,
      }),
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

/**
 * Named SQL parameters, all of them text.
 */
type Scoped = Record<string, string>;

function fanTotals(db: Reader, clock: Clock, within: Scoped): DashboardPayload['totals'] {
  // A rolling seven days back from now, not a calendar week. The instant is cut to seconds and its
  // T becomes a space, because created_at is compared as text and a space sorts before a T.
  const weekAgo = new Date(clock.millis() - 7 * 86_400_000).toISOString().slice(0, 19).replace('T', ' ');
  // An aggregate without GROUP BY returns one row even when nothing matches, which is why the
  // results can be asserted as present.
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

/**
 * The period is pasted into the SQL text, so pass only constant fragments such as ofMonth. Values
 * belong in params.
 */
function creatorSums(db: Reader, period: string, params: Scoped): Map<number, CreatorSums> {
  const rows = db.all<CreatorSums>(
    `SELECT creator_id, SUM(total_cents) AS total_cents, ${bucketSums}
     FROM daily_stats WHERE ${ofScope} AND ${period} GROUP BY creator_id`,
    params,
  );
  // Creators without a matching day have no entry, so callers must supply the zeros.
  return new Map(rows.map((row) => [row.creator_id, row]));
}

/**
 * Gives one row per revenue type, its amount taken from the column that bucketOf names. Types
 * whose sum is zero or negative are dropped, and count is a fixed 1, not a number of sales.
 */
const bucketRows = (sums: Buckets): RevenueTypeTotal[] =>
  Object.entries(bucketOf)
    .map(([type, column]) => ({ type, amount_cents: sums[column], count: 1 }))
    .filter(({ amount_cents }) => amount_cents > 0);

/**
 * Adds column by column starting from 0, so an empty list still yields every bucket as 0.
 */
const sumBuckets = (rows: Buckets[]): Buckets =>
  Object.fromEntries(
    Object.values(bucketOf).map((column) => [column, rows.reduce((sum, row) => sum + row[column], 0)]),
  ) as unknown as Buckets;

const breakdownNames = (creator: ScopeCreator) => ({
  creator_id: creator.id,
  creator_name: creator.display_name,
  creator_handle: creator.handle,
});

/**
 * Missing sums become zeros. adjusted_cents is not passed on, so these fields need not add up to
 * the total_cents shown beside them.
 */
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

/**
 * Sums single events, not day totals, so its window is in instants and count is the real number of
 * events. Creators without events stay in the list with 0.
 */
function monthlyCreatorRevenue(db: Reader, creators: ScopeCreator[], month: Scoped) {
  const rows = db.all<{ creator_id: number; amount_cents: number; count: number }>(
    `SELECT creator_id, SUM(amount_cents) AS amount_cents, COUNT(*) AS count
     FROM events WHERE ${ofScope} AND created_at >= @start AND created_at < @end GROUP BY creator_id`,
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
  // The spread is the highest follower reading of the month minus the lowest: 1000, 1040 and 1010
  // give 40. It is never negative, and a single reading gives 0.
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

/**
 * Every day with revenue. Month totals that their own days supersede are left out. Fansly tells a day's income without
 * its sales, so their number is known only where the sales seen here reach each creator's amount.
 */
const transactionDays = (db: Reader, within: Scoped): DailyRevenueRow[] =>
  db.all<DailyRevenueRow>(
    `SELECT day AS date, SUM(total_cents) AS amount_cents, SUM(total_cents) / 100.0 AS amount, ${bucketSums},
            COUNT(*) AS count, 0 AS followers_count, 0 AS new_followers,
            IIF(MIN(total_cents <= COALESCE(sold_cents, 0)), COALESCE(SUM(sales), 0), NULL) AS sales
     FROM daily_stats
     LEFT JOIN (SELECT creator_id AS seller, day AS sold_on, currency AS sold_in, sales, amount_cents AS sold_cents
                FROM sale_days) ON seller = creator_id AND sold_on = day AND sold_in = currency
     WHERE ${ofScope} ${DAILY_STATS_TRANSACTION_ONLY} GROUP BY day`,
    within,
  );

/** Fansly's own lifetime figures once there are any, else what the days add up to. */
function totalOfAllTime(creators: ScopeCreator[], days: DailyRevenueRow[]) {
  // A sum of 0 is falsy, which is what makes the fallback to the days work. The count returned is
  // that of creators, not of days or sales.
  const lifetime = creators.reduce((sum, creator) => sum + creator.lifetime_revenue_cents, 0);
  return {
    amount_cents: lifetime || days.reduce((sum, { amount_cents }) => sum + amount_cents, 0),
    count: creators.length,
  };
}

/** The buckets of all time. What Fansly's lifetime figure has beyond them counts as "other". */
function allTimeEventTotals(days: DailyRevenueRow[], total: number): RevenueTypeTotal[] {
  // These rows are new objects, so changing one below leaves the days untouched.
  const rows = bucketRows(sumBuckets(days));
  // With a total of 10000 and buckets of 7000 and 2000, the gap is 1000 and goes to "other".
  const gap = total - rows.reduce((sum, { amount_cents }) => sum + amount_cents, 0);
  if (gap <= 0) return rows;
  // bucketRows leaves out a type without a positive sum, so the row may have to be added.
  const other = rows.find(({ type }) => type === 'other');
  if (other) other.amount_cents += gap;
  else rows.push({ type: 'other', amount_cents: gap, count: 1 });
  return rows;
}

/** The days with their follower figures; a day may have only those. */
function withFollowers(db: Reader, within: Scoped, days: DailyRevenueRow[]): DailyRevenueRow[] {
  const byDay = new Map(days.map((row) => [row.date, row]));
  // LAG fetches the same creator's previous reading, however many days back it is. Readings of
  // 500, 520 and 510 give 0, 20 and -10 new followers: the first has nothing before it and counts
  // as 0, not as 500 gained.
  const followerDays = db.all<{ day: string; followers_count: number; new_followers: number }>(
    `SELECT day, SUM(followers_count) AS followers_count, SUM(COALESCE(followers_count - earlier, 0)) AS new_followers
     FROM (SELECT day, followers_count,
                  LAG(followers_count) OVER (PARTITION BY creator_id ORDER BY day) AS earlier
           FROM creator_metrics WHERE ${ofScope})
     GROUP BY day`,
    within,
  );
  for (const { day, followers_count, new_followers } of followerDays) {
    // Puts a copy in the map, whose follower figures replace the zeros set by transactionDays. The
    // rows in days stay as they were.
    byDay.set(day, { ...(byDay.get(day) ?? emptyDay(day)), followers_count, new_followers });
  }
  // Days that have only follower figures were appended at the end of the map, so the order has to
  // be made here.
  return [...byDay.values()].sort((a, b) => compare(a.date, b.date));
}

/**
 * Here sales is 0, meaning none, while transactionDays uses null for a number that isn't known.
 * The caller adds the follower fields.
 */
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
  sales: 0,
});

/**
 * The highest rows over all creators. An index gives the first few of each creator, and only those that make it are
 * read whole.
 */
function topRows<Row>(
  db: Reader,
  creators: ScopeCreator[],
  limit: number,
  queries: { first: string; whole: string },
): Row[] {
  // Taking the limit from each creator is enough, since a row below its own creator's first eight
  // can't be among the first eight overall. Three creators yield at most 24 short rows, of which 8
  // are read whole. The first query must take the creator and the limit in that order and name its
  // columns id and rank.
  return creators
    .flatMap(({ id }) => db.all<{ id: number; rank: string | number }>(queries.first, [id, limit]))
    .sort((a, b) => compare(b.rank, a.rank))
    .slice(0, limit)
    .map(({ id }) => db.get<Row>(queries.whole, [id])!);
}

/**
 * Ranks can be numbers or text, and subtracting text would give NaN. Equal values return 0, so a
 * stable sort keeps their order.
 */
const compare = <T extends string | number>(a: T, b: T): number => (a < b ? -1 : a > b ? 1 : 0);

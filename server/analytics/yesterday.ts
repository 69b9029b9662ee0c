/*
 * Computes yesterday's figures for an agency: the full report behind a route, and shorter
 * highlights that can be narrowed to one creator. Both turn the clock into a day of the
 * workspace's calendar and hold to it throughout. Money by creator and category comes from
 * `daily_stats`, matched by day; the best fan and the unanswered conversations come from rows
 * stamped with an instant, so the same day is also turned into bounds. Amounts are US cents, and
 * other currencies are left out.
 */
import type { RequestHandler } from 'express';
import { addDays, type Calendar, instantsOf } from '../../shared/calendar.ts';
import type { ChatPartner, Earner, YesterdayHighlights, YesterdayReport } from '../../shared/dashboard.ts';
import { signedIn } from '../auth/context.ts';
import type { Scope } from '../auth/scope.ts';
import type { Clock } from '../base/clock.ts';
import { toNullableInt } from '../base/values.ts';
import { workspaceCalendar } from '../store/calendars.ts';
import type { Reader, Writer } from '../store/database.ts';
import { type ScopeCreator, idList, scopeCreators } from './scope-creators.ts';

/** The once-a-day report of yesterday: offered to each owner once, and readable all day. */
export function createYesterdayReportRoute(deps: { db: Writer; clock: Clock }): RequestHandler {
  const { db, clock } = deps;
  return (request, response) => {
    const { user, agency } = signedIn(request);
    const report = yesterdayReportForAgency(db, clock, agency.id);
    // The report is built first, so an error in it doesn't use up the offer. `changes` is 1 when
    // the row goes in and 0 when it is ignored as a duplicate.
    const { changes } = db.run(
      'INSERT OR IGNORE INTO user_daily_reports (user_id, agency_id, report_day, shown_at) VALUES (?, ?, ?, ?)',
      [user.id, agency.id, report.reportDay, clock.now()],
    );
    response.json({ shouldShow: changes === 1, report });
  };
}

/**
 * Steps back on the calendar and not by 24 hours: at 00:30 after a 23-hour day, 24 hours earlier
 * would be 23:30 two days before.
 */
const yesterdayOf = (calendar: Calendar, clock: Clock) => addDays(calendar.dayOf(clock.millis()), -1);

/**
 * The second instant opens the next day. The queries leave it out, so a row stamped at midnight
 * belongs to one day alone.
 */
const boundsOf = (calendar: Calendar, day: string) => instantsOf(calendar, day, addDays(day, 1));

/** Yesterday's best-earning creator and best-spending fan of a scope, in US dollars. */
export function dashboardYesterdayHighlights(
  db: Reader,
  clock: Clock,
  scope: Scope,
  agencyId: number,
): YesterdayHighlights {
  const calendar = workspaceCalendar(db, agencyId);
  const day = yesterdayOf(calendar, clock);
  const creatorId = toNullableInt(scope);
  // A creator whom refunds brought below 0 arrives here as 0 and can't win. The id settles ties,
  // whatever order the list came in.
  const [topCreator] = earnersOfDay(db, scopeCreators(db, scope, agencyId), day)
    .filter(({ total_cents }) => total_cents > 0)
    .sort((a, b) => b.total_cents - a.total_cents || a.id - b.id);
  return {
    day,
    topCreator: topCreator ?? null,
    topFan: topFanOfDay(db, agencyId, creatorId, boundsOf(calendar, day)),
  };
}

function earnersOfDay(db: Reader, creators: ScopeCreator[], day: string): Earner[] {
  const sums = new Map(
    db
      .all<{ creator_id: number; total_cents: number }>(
        `SELECT creator_id, MAX(0, SUM(total_cents)) AS total_cents FROM daily_stats
         WHERE creator_id IN (SELECT value FROM json_each(?)) AND day = ? AND currency = 'USD' GROUP BY creator_id`,
        [idList(creators), day],
      )
      .map((row) => [row.creator_id, row.total_cents]),
  );
  // Walks the given list and not the query's rows, since `GROUP BY` promises no order and the
  // report settles ties by the list's order. The filter drops creators without a dollar row that
  // day and makes `sums.get(id)!` hold.
  return creators
    .filter(({ id }) => sums.has(id))
    .map(({ id, display_name, handle, avatar_url }) => ({
      id,
      display_name,
      handle,
      avatar_url,
      total_cents: sums.get(id)!,
    }));
}

/** A paused creator's fans count too: their money came in all the same. */
const topFanOfDay = (
  db: Reader,
  agencyId: number,
  creatorId: number | null,
  bounds: { start: string; end: string },
): (Earner & ChatPartner) | null =>
  db.get<Earner & ChatPartner>(
    `SELECT f.id, f.display_name, f.handle, f.avatar_url, top.total_cents, f.creator_id, f.platform_fan_id,
       f.platform_group_id
     FROM (SELECT fan_id, SUM(amount_cents) AS total_cents FROM revenue_events
           WHERE creator_id IN (SELECT id FROM creators WHERE agency_id = @agencyId AND (@creatorId IS NULL OR id = @creatorId))
             AND created_at >= @start AND created_at < @end AND currency = 'USD' AND fan_id IS NOT NULL
           GROUP BY fan_id HAVING SUM(amount_cents) > 0 ORDER BY total_cents DESC, fan_id LIMIT 1) top
     JOIN fans f ON f.id = top.fan_id`,
    { agencyId, creatorId, ...bounds },
  ) ?? null;

type DayTotals = Omit<YesterdayReport['totals'], 'previousCents' | 'changePercent'>;

function yesterdayReportForAgency(db: Reader, clock: Clock, agencyId: number): YesterdayReport {
  const calendar = workspaceCalendar(db, agencyId);
  const reportDay = yesterdayOf(calendar, clock);
  const bounds = boundsOf(calendar, reportDay);
  const comparisonDay = addDays(reportDay, -1);
  // Paused creators are missing from these ids, and so from totals, followers and top creator; the
  // fan and conversation queries go by agency and include them.
  const creators = scopeCreators(db, 'all', agencyId);
  const ids = idList(creators);
  const day = totalsOfDay(db, ids, reportDay);
  const before = totalsOfDay(db, ids, comparisonDay);

  // The creators come newest change first, and a stable sort keeps that order among equals.
  const [topCreator] = earnersOfDay(db, creators, reportDay).sort((a, b) => b.total_cents - a.total_cents);
  // Both ends count, so each window has seven days and they don't overlap: for 10 June, 4 to 10
  // June against 28 May to 3 June.
  const week = totalsOfDays(db, ids, addDays(reportDay, -6), reportDay).totalCents;
  const weekBefore = totalsOfDays(db, ids, addDays(reportDay, -13), addDays(reportDay, -7)).totalCents;
  // Divides by seven even when some days have no rows. A week of 70,000 cents gives 10,000 a day
  // and a forecast of 9,500 to 11,000.
  const dailyAverageCents = Math.round(week / 7);
  // With nothing the day before, the day's change falls back to 100 if money came in and 0 if not,
  // while the seven-day change stays null.
  return {
    reportDay,
    comparisonDay,
    currency: 'USD',
    totals: {
      ...day,
      previousCents: before.totalCents,
      changePercent:
        roundedChangePercent(day.totalCents, before.totalCents) ?? (day.totalCents > 0 ? 100 : 0),
    },
    topCreator: topCreator ?? null,
    topFan: topFanOfDay(db, agencyId, null, bounds),
    needsAttention: waitingConversations(db, agencyId, bounds),
    rolling7: {
      totalCents: week,
      previousCents: weekBefore,
      dailyAverageCents,
      changePercent: roundedChangePercent(week, weekBefore),
    },
    followers: followerState(db, ids),
    leadingCategory: leadingCategory(day, before),
    forecast: {
      lowCents: Math.round((dailyAverageCents * 95) / 100),
      highCents: Math.round((dailyAverageCents * 110) / 100),
      basis: 'rolling_7_day_average',
    },
    hasSyncedData: day.totalCents > 0 || before.totalCents > 0,
  };
}

/**
 * An aggregate without `GROUP BY` returns one row even when nothing matches, which is why `!`
 * holds; `COALESCE` turns its nulls into 0. Both end days are included.
 */
const totalsOfDays = (db: Reader, creators: string, from: string, to: string): DayTotals =>
  db.get<DayTotals>(
    `SELECT COALESCE(SUM(total_cents), 0) AS totalCents, COALESCE(SUM(subscription_cents), 0) AS subscriptionCents,
            COALESCE(SUM(media_cents), 0) AS mediaCents, COALESCE(SUM(tip_cents), 0) AS tipCents,
            COALESCE(SUM(live_cents), 0) AS liveCents, COALESCE(SUM(locked_text_cents), 0) AS lockedTextCents
     FROM daily_stats
     WHERE creator_id IN (SELECT value FROM json_each(?)) AND day >= ? AND day <= ? AND currency = 'USD'`,
    [creators, from, to],
  )!;

/** Refunds may take more from a day than it had. By itself it then shows nothing, but in sums it keeps its sign. */
function totalsOfDay(db: Reader, creators: string, day: string): DayTotals {
  // Each figure is raised to 0 by itself, so categories needn't add up to the total: media 500,
  // tips -200 and total 300 become 500, 0 and 300.
  const totals = Object.entries(totalsOfDays(db, creators, day, day));
  return Object.fromEntries(totals.map(([name, cents]) => [name, Math.max(0, cents)])) as DayTotals;
}

/** The change in percent with one decimal; null when there is nothing to compare with. */
const roundedChangePercent = (now: number, before: number): number | null =>
  before > 0 ? Math.round(((now - before) / before) * 1000) / 10 : null;

/** Fans who wrote that day and have had no answer since. */
const waitingConversations = (db: Reader, agencyId: number, bounds: { start: string; end: string }): number =>
  db.value<number>(
    `SELECT COUNT(DISTINCT m.fan_id) FROM creators c JOIN messages m ON m.creator_id = c.id
     WHERE c.agency_id = @agencyId AND m.direction = 'inbound' AND m.fan_id IS NOT NULL
       AND m.created_at >= @start AND m.created_at < @end
       AND NOT EXISTS (SELECT 1 FROM messages answer
                       WHERE answer.creator_id = m.creator_id AND answer.fan_id = m.fan_id
                         AND answer.direction = 'outbound' AND answer.created_at > m.created_at)`,
    { agencyId, ...bounds },
  )!;

/**
 * The row with no later day is a creator's newest capture; that filter sits outside because
 * `WHERE` can't use its own query's window functions. The capture before may be days older: 100 on
 * Monday and 130 on Thursday is a change of 30.
 */
function followerState(db: Reader, creators: string): YesterdayReport['followers'] {
  const latest = db.all<{ day: string; followers_count: number; earlier: number | null }>(
    `SELECT day, followers_count, earlier FROM (
       SELECT day, followers_count, LAG(followers_count) OVER by_day AS earlier,
              LEAD(day) OVER by_day AS later
       FROM creator_metrics WHERE creator_id IN (SELECT value FROM json_each(?))
       WINDOW by_day AS (PARTITION BY creator_id ORDER BY day))
     WHERE later IS NULL ORDER BY day`,
    [creators],
  );
  // A creator captured once counts in the total but not in the change, or the whole following
  // would look like growth. One such creator makes `isBaseline` true; with no captures it is
  // false.
  const comparable = latest.filter(({ earlier }) => earlier !== null);
  return {
    total: latest.reduce((sum, { followers_count }) => sum + followers_count, 0),
    change: comparable.reduce((sum, { followers_count, earlier }) => sum + followers_count - earlier!, 0),
    capturedDay: latest.at(-1)?.day ?? null,
    oldestCaptureDay: latest[0]?.day ?? null,
    capturedCreators: latest.length,
    comparableCreators: comparable.length,
    isBaseline: comparable.length < latest.length,
  };
}

/**
 * Ranks by the day's amount alone; the earlier amount just rides along. The sort is stable, so
 * ties go to the first in the list, and a day with no income yields `media` with 0.
 */
function leadingCategory(day: DayTotals, before: DayTotals): YesterdayReport['leadingCategory'] {
  const categories = [
    ['media', 'mediaCents'],
    ['subscription', 'subscriptionCents'],
    ['tip', 'tipCents'],
    ['locked_text', 'lockedTextCents'],
    ['live', 'liveCents'],
  ] as const;
  return categories
    .map(([key, field]) => ({ key, amountCents: day[field], previousCents: before[field] }))
    .sort((a, b) => b.amountCents - a.amountCents)[0]!;
}

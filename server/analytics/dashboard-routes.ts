/*
 * Answers three reads about earnings: the dashboard of a scope, one month of its ledger, and a
 * comparison of ledger and dashboard. Days and months follow the workspace's calendar and not the
 * server's clock zone. Month ends are exclusive in the queries. Creator ids are handed to SQL as
 * one list that `json_each` unfolds, so the statements don't change with the size of the scope.
 */
import type { Request, Response } from 'express';
import { signedIn } from '../auth/context.ts';
import { type AccessScope, requestedScope } from '../auth/scope.ts';
import { instantsOf, monthOf } from '../../shared/calendar.ts';
import type { Clock } from '../base/clock.ts';
import { queryText } from '../base/list-page.ts';
import { toNullableInt } from '../base/values.ts';
import { workspaceCalendar } from '../store/calendars.ts';
import type { Reader } from '../store/database.ts';
import type { Dashboard } from './dashboard.ts';
import { idList, scopeCreators } from './scope-creators.ts';

/** The figures of a scope, one month of its ledger, and a check of the two against each other for support. */
export function createDashboardRoutes(deps: {
  db: Reader;
  clock: Clock;
  scope: AccessScope;
  dashboard: Dashboard;
  defaultAgency: { id: number };
}) {
  const { db, clock, dashboard } = deps;

  // The constants at the end of the module are read only while a request is handled, when the
  // module has long been evaluated, so it does no harm that they are declared further down.
  return { show, history, verifyOverview };

  function show(request: Request, response: Response): void {
    response.json(dashboard(requestedScope(deps.scope, request), signedIn(request).agency.id));
  }

  function history(request: Request, response: Response): void {
    const scope = requestedScope(deps.scope, request);
    const calendar = workspaceCalendar(db, signedIn(request).agency.id);
    // Today in the workspace's calendar, used where the query gives no usable year or month.
    // Around midnight at the turn of a month it can differ from the UTC date.
    const [thisYear, thisMonth] = calendar.dayOf(clock.millis()).split('-').map(Number);
    // Year 0 counts as missing because of `||`, while month 0 survives `??` and is raised to 1. So
    // year=1999&month=0 gives January 2000, and month=13 gives December of this year. The cap of
    // 9999 keeps the year at the four digits that day strings need to compare correctly as text.
    const year = Math.min(9999, Math.max(2000, wholeNumber(request.query.year) || thisYear!));
    const month = Math.min(12, Math.max(1, wholeNumber(request.query.month) ?? thisMonth!));
    // Any day of the month would do; the first always exists. For 2025-12 the window runs from
    // 2025-12-01 up to, but not including, 2026-01-01.
    const { monthStart, monthEnd } = monthOf(`${year}-${String(month).padStart(2, '0')}-01`);
    // Daily stats are compared by calendar day, revenue events by instant, so the month needs both
    // kinds of bounds. In Stockholm, March 2026 starts at 2026-02-28T23:00Z, and a sale at 23:30Z
    // that evening belongs to March.
    const params = {
      creators: idList(scopeCreators(db, scope, signedIn(request).agency.id)),
      monthStart,
      monthEnd,
      ...instantsOf(calendar, monthStart, monthEnd),
    };
    // Reports above 4000 characters lose their picture fields. The `json_valid` test has to stay
    // in front of `json_remove`, which raises an error on malformed JSON and would fail the whole
    // query; such text is returned as stored.
    response.json({
      monthStart,
      monthEnd,
      creatorId: scope === 'all' ? scope : Number(scope),
      dailyStats: db.all(
        `SELECT day, creator_id, currency, total_cents, subscription_cents, media_cents, tip_cents, live_cents,
                locked_text_cents, adjusted_cents, updated_at
         FROM daily_stats WHERE creator_id IN (SELECT value FROM json_each(@creators))
           AND day >= @monthStart AND day < @monthEnd ORDER BY day`,
        params,
      ),
      revenueEvents: db.all(
        `SELECT id, creator_id, fan_id, event_type AS eventType, amount_cents, currency, source_hash,
                ${reportWithoutPictures} AS raw_payload, created_at
         FROM revenue_events WHERE creator_id IN (SELECT value FROM json_each(@creators))
           AND created_at >= @start AND created_at < @end ORDER BY created_at`,
        params,
      ),
    });
  }

  function verifyOverview(request: Request, response: Response): void {
    const agencyId = toNullableInt(request.query.agencyId) ?? deps.defaultAgency.id;
    const creatorId = toNullableInt(request.query.creatorId);
    const scope = String(creatorId ?? 'all');
    // The ledger's side of the comparison: this month's rows for the same scope that the
    // dashboards below are asked for.
    const rows = db.all<{ day: string; creator_id: number; total_cents: number }>(
      `SELECT day, creator_id, total_cents FROM daily_stats
       WHERE creator_id IN (SELECT value FROM json_each(@creators)) AND day >= @monthStart AND day < @monthEnd
       ORDER BY day, creator_id`,
      {
        creators: idList(scopeCreators(db, scope, agencyId)),
        ...monthOf(workspaceCalendar(db, agencyId).dayOf(clock.millis())),
      },
    );
    const all = dashboard('all', agencyId);
    // Without a creator there is no second dashboard, and the scoped totals in the response are
    // null.
    const scoped = creatorId === null ? null : dashboard(scope, agencyId);
    // A day that the chart doesn't list counts as 0 cents.
    const charted = ({ dailyRevenue }: ReturnType<Dashboard>) =>
      dailyRevenue.find(({ date }) => date === checkedDay)?.amount_cents ?? 0;
    const chartAllCents = charted(all);
    const chartScopedCents = scoped ? charted(scoped) : 0;
    response.json({
      ok: true,
      agencyId,
      creatorId: creatorId ?? 'all',
      inactiveStatsPurgedOnBoot: true,
      monthlyTotalAll: all.monthlyTotal,
      monthlyTotalScoped: scoped?.monthlyTotal ?? null,
      allTimeTotalAll: all.allTimeTotal,
      allTimeTotalScoped: scoped?.allTimeTotal ?? null,
      allTimeDailyRowsAll: all.allTimeDailyRevenue.length,
      historyRowCount: rows.length,
      historyCreatorIds: [...new Set(rows.map((row) => row.creator_id))],
      jun3: {
        historySumCents: rows.reduce((sum, row) => sum + (row.day === checkedDay ? row.total_cents : 0), 0),
        chartAllCents,
        chartScopedCents,
        chartsMatch: chartAllCents === chartScopedCents,
      },
    });
  }
}

/** The one day that the check looks at. */
const checkedDay = '2026-06-03';

/** A number of the query without its fraction, null when it is none. */
function wholeNumber(value: unknown): number | null {
  // `Number('')` would be 0, so empty text is turned into NaN and ends as null, which lets the
  // caller fall back. The text '0' is not empty and stays 0; '3.9' becomes 3 and 'x' becomes null.
  const number = Number(queryText(value) || NaN);
  return Number.isFinite(number) ? Math.trunc(number) : null;
}

/** What was reported of a sale. The pictures of the media that were sold would make megabytes of a month's sales. */
const reportWithoutPictures = `CASE WHEN LENGTH(raw_payload) > 4000 AND json_valid(raw_payload)
  THEN json_remove(raw_payload, '$.mediaItems', '$.mediaThumbnailUrl') ELSE raw_payload END`;

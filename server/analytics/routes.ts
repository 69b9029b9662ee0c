/*
 * Wires the analytics handlers to their paths, each row naming a method, a path, the guards and,
 * last, the handler. `requireAuth` stands before `requireOwner` because it alone tells an
 * unreachable cloud (503) from a missing session (401) and checks that the agency still exists.
 * The internal route goes by a token instead of a sign-in.
 */
import type { Route, RouteDeps } from '../auth/route.ts';
import { createDashboardRoutes } from './dashboard-routes.ts';
import type { Dashboard } from './dashboard.ts';
import { createRevenueGoalRoutes } from './goals.ts';
import { createYesterdayReportRoute } from './yesterday.ts';

export { createDashboard } from './dashboard.ts';

/** The figures of a scope, its goals and reports. */
export function analyticsRoutes(deps: RouteDeps & { dashboard: Dashboard }): Route[] {
  const dashboard = createDashboardRoutes(deps);
  const revenueGoals = createRevenueGoalRoutes(deps);
  const yesterdayReport = createYesterdayReportRoute(deps);

  const { requireAuth, requireOwner, requireInternal } = deps.guards;
  return [
    ['GET', '/api/dashboard', requireAuth, dashboard.show],
    ['GET', '/api/dashboard/yesterday-report', requireAuth, requireOwner, yesterdayReport],
    ['GET', '/api/revenue/history', requireAuth, dashboard.history],
    ['GET', '/api/internal/verify-overview', requireInternal, dashboard.verifyOverview],
    ['POST', '/api/revenue-goals', requireAuth, requireOwner, revenueGoals.save],
    ['DELETE', '/api/revenue-goals', requireAuth, requireOwner, revenueGoals.remove],
  ];
}

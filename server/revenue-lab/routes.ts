import type { Route, RouteDeps } from '../auth/route.ts';
import { createReportRoute } from './report-route.ts';
import { createScanStateRoute } from './scan-state.ts';

/** Which priced messages sell, by verified purchases alone, and how far their history has been read. */
export function revenueLabRoutes(deps: RouteDeps): Route[] {
  const report = createReportRoute(deps);
  const scanState = createScanStateRoute(deps);

  const { requireAuth, requireInternal } = deps.guards;
  return [
    ['GET', '/api/revenue-lab', requireAuth, report],
    ['POST', '/api/internal/revenue-lab/scan-state', requireInternal, scanState],
  ];
}

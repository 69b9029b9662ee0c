import type { Route, RouteDeps } from '../auth/route.ts';
import { createScanStateRoute } from './scan-state.ts';

/** What sells, read from priced offers and verified purchases. */
export function revenueLabRoutes(deps: RouteDeps): Route[] {
  const scanState = createScanStateRoute(deps);

  const { requireInternal } = deps.guards;
  return [['POST', '/api/internal/revenue-lab/scan-state', requireInternal, scanState]];
}

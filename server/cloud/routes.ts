/*
 * Pairs paths about the cloud copy with handlers taken from the cloud object and names the guard
 * for them: requireAuth for the health path, requireInternal for the others. It also re-exports
 * two factories.
 */
import type { Guards, Route } from '../auth/route.ts';
import type { Cloud } from './cloud.ts';

export { createCloudAccountClient } from './account-service/client.ts';
export { createCloud } from './cloud.ts';

/** The workspace's copies outside this process. */
export function cloudRoutes(
  { copies, sessionAccess }: Cloud,
  { requireAuth, requireInternal }: Guards,
): Route[] {
  return [
    ['GET', '/api/cloud-health', requireAuth, copies.health],
    ['GET', '/api/cloud/status', requireInternal, copies.status],
    ['POST', '/api/cloud/sync', requireInternal, copies.sync],
    ['GET', '/api/internal/session-access', requireInternal, sessionAccess.tell],
  ];
}

import type { Express, RequestHandler } from 'express';
import type { createGuards } from '../auth/guards.ts';
import type { createRateLimits } from '../auth/rate-limit.ts';
import type { Handlers } from './handlers.ts';
import { deleteAgencyPath } from './pipeline.ts';

type Guards = ReturnType<typeof createGuards> & ReturnType<typeof createRateLimits>;
type Route = [method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE', path: string, ...chain: RequestHandler[]];

/** Every route of the service, its guards in order, then its handler. */
const routeTable = (
  on: Handlers,
  { requireAuth, requireOwner, requireInternal, resetRequestRateLimit, tokenAttemptRateLimit }: Guards,
): Route[] => [
  ['GET', '/api/health', on.health],
  ['GET', '/api/internal/verify-overview', requireInternal, on.dashboard.verifyOverview],
  ['GET', '/api/internal/creators', requireInternal, on.creatorConnections.syncList],
  ['POST', '/api/internal/creators/:id/connection', requireInternal, on.creatorConnections.confirm],
  ['POST', '/api/auth/password-reset/request', resetRequestRateLimit, on.passwordReset.request],
  ['POST', '/api/auth/password-reset/confirm', tokenAttemptRateLimit, on.passwordReset.confirm],
  ['PATCH', '/api/auth/profile', requireAuth, on.profile.update],
  ['PATCH', '/api/auth/language', requireAuth, on.profile.setLanguage],
  ['GET', '/api/privacy/export', requireAuth, requireOwner, on.privacy.exportData],
  ['POST', deleteAgencyPath, requireAuth, requireOwner, on.privacy.deleteAgency],
  ['GET', '/api/agencies', requireAuth, on.agencies.list],
  ['POST', '/api/agencies', requireAuth, on.agencies.create],
  ['GET', '/api/creators', requireAuth, on.creators.list],
  ['POST', '/api/creators/identify', requireAuth, requireOwner, on.creators.identify],
  ['POST', '/api/creators/heartbeat', requireAuth, requireOwner, on.creators.heartbeat],
  ['POST', '/api/creators', requireAuth, requireOwner, on.creators.save],
  ['PATCH', '/api/creators/:id', requireAuth, requireOwner, on.creators.edit],
  ['POST', '/api/creators/:id/visibility', requireAuth, requireOwner, on.creators.setVisibility],
  ['GET', '/api/creators/:id/assignments', requireAuth, requireOwner, on.creators.assignments],
  ['POST', '/api/creators/:id/assignments', requireAuth, requireOwner, on.creators.assign],
  ['POST', '/api/revenue/lifetime', requireInternal, on.revenue.lifetime],
  ['POST', '/api/revenue/sync-complete', requireInternal, on.revenue.syncComplete],
  ['POST', '/api/revenue/snapshot/batch', requireInternal, on.revenue.batch],
  ['POST', '/api/revenue/snapshot', requireInternal, on.revenue.snapshot],
  ['GET', '/api/employees', requireAuth, requireOwner, on.team.list],
  ['POST', '/api/employees/invite', requireAuth, requireOwner, on.invitations.invite],
  ['POST', '/api/employees/invitations/:id/resend', requireAuth, requireOwner, on.invitations.resend],
  ['DELETE', '/api/employees/invitations/:id', requireAuth, requireOwner, on.invitations.cancel],
  ['DELETE', '/api/employees/:id', requireAuth, requireOwner, on.team.remove],
  ['POST', '/api/invitations/accept', tokenAttemptRateLimit, on.invitations.accept],
  ['GET', '/api/dashboard', requireAuth, on.dashboard.show],
  ['POST', '/api/revenue-goals', requireAuth, requireOwner, on.revenueGoals.save],
  ['DELETE', '/api/revenue-goals', requireAuth, requireOwner, on.revenueGoals.remove],
  ['GET', '/api/dashboard/yesterday-report', requireAuth, requireOwner, on.yesterdayReport],
  ['POST', '/api/creator-metrics', requireAuth, on.metrics.report],
  ['POST', '/api/internal/creator-metrics', requireInternal, on.metrics.reportInternally],
  ['GET', '/api/revenue/history', requireAuth, on.dashboard.history],
  ['GET', '/api/fans', requireAuth, on.fanReads.list],
  ['GET', '/api/audit-log', requireAuth, requireOwner, on.privacy.auditLog],
  ['GET', '/api/fan-context', requireAuth, on.fanContext.show],
  ['GET', '/api/fans/:id', requireAuth, on.fanReads.show],
  ['GET', '/api/inbox', requireAuth, on.fanReads.inbox],
  ['GET', '/api/fans/:id/messages', requireAuth, on.fanReads.messages],
  ['POST', '/api/messages/bulk', requireAuth, on.messages.importMany],
  ['POST', '/api/messages', requireAuth, on.messages.refuseSingle],
  ['POST', '/api/fans/:id/draft', requireAuth, on.drafts.stage],
  ['POST', '/api/fans/identify', requireAuth, on.fans.identify],
  ['POST', '/api/fans/:id/notes', requireAuth, on.notes.add],
  ['PATCH', '/api/fans/:fanId/notes/:noteId', requireAuth, on.notes.edit],
  ['DELETE', '/api/fans/:fanId/notes/:noteId', requireAuth, on.notes.remove],
  ['POST', '/api/fans/:id/tags', requireAuth, on.tags.add],
  ['GET', '/api/scripts', requireAuth, on.scripts.list],
  ['POST', '/api/scripts', requireAuth, on.scripts.create],
  ['PATCH', '/api/scripts/:id', requireAuth, on.scripts.update],
  ['DELETE', '/api/scripts/:id', requireAuth, on.scripts.remove],
  ['POST', '/api/scripts/:id/use', requireAuth, on.scripts.use],
  ['GET', '/api/vault', requireAuth, on.vault.list],
  ['POST', '/api/vault/sync', requireAuth, on.vault.sync],
  ['POST', '/api/vault', requireAuth, on.vault.add],
  ['POST', '/api/events', requireAuth, on.purchases.refuseFromWindow],
  ['POST', '/api/internal/purchase', requireInternal, on.purchases.report],
  ['POST', '/api/telemetry', requireAuth, on.telemetry],
  ['POST', '/api/support/chat', requireAuth, on.support.chat],
  ['GET', '/api/support/messages', requireAuth, on.support.messages],
];

export function installRoutes(app: Express, handlers: Handlers, guards: Guards): void {
  const add = { GET: 'get', POST: 'post', PUT: 'put', PATCH: 'patch', DELETE: 'delete' } as const;
  for (const [method, path, ...chain] of routeTable(handlers, guards)) app[add[method]](path, ...chain);
}

/*
 * Joins the parts of the CRM into what the server takes from them: the work that books money, the
 * settling steps in the order in which they run, the table of routes, and the readers for pushes
 * to the windows. For the routes, one set of dependencies goes to every factory, and the handlers
 * that come back are placed in rows beside their method, path and guards. The handling itself
 * lives with each subject, so what is decided here is which paths exist and who may reach them.
 */
import type { Route, RouteDeps } from '../auth/route.ts';
import type { Clock } from '../base/clock.ts';
import type { Book, Booking } from '../store/booking.ts';
import type { Reader } from '../store/database.ts';
import type { Settlement } from '../store/settlement.ts';
import { settleAgentCopies } from './chats/agent-copies.ts';
import { createDraftRoutes } from './chats/extension-socket-drafts.ts';
import type { ExtensionTabs } from './chats/extension-socket-tabs.ts';
import { createMessageRoutes } from './chats/messages.ts';
import { createCreatorAccountRoute } from './creators/creators-account.ts';
import { createCreatorConnectionRoutes } from './creators/creators-connection.ts';
import { createCreatorRoutes } from './creators/creators-routes.ts';
import { creatorsWithStats } from './creators/creators.ts';
import { createMetricsRoutes } from './creators/metrics.ts';
import { createBuyerNameRoutes } from './fans/buyer-names.ts';
import { createFanContextRoutes } from './fans/fan-context.ts';
import { createFanReadRoutes } from './fans/fan-reads-routes.ts';
import { fanDetails } from './fans/fan-reads.ts';
import { createFanRoutes } from './fans/fans-routes.ts';
import { spendBooking } from './fans/fan-spend.ts';
import { smartLists } from './fans/fans-smart-lists.ts';
import { createNoteRoutes } from './fans/notes.ts';
import { createTagRoutes, settleTags } from './fans/tags.ts';
import { createRevenueRoutes, incomeBookings } from './revenue/revenue-routes.ts';
import { type EventIntake, eventBooking, tipsBooking } from './sales/events.ts';
import { createPurchaseRoutes } from './sales/purchases.ts';
import { settleAgencyOffers, settleBuyers } from './sales/settle-sales.ts';
import { withdrawalBooking } from './sales/unproven.ts';
import { createScriptUseRoute } from './scripts/script-use.ts';
import { settleScriptMedia } from './scripts/settle-media.ts';
import { createScriptRoutes } from './scripts/scripts.ts';
import { createVaultRoutes } from './vault/vault.ts';

export { createExtensionSocket, extensionSocketPath } from './chats/extension-socket.ts';
export { createExtensionTabs } from './chats/extension-socket-tabs.ts';
export { createEventIntake } from './sales/events.ts';
export { createStoredReports } from './sales/stored-report.ts';

/** All work that books money. */
export const bookings = [
  spendBooking,
  eventBooking,
  tipsBooking,
  withdrawalBooking,
  ...incomeBookings,
] as Booking[];

/**
 * What is put in order whenever the work of two machines has come together, one after another. Each lives with the
 * records that it settles.
 */
export const settlements: readonly Settlement[] = [
  settleAgentCopies,
  settleTags,
  settleScriptMedia,
  settleBuyers,
  settleAgencyOffers,
];

/** The agency's records: creators, fans, chats, scripts, media and sales. */
export function crmRoutes(
  deps: RouteDeps & { book: Book; intake: EventIntake; extensionTabs: ExtensionTabs },
): Route[] {
  // Every factory runs once for each call of `crmRoutes`, before the table exists, and gets the
  // same whole `deps`. That is why the parameter asks for `book`, `intake` and `extensionTabs` on
  // top of `RouteDeps`: a caller that leaves one out fails the type check here, not at a request.
  const creators = createCreatorRoutes(deps);
  // Kept apart from `creators` because both of its handlers stand behind `requireInternal`, while
  // those of `creators` are for members who are signed in.
  const connections = createCreatorConnectionRoutes(deps);
  // Metrics come in by two doors, each with a handler of its own: `report` behind `requireAuth`
  // and `reportInternally` behind `requireInternal`. A change to what is accepted has to consider
  // both.
  const metrics = createMetricsRoutes(deps);
  const fans = createFanRoutes(deps);
  const buyerNames = createBuyerNameRoutes(deps);
  // The reading half of the fan routes: its four handlers are all reached by GET, while `fans`
  // brings only the POST that identifies a fan.
  const fanReads = createFanReadRoutes(deps);
  const fanContext = createFanContextRoutes(deps);
  const notes = createNoteRoutes(deps);
  const tags = createTagRoutes(deps);
  const messages = createMessageRoutes(deps);
  const drafts = createDraftRoutes(deps);
  const scripts = createScriptRoutes(deps);
  // This factory answers a single handler instead of a group, so it stands in its row without a
  // member name. `createCreatorAccountRoute` is used in the same way, but is called within its
  // row.
  const scriptUse = createScriptUseRoute(deps);
  const vault = createVaultRoutes(deps);
  // Of these handlers only `refuseFromWindow` is reached with `requireAuth`. The ones that report,
  // list or withdraw sales all stand behind `requireInternal`.
  const purchases = createPurchaseRoutes(deps);
  const revenue = createRevenueRoutes(deps);

  const { requireAuth, requireOwner, requireInternal } = deps.guards;
  // A row holds the method, the path, one or two guards and last the handler. The guard is written
  // out for each row and doesn't follow from the path: the four `/api/revenue` routes take
  // `requireInternal` although their path doesn't say so. Where `requireOwner` is used, it comes
  // after `requireAuth` and never replaces it.
  return [
    ['GET', '/api/creators', requireAuth, creators.list],
    ['POST', '/api/creators', requireAuth, requireOwner, creators.save],
    ['POST', '/api/creators/identify', requireAuth, requireOwner, creators.identify],
    ['POST', '/api/creators/heartbeat', requireAuth, requireOwner, creators.heartbeat],
    ['GET', '/api/creators/:id/shown', requireAuth, creators.isShown],
    ['PATCH', '/api/creators/:id', requireAuth, requireOwner, creators.edit],
    ['POST', '/api/creators/:id/visibility', requireAuth, requireOwner, creators.setVisibility],
    ['GET', '/api/creators/:id/assignments', requireAuth, requireOwner, creators.assignments],
    ['POST', '/api/creators/:id/assignments', requireAuth, requireOwner, creators.assign],
    ['GET', '/api/internal/creators', requireInternal, connections.syncList],
    ['POST', '/api/internal/creators/:id/connection', requireInternal, connections.confirm],
    ['POST', '/api/internal/creators/:id/account', requireInternal, createCreatorAccountRoute(deps)],
    ['POST', '/api/creator-metrics', requireAuth, metrics.report],
    ['POST', '/api/internal/creator-metrics', requireInternal, metrics.reportInternally],

    ['GET', '/api/fans', requireAuth, fanReads.list],
    ['GET', '/api/fans/:id', requireAuth, fanReads.show],
    ['GET', '/api/fans/:id/messages', requireAuth, fanReads.messages],
    ['GET', '/api/inbox', requireAuth, fanReads.inbox],
    ['GET', '/api/fan-context', requireAuth, fanContext.show],
    ['POST', '/api/fans/identify', requireAuth, fans.identify],
    ['POST', '/api/internal/nameless-buyers', requireInternal, buyerNames.listNameless],
    ['POST', '/api/internal/buyer-names', requireInternal, buyerNames.report],
    ['POST', '/api/fans/:id/notes', requireAuth, notes.add],
    ['PATCH', '/api/fans/:fanId/notes/:noteId', requireAuth, notes.edit],
    ['DELETE', '/api/fans/:fanId/notes/:noteId', requireAuth, notes.remove],
    ['POST', '/api/fans/:id/tags', requireAuth, tags.add],

    ['POST', '/api/messages/bulk', requireAuth, messages.importMany],
    ['POST', '/api/messages', requireAuth, messages.refuseSingle],
    ['POST', '/api/fans/:id/draft', requireAuth, drafts.stage],

    ['GET', '/api/scripts', requireAuth, scripts.list],
    ['POST', '/api/scripts', requireAuth, scripts.create],
    ['PATCH', '/api/scripts/:id', requireAuth, scripts.update],
    ['DELETE', '/api/scripts/:id', requireAuth, scripts.remove],
    ['POST', '/api/scripts/:id/use', requireAuth, scriptUse],
    ['GET', '/api/vault', requireAuth, vault.list],
    ['POST', '/api/vault', requireAuth, vault.add],
    ['POST', '/api/vault/sync', requireAuth, vault.sync],

    ['POST', '/api/events', requireAuth, purchases.refuseFromWindow],
    ['POST', '/api/internal/purchase', requireInternal, purchases.report],
    ['POST', '/api/internal/unproven-sales', requireInternal, purchases.listUnproven],
    ['POST', '/api/internal/withdrawn-sales', requireInternal, purchases.withdraw],
    ['POST', '/api/internal/known-sales', requireInternal, purchases.tellKnownSales],
    ['POST', '/api/internal/offered-fan', requireInternal, purchases.tellOfferedFan],
    ['POST', '/api/internal/fan-tips', requireInternal, purchases.reportToldTips],
    ['POST', '/api/revenue/lifetime', requireInternal, revenue.lifetime],
    ['POST', '/api/revenue/sync-complete', requireInternal, revenue.syncComplete],
    ['POST', '/api/revenue/snapshot/batch', requireInternal, revenue.batch],
    ['POST', '/api/revenue/snapshot', requireInternal, revenue.snapshot],
  ];
}

/** The records as the pushes to the windows show them. */
export const createCrmReaders = ({ db, clock }: { db: Reader; clock: Clock }) => ({
  // The clock is read at each call, not when the readers are made, so a reader that is kept for
  // long still counts from the present moment.
  creatorsWithStats: (agencyId: number) => creatorsWithStats(db, agencyId, clock.now()),
  // Both arguments are numbers, so the type check wouldn't notice if they were swapped: the fan
  // comes first, then the agency.
  fanDetails: (fanId: number, agencyId: number) => fanDetails(db, fanId, agencyId),
  // Takes the time from `millis()`, where `creatorsWithStats` takes it from `now()`; each must get
  // the form that its own query expects.
  smartLists: (scope: string, agencyId: number) => smartLists(db, scope, agencyId, clock.millis()),
});

/*
 * Puts the whole service together in one function and returns the few handles a shell or a test
 * needs. Each part receives the parts built before it, so the order of the statements is the order
 * of dependence. A request passes the shared middleware, then the routes, then the answers for
 * unknown paths and errors, while WebSocket requests are dispatched by path on the same HTTP
 * server. Building does not listen yet: connections come in through `listen` or `take`, and `stop`
 * takes everything down with the store last.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import express from 'express';
import { accountRoutes } from '../account/routes.ts';
import { agentRoutes, reconcileStoredOndiDeliveries } from '../agent/routes.ts';
import { analyticsRoutes, createDashboard } from '../analytics/routes.ts';
import { createAudit } from '../auth/audit.ts';
import { createActiveAgencyId, createGuards, loadAuth } from '../auth/guards.ts';
import { createCompromisedPassword } from '../auth/passwords.ts';
import { createRateLimits } from '../auth/rate-limit.ts';
import type { Route, RouteDeps } from '../auth/route.ts';
import { createAccessScope } from '../auth/scope.ts';
import { createSessions } from '../auth/sessions.ts';
import type { Clock } from '../base/clock.ts';
import { createFanslyClock } from '../base/fansly-clock.ts';
import type { Log } from '../base/log.ts';
import { refuseReservedNames } from '../base/outside-http.ts';
import type { Settings } from '../base/settings.ts';
import { cloudRoutes, createCloud, createCloudAccountClient } from '../cloud/routes.ts';
import {
  bookings,
  createCrmReaders,
  createEventIntake,
  createExtensionSocket,
  createExtensionTabs,
  createStoredReports,
  crmRoutes,
  extensionSocketPath,
  settlements,
} from '../crm/routes.ts';
import { revenueLabRoutes } from '../revenue-lab/routes.ts';
import { openDatabase } from '../store/database.ts';
import { removeOldGenerationLogs } from '../store/generation-logs.ts';
import { prepareDatabase } from '../store/prepare.ts';
import { mountFrontEnd } from './front-end.ts';
import { fanslyClockRoute, tellClockAhead } from './fansly-clock-route.ts';
import { healthRoute } from './health.ts';
import {
  allowedOrigins,
  apiErrorHandler,
  apiNotFound,
  contentSecurityPolicyMiddleware,
  jsonBodyReader,
  queueSaveAfterMutation,
  securityHeadersMiddleware,
} from './pipeline.ts';
import { createRealtime, realtimePath } from './realtime.ts';
import { installRoutes } from './routes.ts';
import { dispatchUpgrades } from './upgrades.ts';

export interface ServiceDeps {
  settings: Settings;
  clock: Clock;
  log: Log;
  /** The way to every outside service. */
  http: typeof fetch;
}

/**
 * Derived from what `createService` returns, so a member added there appears here by itself.
 */
export type Service = Awaited<ReturnType<typeof createService>>;

/** Builds the whole service, bottom up: store, sign-in, records, cloud, accounts, then the pipeline on top. */
export async function createService(deps: ServiceDeps) {
  const { settings, clock, log } = deps;
  // The parts below get this wrapped function; passing `deps.http` on directly would bypass the
  // refusal.
  const http = refuseReservedNames(deps.http);
  const db = openDatabase(settings.databasePath);
  const { defaultAgency } = prepareDatabase(db, {
    clock,
    log,
    home: settings.home,
    skipLegacyImport: settings.skipLegacyCreatorImport,
  });

  /** By which the agency's records are dated. Sessions and time-outs go by the computer's own clock. */
  const fanslyClock = createFanslyClock(clock);

  const app = express();
  // Created before anything listens, because the live channel, the front end and the upgrade
  // dispatcher all attach to this one server.
  const httpServer = createServer(app);

  // Sign-in and access
  const sessions = createSessions({ db, clock, isProduction: settings.isProduction });
  const activeAgencyId = createActiveAgencyId(db);
  const scope = createAccessScope(db);
  const audit = createAudit(db, activeAgencyId);
  const compromisedPassword = createCompromisedPassword({ http, serviceUrl: settings.breachedPasswordsUrl });
  const guards = {
    ...createGuards({ db, activeAgencyId, internalApiToken: settings.internalApiToken }),
    ...createRateLimits(clock),
  };

  // Cloud
  const cloudAccount = createCloudAccountClient({ http, clock, log, baseUrl: settings.cloudAuthApiUrl });
  const cloud = createCloud({
    db,
    clock,
    log,
    settings,
    sessions,
    activeAgencyId,
    cloudAccount,
    // Two clocks on purpose: deliveries are agency records and go by the Fansly clock, while old
    // logs are removed by the computer's own.
    tidyBeforeCopy(agencyId) {
      reconcileStoredOndiDeliveries({ db, clock: fanslyClock }, agencyId);
      removeOldGenerationLogs({ db, clock });
    },
    bookings,
    settlements,
    storedReports: createStoredReports(db),
    // `freshState` is declared further down, since it needs `validate` and `workspaceSync` from
    // this very object. The arrow functions put off reading it until they are called; a call
    // before that declaration has run would throw.
    onRenewed: (agencyId) => freshState.pushAll(agencyId),
    onRoleChanged: (agencyId) => freshState.closeFormerOwners(agencyId),
  });
  const { validate, workspaceSync, book, claim, leases } = cloud;

  // Fresh state for the open windows
  const crmReaders = createCrmReaders({ db, clock: fanslyClock });
  const dashboard = createDashboard({ db, clock: fanslyClock, smartLists: crmReaders.smartLists });
  const freshState = createRealtime({
    httpServer,
    sessions,
    validate,
    allowedOrigins: allowedOrigins(settings),
    readers: { ...crmReaders, dashboard },
    workspaceSync,
  });

  // Purchases, and the browser tabs with a Fansly chat that report them too
  const intake = createEventIntake({ db, clock: fanslyClock, book, freshState });
  const extensionTabs = createExtensionTabs(clock);
  const extensionSocket = createExtensionSocket({
    db,
    sessions,
    validate,
    allowedOrigins: allowedOrigins(settings),
    fanslyDomain: settings.fanslyDomain,
    extensionTabs,
    intake,
  });

  const routeDeps: RouteDeps = {
    settings,
    db,
    clock,
    log,
    http,
    sessions,
    activeAgencyId,
    scope,
    audit,
    compromisedPassword,
    freshState,
    workspaceSync,
    claim,
    leases,
    defaultAgency,
    guards,
  };
  // The same dependencies with the other clock. Routes that date agency records take these; the
  // account routes get `routeDeps` and so the computer's clock.
  const recordDeps: RouteDeps = { ...routeDeps, clock: fanslyClock };
  const { accountMirror, workspaceCopy, cloudWorkspace } = cloud;
  const routes: Route[] = [
    ['GET', '/api/health', healthRoute({ db, settings, keptWork: cloud.keptWork })],
    ['POST', '/api/internal/fansly-clock', guards.requireInternal, fanslyClockRoute(fanslyClock)],
    ...analyticsRoutes({ ...recordDeps, dashboard }),
    ...crmRoutes({ ...recordDeps, book, intake, extensionTabs }),
    ...revenueLabRoutes(recordDeps),
    ...agentRoutes(recordDeps),
    ...cloudRoutes(cloud, guards),
    ...accountRoutes({ ...routeDeps, cloudAccount, cloudWorkspace, accountMirror, workspaceCopy }),
  ];

  // Outside /api the framework answers errors itself, and shows their stack unless it is told.
  app.set('env', settings.isProduction ? 'production' : 'development');
  // The framework reads this setting when it builds its router, which happens at the first
  // `app.use`, so it has to stand above those calls.
  app.set('case sensitive routing', true);
  app.disable('x-powered-by');
  app.disable('etag');
  app.use(contentSecurityPolicyMiddleware(settings));
  // Elsewhere nobody reads bodies, and the framework would quote in the log what it can't read.
  app.use('/api', jsonBodyReader(guards.isInternal));
  // Middleware runs in the order given here, and all of it before the routes installed below. The
  // body reader stands above, so bodies under /api are already parsed at this point.
  app.use(
    securityHeadersMiddleware(settings),
    loadAuth(sessions, validate),
    ...cloud.middleware,
    tellClockAhead(fanslyClock),
    queueSaveAfterMutation(workspaceSync),
  );
  installRoutes(app, routes);
  // Must follow the routes, since it catches every /api path that none of them answered. Placed
  // before the front end, it also keeps such paths from reaching the pages.
  app.use('/api', apiNotFound);
  app.use(apiErrorHandler({ db, log, isProduction: settings.isProduction }));

  const frontEnd = await mountFrontEnd(app, httpServer, settings);
  // Waits for the front end, whose paths are known only after mounting. The extension's path is
  // handled here, while the listed prefixes belong to listeners of their own; a prefix left out
  // would have its sockets destroyed.
  dispatchUpgrades(httpServer, { [extensionSocketPath]: extensionSocket.upgrade }, [
    realtimePath,
    ...frontEnd.upgradePaths,
  ]);

  if (settings.isProduction && !settings.internalApiToken) {
    throw new Error('DOVRA_INTERNAL_API_TOKEN is required in production');
  }
  // Connections that came in through `take`. They leave the set when they close, so `stop`
  // destroys only those still open.
  const handedOver = new Set<Socket>();

  return {
    db,
    sessions,
    /** Answers on a connection that the shell has accepted. */
    take(connection: Socket): void {
      // `on` returns the connection itself, so one line both listens for its end and adds it.
      handedOver.add(connection.on('close', () => handedOver.delete(connection)));
      // The HTTP server treats an emitted connection like one it accepted itself. Reading resumes
      // only afterwards, when its listeners are in place, so the first bytes of a paused
      // connection are not lost.
      httpServer.emit('connection', connection);
      connection.resume();
    },
    /** Listens on the loopback interface alone and answers with the port. */
    async listen(): Promise<number> {
      // `once` rejects if an error comes first, for example when the port is taken.
      await once(httpServer.listen(settings.port, '127.0.0.1'), 'listening');
      // Asked of the server rather than the settings, because with port 0 the system picks a free
      // one.
      return (httpServer.address() as AddressInfo).port;
    },
    /** `tell` hears how far the last save is. */
    async stop(tell?: Parameters<typeof cloud.stop>[0]): Promise<void> {
      // This leaves out sockets already upgraded to WebSocket, which is why the channels are
      // closed one by one below.
      httpServer.closeAllConnections();
      for (const connection of handedOver) connection.destroy();
      // The HTTP server, which closes with the windows' channel, waits for every socket that others hold.
      extensionSocket.close();
      await frontEnd.close();
      await freshState.close();
      // The last save still runs here, so the store may close only after it has finished.
      await cloud.stop(tell);
      db.close();
    },
  };
}

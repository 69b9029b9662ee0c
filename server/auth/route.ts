import type { RequestHandler } from 'express';
import type { Clock } from '../base/clock.ts';
import type { Log } from '../base/log.ts';
import type { AnswerLeases, Claim, FreshState, WorkspaceSync } from '../base/ports.ts';
import type { Settings } from '../base/settings.ts';
import type { Store } from '../store/database.ts';
import type { Audit } from './audit.ts';
import type { ActiveAgencyId, createGuards } from './guards.ts';
import type { CompromisedPassword } from './passwords.ts';
import type { createRateLimits } from './rate-limit.ts';
import type { AccessScope } from './scope.ts';
import type { Sessions } from './sessions.ts';

/** A route's guards run in order, then its handler. */
export type Route = [
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE',
  path: string,
  ...chain: RequestHandler[],
];

export type Guards = ReturnType<typeof createGuards> & ReturnType<typeof createRateLimits>;

/** What the `routes.ts` of every folder gets. Each hands its handlers the few of these that they need. */
export interface RouteDeps {
  settings: Settings;
  db: Store;
  clock: Clock;
  log: Log;
  /** The way to every outside service. */
  http: typeof fetch;
  sessions: Sessions;
  activeAgencyId: ActiveAgencyId;
  scope: AccessScope;
  audit: Audit;
  compromisedPassword: CompromisedPassword;
  freshState: FreshState;
  workspaceSync: WorkspaceSync;
  claim: Claim;
  leases: AnswerLeases;
  defaultAgency: { id: number };
  guards: Guards;
}

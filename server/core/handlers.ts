import type { Audit } from '../auth/audit.ts';
import type { ActiveAgencyId } from '../auth/guards.ts';
import type { CompromisedPassword } from '../auth/passwords.ts';
import type { AccessScope } from '../auth/scope.ts';
import type { Sessions } from '../auth/sessions.ts';
import type { Clock } from '../base/clock.ts';
import type { Log } from '../base/log.ts';
import type { FreshState, WorkspaceSync } from '../base/ports.ts';
import type { Settings } from '../base/settings.ts';
import type { Store } from '../store/database.ts';
import { healthRoute } from './health.ts';

/** What the routes' modules are built from; each takes the few of these it needs. */
export interface Core {
  settings: Settings;
  db: Store;
  clock: Clock;
  log: Log;
  http: typeof fetch;
  sessions: Sessions;
  activeAgencyId: ActiveAgencyId;
  scope: AccessScope;
  audit: Audit;
  compromisedPassword: CompromisedPassword;
  freshState: FreshState;
  workspaceSync: WorkspaceSync;
}

export type Handlers = ReturnType<typeof createHandlers>;

/** The modules whose handlers the route table names. */
export const createHandlers = (core: Core) => ({
  health: healthRoute({ db: core.db, cloudDatabaseConfigured: Boolean(core.settings.cloudDatabaseUrl) }),
});

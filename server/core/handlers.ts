/*
 * Builds the request handlers once, out of a single bundle of services that the caller has already
 * made. Most factories get the bundle as it is, a few get a copy with helpers added, and the
 * cloud's handlers arrive ready and are passed through. The result is one nested object whose keys
 * name the features, so whoever sets up the routes can pick handlers by name and doesn't need to
 * know how they are made. Two helpers for mail and passwords come first, because several features
 * share them.
 */
import { createAgencyRoutes } from '../account/agencies.ts';
import { createEmail } from '../account/email.ts';
import { createInvitationRoutes } from '../account/invitations.ts';
import { createNewPasswordCheck } from '../account/new-password.ts';
import { createPasswordResetRoutes } from '../account/password-reset.ts';
import { createPrivacyRoutes } from '../account/privacy.ts';
import { createProfileRoutes } from '../account/profile.ts';
import { createSignInRoutes } from '../account/sign-in.ts';
import { createSupportRoutes } from '../account/support.ts';
import { createTeamRoutes } from '../account/team.ts';
import { createTelemetryRoute } from '../account/telemetry.ts';
import type { Dashboard } from '../analytics/dashboard.ts';
import { createRevenueGoalRoutes } from '../analytics/goals.ts';
import { createDashboardRoutes } from '../analytics/routes.ts';
import { createYesterdayReportRoute } from '../analytics/yesterday.ts';
import type { Audit } from '../auth/audit.ts';
import type { ActiveAgencyId } from '../auth/guards.ts';
import type { CompromisedPassword } from '../auth/passwords.ts';
import type { AccessScope } from '../auth/scope.ts';
import type { Sessions } from '../auth/sessions.ts';
import type { Clock } from '../base/clock.ts';
import type { Log } from '../base/log.ts';
import type { AccountMirror, FreshState, WorkspaceCopy, WorkspaceSync } from '../base/ports.ts';
import type { Settings } from '../base/settings.ts';
import type { CloudAccountClient } from '../cloud/account-client.ts';
import type { Cloud, CloudWorkspace } from '../cloud/cloud.ts';
import { createCreatorConnectionRoutes } from '../crm/creators/creators-connection.ts';
import { createCreatorRoutes } from '../crm/creators/creators-routes.ts';
import type { EventIntake } from '../crm/sales/events.ts';
import { createDraftRoutes } from '../crm/chats/extension-socket-drafts.ts';
import type { ExtensionTabs } from '../crm/chats/extension-socket-tabs.ts';
import { createFanContextRoutes } from '../crm/fans/fan-context.ts';
import { createFanReadRoutes } from '../crm/fans/fan-reads-routes.ts';
import { createFanRoutes } from '../crm/fans/fans-routes.ts';
import { createMessageRoutes } from '../crm/chats/messages.ts';
import { createMetricsRoutes } from '../crm/creators/metrics.ts';
import { createNoteRoutes } from '../crm/fans/notes.ts';
import { createPurchaseRoutes } from '../crm/sales/purchases.ts';
import { createRevenueRoutes } from '../crm/revenue/revenue-routes.ts';
import { createScriptUseRoute } from '../crm/scripts/script-use.ts';
import { createScriptRoutes } from '../crm/scripts/scripts.ts';
import { createTagRoutes } from '../crm/fans/tags.ts';
import { createVaultRoutes } from '../crm/vault/vault.ts';
import { createScanStateRoute } from '../revenue-lab/scan-state.ts';
import type { Store } from '../store/database.ts';
import { healthRoute } from './health.ts';

/** What the routes' modules are built from; each takes the few of these it needs. */
export interface Core {
  settings: Settings;
  /**
   * One store for all the modules, so what one feature writes is what the others read.
   */
  db: Store;
  /**
   * Passed in like the other services, so a caller can hand over a clock of its own and decide
   * what the modules take for the present.
   */
  clock: Clock;
  log: Log;
  /**
   * Has the signature of the global fetch, so any function of that shape can take its place
   * without the modules noticing.
   */
  http: typeof fetch;
  sessions: Sessions;
  activeAgencyId: ActiveAgencyId;
  scope: AccessScope;
  audit: Audit;
  /**
   * Also read by name in createHandlers, which makes the check for new passwords from it.
   */
  compromisedPassword: CompromisedPassword;
  freshState: FreshState;
  workspaceSync: WorkspaceSync;
  accountMirror: AccountMirror;
  workspaceCopy: WorkspaceCopy;
  cloudAccount: CloudAccountClient;
  cloudWorkspace: CloudWorkspace;
  /**
   * These are finished handlers and not a service to build from: they go into the result
   * unchanged.
   */
  cloudRoutes: Cloud['routes'];
  dashboard: Dashboard;
  intake: EventIntake;
  extensionTabs: ExtensionTabs;
  /**
   * An object and not a bare number: whoever keeps the object sees a later change of its id, while
   * a copied number would go stale. Spreading the bundle keeps this, since a spread copies the
   * reference.
   */
  defaultAgency: { id: number };
}

/**
 * Derived from the returned object, so a handler that is added there is in the type at once, and a
 * renamed key stops its users from compiling.
 */
export type Handlers = ReturnType<typeof createHandlers>;

/** The modules whose handlers the route table names. */
export function createHandlers(core: Core) {
  // Made once and shared by password resets, privacy and invitations.
  const email = createEmail(core);
  // Resets and invitations get this same function, so a password is judged alike on both ways in.
  const checkNewPassword = createNewPasswordCheck(core.compromisedPassword);
  // Where a factory needs a helper too, the bundle is spread into a new object, and core itself
  // stays as it was. In scripts the order counts: use comes after the spread, so it would replace
  // a handler of the same name from createScriptRoutes.
  return {
    health: healthRoute({ db: core.db, cloudDatabaseConfigured: Boolean(core.settings.cloudDatabaseUrl) }),
    cloud: core.cloudRoutes,
    signIn: createSignInRoutes(core),
    revenue: createRevenueRoutes(core),
    dashboard: createDashboardRoutes(core),
    revenueGoals: createRevenueGoalRoutes(core),
    yesterdayReport: createYesterdayReportRoute(core),
    revenueLab: { scanState: createScanStateRoute(core) },
    passwordReset: createPasswordResetRoutes({ ...core, email, checkNewPassword }),
    profile: createProfileRoutes(core),
    privacy: createPrivacyRoutes({ ...core, email }),
    agencies: createAgencyRoutes(core),
    team: createTeamRoutes(core),
    invitations: createInvitationRoutes({ ...core, email, checkNewPassword }),
    creators: createCreatorRoutes(core),
    creatorConnections: createCreatorConnectionRoutes(core),
    fans: createFanRoutes(core),
    fanReads: createFanReadRoutes(core),
    fanContext: createFanContextRoutes(core),
    notes: createNoteRoutes(core),
    tags: createTagRoutes(core),
    messages: createMessageRoutes(core),
    drafts: createDraftRoutes(core),
    metrics: createMetricsRoutes(core),
    scripts: { ...createScriptRoutes(core), use: createScriptUseRoute(core) },
    vault: createVaultRoutes(core),
    purchases: createPurchaseRoutes(core),
    telemetry: createTelemetryRoute(core),
    support: createSupportRoutes(core),
  };
}

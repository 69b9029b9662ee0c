/*
 * Builds the handlers for accounts, agencies, teams, privacy, support and telemetry and returns
 * them as one table of routes. A shared set of dependencies is put together first and handed to
 * every group, so they work with the same mailer and password check. Each row gives method and
 * path, then any guards, then the handler. The handlers rely on those guards: the profile
 * handlers, for example, read the signed-in user straight from the request.
 */
import type { Route, RouteDeps } from '../auth/route.ts';
import type { AccountMirror, WorkspaceCopy } from '../base/ports.ts';
import type { CloudAccountClient } from '../cloud/account-service/client.ts';
import type { CloudWorkspace } from '../cloud/cloud.ts';
import { createAgencyRoutes } from './agencies.ts';
import { createEmail } from './email.ts';
import { createInvitationRoutes } from './invitations.ts';
import { createNewPasswordCheck } from './new-password.ts';
import { createPasswordResetRoutes } from './password-reset.ts';
import { createPrivacyRoutes } from './privacy.ts';
import { createProfileRoutes } from './profile.ts';
import { createSignInRoutes } from './sign-in.ts';
import { createSupportRoutes } from './support.ts';
import { createTeamRoutes } from './team.ts';
import { createTelemetryRoute } from './telemetry.ts';

/**
 * Exported so that other code can refer to this route by the same constant that the table uses.
 */
export const deleteAgencyPath = '/api/privacy/delete-agency';

/** Signing in, one's own account, the agency with its team and data, and help. */
export function accountRoutes(
  core: RouteDeps & {
    cloudAccount: CloudAccountClient;
    cloudWorkspace: CloudWorkspace;
    accountMirror: AccountMirror;
    workspaceCopy: WorkspaceCopy;
  },
): Route[] {
  // `core` is spread first, so the two entries built here win over any of the same name.
  const deps = {
    ...core,
    email: createEmail(core),
    checkNewPassword: createNewPasswordCheck(core.compromisedPassword),
  };
  const signIn = createSignInRoutes(deps);
  // `forgetLogins` sits one level down among the guards, so it is lifted out and passed under its
  // own name.
  const passwordReset = createPasswordResetRoutes({ ...deps, forgetLogins: core.guards.forgetLogins });
  const profile = createProfileRoutes(deps);
  const privacy = createPrivacyRoutes(deps);
  const agencies = createAgencyRoutes(deps);
  const team = createTeamRoutes(deps);
  const invitations = createInvitationRoutes(deps);
  const support = createSupportRoutes(deps);
  // This one is a single handler and not a group, so the table uses it without a member name.
  const telemetry = createTelemetryRoute(deps);

  const { requireAuth, requireOwner } = core.guards;
  // These limit routes that people call without a session: registering, signing in, and asking for
  // or redeeming a token. Confirming a password reset and accepting an invitation go through the
  // same limiter.
  const { registrationRateLimit, loginRateLimit, resetRequestRateLimit, tokenAttemptRateLimit } = core.guards;
  // `requireAuth` stands before `requireOwner`, as ownership is a question about somebody already
  // signed in. `me` and `logout` have no guard on purpose: a stranger gets `authenticated: false`
  // from the one and a plain success from the other. A new route that reads the session needs
  // `requireAuth` in its row.
  return [
    ['GET', '/api/auth/me', signIn.me],
    ['POST', '/api/auth/register', registrationRateLimit, signIn.register],
    ['POST', '/api/auth/login', loginRateLimit, signIn.login],
    ['POST', '/api/auth/mfa/setup', requireAuth, signIn.setUpMfa],
    ['POST', '/api/auth/mfa/confirm', requireAuth, signIn.confirmMfa],
    ['POST', '/api/auth/mfa/disable', requireAuth, signIn.disableMfa],
    ['POST', '/api/auth/logout', signIn.logout],
    ['POST', '/api/auth/password-reset/request', resetRequestRateLimit, passwordReset.request],
    ['POST', '/api/auth/password-reset/confirm', tokenAttemptRateLimit, passwordReset.confirm],
    ['PATCH', '/api/auth/profile', requireAuth, profile.update],
    ['PATCH', '/api/auth/language', requireAuth, profile.setLanguage],

    ['GET', '/api/agencies', requireAuth, agencies.list],
    ['POST', '/api/agencies', requireAuth, agencies.create],
    ['GET', '/api/employees', requireAuth, requireOwner, team.list],
    ['DELETE', '/api/employees/:id', requireAuth, requireOwner, team.remove],
    ['POST', '/api/employees/invite', requireAuth, requireOwner, invitations.invite],
    ['POST', '/api/employees/invitations/:id/resend', requireAuth, requireOwner, invitations.resend],
    ['DELETE', '/api/employees/invitations/:id', requireAuth, requireOwner, invitations.cancel],
    ['POST', '/api/invitations/accept', tokenAttemptRateLimit, invitations.accept],

    ['GET', '/api/audit-log', requireAuth, requireOwner, privacy.auditLog],
    ['GET', '/api/privacy/export', requireAuth, requireOwner, privacy.exportData],
    ['POST', deleteAgencyPath, requireAuth, requireOwner, privacy.deleteAgency],

    ['GET', '/api/support/messages', requireAuth, support.messages],
    ['POST', '/api/support/chat', requireAuth, support.chat],
    ['POST', '/api/telemetry', requireAuth, telemetry],
  ];
}

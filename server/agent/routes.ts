import type { Route, RouteDeps } from '../auth/route.ts';
import { createCycleRoute } from './cycle/cycle.ts';
import { createConversationImportRoute } from './delivery/import-conversations.ts';
import { createPrepareRoute } from './delivery/prepare.ts';
import { createDeliveryRoute } from './delivery/report.ts';
import { createOrders } from './drafts/orders.ts';
import { createAgentCloud } from './generation/agent-cloud.ts';
import { createDraftRoute } from './generation/draft-route.ts';
import { createDraftGenerator } from './generation/generate.ts';
import { createFeedbackRoute } from './voice/feedback.ts';
import { createVoiceRoutes } from './voice/voice-routes.ts';
import { createWorkspaceRoutes } from './workspace-routes.ts';

export { reconcileStoredOndiDeliveries } from './delivery/reconcile.ts';

/** The sales agent Ondi: it drafts replies and offers in a creator's voice, for a person to send or, where allowed, by itself. */
export function agentRoutes(routeDeps: RouteDeps): Route[] {
  const deps = { ...routeDeps, orders: createOrders(routeDeps) };
  const agentCloud = createAgentCloud(deps);
  const generate = createDraftGenerator({ ...deps, agentCloud });
  const workspace = createWorkspaceRoutes(deps);
  const voice = createVoiceRoutes({ ...deps, agentCloud });

  const { requireAuth, requireInternal } = deps.guards;
  return [
    ['GET', '/api/agent', requireAuth, workspace.show],
    ['PUT', '/api/agent/settings', requireAuth, workspace.saveSettings],
    ['GET', '/api/agent/runtime', requireAuth, workspace.runtime],
    ['POST', '/api/agent/runtime/retry', requireAuth, workspace.retry],
    ['POST', '/api/agent/runtime/pause', requireAuth, workspace.pause],

    ['GET', '/api/agent/voice', requireAuth, voice.show],
    ['PUT', '/api/agent/voice', requireAuth, voice.save],
    ['POST', '/api/agent/voice/analyze', requireAuth, voice.learn],
    ['POST', '/api/agent/voice/preview', requireAuth, voice.preview],

    ['POST', '/api/agent/cycle', requireAuth, createCycleRoute({ ...deps, generate })],
    ['POST', '/api/agent/drafts', requireAuth, createDraftRoute({ ...deps, generate })],
    ['POST', '/api/agent/drafts/:id/prepare', requireAuth, createPrepareRoute(deps)],
    ['POST', '/api/agent/drafts/:id/delivery', requireAuth, createDeliveryRoute(deps)],
    ['POST', '/api/agent/drafts/:id/feedback', requireAuth, createFeedbackRoute(deps)],
    ['POST', '/api/internal/ondi/messages', requireInternal, createConversationImportRoute(deps)],
  ];
}

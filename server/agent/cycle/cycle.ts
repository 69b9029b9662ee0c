import type { Request, RequestHandler } from 'express';
import type { AgentCycleResult, CycleDiagnostics } from '../../../shared/agent.ts';
import { signedIn } from '../../auth/context.ts';
import type { AccessScope } from '../../auth/scope.ts';
import { ApiError } from '../../base/errors.ts';
import type { Log } from '../../base/log.ts';
import { recordOf } from '../../base/values.ts';
import type { AiAgentDraftRow, FanRow } from '../../store/rows.ts';
import { type CreatorScope, requireOneCreator, requirePilot } from '../access.ts';
import { ondiVoiceProfile } from '../conversation/voice-statistics.ts';
import type { ActionDeps } from '../delivery/action.ts';
import { invalidateLegacyOndiDrafts } from '../drafts/policy.ts';
import type { DraftTarget } from '../generation/occasion.ts';
import type { GenerateOndiDraft } from '../generation/generate.ts';
import { appendOndiRuntimeEvent, engineStatus, ondiRuntimeStateRow } from '../runtime/runtime.ts';
import { agentSettingsRow, ondiContinuousMode } from '../settings/settings.ts';
import { hasWaitingChats, mostCandidates, replyCandidates } from './candidates.ts';
import { type FoundTrigger, offersToNudge, purchasesToFollowUp } from './commerce.ts';
import { diagnoseCycle } from './diagnostics.ts';
import { createSending } from './sending.ts';

/**
 * One pass of the agent's work for a creator: it drafts what is due and, where it may, answers with orders to send. A
 * failed draft never fails the pass.
 */
export function createCycleRoute(
  deps: ActionDeps & { scope: AccessScope; log: Log; generate: GenerateOndiDraft },
): RequestHandler {
  const { db, clock } = deps;
  const { keepAnswers, orderSending } = createSending(deps);

  return async (request, response) => {
    const body = recordOf(request.body);
    const creator = requireOneCreator(deps.scope, request, body.creatorId);
    const { creatorId, agencyId } = creator;
    requirePilot(deps, creatorId, agencyId);
    invalidateLegacyOndiDrafts(deps, creatorId, agencyId);
    const readSettings = () => agentSettingsRow(deps, creatorId, agencyId);
    const statistics = ondiVoiceProfile(db, creatorId);

    // Without the page that reads the chats nothing can be sent here, but maybe elsewhere.
    const keep = () => (body.canSend === false ? deps.leases.letGo(creator) : keepAnswers(creator));
    if (body.canSend === false || hasWaitingChats(deps, creatorId, readSettings())) keep();

    const mayDraft = (settings = readSettings()) => !settings.paused && !isHeldBack(creator);
    const commerce =
      mayDraft() && ondiContinuousMode(readSettings())
        ? [
            ...(await draftAll(request, creator, purchasesToFollowUp(deps, creatorId), mayDraft)).drafts,
            ...(await draftAll(request, creator, offersToNudge(deps, creatorId, agencyId), mayDraft)).drafts,
          ]
        : [];
    const engine = ondiRuntimeStateRow(db, creatorId, agencyId);
    const candidates = mayDraft() ? replyCandidates(deps, creatorId, readSettings(), statistics) : [];
    const replies = await draftAll(request, creator, candidates, mayDraft);
    if (replies.drafts.length > 0) keep();

    // Minutes may have passed, and others may have been faster: only what holds now decides on sending.
    const { settings, stop, sentToday, readyActions, actions } = await orderSending(
      creator,
      statistics,
      signedIn(request).sessionId,
    );
    const counts = {
      candidates: candidates.length,
      generated: replies.drafts.length + commerce.length,
      generationFailed: replies.failed ? 1 : 0,
    };
    const answer = (more: Partial<AgentCycleResult>, facts: Partial<CycleDiagnostics> = {}) => {
      const result: AgentCycleResult = {
        ok: true,
        mode: settings.mode,
        generated: replies.drafts.length,
        actions: [],
        ...more,
        diagnostics: { ...diagnoseCycle(deps, creator, settings, engine), ...counts, ...facts },
      };
      response.json(result);
    };
    if (stop) {
      if (stop.code) appendOndiRuntimeEvent(deps, agencyId, creatorId, { category: 'delivery', ...stop });
      answer(settings.paused ? { generated: 0 } : {});
      return;
    }
    if (sentToday >= settings.autoDailyLimit) {
      answer({ limited: true }, { sentToday, dailyLimitReached: true });
      return;
    }
    answer(
      {
        generated: counts.generated,
        commerceGenerated: commerce.length,
        actions,
        hasMore:
          (replies.drafts.length > 0 && candidates.length === mostCandidates && !replies.failed) ||
          (actions.length > 0 && readyActions > actions.length),
      },
      { readyActions, dispatchedActions: actions.length, sentToday, dailyLimitReached: false },
    );
  };

  function isHeldBack({ creatorId, agencyId }: CreatorScope): boolean {
    return engineStatus(ondiRuntimeStateRow(db, creatorId, agencyId), clock.millis()) === 'backoff';
  }

  /**
   * Drafts one after another. A chat that can't be answered is passed over; a failure of the cloud ends the round, so
   * that the others don't run into it as well.
   */
  async function draftAll(
    request: Request,
    { creatorId, agencyId }: CreatorScope,
    found: (FanRow | FoundTrigger)[],
    mayGoOn: () => boolean,
  ): Promise<{ drafts: AiAgentDraftRow[]; failed: boolean }> {
    const drafts: AiAgentDraftRow[] = [];
    for (const next of found) {
      if (!mayGoOn() || deps.leases.isForAnother({ creatorId, agencyId })) break;
      const target = targetOf(next);
      if (!target) continue;
      try {
        drafts.push(await deps.generate(request, { creatorId, agencyId, ...target }));
      } catch (error) {
        if (error instanceof ApiError) continue;
        deps.log.warn('Ondi could not draft a reply:', error);
        return { drafts, failed: true };
      }
    }
    return { drafts, failed: false };
  }

  function targetOf(found: FanRow | FoundTrigger): Pick<DraftTarget, 'fan' | 'trigger'> | undefined {
    if (!('fanId' in found)) return { fan: found };
    const fan = db.get<FanRow>('SELECT * FROM fans WHERE id = ?', [found.fanId]);
    return fan && { fan, trigger: found };
  }
}

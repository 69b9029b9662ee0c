import type { Request, RequestHandler } from 'express';
import type { AgentCycleResult, AgentSettings, CycleDiagnostics } from '../../../shared/agent.ts';
import { signedIn } from '../../auth/context.ts';
import type { AccessScope } from '../../auth/scope.ts';
import { ApiError } from '../../base/errors.ts';
import type { Log } from '../../base/log.ts';
import { recordOf } from '../../base/values.ts';
import type { AiAgentDraftRow, FanRow } from '../../store/rows.ts';
import { type CreatorScope, requireOneCreator, requirePilot } from '../access.ts';
import { ondiVoiceProfile, type OndiVoiceStatistics } from '../conversation/voice-statistics.ts';
import { type ActionDeps, ondiDeliveryPayload, type SendOrder } from '../delivery/action.ts';
import { invalidateLegacyOndiDrafts } from '../drafts/policy.ts';
import type { DraftTarget } from '../generation/occasion.ts';
import type { GenerateOndiDraft } from '../generation/generate.ts';
import {
  appendOndiRuntimeEvent,
  engineStatus,
  ondiRuntimeStateRow,
  type RuntimeEvent,
} from '../runtime/runtime.ts';
import { ondiQuietHoursState } from '../settings/quiet-hours.ts';
import { agentSettingsRow, ondiContinuousMode } from '../settings/settings.ts';
import { replyCandidates } from './candidates.ts';
import { type FoundTrigger, offersToNudge, purchasesToFollowUp } from './commerce.ts';
import { diagnoseCycle } from './diagnostics.ts';
import { mayStillGoAlone } from './last-look.ts';
import { readyDrafts } from './ready-drafts.ts';

const mostActions = 2;

interface SendPlan {
  settings: AgentSettings;
  /** Why nothing is sent. */
  stop: RuntimeEvent | null;
  sentToday: number;
  readyActions: number;
  orders: SendOrder[];
}

const cloudIsAway: RuntimeEvent = {
  level: 'warning',
  code: 'cloud_unavailable',
  message: 'Ondi writes again once Dovra Cloud can tell the other computers.',
};

/**
 * One pass of the agent's work for a creator: it drafts what is due and, where it may, answers with orders to send. A
 * failed draft never fails the pass.
 */
export function createCycleRoute(
  deps: ActionDeps & { scope: AccessScope; log: Log; generate: GenerateOndiDraft },
): RequestHandler {
  const { db, clock } = deps;

  return async (request, response) => {
    const creator = requireOneCreator(deps.scope, request, recordOf(request.body).creatorId);
    const { creatorId, agencyId } = creator;
    requirePilot(deps, creatorId, agencyId);
    invalidateLegacyOndiDrafts(deps, creatorId, agencyId);
    const readSettings = () => agentSettingsRow(deps, creatorId, agencyId);
    const statistics = ondiVoiceProfile(db, creatorId);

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

    // Minutes may have passed, and others may have been faster: only what holds now decides on sending.
    const { sessionId } = signedIn(request);
    let plan!: SendPlan;
    const isClaimed = await deps.claim(agencyId, () => {
      plan = planSending(creator, statistics, sessionId);
      const takeBacks = plan.orders.flatMap(({ takeBack = [] }) => takeBack);
      return takeBacks.length ? () => takeBacks.forEach((takeBack) => takeBack()) : undefined;
    });
    if (!isClaimed) plan.stop = cloudIsAway;
    const { settings, stop, sentToday, readyActions } = plan;
    const actions = isClaimed ? plan.orders.map(({ action }) => action) : [];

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
      { generated: counts.generated, commerceGenerated: commerce.length, actions },
      { readyActions, dispatchedActions: actions.length, sentToday, dailyLimitReached: false },
    );
  };

  /** What may be sent now, and the orders for it. */
  function planSending(
    { creatorId, agencyId }: CreatorScope,
    statistics: OndiVoiceStatistics,
    sessionId: number,
  ): SendPlan {
    const settings = agentSettingsRow(deps, creatorId, agencyId);
    const stop = whyNothingIsSent(settings);
    if (stop) return { settings, stop, sentToday: 0, readyActions: 0, orders: [] };
    const sentToday = countSentToday(creatorId);
    const left = settings.autoDailyLimit - sentToday;
    const ready = left > 0 ? readyDrafts(deps, creatorId, settings, statistics) : [];
    const free = ready.filter(({ fan_id }) => !deps.orders.isTaken(fan_id, sessionId));
    // What others are sending just now counts for today as well.
    const limit = Math.max(0, Math.min(mostActions, left - (ready.length - free.length)));
    const orders = sendOrders(free, settings, sessionId, limit);
    return { settings, stop: null, sentToday, readyActions: ready.length, orders };
  }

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
      if (!mayGoOn()) break;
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

  function whyNothingIsSent(settings: AgentSettings): RuntimeEvent | null {
    if (settings.paused) {
      return {
        level: 'warning',
        code: 'emergency_paused',
        message: 'Ondi is paused for this creator.',
      };
    }
    if (settings.mode !== 'auto') return { code: '', message: '' };
    if (!ondiQuietHoursState(settings, clock.millis()).active) return null;
    return { code: 'quiet_hours', message: 'Ondi delivery is waiting for quiet hours to end.' };
  }

  function countSentToday(creatorId: number): number {
    return db.value<number>(
      // No draft outlives its reply window of a day, so older ones needn't be read.
      `SELECT COUNT(*) FROM ai_agent_drafts
       WHERE creator_id = @creatorId AND status = 'sent' AND created_at >= date(@today, '-2 days') AND sent_at >= @today`,
      { creatorId, today: clock.now().slice(0, 10) },
    )!;
  }

  function sendOrders(
    ready: AiAgentDraftRow[],
    settings: AgentSettings,
    sessionId: number,
    limit: number,
  ): SendOrder[] {
    const orders: SendOrder[] = [];
    for (const draft of ready) {
      if (orders.length === limit) break;
      // One message at a time: whether the next one still fits is seen in the next pass.
      if (orders.some(({ action }) => action.fanId === draft.fan_id)) continue;
      if (!mayStillGoAlone(deps, draft, settings)) continue;
      try {
        orders.push(ondiDeliveryPayload(deps, draft, sessionId));
      } catch (error) {
        if (!(error instanceof ApiError)) throw error;
      }
    }
    return orders;
  }
}

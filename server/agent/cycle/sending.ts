import type { AgentSettings, OndiDeliveryAction } from '../../../shared/agent.ts';
import { ApiError } from '../../base/errors.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';
import type { CreatorScope } from '../access.ts';
import type { OndiVoiceStatistics } from '../conversation/voice-statistics.ts';
import { type ActionDeps, ondiDeliveryPayload, type SendOrder, withDeadline } from '../delivery/action.ts';
import { fanslyIdOf } from '../fans.ts';
import type { RuntimeEvent } from '../runtime/runtime.ts';
import { ondiQuietHoursState } from '../settings/quiet-hours.ts';
import { agentSettingsRow } from '../settings/settings.ts';
import { mayStillGoAlone } from './last-look.ts';
import { fansLeftToPeople, readyDrafts } from './ready-drafts.ts';

/** With less time left a message may not get out any more. */
const leastLeftMs = 10_000;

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

/** Decides what goes out without a person, and that no other machine sends it as well. */
export function createSending(deps: ActionDeps) {
  const { db, clock, leases } = deps;

  /** Keeps the creator's answers on this machine for as long as there are any. */
  function keepAnswers({ creatorId, agencyId }: CreatorScope): void {
    const settings = agentSettingsRow(deps, creatorId, agencyId);
    // The other settings are the same everywhere. This one is the machine's, and another may be allowed to send.
    if (settings.mode === 'shadow') return leases.letGo({ creatorId, agencyId });
    const sends = !whyNothingIsSent(settings) && countSentToday(creatorId) < settings.autoDailyLimit;
    leases.want({ creatorId, agencyId }, sends ? fansLeftToPeople(db, creatorId) : 'all');
  }

  /**
   * The orders for what may be sent now. While this machine answers the creator's fans, replies go out at once.
   * Otherwise, and with something to sell, all that is ready waits for one save: of an offer that nobody knows of the
   * sale would find nothing.
   */
  async function orderSending(
    creator: CreatorScope,
    statistics: OndiVoiceStatistics,
    sessionId: number,
  ): Promise<SendPlan & { actions: OndiDeliveryAction[] }> {
    const leftMs = (fanId: number) => leases.leftMs(creator, fanslyIdOf(db, fanId));
    const isOurs = ({ action, fan_id }: AiAgentDraftRow) =>
      action === 'reply' && leftMs(fan_id) > leastLeftMs;
    let plan = planSending(creator, statistics, sessionId, isOurs);
    const actions = plan.orders.map(({ action }) => action);
    if (actions.length || !plan.readyActions) {
      const left = Math.min(...actions.map(({ fanId }) => leftMs(fanId)));
      return { ...plan, actions: withDeadline(actions, deps.orders.sendBefore({ leftMs: left })) };
    }
    const claimed = await deps.claim(creator.agencyId, () => {
      plan = planSending(creator, statistics, sessionId);
      const takeBacks = plan.orders.flatMap(({ takeBack = [] }) => takeBack);
      return takeBacks.length ? () => takeBacks.forEach((takeBack) => takeBack()) : undefined;
    });
    if (!claimed) return { ...plan, stop: cloudIsAway, actions: [] };
    const ordered = plan.orders.map(({ action }) => action);
    return { ...plan, actions: withDeadline(ordered, deps.orders.sendBefore(claimed)) };
  }

  /** What may be sent now, and the orders for it. `isOurs`: only that, and nothing while another draft comes first. */
  function planSending(
    creator: CreatorScope,
    statistics: OndiVoiceStatistics,
    sessionId: number,
    isOurs?: (draft: AiAgentDraftRow) => boolean,
  ): SendPlan {
    const { creatorId, agencyId } = creator;
    const settings = agentSettingsRow(deps, creatorId, agencyId);
    // Whoever goes on when another machine is lost has waited for its orders as well by then.
    deps.orders.look(creatorId);
    const stop = whyNothingIsSent(settings);
    if (stop) return { settings, stop, sentToday: 0, readyActions: 0, orders: [] };
    const sentToday = countSentToday(creatorId);
    const left = settings.autoDailyLimit - sentToday;
    const ready = left > 0 ? readyDrafts(deps, creatorId, settings, statistics) : [];
    if (ready.length > 0 && leases.isForAnother(creator)) {
      return { settings, stop: nothingToSay, sentToday, readyActions: 0, orders: [] };
    }
    const free = ready.filter(({ fan_id }) => !deps.orders.isTaken(fan_id, sessionId));
    const mine = isOurs ? (free[0] && isOurs(free[0]) ? free.filter(isOurs) : []) : free;
    // What others are sending just now counts for today as well.
    const orders = sendOrders(mine, settings, sessionId, left - (ready.length - free.length));
    return { settings, stop: null, sentToday, readyActions: ready.length, orders };
  }

  const nothingToSay: RuntimeEvent = { code: '', message: '' };

  function whyNothingIsSent(settings: AgentSettings): RuntimeEvent | null {
    if (settings.paused) {
      return {
        level: 'warning',
        code: 'emergency_paused',
        message: 'Ondi is paused for this creator.',
      };
    }
    if (settings.mode !== 'auto') return nothingToSay;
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
      if (orders.length >= limit) break;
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

  return { keepAnswers, orderSending };
}

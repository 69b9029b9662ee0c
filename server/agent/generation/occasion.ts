/*
 * Determines what a draft answers, either the fan's latest message or a commerce trigger, and
 * finds a draft already stored for it. findOccasion refuses chats that need no reply or fall
 * outside their time window. The ids it returns identify the occasion, both for existingDraft and
 * for the generator's map of running drafts.
 */
import type { DraftTrigger } from '../../../shared/agent.ts';
import { type Clock, parseInstant } from '../../base/clock.ts';
import { refuse } from '../../base/errors.ts';
import type { Reader } from '../../store/database.ts';
import type { AiAgentDraftRow, FanRow } from '../../store/rows.ts';
import { type ChatMessage, newestMessages } from '../conversation/tempo.ts';
import { agentSettingsRow, type SettingsDeps } from '../settings/settings.ts';

/** What the cycle found to write about, other than a message of the fan. */
export interface OndiCommerceTrigger {
  kind: Exclude<DraftTrigger, 'inbound'>;
  eventId: number | null;
  offerId: number | null;
  scriptId: number | null;
  amountCents: number;
  priceCents: number;
  createdAt: string;
}

export interface DraftTarget {
  creatorId: number;
  agencyId: number;
  fan: FanRow;
  trigger?: OndiCommerceTrigger;
}

/** The one thing that a draft answers. It never has two drafts. */
export interface Occasion {
  kind: DraftTrigger;
  source: ChatMessage;
  messages: ChatMessage[];
  sourceMessageId: number | null;
  eventId: number | null;
  offerId: number | null;
}

const minute = 60_000;
/**
 * In minutes, counted from the trigger's own time rather than from the fan's message.
 */
const commerceWindowMinutes = { purchase_followup: 15, offer_nudge: 20 };

/** Refuses what can't or needn't be answered any more. */
export function findOccasion(
  deps: SettingsDeps & { clock: Clock },
  { creatorId, agencyId, fan, trigger }: DraftTarget,
): Occasion {
  const messages = newestMessages(deps.db, fan.id, 80);
  // A trigger may follow a message of the creator, so the fan's latest one is searched for;
  // without a trigger the very last message must be the fan's.
  const source = trigger ? messages.findLast(({ direction }) => direction === 'inbound') : messages.at(-1);
  if (source?.direction !== 'inbound') refuse(409, 'This conversation does not currently need a reply');
  const { replyMaxAgeMinutes } = agentSettingsRow(deps, creatorId, agencyId);
  const age = deps.clock.millis() - parseInstant(trigger?.createdAt || source.created_at);
  const limit = trigger ? commerceWindowMinutes[trigger.kind] : replyMaxAgeMinutes;
  // Written as a negation so that an age of NaN is refused along with future times. With a limit
  // of 180, exactly 180 minutes still passes.
  if (!(age >= 0 && age <= limit * minute)) {
    refuse(409, `This message is older than Ondi's ${replyMaxAgeMinutes}-minute reply window`);
  }
  // A trigger leaves sourceMessageId null, so its draft isn't confused with the one that answered
  // the same message. The unused ids must be null, not 0 or false.
  return {
    kind: trigger?.kind ?? 'inbound',
    source,
    messages,
    sourceMessageId: trigger ? null : source.id,
    eventId: (trigger?.kind === 'purchase_followup' && trigger.eventId) || null,
    offerId: (trigger?.kind === 'offer_nudge' && trigger.offerId) || null,
  };
}

/**
 * In SQL a comparison with NULL isn't true, so the unused ids match no row. AND binds tighter than
 * OR, so the kind restricts just the offer id. If several rows match, the highest id wins.
 */
export const existingDraft = (
  db: Reader,
  fanId: number,
  { kind, sourceMessageId, eventId, offerId }: Occasion,
): AiAgentDraftRow | undefined =>
  db.get(
    `SELECT * FROM ai_agent_drafts WHERE fan_id = @fanId AND (
       source_message_id = @sourceMessageId OR trigger_event_id = @eventId
       OR trigger_offer_id = @offerId AND trigger_kind = @kind)
     ORDER BY id DESC LIMIT 1`,
    { fanId, kind, sourceMessageId, eventId, offerId },
  );

import type { AgentSettings } from '../../../shared/agent.ts';
import type { Clock } from '../../base/clock.ts';
import { classifyConversation } from '../../creator-voice-engine/classify.ts';
import type { Writer } from '../../store/database.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';
import { newestMessages } from '../conversation/tempo.ts';
import { formatAgentDraft } from '../drafts/drafts.ts';
import { doubtsAbout, linesOf, newerMessageReason, riskSays } from '../drafts/doubts.ts';
import { openHold, takeOver } from '../drafts/open-hold.ts';
import { rejectDraft } from '../drafts/policy.ts';
import { hasUnreadMessages } from '../drafts/read-messages.ts';
import { ondiResolvedOffer } from '../offers/resolved-offer.ts';

/**
 * Whether a draft may still go out without a person. Chat, prices and playbook may have changed since it was written:
 * one that the fan has written past is set aside, a doubtful one is left to a person.
 */
export function mayStillGoAlone(
  deps: { db: Writer; clock: Clock },
  draft: AiAgentDraftRow,
  settings: AgentSettings,
): boolean {
  const { db, clock } = deps;
  if (hasUnreadMessages(db, draft)) {
    rejectDraft(deps, draft, 'unread_message', newerMessageReason);
    return false;
  }
  const messages = newestMessages(db, draft.fan_id, 80);
  const priceCents =
    draft.action === 'offer'
      ? ondiResolvedOffer(db, draft, draft.agency_id)?.priceCents
      : // A nudge speaks of the offer that the fan has.
        db.value<number>('SELECT price_cents FROM ppv_offers WHERE id = ?', [draft.trigger_offer_id]);
  const classification = classifyConversation('', messages);
  const { riskLevel } = classification;
  const risk = { code: `risk_${riskLevel}`, says: riskSays(classification), isOfChat: true };
  const doubts = [
    ...(riskLevel === 'low' ? [] : [risk]),
    ...doubtsAbout({ messages, settings, priceCents }, draft.body),
  ];
  const open = openHold(db, draft.fan_id);
  if (!doubts.length && !open) return true;
  const { action, reason } = formatAgentDraft(draft);
  const held = takeOver(
    {
      action: riskLevel === 'low' ? action : 'escalate',
      riskLevel,
      requiresHumanReview: true,
      reasonCode: doubts[0]?.code ?? '',
      reason: linesOf(...doubts.map(({ says }) => says), reason),
      heldFor: linesOf(...doubts.filter(({ isOfChat }) => isOfChat).map(({ says }) => says)),
    },
    open,
  );
  db.run(
    `UPDATE ai_agent_drafts SET requires_human_review = 1, action = @action, risk_level = @riskLevel, reason = @reason,
       reason_code = @reasonCode, held_for = @heldFor, updated_at = @now
     WHERE id = @id`,
    { ...held, requiresHumanReview: 1, now: clock.now(), id: draft.id },
  );
  return false;
}

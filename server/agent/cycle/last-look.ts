import type { AgentSettings } from '../../../shared/agent.ts';
import type { Clock } from '../../base/clock.ts';
import { classifyConversation } from '../../creator-voice-engine/classify.ts';
import type { Writer } from '../../store/database.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';
import { newestMessages } from '../conversation/tempo.ts';
import { doubtsAbout, isPersonDue, newerMessageReason } from '../drafts/doubts.ts';
import { rejectDraft } from '../drafts/policy.ts';
import { hasUnreadMessages } from '../drafts/read-messages.ts';
import { namesOtherPrice } from '../offers/named-price.ts';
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
  const chat = { messages, settings, isPersonDue: isPersonDue(db, draft.fan_id) };
  const priceCents =
    draft.action === 'offer'
      ? ondiResolvedOffer(db, draft, draft.agency_id)?.priceCents
      : // A nudge speaks of the offer that the fan has.
        db.value<number>('SELECT price_cents FROM ppv_offers WHERE id = ?', [draft.trigger_offer_id]);
  const { riskLevel } = classifyConversation('', messages);
  const [doubt] = [
    ...(riskLevel === 'low' ? [] : [`risk_${riskLevel}`]),
    ...doubtsAbout(chat, draft.body),
    ...(priceCents !== undefined && namesOtherPrice(draft.body, priceCents) ? ['other_price'] : []),
  ];
  if (!doubt) return true;
  db.run(
    'UPDATE ai_agent_drafts SET requires_human_review = 1, reason_code = ?, updated_at = ? WHERE id = ?',
    [doubt, clock.now(), draft.id],
  );
  return false;
}

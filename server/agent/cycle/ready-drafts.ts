import type { AgentSettings } from '../../../shared/agent.ts';
import { type Clock, parseInstant } from '../../base/clock.ts';
import type { Reader } from '../../store/database.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';
import { ondiConversationTempo } from '../conversation/tempo.ts';
import type { OndiVoiceStatistics } from '../conversation/voice-statistics.ts';
import { isRested, replyWindowOf } from './candidates.ts';
import { wroteSinceOffer, wroteSincePurchase } from './commerce.ts';

/** The least confidence with which a draft is ever sent by itself. */
export const leastConfidence = 0.82;
/** The condition for draft `d` to need no person. */
const goesAlone = `d.requires_human_review = 0 AND d.confidence >= ${leastConfidence} AND d.risk_level = 'low'
  AND d.action IN ('reply', 'offer')`;
const commerceLifeMs = 20 * 60_000;

type ReadyDraft = AiAgentDraftRow & { asked_at: string; asked: string | null };

/**
 * The drafts that may go out by themselves now, the liveliest chats first. Who has just bought gets the follow-up and no
 * other answer: after one, it would come too late.
 */
export function readyDrafts(
  deps: { db: Reader; clock: Clock },
  creatorId: number,
  settings: AgentSettings,
  statistics: OndiVoiceStatistics,
): AiAgentDraftRow[] {
  const { db, clock } = deps;
  const drafts = db.all<ReadyDraft>(
    `SELECT d.*, COALESCE(w.asked_at, d.created_at) AS asked_at, COALESCE(m.body, (
         SELECT body FROM messages WHERE fan_id = d.fan_id AND direction = 'inbound'
         ORDER BY created_at DESC, id DESC LIMIT 1)) AS asked
     FROM ai_agent_drafts d
     LEFT JOIN waiting_chats w ON w.fan_id = d.fan_id AND w.message_id = d.source_message_id
     LEFT JOIN messages m ON m.id = w.message_id
     LEFT JOIN events e ON e.id = d.trigger_event_id
     LEFT JOIN ppv_offers o ON o.id = d.trigger_offer_id
     WHERE d.creator_id = @creatorId AND d.status = 'pending' AND d.created_at >= @from
       AND ${goesAlone}
       AND CASE d.trigger_kind
         WHEN 'inbound' THEN w.asked_at BETWEEN @from AND @to
         WHEN 'purchase_followup' THEN d.created_at >= @commerceSince AND NOT ${wroteSincePurchase}
         WHEN 'offer_nudge' THEN d.created_at >= @commerceSince AND NOT ${wroteSinceOffer} AND o.status = 'sent'
       END
     ORDER BY CASE d.trigger_kind WHEN 'purchase_followup' THEN 0 WHEN 'inbound' THEN 1 ELSE 2 END,
       COALESCE(w.asked_at, d.created_at), d.id
     LIMIT 20`,
    {
      creatorId,
      ...replyWindowOf(settings, clock),
      commerceSince: new Date(clock.millis() - commerceLifeMs).toISOString(),
    },
  );
  const isFollowUp = ({ trigger_kind }: ReadyDraft) => trigger_kind === 'purchase_followup';
  const buyers = new Set(drafts.filter(isFollowUp).map(({ fan_id }) => fan_id));
  return drafts
    .filter((draft) => isFollowUp(draft) || !buyers.has(draft.fan_id))
    .map((draft) => ({
      draft,
      tempo: ondiConversationTempo(deps, {
        creatorId,
        fanId: draft.fan_id,
        sourceMessageId: draft.source_message_id,
        sourceBody: draft.asked ?? '',
        typicalReplyDelaySeconds: statistics.typicalReplyDelaySeconds,
      }),
    }))
    .filter(({ draft, tempo }) => draft.trigger_kind !== 'inbound' || isRested(clock, draft.asked_at, tempo))
    .sort(
      (a, b) =>
        b.tempo.intensityScore - a.tempo.intensityScore ||
        parseInstant(a.draft.asked_at) - parseInstant(b.draft.asked_at),
    )
    .map(({ draft }) => draft);
}

/** The fans, by their Fansly ids, whose drafts wait for a person. */
export const fansLeftToPeople = (db: Reader, creatorId: number): string[] =>
  db
    .all<{ id: string }>(
      `SELECT f.platform_fan_id AS id FROM ai_agent_drafts d JOIN fans f ON f.id = d.fan_id
       WHERE d.creator_id = ? AND d.status = 'pending' AND f.platform_fan_id IS NOT NULL
       GROUP BY f.id HAVING MAX(${goesAlone}) = 0`,
      [creatorId],
    )
    .map(({ id }) => id);

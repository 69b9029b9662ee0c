import type { AgentDraft } from '../../../shared/agent.ts';
import { holdReason } from '../../../shared/hold-reasons.ts';
import { agentsMessage } from '../conversation/authorship.ts';
import type { Reader } from '../../store/database.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';
import { linesOf, newerMessageCode } from './doubts.ts';

// What a chat was left to a person for belongs to the chat, not to the draft that stood there: the fan writes on, and
// the next draft knows nothing of it. So each new draft takes over what is still open.

/** Each new draft may say the same in other words, so small doubts stop here. A serious one finds room. */
const mostReasons = 3;
const mostSeriousReasons = 6;

export interface OpenHold {
  /** Only a person's own words in the chat settle it. */
  isSerious: boolean;
  riskLevel: string;
  reasons: string;
}

/**
 * What the chat waits for a person for. Approving a later answer settles it too, unless it is serious. A draft that was
 * only badly worded leaves nothing open, nor do doubts about writing first: no card ever asks for those.
 */
export function openHold(db: Reader, fanId: number): OpenHold | undefined {
  const held = db.all<Pick<AiAgentDraftRow, 'action' | 'risk_level' | 'held_for'>>(
    `SELECT d.action, d.risk_level, CASE WHEN d.held_for = '' AND d.action = 'escalate' THEN d.reason ELSE d.held_for END
         AS held_for
     FROM ai_agent_drafts d LEFT JOIN messages s ON s.id = d.source_message_id
     WHERE d.fan_id = ? AND d.status <> 'sent'
       AND (d.action = 'escalate' AND (d.status = 'pending' OR d.held_for <> '')
         OR d.trigger_kind = 'inbound' AND (d.held_for <> '' OR d.reason_code = '${newerMessageCode}'))
       AND NOT EXISTS (
         SELECT 1 FROM messages m WHERE m.fan_id = d.fan_id AND m.direction = 'outbound'
           AND m.created_at > COALESCE(s.created_at, d.created_at) AND NOT ${agentsMessage('m')})
       AND (d.action = 'escalate' OR NOT EXISTS (
         SELECT 1 FROM ai_agent_drafts later
         WHERE later.fan_id = d.fan_id AND later.id > d.id AND later.status = 'sent'))
     ORDER BY d.id`,
    [fanId],
  );
  if (!held.length) return undefined;
  return {
    isSerious: held.some(({ action }) => action === 'escalate'),
    riskLevel: held.map(({ risk_level }) => risk_level).reduce(worse),
    reasons: linesOf(...held.map(({ held_for }) => held_for)),
  };
}

const worse = (one: string, other: string): string =>
  ['critical', 'high'].find((level) => level === one || level === other) ?? one;

type Holdable = Pick<AgentDraft, 'action' | 'riskLevel' | 'reason' | 'reasonCode' | 'requiresHumanReview'> & {
  heldFor: string;
};

/** The draft with what its chat still waits for. */
export function takeOver<Draft extends Holdable>(draft: Draft, open: OpenHold | undefined): Draft {
  if (!open) return draft;
  const older = open.reasons.split('\n');
  const stillOpen = older.filter((line) => line && !draft.heldFor.split('\n').includes(line));
  const most = Math.max(older.length, draft.action === 'escalate' ? mostSeriousReasons : mostReasons);
  return {
    ...draft,
    action: open.isSerious ? 'escalate' : draft.action,
    riskLevel: worse(draft.riskLevel, open.riskLevel),
    requiresHumanReview: true,
    reasonCode: draft.reasonCode || 'person_due',
    heldFor: linesOf(open.reasons, draft.heldFor).split('\n').slice(0, most).join('\n'),
    reason: linesOf(
      ...stillOpen.map((line) => holdReason('stillOpen', line)),
      open.reasons ? '' : holdReason('earlierAnswer'),
      ...draft.reason.split('\n').filter((line) => !stillOpen.includes(line)),
    ),
  };
}

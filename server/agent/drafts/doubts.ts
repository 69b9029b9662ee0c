import type { AgentSettings } from '../../../shared/agent.ts';
import { lacksFacts } from '../../creator-voice-engine/persona.ts';
import { type ConversationMessage, isOwn, unansweredTexts } from '../../creator-voice-engine/text.ts';
import type { Reader } from '../../store/database.ts';
import { isPlainRefusal } from '../offers/refusals.ts';

/** Of a draft that came too late. Where a person wanted to send it, the chat stays theirs. */
export const newerMessageCode = 'newer_message';
export const newerMessageReason = 'A newer Fansly message arrived before this reply was sent.';

/** Whether a draft was left to a person in this chat, and nobody has written there since. */
export const isPersonDue = (db: Reader, fanId: number): boolean =>
  db.value(
    `SELECT 1 FROM ai_agent_drafts d LEFT JOIN messages s ON s.id = d.source_message_id
     WHERE d.fan_id = ? AND d.requires_human_review <> 0
       AND (d.status = 'pending' OR d.reason_code = '${newerMessageCode}')
       AND NOT EXISTS (
         SELECT 1 FROM messages m WHERE m.fan_id = d.fan_id AND m.direction = 'outbound'
           AND m.created_at > COALESCE(s.created_at, d.created_at))
     LIMIT 1`,
    [fanId],
  ) !== undefined;

export interface DoubtfulChat {
  messages: readonly ConversationMessage[];
  settings: Pick<AgentSettings, 'personaAge' | 'personaLocation'>;
  isPersonDue: boolean;
}

/** Why a person should see an answer before the fan does, apart from the risk and the text itself. */
export function doubtsAbout({ messages, settings, isPersonDue }: DoubtfulChat, answer: string): string[] {
  const newest = messages.findLast((message) => !isOwn(message))?.body ?? '';
  const asked = [...unansweredTexts(messages), newest];
  return [
    asked.some(isPlainRefusal) && 'refusal',
    lacksFacts(asked, answer, settings) && 'persona_unknown',
    isPersonDue && 'person_due',
  ].filter((reason) => reason !== false);
}

import { safeJsonArray } from '../../base/values.ts';
import { isOwn } from '../../creator-voice-engine/text.ts';
import { unansweredMessages } from '../../../shared/unanswered.ts';
import { parseInstant } from '../../base/clock.ts';
import type { Reader } from '../../store/database.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';
import { type ChatMessage, newestMessages } from '../conversation/tempo.ts';

// A draft carries which of the fan's messages it was written on. Up to the last moment, in the service and once more in
// the chat itself, it goes out only when no other one waits there.

const mostMessages = 40;

export const readMessages = (messages: readonly ChatMessage[]): string[] =>
  messages
    .filter((message) => !isOwn(message))
    .slice(-mostMessages)
    .map(({ source_hash }) => source_hash ?? '');

/** Whether the fan has written what the draft doesn't know. It may have come in late, behind newer messages. */
export function hasUnreadMessages(
  db: Reader,
  { fan_id, read_messages }: Pick<AiAgentDraftRow, 'fan_id' | 'read_messages'>,
): boolean {
  const read = safeJsonArray(read_messages);
  const waiting = unansweredMessages(newestMessages(db, fan_id, mostMessages), ({ created_at }) =>
    parseInstant(created_at),
  );
  return waiting.some(({ source_hash }) => !read.includes(source_hash ?? ''));
}

/** Fansly's ids of the messages, by which the page knows them. */
export const fanslyIdsOf = ({ read_messages }: Pick<AiAgentDraftRow, 'read_messages'>): string[] =>
  safeJsonArray(read_messages).map((hash) => String(hash).split(':').at(-1)!);

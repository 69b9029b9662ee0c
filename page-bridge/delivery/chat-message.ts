/** Posts a message into a chat: the one step of a delivery that can't be taken back. */
import { firstText, recordOf } from '../../shared/fansly/records.ts';
import type { RequestOptions } from '../gateway/gateway.ts';
import type { Attachment } from './attachments.ts';
import type { SentMessage } from './checks.ts';
import { fateOfPost, messageAttachmentIds } from './fansly-answers.ts';
import type { FanslyRequests, PostResult } from './fansly-requests.ts';
import type { SendAttempt } from './send-lock.ts';

interface ChatMessage extends RequestOptions {
  /** What to look for in the chat, should the answer get lost. */
  sent: SentMessage;
  attachments: readonly Attachment[];
  attempt: SendAttempt;
  /** Keeps the message from leaving. */
  signal?: AbortSignal;
}

export interface PostedMessage extends PostResult {
  /**
   * `refused`: the message isn't in the chat. `unknown`: it left, and no answer tells what became of it.
   */
  outcome: 'accepted' | 'refused' | 'unknown';
  messageId: string;
  attachmentIds: string[];
  body: object;
}

const CHAT_MESSAGE = 1;

/** Fails only while the message hasn't left. */
export async function postFanslyChatMessage(
  requests: Pick<FanslyRequests, 'postFanslyJson'>,
  { sent, attachments, attempt, signal, priority }: ChatMessage,
): Promise<PostedMessage> {
  const body = {
    type: CHAT_MESSAGE,
    content: sent.content,
    groupId: sent.groupId,
    inReplyTo: '',
    correlationId: '0',
    attachments: attachments.map(({ contentType, contentId, pos }) => ({ contentType, contentId, pos })),
  };
  let hasLeft = false;
  const onLeaving = () => {
    attempt.note({ state: 'leaving', sent });
    hasLeft = true;
  };
  const nothing = { messageId: '', attachmentIds: [], body };
  let answer: PostResult;
  try {
    answer = await requests.postFanslyJson('/message', body, { priority, signal, onLeaving });
  } catch (error) {
    if (!hasLeft) throw error;
    return { ok: false, status: 0, payload: null, outcome: 'unknown', ...nothing };
  }
  if (!answer.ok) {
    const fate = fateOfPost(answer.status, answer.payload);
    if (fate === 'unknown') return { ...answer, outcome: 'unknown', ...nothing };
    // A server that failed may have kept the message, so it is looked for before the same goes out again.
    attempt.note(fate === 'refused' ? { state: 'unsent' } : { state: 'refused', sent });
    return { ...answer, outcome: 'refused', ...nothing };
  }
  const message = recordOf(answer.payload?.response);
  const messageId = firstText(message.id);
  attempt.note({ state: 'accepted', sent: { ...sent, messageId } });
  return { ...answer, outcome: 'accepted', messageId, attachmentIds: messageAttachmentIds(message), body };
}

import type { AgentDraft, ReplyQueueItem } from '../../../shared/agent.ts';

// What an operator types is meant for the fan, whatever draft it was typed over: the agent writes a new one whenever the
// fan writes on. It steps aside, but stays in sight, where it doesn't fit any more: above something for sale that it
// wasn't written for, and once the chat was answered without it.

export interface TypedReply {
  text: string;
  /** The script that the draft below it sells. */
  sells: number | null;
  isAnswered: boolean;
}
/** By fan. */
export type TypedReplies = Readonly<Record<number, TypedReply>>;

const soldBy = (draft: AgentDraft | null) => (draft?.action === 'offer' ? (draft.scriptId ?? 0) : null);

export const typedOver = (draft: AgentDraft | null, text: string): TypedReply => ({
  text,
  sells: soldBy(draft),
  isAnswered: false,
});

/** What the editor shows for a fan, and what was typed but doesn't fit there. */
export function replyTo(
  typed: TypedReplies,
  { fanId, draft }: Pick<ReplyQueueItem, 'fanId' | 'draft'>,
): { text: string | undefined; aside: string } {
  const reply = typed[fanId];
  if (!reply) return { text: draft?.body, aside: '' };
  const fits = !reply.isAnswered && (!draft || soldBy(draft) === reply.sells);
  return fits ? { text: reply.text, aside: '' } : { text: draft?.body, aside: reply.text };
}

export const withoutReply = (typed: TypedReplies, fanId: number, text?: string): TypedReplies =>
  text === undefined || typed[fanId]?.text === text
    ? Object.fromEntries(Object.entries(typed).filter(([id]) => Number(id) !== fanId))
    : typed;

/** Who has left the queue has an answer. */
export const afterAnswers = (typed: TypedReplies, queue: readonly ReplyQueueItem[]): TypedReplies =>
  Object.fromEntries(
    Object.entries(typed).map(([id, reply]) => [
      id,
      queue.some(({ fanId }) => fanId === Number(id)) ? reply : { ...reply, isAnswered: true },
    ]),
  );

import { randomUUID } from 'node:crypto';
import type { Clock } from '../../base/clock.ts';
import type { Writer } from '../../store/database.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';
import { unprovenDrafts } from './unproven.ts';

// Several windows may work on the same chats, here and on other machines. Whoever gets the order to send a draft has
// some time for it, in which nobody else gets one for that chat. A window that is gone can't report, so afterwards the
// next one goes on: it looks for the message first, and the late page of the first one sends nothing any more.

/** Counted from when another machine could see the order first. */
const sendWithinMs = 45_000;
/** Two rounds of another window, counted from when it sees the order: the machines' clocks may differ. */
const heldMs = 50_000;

type Held = Pick<AiAgentDraftRow, 'id' | 'order_id'>;

export interface Orders {
  /** Whether another window than this session's may be writing to the fan just now. */
  isTaken(fanId: number, sessionId: number): boolean;
  isHeldByOther(draft: Held, sessionId: number): boolean;
  /** Notes the order on the draft and answers how to take it back. */
  note(draft: AiAgentDraftRow, sessionId: number): () => void;
  /** What others have ordered for the creator is seen from now on, though nothing is to be sent there yet. */
  look(creatorId: number): void;
  /** Until when the page may send what is ordered now. */
  sendBefore(limits: { knownForMs?: number; leftMs?: number }): string;
}

export function createOrders({ db, clock }: { db: Writer; clock: Clock }): Orders {
  const service = randomUUID();
  const holder = (sessionId: number) => `${service}:${sessionId}:`;
  const seen = new Map<number, { orderId: string; at: number }>();

  function isHeldByOther({ id, order_id: orderId }: Held, sessionId: number): boolean {
    if (!orderId || orderId.startsWith(holder(sessionId))) return false;
    if (seen.get(id)?.orderId !== orderId) seen.set(id, { orderId, at: clock.steady() });
    return clock.steady() - seen.get(id)!.at < heldMs;
  }

  return {
    isHeldByOther,
    isTaken: (fanId, sessionId) =>
      // Each one's time begins when it is first seen.
      unprovenDrafts(db, fanId).filter((draft) => isHeldByOther(draft, sessionId)).length > 0,
    note(draft, sessionId) {
      const orderId = holder(sessionId) + randomUUID();
      db.run('UPDATE ai_agent_drafts SET ordered_at = COALESCE(ordered_at, ?), order_id = ? WHERE id = ?', [
        clock.now(),
        orderId,
        draft.id,
      ]);
      return () =>
        void db.run('UPDATE ai_agent_drafts SET ordered_at = ?, order_id = ? WHERE id = ? AND order_id = ?', [
          draft.ordered_at,
          draft.order_id,
          draft.id,
          orderId,
        ]);
    },
    look(creatorId) {
      const ordered = db.all<Held>(
        `SELECT id, order_id FROM ai_agent_drafts
         WHERE creator_id = ? AND status IN ('pending', 'rejected') AND ordered_at IS NOT NULL`,
        [creatorId],
      );
      for (const draft of ordered) isHeldByOther(draft, 0);
    },
    sendBefore: ({ knownForMs = 0, leftMs = Infinity }) =>
      new Date(clock.millis() + Math.min(sendWithinMs - knownForMs, leftMs)).toISOString(),
  };
}

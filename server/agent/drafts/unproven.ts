import { notDelivered } from '../../../shared/agent.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';

// From the moment a draft is handed out to be sent, its message may be in the chat, whatever becomes of the window, the
// page or the report. Until it is proven to be there or not, the agent sends that chat nothing else.

export const unprovenDrafts = (db: Reader, fanId: number): AiAgentDraftRow[] =>
  db.all(
    `SELECT * FROM ai_agent_drafts WHERE fan_id = ? AND ordered_at IS NOT NULL AND status <> 'sent'
     ORDER BY ordered_at`,
    [fanId],
  );

/** The chat was read, and the message isn't there. The draft's card says so. */
export const noteAbsence = (db: Writer, draftId: number): void =>
  void db.run(
    'UPDATE ai_agent_drafts SET ordered_at = NULL, order_id = NULL, delivery_error = ? WHERE id = ?',
    [notDelivered, draftId],
  );

/** Leaves its occasion to a new draft, but stays known: its message may still turn up. */
export const standAside = (db: Writer, draftId: number): void =>
  void db.run(
    `UPDATE ai_agent_drafts SET status = 'rejected', source_message_id = NULL, trigger_event_id = NULL,
       trigger_offer_id = NULL WHERE id = ?`,
    [draftId],
  );

import type { Reader } from '../../store/database.ts';
import type { Row } from './followed-tables.ts';

// A draft is written to be sent to a fan, by one device only. So what another one has sent, or may be sending just now,
// stays as it is there, whatever was done to it here.

export const drafts = 'ai_agent_drafts';

/** The condition for a draft to have reached nobody. */
export const isUnsent = `ordered_at IS NULL AND status <> 'sent'`;

/** Whether the other device's version of a draft stays. `known` is what it was when this device last had it from there. */
export function isSettledThere(there: Row | undefined, known: Row, here: Row): boolean {
  if (!there) return false;
  const isTaken = there.order_id !== null && there.order_id !== known.order_id;
  return there.status === 'sent' || (isTaken && here.status !== 'sent');
}

/**
 * Whether a draft from here has a place there. Where the other device has written one for the same occasion, that one
 * stays, and this one only when its message may be in the chat: then without the occasion.
 */
export function findPlace(db: Reader, here: Row): boolean {
  const other = db.get(
    `SELECT 1 FROM ${drafts} WHERE fan_id = @fan_id AND NOT (id = @id AND created_at = @created_at) AND (
       source_message_id = @source_message_id OR trigger_event_id = @trigger_event_id
       OR trigger_offer_id = @trigger_offer_id AND trigger_kind = @trigger_kind)`,
    here,
  );
  if (!other) return true;
  here.source_message_id = here.trigger_event_id = here.trigger_offer_id = null;
  if (here.status === 'pending') here.status = 'rejected';
  return here.ordered_at !== null || here.status === 'sent';
}

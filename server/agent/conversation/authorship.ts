/**
 * The condition that the agent wrote an outbound message, approved or not. Its own record of what it sent says so;
 * Fansly's copy, which may come in first, is known by the words and time of the draft.
 */
export const agentsMessage = (message: string): string =>
  `(lower(substr(COALESCE(${message}.source_hash, ''), 1, 4)) = 'ondi' OR EXISTS (
    SELECT 1 FROM ai_agent_drafts own
    WHERE own.fan_id = ${message}.fan_id AND trim(own.body) = trim(${message}.body)
      AND (own.ordered_at IS NOT NULL OR own.status = 'sent' AND own.action IN ('reply', 'offer'))
      AND abs(julianday(COALESCE(own.sent_at, own.ordered_at)) - julianday(${message}.created_at)) < 30.0 / 1440))`;

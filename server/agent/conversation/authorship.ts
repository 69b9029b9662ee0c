/**
 * The condition that the agent wrote an outbound message, approved or not. Its own record of what it sent says so;
 * Fansly's copy, which may come in first, is known by the words and time of the draft, or by Fansly's id once the record
 * has it: a person may say the same.
 */
export const agentsMessage = (message: string): string =>
  `(lower(substr(COALESCE(${message}.source_hash, ''), 1, 4)) = 'ondi' OR EXISTS (
    SELECT 1 FROM ai_agent_drafts own
    WHERE own.fan_id = ${message}.fan_id AND trim(own.body) = trim(${message}.body)
      AND (own.ordered_at IS NOT NULL OR own.status = 'sent' AND own.action IN ('reply', 'offer'))
      AND abs(julianday(COALESCE(own.sent_at, own.ordered_at)) - julianday(${message}.created_at)) < 30.0 / 1440
      AND NOT EXISTS (
        SELECT 1 FROM messages record
        WHERE record.fan_id = own.fan_id AND record.source_hash GLOB 'ondi:' || own.id || ':[0-9]*'
          AND ${message}.source_hash NOT LIKE '%' || substr(record.source_hash, length('ondi:' || own.id) + 1))))`;

import type { Clock } from '../base/clock.ts';
import type { Writer } from './database.ts';

const keptMs = 2 * 86_400_000;
/** As many as an operator is shown of a creator's. */
const keptOfEach = 50;

/**
 * Each draft of the agent's leaves a log, and every machine of the agency carries them all. Older ones go, but for those
 * of drafts that may still be sent: what a draft offers may stand in its log alone.
 */
export function removeOldGenerationLogs({ db, clock }: { db: Writer; clock: Clock }): void {
  db.run(
    `DELETE FROM ai_generation_logs WHERE id IN (
       SELECT id FROM (
         SELECT id, draft_id, created_at,
           ROW_NUMBER() OVER (PARTITION BY creator_id ORDER BY created_at DESC, id DESC) AS place
         FROM ai_generation_logs)
       WHERE place > ${keptOfEach} AND julianday(created_at) < julianday(?) AND NOT EXISTS (
         SELECT 1 FROM ai_agent_drafts d
         WHERE d.id = draft_id AND (d.status = 'pending' OR d.ordered_at IS NOT NULL AND d.status <> 'sent')))`,
    [new Date(clock.millis() - keptMs).toISOString()],
  );
}

import { ageHoldCode } from '../../../shared/agent.ts';
import type { Clock } from '../../base/clock.ts';
import { statesMinorAge } from '../../creator-voice-engine/age.ts';
import type { ConversationMessage } from '../../creator-voice-engine/text.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { AiAgentDraftRow } from '../../store/rows.ts';

// The agent never writes to a fan who has told an age under 18, whatever came after. The hold is a draft without a
// text: pending, it heads the reply queue; set aside by a person, it still keeps the agent away.

const holdCodes = [
  ageHoldCode,
  // From earlier releases.
  'age_risk_username_uncertain',
  'age_risk_explicit',
  'minor_detected',
  'underage_detected',
];
export const isAgeHold = ({ reason_code }: Pick<AiAgentDraftRow, 'reason_code'>): boolean =>
  holdCodes.includes(reason_code);

/** The condition for a row of drafts to be such a hold. */
export const ageHoldCondition = `reason_code IN (${holdCodes.map((code) => `'${code}'`).join(', ')})`;

const ageHold = (db: Reader, fanId: number): AiAgentDraftRow | undefined =>
  db.get(
    `SELECT * FROM ai_agent_drafts WHERE fan_id = ? AND ${ageHoldCondition}
     ORDER BY status = 'pending' DESC, id DESC LIMIT 1`,
    [fanId],
  );

/** The fan's hold. Every message ever stored is looked at, and a new hold takes the place of all waiting drafts. */
export function holdIfMinor(
  { db, clock }: { db: Writer; clock: Clock },
  fan: { id: number; creator_id: number },
  agencyId: number,
): AiAgentDraftRow | undefined {
  const held = ageHold(db, fan.id);
  if (held) return held;
  const messages = db.all<ConversationMessage & { created_at: string }>(
    'SELECT direction, body, created_at FROM messages WHERE fan_id = ? ORDER BY created_at, id',
    [fan.id],
  );
  if (!statesMinorAge(messages)) return undefined;
  return db.transaction(() => {
    const now = clock.now();
    db.run(
      `UPDATE ai_agent_drafts SET status = 'rejected', updated_at = ? WHERE fan_id = ? AND status = 'pending'`,
      [now, fan.id],
    );
    return db.get<AiAgentDraftRow>(
      `INSERT INTO ai_agent_drafts (agency_id, creator_id, fan_id, body, action, reason, reason_code, risk_level,
         confidence, created_at, updated_at)
       VALUES (@agencyId, @creatorId, @fanId, '', 'escalate', @reason, '${ageHoldCode}', 'critical', 1, @now, @now)
       RETURNING *`,
      {
        agencyId,
        creatorId: fan.creator_id,
        fanId: fan.id,
        reason: 'This fan has told an age under 18. Ondi will not write to them again.',
        now,
      },
    );
  });
}

import type { AgentSettings } from '../../../shared/agent.ts';
import { type Clock, parseInstant } from '../../base/clock.ts';
import type { Reader } from '../../store/database.ts';
import type { FanRow } from '../../store/rows.ts';
import { ondiConversationTempo } from '../conversation/tempo.ts';
import type { OndiVoiceStatistics } from '../conversation/voice-statistics.ts';
import { ageHoldCondition } from '../drafts/age-hold.ts';
import { ondiContinuousMode } from '../settings/settings.ts';

export const mostCandidates = 4;
/** A draft that our rules reject is written anew, but not for ever. */
const triesPerMessage = 3;

export interface ReplyWindow {
  /** Older messages aren't answered any more. */
  from: string;
  /** Newer ones rest for some seconds, since people often write on. */
  to: string;
}

export function replyWindowOf(settings: AgentSettings, clock: Clock): ReplyWindow {
  const now = clock.millis();
  const restMs = ondiContinuousMode(settings) ? 15_000 : 5000;
  return {
    from: new Date(now - settings.replyMaxAgeMinutes * 60_000).toISOString(),
    to: new Date(now - restMs).toISOString(),
  };
}

/** How long the fan has to wait for an answer that comes by itself. */
export function isRested(
  clock: Clock,
  askedAt: string,
  { recommendedReplyDelaySeconds }: { recommendedReplyDelaySeconds: number },
): boolean {
  return clock.millis() - parseInstant(askedAt) >= recommendedReplyDelaySeconds * 1000;
}

export const hasWaitingChats = (
  { db, clock }: { db: Reader; clock: Clock },
  creatorId: number,
  settings: AgentSettings,
): boolean =>
  db.value<number>(
    'SELECT EXISTS (SELECT 1 FROM waiting_chats WHERE creator_id = @creatorId AND asked_at >= @from)',
    { creatorId, from: replyWindowOf(settings, clock).from },
  ) === 1;

/** The chats to draft replies for now. */
export function replyCandidates(
  deps: { db: Reader; clock: Clock },
  creatorId: number,
  settings: AgentSettings,
  statistics: OndiVoiceStatistics,
): FanRow[] {
  const { db, clock } = deps;
  const waiting = db.all<{ fan_id: number; message_id: number; asked_at: string; body: string }>(
    `SELECT w.fan_id, w.message_id, w.asked_at, m.body
     FROM waiting_chats w JOIN messages m ON m.id = w.message_id
     WHERE w.creator_id = @creatorId AND w.asked_at BETWEEN @from AND @to
       AND NOT EXISTS (
         SELECT 1 FROM ai_agent_drafts d WHERE d.fan_id = w.fan_id
           AND (d.source_message_id = w.message_id AND d.status IN ('pending', 'sent') OR d.${ageHoldCondition}))
       AND (SELECT COUNT(*) FROM ai_generation_logs g
            WHERE g.fan_id = w.fan_id AND g.status = 'success' AND g.created_at >= w.asked_at) < ${triesPerMessage}
     ORDER BY w.asked_at, w.message_id LIMIT 120`,
    { creatorId, ...replyWindowOf(settings, clock) },
  );
  const chosen = ondiContinuousMode(settings)
    ? waiting
        .map((chat) => ({
          ...chat,
          tempo: ondiConversationTempo(deps, {
            creatorId,
            fanId: chat.fan_id,
            sourceMessageId: chat.message_id,
            sourceBody: chat.body,
            typicalReplyDelaySeconds: statistics.typicalReplyDelaySeconds,
          }),
        }))
        .map((chat) => ({ ...chat, isDue: isRested(clock, chat.asked_at, chat.tempo) }))
        // Where more wait than one pass can do, the next ones are begun before their time has come.
        .filter(({ isDue }) => isDue || waiting.length > mostCandidates)
        .sort((a, b) => Number(b.isDue) - Number(a.isDue) || b.tempo.intensityScore - a.tempo.intensityScore)
    : waiting;
  return chosen
    .slice(0, mostCandidates)
    .map(({ fan_id }) => db.get<FanRow>('SELECT * FROM fans WHERE id = ?', [fan_id])!);
}

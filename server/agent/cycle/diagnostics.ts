import type { AgentSettings, CycleDiagnostics } from '../../../shared/agent.ts';
import type { Clock } from '../../base/clock.ts';
import type { Reader } from '../../store/database.ts';
import type { OndiRuntimeStateRow } from '../../store/rows.ts';
import type { CreatorScope } from '../access.ts';
import { engineStatus } from '../runtime/runtime.ts';
import { ondiQuietHoursState } from '../settings/quiet-hours.ts';
import { leastConfidence } from './ready-drafts.ts';

/** What the operator is told about a pass: who waits, what is held back and why. */
export function diagnoseCycle(
  { db, clock }: { db: Reader; clock: Clock },
  { creatorId }: CreatorScope,
  settings: AgentSettings,
  engine: OndiRuntimeStateRow,
): Omit<CycleDiagnostics, 'candidates' | 'generated' | 'generationFailed'> {
  const now = clock.millis();
  const windowStart = new Date(now - settings.replyMaxAgeMinutes * 60_000).toISOString();
  const waiting = (since: string) =>
    db.value<number>('SELECT COUNT(*) FROM waiting_chats WHERE creator_id = ? AND asked_at >= ?', [
      creatorId,
      since,
    ])!;
  const latestInbound = waiting(windowStart);
  const latestInboundTotal = waiting('');
  const pending = db.get<
    Pick<CycleDiagnostics, 'pendingDrafts' | 'manualReview' | 'lowConfidence' | 'nonSendActions'>
  >(
    `SELECT COUNT(*) AS pendingDrafts,
       COUNT(*) FILTER (WHERE requires_human_review <> 0) AS manualReview,
       COUNT(*) FILTER (WHERE requires_human_review = 0 AND confidence < ${leastConfidence}) AS lowConfidence,
       COUNT(*) FILTER (WHERE action NOT IN ('reply', 'offer')) AS nonSendActions
     FROM ai_agent_drafts WHERE creator_id = ? AND status = 'pending'`,
    [creatorId],
  )!;
  const status = engineStatus(engine, now);
  return {
    latestInbound,
    latestInboundTotal,
    outsideReplyWindow: latestInboundTotal - latestInbound,
    ...pending,
    replyWindowMinutes: settings.replyMaxAgeMinutes,
    engine: {
      status,
      consecutiveFailures: engine.consecutive_failures,
      lastErrorCode: engine.last_error_code,
      retryAt: status === 'backoff' ? engine.backoff_until : null,
      lastSuccessAt: engine.last_success_at,
    },
    paused: settings.paused,
    quietHoursActive: ondiQuietHoursState(settings, now).active,
    deliveryMode: settings.mode,
    readyActions: 0,
    dispatchedActions: 0,
  };
}

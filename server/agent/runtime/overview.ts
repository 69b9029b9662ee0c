import type { AgentRuntime } from '../../../shared/agent.ts';
import type { Clock } from '../../base/clock.ts';
import { recordOf, safeJson } from '../../base/values.ts';
import type { Reader } from '../../store/database.ts';
import type { AiGenerationLogRow, OndiRuntimeEventRow } from '../../store/rows.ts';
import { engineStatus, ondiRuntimeStateRow } from './runtime.ts';

/** What an operator reads about a creator's engine. */
export function runtimeOverview(
  { db, clock }: { db: Reader; clock: Clock },
  creatorId: number,
  agencyId: number,
): Pick<AgentRuntime, 'state' | 'events' | 'generations'> {
  const state = ondiRuntimeStateRow(db, creatorId, agencyId);
  const newest = <Row>(table: string, limit: number) =>
    db.all<Row>(
      `SELECT * FROM ${table} WHERE creator_id = ? AND agency_id = ? ORDER BY created_at DESC, id DESC LIMIT ${limit}`,
      [creatorId, agencyId],
    );
  return {
    state: {
      status: engineStatus(state, clock.millis()),
      consecutiveFailures: state.consecutive_failures,
      backoffUntil: state.backoff_until,
      lastErrorCode: state.last_error_code,
      lastErrorAt: state.last_error_at,
      lastSuccessAt: state.last_success_at,
    },
    events: newest<OndiRuntimeEventRow>('ondi_runtime_events', 100).map((event) => ({
      id: event.id,
      category: event.category,
      level: event.level,
      code: event.code,
      message: event.message,
      details: recordOf(safeJson(event.details_json)),
      createdAt: event.created_at,
    })),
    generations: newest<AiGenerationLogRow>('ai_generation_logs', 50).map((log) => ({
      id: log.id,
      requestId: log.request_id,
      model: log.model,
      latencyMs: log.latency_ms,
      status: log.status,
      errorCode: log.error_code,
      createdAt: log.created_at,
    })),
  };
}

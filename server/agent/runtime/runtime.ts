import type { AgentRuntime, EngineStatus } from '../../../shared/agent.ts';
import { type Clock, parseInstant } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { isRecord, recordOf, safeJson, toNumber } from '../../base/values.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { AiGenerationLogRow, OndiRuntimeEventRow, OndiRuntimeStateRow } from '../../store/rows.ts';

// The state of a creator's drafting engine. Each failed call to the cloud holds the next ones back for longer; a
// success or an operator's retry ends that. Beside it stands the log that operators read.

const pausesSeconds = [60, 120, 300, 900, 1800];
const mostFailures = 20;
const eventsKept = 500;
const repeatAfterMs = 60_000;

export function ondiRuntimeStateRow(db: Reader, creatorId: number, agencyId: number): OndiRuntimeStateRow {
  const row = db.get<OndiRuntimeStateRow>(
    'SELECT * FROM ondi_runtime_state WHERE creator_id = ? AND agency_id = ?',
    [creatorId, agencyId],
  );
  return (
    row ?? {
      creator_id: creatorId,
      agency_id: agencyId,
      consecutive_failures: 0,
      backoff_until: null,
      last_error_code: '',
      last_error_at: null,
      last_success_at: null,
      updated_at: '',
    }
  );
}

export const engineStatus = (
  { backoff_until }: Pick<OndiRuntimeStateRow, 'backoff_until'>,
  now: number,
): EngineStatus => (parseInstant(backoff_until) > now ? 'backoff' : 'ready');

type StateChange = Partial<Omit<OndiRuntimeStateRow, 'creator_id' | 'agency_id' | 'updated_at'>>;

function changeState(
  { db, clock }: { db: Writer; clock: Clock },
  creatorId: number,
  agencyId: number,
  change: StateChange,
): void {
  const names = Object.keys(change);
  db.run(
    `INSERT INTO ondi_runtime_state (creator_id, agency_id, updated_at, ${names.join(', ')})
     VALUES (@creatorId, @agencyId, @now, ${names.map((name) => `@${name}`).join(', ')})
     ON CONFLICT (creator_id) DO UPDATE SET
       updated_at = @now, ${names.map((name) => `${name} = @${name}`).join(', ')}`,
    { ...change, creatorId, agencyId, now: clock.now() },
  );
}

const ready = { consecutive_failures: 0, backoff_until: null, last_error_code: '' };

export const recordOndiGenerationSuccess = (
  deps: { db: Writer; clock: Clock },
  creatorId: number,
  agencyId: number,
): void => changeState(deps, creatorId, agencyId, { ...ready, last_success_at: deps.clock.now() });

export function retryEngine(deps: { db: Writer; clock: Clock }, creatorId: number, agencyId: number): void {
  deps.db.transaction(() => {
    changeState(deps, creatorId, agencyId, ready);
    appendOndiRuntimeEvent(deps, agencyId, creatorId, {
      code: 'manual_retry',
      message: 'Ondi engine retry requested by the operator.',
    });
  });
}

export interface RuntimeEvent {
  category?: 'engine' | 'delivery';
  level?: 'info' | 'warning' | 'error';
  code: string;
  message: string;
  details?: object;
}

/** Adds to the operator's log. What has just been said isn't said again for a minute. */
export function appendOndiRuntimeEvent(
  { db, clock }: { db: Writer; clock: Clock },
  agencyId: number,
  creatorId: number,
  { category = 'engine', level = 'info', code, message, details = {} }: RuntimeEvent,
): void {
  const last = db.get<OndiRuntimeEventRow>(
    'SELECT * FROM ondi_runtime_events WHERE creator_id = ? AND category = ? ORDER BY id DESC LIMIT 1',
    [creatorId, category],
  );
  const sinceLast = clock.millis() - parseInstant(last?.created_at);
  if (last?.code === code && last.level === level && sinceLast < repeatAfterMs) return;
  db.run(
    `INSERT INTO ondi_runtime_events (agency_id, creator_id, category, level, code, message, details_json, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    [
      agencyId,
      creatorId,
      category,
      level,
      code.slice(0, 80),
      message.slice(0, 240),
      JSON.stringify(details).slice(0, 4000),
      clock.now(),
    ],
  );
  db.run(
    `DELETE FROM ondi_runtime_events WHERE creator_id = @creatorId AND id <= (
       SELECT id FROM ondi_runtime_events WHERE creator_id = @creatorId ORDER BY id DESC LIMIT 1 OFFSET ${eventsKept})`,
    { creatorId },
  );
}

export function ondiGenerationFailureCode(error: unknown): string {
  const status = failureStatus(error);
  const message = errorMessage(error).toLowerCase();
  const timedOut = error instanceof Error && error.name === 'TimeoutError';
  if (status === 429 || message.includes('rate')) return 'rate_limited';
  if (timedOut || message.includes('timeout') || message.includes('aborted')) return 'generation_timeout';
  if (status >= 500) return 'generation_upstream_unavailable';
  return message.includes('json') ? 'generation_invalid_response' : 'generation_failed';
}

function failureStatus(error: unknown): number {
  const { upstreamStatus, status } = isRecord(error) ? error : {};
  return toNumber(upstreamStatus) || toNumber(status);
}

export interface FailedGeneration {
  agencyId: number;
  creatorId: number;
  fanId: number | null;
  requestId: string;
  startedAt: number;
  classification: object;
  error: unknown;
}

export function recordOndiGenerationFailure(
  deps: { db: Writer; clock: Clock },
  failed: FailedGeneration,
): void {
  const { db, clock } = deps;
  const { agencyId, creatorId, error } = failed;
  const before = ondiRuntimeStateRow(db, creatorId, agencyId).consecutive_failures;
  const failures = Math.min(mostFailures, before + 1);
  const pause = pausesSeconds[Math.min(failures, pausesSeconds.length) - 1]!;
  const retryAt = new Date(clock.millis() + pause * 1000).toISOString();
  const code = ondiGenerationFailureCode(error);
  db.transaction(() => {
    changeState(deps, creatorId, agencyId, {
      consecutive_failures: failures,
      backoff_until: retryAt,
      last_error_code: code,
      last_error_at: clock.now(),
    });
    db.run(
      `INSERT INTO ai_generation_logs (agency_id, creator_id, fan_id, request_id, latency_ms, classification_json,
         validation_json, status, error_code, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, 'error', ?, ?)`,
      [
        agencyId,
        creatorId,
        failed.fanId,
        failed.requestId,
        Math.max(0, clock.millis() - failed.startedAt),
        JSON.stringify(failed.classification),
        JSON.stringify({ retryAt, upstreamStatus: isRecord(error) ? (error.upstreamStatus ?? null) : null }),
        code,
        clock.now(),
      ],
    );
    appendOndiRuntimeEvent(deps, agencyId, creatorId, {
      level: 'error',
      code,
      message: `Ondi generation paused after ${failures} consecutive failure${failures === 1 ? '' : 's'}.`,
      details: { consecutiveFailures: failures, retryAt },
    });
  });
}

/** What an operator reads about a creator's engine. */
export function runtimeOverview(
  { db, clock }: { db: Reader; clock: Clock },
  creatorId: number,
  agencyId: number,
): Omit<AgentRuntime, 'settings'> {
  const state = ondiRuntimeStateRow(db, creatorId, agencyId);
  const newest = <Row>(table: string, limit: number) =>
    db.all<Row>(
      `SELECT * FROM ${table} WHERE creator_id = ? AND agency_id = ? ORDER BY id DESC LIMIT ${limit}`,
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

import type { Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import { isRecord, toNumber } from '../../base/values.ts';
import type { Writer } from '../../store/database.ts';
import { writeCreatorRow } from '../creator-row.ts';
import { appendOndiRuntimeEvent, ondiRuntimeStateRow } from './runtime.ts';

const pausesSeconds = [60, 120, 300, 900, 1800];
const mostFailures = 20;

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
    writeCreatorRow(
      db,
      'ondi_runtime_state',
      { creatorId, agencyId },
      {
        consecutive_failures: failures,
        backoff_until: retryAt,
        last_error_code: code,
        last_error_at: clock.now(),
        updated_at: clock.now(),
      },
    );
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

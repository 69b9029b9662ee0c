import type { EngineStatus } from '../../../shared/agent.ts';
import { type Clock, parseInstant } from '../../base/clock.ts';
import type { Reader, Writer } from '../../store/database.ts';
import type { OndiRuntimeEventRow, OndiRuntimeStateRow } from '../../store/rows.ts';
import { writeCreatorRow } from '../creator-row.ts';

// The state of a creator's drafting engine. Each failed call to the cloud holds the next ones back for longer; a
// success or an operator's retry ends that. Beside it stands the log that operators read.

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

const ready = { consecutive_failures: 0, backoff_until: null, last_error_code: '' };

export const recordOndiGenerationSuccess = (
  deps: { db: Writer; clock: Clock },
  creatorId: number,
  agencyId: number,
): void => {
  const now = deps.clock.now();
  writeCreatorRow(
    deps.db,
    'ondi_runtime_state',
    { creatorId, agencyId },
    { ...ready, last_success_at: now, updated_at: now },
  );
};

export function retryEngine(deps: { db: Writer; clock: Clock }, creatorId: number, agencyId: number): void {
  deps.db.transaction(() => {
    writeCreatorRow(
      deps.db,
      'ondi_runtime_state',
      { creatorId, agencyId },
      { ...ready, updated_at: deps.clock.now() },
    );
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

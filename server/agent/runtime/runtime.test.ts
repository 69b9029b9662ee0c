import { expect, test } from 'vitest';
import { openDatabase } from '../../store/database.ts';
import { prepareDatabase } from '../../store/prepare.ts';
import { fakeClock } from '../../../testing/fake-clock.ts';
import { ondiGenerationFailureCode, recordOndiGenerationFailure } from './failures.ts';
import { appendOndiRuntimeEvent, ondiRuntimeStateRow, recordOndiGenerationSuccess } from './runtime.ts';

function engine() {
  const clock = fakeClock();
  const db = openDatabase(':memory:');
  prepareDatabase(db, { clock, log: { info() {}, warn() {}, error() {} }, skipLegacyImport: true });
  db.exec(`
    INSERT INTO agencies (id, name, slug) VALUES (1, 'A', 'a');
    INSERT INTO creators (id, agency_id, platform_creator_id) VALUES (1, 1, 'x')`);
  const deps = { db, clock };
  const fail = (error: unknown = new Error('nothing')) =>
    recordOndiGenerationFailure(deps, {
      agencyId: 1,
      creatorId: 1,
      fanId: null,
      requestId: '',
      startedAt: clock.millis(),
      classification: {},
      error,
    });
  const count = (table: string) => db.value<number>(`SELECT COUNT(*) FROM ${table}`);
  return { ...deps, deps, fail, count, state: () => ondiRuntimeStateRow(db, 1, 1) };
}

test.each([
  [{ message: 'x', status: 502, upstreamStatus: 429 }, 'rate_limited'],
  [{ message: 'The operation was aborted due to timeout', name: 'TimeoutError' }, 'generation_timeout'],
  [{ message: 'Unexpected JSON', status: 502 }, 'generation_upstream_unavailable'],
  [{ message: 'Unexpected JSON' }, 'generation_invalid_response'],
  [{ message: 'fetch failed' }, 'generation_failed'],
])('%j is %s', ({ message, ...more }, code) => {
  expect(ondiGenerationFailureCode(Object.assign(new Error(message), more))).toBe(code);
});

test('failures in a row rest for longer up to half an hour, also after a rest; a success ends that', () => {
  const { fail, state, clock, deps } = engine();
  const rests = Array.from({ length: 25 }, () => {
    fail();
    const rest = (Date.parse(state().backoff_until!) - clock.millis()) / 1000;
    clock.advance(rest * 1000);
    return rest;
  });
  expect(rests.slice(0, 6)).toEqual([60, 120, 300, 900, 1800, 1800]);
  expect(state()).toMatchObject({ consecutive_failures: 20, last_error_code: 'generation_failed' });
  recordOndiGenerationSuccess(deps, 1, 1);
  expect(state()).toMatchObject({ consecutive_failures: 0, backoff_until: null, last_error_code: '' });
  expect(state().last_error_at).not.toBeNull();
});

test('the log says the same thing once a minute and keeps the newest 500 entries', () => {
  const { fail, count, clock, deps, db } = engine();
  fail();
  clock.advance(59_000);
  fail();
  expect([count('ondi_runtime_events'), count('ai_generation_logs')]).toEqual([1, 2]);
  clock.advance(1000);
  fail();
  expect(count('ondi_runtime_events')).toBe(2);
  for (let index = 0; index < 500; index++) {
    appendOndiRuntimeEvent(deps, 1, 1, { code: `c${index}`, message: '' });
  }
  expect(count('ondi_runtime_events')).toBe(500);
  expect(db.value('SELECT code FROM ondi_runtime_events ORDER BY id LIMIT 1')).toBe('c0');
});

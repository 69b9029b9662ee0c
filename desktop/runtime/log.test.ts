/*
 * Runs the log on real temporary folders with a clock at a fixed time, so that whole lines can be
 * compared. `open` collects in `printed` what would go to the console, and reads the file back.
 * The notes of states are tested without a file, on a plain array.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { fakeClock } from '../../testing/fake-clock.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { createRuntimeLog, notesOfStates } from './log.ts';

function open(folder = join(temporaryFolder(), 'logs')) {
  const printed: string[] = [];
  const clock = fakeClock('2026-03-10T12:00:00.000Z');
  const log = createRuntimeLog({
    folder,
    clock,
    secrets: ['topsecret'],
    print: (line) => printed.push(line),
  });
  const read = (name = 'sync.log') => readFileSync(join(folder, name), 'utf8');
  return { folder, printed, log, read };
}

test('a line has its time, scope and message, and no secret', () => {
  const { log, read, printed, folder } = open();
  log('sync', 'sent\r\ntopsecret');
  log('sync');
  expect(read()).toBe(
    '2026-03-10T12:00:00.000Z [sync] sent [redacted]\n' + '2026-03-10T12:00:00.000Z [sync] \n',
  );
  expect(printed[1]).toBe('2026-03-10T12:00:00.000Z [sync]');
  expect(statSync(join(folder, 'sync.log')).mode & 0o777).toBe(0o600);
});

test('a file above 2 MiB makes room, and only one older file is kept', () => {
  // `fill` writes before any log call has made the folder, so the default `logs` would not exist
  // yet.
  const { log, read, folder } = open(temporaryFolder());
  const fill = (size: number) => writeFileSync(join(folder, 'sync.log'), 'x'.repeat(size));
  // Exactly 2 MiB isn't above the limit, so the next line is still appended. It takes the size
  // over, and the call after it moves the file away first.
  fill(2 * 1024 * 1024);
  log('sync', 'still fits');
  expect(read()).toContain('still fits');
  log('sync', 'starts a new file');
  expect(read()).not.toContain('still fits');
  expect(read('sync.log.previous')).toContain('still fits');
});

test('a log that cannot be written disturbs nobody', () => {
  // A file stands where the folder should be, so making the folder throws. The line is printed all
  // the same, since that happens after the catch.
  const folder = join(temporaryFolder(), 'file');
  writeFileSync(folder, '');
  const { log, printed } = open(folder);
  log('sync', 'goes on');
  expect(printed).toHaveLength(1);
});

test('a state is noted when it changes, each subject by itself', () => {
  const written: string[] = [];
  const note = notesOfStates((message) => written.push(message));
  for (let look = 1; look <= 100; look++) {
    // Subject 1 passes a fixed state, so its changing figures are written once. Subject 2 is
    // compared by its message, which is news at looks 1, 50 and 51.
    note(1, `1 is well after ${look} ms`, 'well');
    note(2, look === 50 ? '2 has failed' : '2 is well');
  }
  expect(written).toEqual(['1 is well after 1 ms', '2 is well', '2 has failed', '2 is well']);
});

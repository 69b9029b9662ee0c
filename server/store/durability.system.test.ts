/*
 * Kills a real writer process at varying moments and checks what its database file still holds.
 * The writer is bundled once, then started as a child that reports progress line by line on its
 * standard output. One test compares the ids it printed with the stored rows, the other interrupts
 * an upgrade until one run gets through. Both start from a database in an old layout.
 */
import { spawn } from 'node:child_process';
import { rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { beforeAll, expect, test } from 'vitest';
import { bundleProgram } from '../testing/program.ts';
import { openDatabase, type Store } from './database.ts';
import { createGlobalLayout, fillGlobalLayout } from './testing/old-layouts.ts';

let folder: string;
let writer: string;
beforeAll(async () => {
  writer = await bundleProgram('server/store/testing/crash-writer.ts');
  folder = dirname(writer);
  // Vitest runs a function returned from beforeAll as the teardown. The databases lie in the
  // bundle's folder and go with it.
  return () => rmSync(folder, { recursive: true, force: true });
});

/** Runs the writer and kills it some time after it has printed the line. Returns all that it printed. */
async function killAfter(path: string, line: string, delayMs: number): Promise<string[]> {
  const child = spawn(process.execPath, [writer, path], { stdio: ['ignore', 'pipe', 'inherit'] });
  const ended = new Promise((done) => child.once('close', done));
  let output = '';
  await new Promise<void>((seen) => {
    child.stdout.on('data', (chunk) => {
      output += chunk;
      if (output.includes(`${line}\n`)) seen();
    });
    // A writer that ends without printing the line would otherwise leave this waiting for ever.
    void ended.then(() => seen());
  });
  await sleep(delayMs);
  child.kill('SIGKILL');
  // The close event comes after the output pipe has ended, so no printed line is missed and the
  // process is gone before the file is opened again.
  await ended;
  // The last line may have been cut.
  return output.split('\n').slice(0, -1);
}

function expectWhole(db: Store): void {
  expect(db.value('PRAGMA integrity_check')).toBe('ok');
  expect(db.value(`SELECT count(*) FROM sqlite_schema WHERE name LIKE '%rebuilt'`)).toBe(0);
}

test('no answered write is lost to a kill, and none is stored by half', async () => {
  const path = join(folder, 'writes.sqlite');
  const old = openDatabase(path);
  createGlobalLayout(old);
  fillGlobalLayout(old);
  old.close();
  const answered: number[] = [];
  for (let kill = 0; kill < 20; kill++) {
    // The delays run from 5 to 81 ms. Number turns 'ready' into NaN, which the filter drops, so
    // the ids remain.
    answered.push(...(await killAfter(path, 'ready', 5 + kill * 4)).map(Number).filter(Boolean));
  }
  const db = openDatabase(path);
  expectWhole(db);
  expect(answered.length).toBeGreaterThan(20);
  const stored = new Set(db.all<{ id: number }>('SELECT id FROM messages').map(({ id }) => id));
  // Checked in one direction: a row may be stored without its id being printed, when the kill
  // falls between the two.
  expect(answered.filter((id) => !stored.has(id))).toEqual([]);
  // A message with a body of 20000 characters needs its event: message 12 needs the hash 'w12'.
  // Without the NULL filter, one NULL in the list would keep NOT IN from ever being true and hide
  // every half.
  const halves = `SELECT count(*) FROM messages WHERE length(body) = 20000
    AND 'w' || id NOT IN (SELECT source_hash FROM events WHERE source_hash IS NOT NULL)`;
  expect(db.value(halves)).toBe(0);
  db.close();
});

test('an upgrade that is killed again and again still ends with every record', async () => {
  const path = join(folder, 'upgrade.sqlite');
  const old = openDatabase(path);
  createGlobalLayout(old);
  fillGlobalLayout(old);
  // Thirty thousand extra rows give the upgrade enough work to be interrupted.
  old.run(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 30000)
    INSERT INTO messages (fan_id, direction, body, source_hash) SELECT 5, 'inbound', 'old', 'old' || i FROM n`);
  old.close();
  let isReady = false;
  let kills = 0;
  // Each round waits 12 ms longer after 'open', starting from 0, until a run reaches 'ready'.
  for (; !isReady; kills++) {
    isReady = (await killAfter(path, 'open', kills * 12)).includes('ready');
    const db = openDatabase(path);
    expectWhole(db);
    expect(db.value(`SELECT count(*) FROM messages WHERE body = 'old'`)).toBe(30_000);
    db.close();
  }
  // The finished run is counted too, so more than 3 means that at least three runs were cut short.
  expect(kills).toBeGreaterThan(3);
});

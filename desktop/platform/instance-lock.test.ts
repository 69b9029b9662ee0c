/*
 * Runs several instances inside one process against a real lock file and socket in a temporary
 * folder. The first test follows a lock from leftovers through refusal and handover to release;
 * the second replaces the way sockets end, to check that a start is still reported once.
 */
import { writeFileSync } from 'node:fs';
import { Socket } from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { takeInstanceLock } from './instance-lock.ts';

test('the first instance keeps the lock and hears of every later start, until it lets go', async () => {
  const folder = temporaryFolder();
  // What a killed instance and a power cut leave behind.
  writeFileSync(join(folder, 'instance.sock'), '');
  // This is no database, so taking the lock has to delete the file and try again.
  writeFileSync(join(folder, 'instance.lock'), '?'.repeat(4096));
  const heard: string[][] = [];

  const first = await takeInstanceLock(folder, [], (args) => heard.push(args));
  expect(first).not.toBeNull();
  expect(await takeInstanceLock(folder, ['dovra://invite/1', 'ö'], () => undefined)).toBeNull();
  expect(await takeInstanceLock(folder, [], () => undefined)).toBeNull();
  await vi.waitFor(() => expect(heard).toEqual([['dovra://invite/1', 'ö'], []]));

  // Whoever starts it while it ends gets a running app, and none that has just gone.
  first?.leave();
  // While the first is leaving, this call keeps asking at short intervals instead of giving up
  // with null.
  const waiting = takeInstanceLock(folder, ['late'], () => undefined);
  expect(await Promise.race([waiting, new Promise((resolve) => setTimeout(resolve, 500, 'waits'))])).toBe(
    'waits',
  );
  first?.release();
  const next = await waiting;
  // The slice skips the two starts from before. Once answered, the waiting call sends null instead
  // of its arguments, which isn't reported.
  expect(next).not.toBeNull();
  // It asks again and again, and is told of once.
  expect(heard.slice(2)).toEqual([['late']]);
  next?.release();
});

test('a second start is heard once where a connection can’t be closed by half, as Windows’ pipes', async () => {
  const end = vi.spyOn(Socket.prototype, 'end').mockImplementation(function (this: Socket, last?: unknown) {
    this.write(typeof last === 'string' ? last : '', () => this.destroy());
    return this;
  });
  onTestFinished(() => end.mockRestore());
  const folder = temporaryFolder();
  const heard: string[][] = [];
  const first = await takeInstanceLock(folder, [], (args) => heard.push(args));
  onTestFinished(() => first?.release());

  // The line break inside an argument is escaped by JSON, so it can't end the message early. The
  // 200,000 bytes of the other arrive in several chunks.
  const args = ['two\nlines', 'ö'.repeat(100_000)];
  expect(await takeInstanceLock(folder, args, () => undefined)).toBeNull();
  expect(heard.length).toBe(1);
  expect(heard[0]).toEqual(args);
}, 30_000);

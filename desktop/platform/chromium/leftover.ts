import { execFile } from 'node:child_process';
import { readFile, readlink, rm, rmdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { PlatformError } from '../platform.ts';

const PATIENCE_MS = 8_000;

/**
 * Frees a profile that the browser of a killed shell still holds. Such a browser ends by itself soon after its pipe
 * has closed; one that hangs is ended. The caller holds the app's single-instance lock, so no living shell owns it.
 */
export async function freeProfile(profile: string): Promise<void> {
  // Windows has no such link: there the lock is a file that disappears with its process.
  const owner = await readlink(join(profile, 'SingletonLock')).catch(() => null);
  const pid = Number(owner?.split('-').at(-1));
  if (!owner || !pid) return;

  const command = await commandLine(pid);
  if (command?.includes(`--user-data-dir=${profile}`)) {
    if (!command.includes('--remote-debugging-pipe')) {
      throw new PlatformError(
        'PROFILE_IN_USE',
        `Another browser (process ${pid}) uses the profile ${profile}`,
      );
    }
    await waitForEnd(pid);
  }
  // Whatever is left now names a process that has gone, maybe under an earlier name of this computer.
  const socket = await readlink(join(profile, 'SingletonSocket')).catch(() => null);
  const traces = ['SingletonLock', 'SingletonSocket', 'SingletonCookie'].map((name) => join(profile, name));
  if (socket) traces.push(socket, join(dirname(socket), 'SingletonCookie'));
  await Promise.all(traces.map((path) => rm(path, { force: true })));
  // The socket has a temporary folder of its own.
  if (socket) await rmdir(dirname(socket)).catch(() => undefined);
}

async function waitForEnd(pid: number) {
  for (let waited = 0; waited < PATIENCE_MS; waited += 100) {
    if (!isAlive(pid)) return;
    await sleep(100);
  }
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // It ended just now.
  }
  await sleep(200);
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

async function commandLine(pid: number): Promise<string | null> {
  try {
    if (process.platform === 'linux') {
      return (await readFile(`/proc/${pid}/cmdline`, 'utf8')).replaceAll('\0', ' ');
    }
    return (await promisify(execFile)('ps', ['-o', 'command=', '-p', String(pid)])).stdout;
  } catch {
    return null;
  }
}

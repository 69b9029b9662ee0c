import { spawn } from 'node:child_process';
import type { Release } from '../platform.ts';

export interface PowerListeners {
  suspend: () => void;
  resume: () => void;
}

const TICK_MS = 10_000;
const SLEPT_MS = 30_000;

/**
 * Tells when the system goes to sleep and wakes up. Linux announces both. Elsewhere the clock tells of the waking: it
 * has jumped.
 */
export function watchPower({ suspend, resume }: PowerListeners): Release {
  if (process.platform === 'linux') {
    const login = ['--dest', 'org.freedesktop.login1', '--object-path', '/org/freedesktop/login1'];
    const child = spawn('gdbus', ['monitor', '--system', ...login], { stdio: ['ignore', 'pipe', 'ignore'] });
    child.on('error', () => undefined);
    child.stdout.on('data', (lines: Buffer) => {
      const sleeping = /PrepareForSleep \((true|false),?\)/.exec(lines.toString())?.[1];
      if (sleeping) (sleeping === 'true' ? suspend : resume)();
    });
    child.unref();
    return () => void child.kill();
  }
  let last = Date.now();
  const timer = setInterval(() => {
    const now = Date.now();
    if (now - last > SLEPT_MS) resume();
    last = now;
  }, TICK_MS).unref();
  return () => clearInterval(timer);
}

import { spawn, type ChildProcess } from 'node:child_process';
import type { Clock } from '../../shared/clock.ts';

/** How long the service may take to save the last changes before it is ended by force. */
export const serviceGraceMs = 8_000;

/** Runs the service's script in a plain Node.js process, which ends by itself when this one is gone. */
export function launchService(script: string, cwd: string, env: NodeJS.ProcessEnv): ChildProcess {
  return spawn(process.execPath, ['--enable-source-maps', script], {
    cwd,
    env,
    stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
  });
}

/** Asks the service to end, waits for it, and ends it by force when it takes too long. */
export async function endService(child: ChildProcess, clock: Clock): Promise<void> {
  if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
  const ended = new Promise<void>((resolve) => child.once('exit', () => resolve()));
  const force = clock.after(serviceGraceMs, () => child.kill('SIGKILL'));
  if (child.connected) child.send('stop', () => undefined);
  else child.kill();
  await ended;
  force.cancel();
}

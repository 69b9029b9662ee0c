import { spawn, type ChildProcess } from 'node:child_process';
import type { Clock } from '../../shared/clock.ts';
import type { ServiceMessage } from '../../shared/service-messages.ts';

/** How long the service may take to end without a word before it is ended by force. */
export const serviceGraceMs = 8_000;

/** Runs the service's script in a plain Node.js process, which ends by itself when this one is gone. */
export function launchService(script: string, cwd: string, env: NodeJS.ProcessEnv): ChildProcess {
  return spawn(process.execPath, ['--enable-source-maps', script], {
    cwd,
    env,
    stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
  });
}

/** How much of how many bytes of the last save has left. False: there is nobody who could see it and wait. */
export type OnLastSave = (progress: { sent: number; bytes: number }) => boolean;

/**
 * Asks the service to end, waits for it, and ends it by force when it takes too long. Its last save may take as long as
 * it moves and somebody sees that.
 */
export async function endService(
  child: ChildProcess,
  clock: Clock,
  onLastSave: OnLastSave = () => false,
): Promise<void> {
  if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
  const ended = new Promise<void>((resolve) => child.once('exit', () => resolve()));
  const end = () => child.kill('SIGKILL');
  let force = clock.after(serviceGraceMs, end);
  child.on('message', (message: ServiceMessage) => {
    if (message.type !== 'saving' || !onLastSave(message)) return;
    force.cancel();
    force = clock.after(serviceGraceMs, end);
  });
  if (child.connected) child.send('stop', () => undefined);
  else child.kill();
  await ended;
  force.cancel();
}

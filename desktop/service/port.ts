import { execFileSync } from 'node:child_process';

/** Signals the processes that listen on the loopback port. False where the system can't name any. */
export function killProcessOnPort(port: number, signal: 'SIGTERM' | 'SIGKILL' = 'SIGTERM'): boolean {
  const others = listenersOn(port).filter((id) => id !== process.pid);
  for (const id of others) {
    try {
      process.kill(id, signal);
    } catch {
      // It has ended by itself.
    }
  }
  return others.length > 0;
}

function listenersOn(port: number): number[] {
  try {
    const list = execFileSync('lsof', ['-nP', '-t', `-iTCP@127.0.0.1:${port}`, '-sTCP:LISTEN'], {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    return list.split('\n').filter(Boolean).map(Number);
  } catch {
    return []; // Nothing listens, or the system has no such tool.
  }
}

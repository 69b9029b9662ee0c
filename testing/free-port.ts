import { createServer } from 'node:net';

// Systems give ports above these to outgoing connections, and tests side by side open many.
const firstPort = 20_000;
const portsEach = 20;
const processes = 600;
let given = 0;

/**
 * A port that nobody listens on. The service's settings name its port, so it is chosen before the service starts. Each
 * process has ports of its own, or another test would be given the same one meanwhile.
 */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = firstPort + (process.pid % processes) * portsEach + (given++ % portsEach);
    if (await isFree(port)) return port;
  }
}

function isFree(port: number): Promise<boolean> {
  const probe = createServer();
  return new Promise((resolve) => {
    probe.once('error', () => resolve(false));
    probe.listen(port, '127.0.0.1', () => probe.close(() => resolve(true)));
  });
}

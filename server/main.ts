import type { Socket } from 'node:net';
import { proxiedFetch } from '../shared/proxied-fetch.ts';
import type { ServiceMessage, ShellMessage } from '../shared/service-messages.ts';
import { systemClock } from './base/clock.ts';
import { findAppRoot, loadEnvironment } from './base/env-files.ts';
import { createLog } from './base/log.ts';
import { readSettings, secretsOf } from './base/settings.ts';
import { createService } from './core/service.ts';

const appRoot = findAppRoot(import.meta.dirname);
const environment = loadEnvironment(appRoot, process.env);
const settings = readSettings(environment, appRoot, (message) => console.warn(message));
const log = createLog(secretsOf(settings));
/** Speaks to the desktop shell, if that has started this process. Done when it is on its way. */
const tellShell = (message: ServiceMessage) =>
  new Promise<void>((resolve) => {
    if (process.send) process.send(message, undefined, undefined, () => resolve());
    else resolve();
  });

try {
  const http = await proxiedFetch(environment, (message) => log.warn(message));
  const service = await createService({ settings, clock: systemClock, log, http });
  // The shell holds the port itself, and hands the connections over.
  const port = process.send ? settings.port : await service.listen();
  log.info(`Dovra running at http://localhost:${port}`);

  // Whatever fails unforeseen concerns one request or one piece of background work, never all the windows.
  process.on('uncaughtException', (error) => log.error('Unexpected failure:', error?.stack ?? error));

  let stopping = false;
  const stop = () => {
    if (stopping) return;
    stopping = true;
    void service
      .stop((progress) => void tellShell({ type: 'saving', ...progress }))
      .finally(() => process.exit());
  };
  process.on('SIGTERM', stop).on('SIGINT', stop);
  // The desktop shell asks through its own channel; when that breaks, the shell is gone.
  process.on('disconnect', stop).on('message', (message: ShellMessage, connection?: Socket) => {
    if (message === 'stop') return stop();
    void tellShell({ type: 'connected', connection: message });
    // It may have been cut on its way.
    if (connection && !stopping) service.take(connection);
    else connection?.destroy();
  });
  if (process.send && !process.connected) stop();
  else await tellShell({ type: 'ready' });
} catch (error) {
  log.error('The service could not start:', error);
  await tellShell({ type: 'failed', reason: error instanceof Error ? error.message : String(error) });
  process.exit(1);
}

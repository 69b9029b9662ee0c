import { systemClock } from './base/clock.ts';
import { findAppRoot, loadEnvironment } from './base/env-files.ts';
import { createLog } from './base/log.ts';
import { readSettings, secretsOf } from './base/settings.ts';
import { createService } from './core/service.ts';

const appRoot = findAppRoot(import.meta.dirname);
const settings = readSettings(loadEnvironment(appRoot, process.env), appRoot, (message) =>
  console.warn(message),
);
const log = createLog(secretsOf(settings));

try {
  const service = await createService({ settings, clock: systemClock, log, http: fetch });
  const port = await service.listen();
  log.info(`Dovra running at http://localhost:${port}`);

  // Whatever fails unforeseen concerns one request or one piece of background work, never all the windows.
  process.on('uncaughtException', (error) => log.error('Unexpected failure:', error?.stack ?? error));

  let stopping = false;
  const stop = () => {
    if (stopping) return;
    stopping = true;
    void service.stop().finally(() => process.exit());
  };
  process.on('SIGTERM', stop).on('SIGINT', stop);
  // The desktop shell asks through its own channel; when that breaks, the shell is gone.
  process.on('disconnect', stop).on('message', (message) => message === 'stop' && stop());
  if (process.send && !process.connected) stop();
} catch (error) {
  log.error('The service could not start:', error);
  process.exit(1);
}

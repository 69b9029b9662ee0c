/**
 * Brings the local service up, and ends it. A start clears the port of a service left over from an earlier run,
 * leaves other programs alone, and tries three times. A service that ends later is not started again: the window
 * notices and says so.
 */
import type { ChildProcess } from 'node:child_process';
import type { Clock } from '../../shared/clock.ts';
import type { Configuration } from '../configuration.ts';
import type { RuntimePaths } from '../runtime/paths.ts';
import { isServerUp } from './health.ts';
import { endService, serviceGraceMs } from './process.ts';

export interface SupervisorOptions {
  configuration: Configuration;
  env: NodeJS.ProcessEnv;
  clock: Clock;
  http: typeof fetch;
  prepareRuntimePaths: () => RuntimePaths;
  launch: (environment: NodeJS.ProcessEnv) => ChildProcess;
  port: {
    isPortListening(port: number): Promise<boolean>;
    killProcessOnPort(port: number, signal?: 'SIGTERM' | 'SIGKILL'): boolean;
  };
}

export interface ServiceSupervisor {
  /** Done once the service answers that its database is ready. */
  startLocalServiceWithRetry(): Promise<void>;
  /** Ends the service, for good. */
  stop(): Promise<void>;
}

const maxAttempts = 3;
const healthTries = 60;
/** Another attempt can't mend these. */
const portProblem = /DOVRA_PORT_(IN_USE|MISMATCH|INVALID)/;

export function createServiceSupervisor(options: SupervisorOptions): ServiceSupervisor {
  const { configuration, env, clock, http, prepareRuntimePaths, launch, port } = options;
  const { appUrl, appPort, internalApiToken } = configuration;
  const skipped = env.CRM_SKIP_SERVER === '1';
  let child: ChildProcess | null = null;
  let ended = false;

  const pause = (ms: number) => new Promise<void>((resolve) => void clock.after(ms, resolve));

  async function startLocalServiceWithRetry() {
    const failures: string[] = [];
    for (let attempt = 1; attempt <= maxAttempts; attempt += 1) {
      try {
        await ensureLocalServer();
        await waitForServer(appUrl, healthTries);
        return;
      } catch (error) {
        const message = error instanceof Error ? error.message : String(error);
        failures.push(`attempt ${attempt}: ${message}`);
        if (portProblem.test(message)) throw error;
        await endChild();
        if (attempt < maxAttempts) await pause(attempt * 750);
      }
    }
    throw new Error(`DOVRA_SERVICE_START_FAILED: ${failures.join(' | ')}`);
  }

  async function ensureLocalServer() {
    if (skipped) return;
    if (await isServerUp(appUrl, http)) {
      if (env.CRM_REUSE_SERVER === '1') return;
      await endEarlierService();
    }
    if (await port.isPortListening(appPort)) {
      throw new Error(`DOVRA_PORT_IN_USE: Port ${appPort} is occupied by another application`);
    }
    startLocalServer();
  }

  /** The earlier service may still have changes to save, so it gets the time that our own gets. */
  async function endEarlierService() {
    if (!port.killProcessOnPort(appPort)) return;
    const deadline = clock.millis() + serviceGraceMs;
    do {
      await pause(300);
      if (!(await port.isPortListening(appPort))) return;
    } while (clock.millis() < deadline);
    if (await isServerUp(appUrl, http)) port.killProcessOnPort(appPort, 'SIGKILL');
    await pause(300);
  }

  function startLocalServer() {
    if (ended) throw new Error('The shell is ending');
    const { serviceEnvironment } = prepareRuntimePaths();
    const environment = {
      ...env,
      ...serviceEnvironment,
      NODE_ENV: 'production',
      PORT: String(appPort),
      DOVRA_INTERNAL_API_TOKEN: internalApiToken,
    };
    try {
      const launched = launch(environment);
      const forget = () => {
        if (child === launched) child = null;
      };
      launched.on('exit', forget).on('error', (error) => {
        console.error('[dovra] Failed to start local server:', error);
        forget();
      });
      child = launched;
    } catch (error) {
      console.error('[dovra] Failed to spawn local server:', error);
    }
  }

  async function waitForServer(url: string, attempts: number) {
    for (let tries = 0; tries < attempts; tries += 1) {
      const hopeless = !child && !skipped;
      if (await isServerUp(url, http)) return;
      if (hopeless) break;
      await pause(250);
    }
    throw new Error(`Local CRM server did not start at ${url}`);
  }

  async function endChild() {
    if (child) await endService(child, clock);
  }

  return {
    startLocalServiceWithRetry,
    stop() {
      ended = true;
      return endChild();
    },
  };
}

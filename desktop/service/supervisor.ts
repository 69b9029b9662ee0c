/**
 * Brings the local service up, and ends it. The shell opens the service's door first (door.ts) and tries the start three
 * times; what the service says over its own channel decides, and never who answers on the port. A service that ends
 * later is not started again: the window notices and says so.
 */
import type { ChildProcess } from 'node:child_process';
import type { Clock, Timer } from '../../shared/clock.ts';
import type { ServiceMessage } from '../../shared/service-messages.ts';
import type { Configuration } from '../configuration.ts';
import type { RuntimePaths } from '../runtime/paths.ts';
import type { ServiceDoor } from './door.ts';
import { isOurService, saysItIsService } from './health.ts';
import { type OnLastSave, endService, serviceGraceMs } from './process.ts';
import { watchReusedService } from './reused-service.ts';

export interface SupervisorOptions {
  configuration: Configuration;
  env: NodeJS.ProcessEnv;
  clock: Clock;
  http: typeof fetch;
  prepareRuntimePaths: () => RuntimePaths;
  launch: (environment: NodeJS.ProcessEnv) => ChildProcess;
  door: ServiceDoor;
  killProcessOnPort: (port: number, signal?: 'SIGTERM' | 'SIGKILL') => boolean;
  /** A service that the shell hasn't started has ended, or a successor has proved itself. */
  onReusedServiceChange?: (isThere: boolean) => void;
}

export interface ServiceSupervisor {
  /** Whether the service's address is its own now. What is sent there otherwise may reach anybody. */
  readonly isThere: boolean;
  /** Done once the service is ready. Before that, nothing may be sent to its address. */
  startLocalServiceWithRetry(): Promise<void>;
  /** Ends the service, for good. Its port stays taken, so that no other program gets what was meant for it. */
  stop(onLastSave?: OnLastSave): Promise<void>;
  /** Ends it without waiting for the last save. What isn't in the cloud is kept on this computer. */
  stopNow(): void;
  /** Gives up the port, once no window is left that could call there. */
  leavePort(): void;
}

const maxAttempts = 3;
/** How long a busy machine may take to get the service ready. */
const startPatienceMs = 60_000;
/** For a service that somebody else starts. */
const healthTries = 60;
/** Another attempt can't mend these. */
const portProblem = /DOVRA_PORT_(IN_USE|MISMATCH|INVALID)/;

export function createServiceSupervisor(options: SupervisorOptions): ServiceSupervisor {
  const { configuration, env, clock, http, prepareRuntimePaths, launch, door, killProcessOnPort } = options;
  const { appUrl, appPort, internalApiToken } = configuration;
  let child: ChildProcess | null = null;
  let ended = false;
  let isThere = true;
  let reused: Timer | undefined;

  const pause = (ms: number) => new Promise<void>((resolve) => void clock.after(ms, resolve));

  async function startLocalServiceWithRetry() {
    const failures: string[] = [];
    for (let attempt = 1; attempt <= maxAttempts; attempt += 1) {
      try {
        return await ensureLocalServer();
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
    if (env.CRM_SKIP_SERVER === '1') return waitForOtherService();
    if (env.CRM_REUSE_SERVER === '1' && (await saysItIsService(appUrl, http))) {
      if (await isOurService(configuration, http)) return followReusedService();
      throw new Error(
        `DOVRA_PORT_IN_USE: The service on port ${appPort} does not know this app's DOVRA_INTERNAL_API_TOKEN`,
      );
    }
    await openDoor();
    await startLocalServer();
  }

  function followReusedService() {
    reused = watchReusedService({
      port: appPort,
      clock,
      isOurs: () => isOurService(configuration, http),
      onChange(there) {
        isThere = there;
        options.onReusedServiceChange?.(there);
      },
    });
  }

  async function openDoor() {
    if (await door.open(appPort)) return;
    if ((await saysItIsService(appUrl, http)) && (await endEarlierService())) return;
    throw new Error(`DOVRA_PORT_IN_USE: Port ${appPort} is occupied by another application`);
  }

  /** The service of an earlier build may still have changes to save, so it gets the time that our own gets. */
  async function endEarlierService(): Promise<boolean> {
    if (!killProcessOnPort(appPort)) return false;
    const deadline = clock.millis() + serviceGraceMs;
    do {
      await pause(300);
      if (await door.open(appPort)) return true;
    } while (clock.millis() < deadline);
    if (await saysItIsService(appUrl, http)) killProcessOnPort(appPort, 'SIGKILL');
    await pause(300);
    return door.open(appPort);
  }

  async function startLocalServer(): Promise<void> {
    if (ended) throw new Error('The shell is ending');
    const { serviceEnvironment } = prepareRuntimePaths();
    const launched = launch({
      ...env,
      ...serviceEnvironment,
      NODE_ENV: 'production',
      PORT: String(appPort),
      DOVRA_INTERNAL_API_TOKEN: internalApiToken,
    });
    child = launched;
    const forget = () => {
      if (child !== launched) return;
      child = null;
      door.leadTo(null);
    };
    launched.on('exit', forget).on('error', forget);
    await readiness(launched);
    door.leadTo(launched);
  }

  function readiness(service: ChildProcess): Promise<void> {
    return new Promise((resolve, reject) => {
      const fail = (reason: string) => {
        patience.cancel();
        reject(new Error(`Local CRM server did not start at ${appUrl}: ${reason}`));
      };
      const patience = clock.after(startPatienceMs, () =>
        fail(`not ready within ${startPatienceMs / 1000} s`),
      );
      service.on('message', (message: ServiceMessage) => {
        if (message.type === 'failed') fail(message.reason);
        if (message.type !== 'ready') return;
        patience.cancel();
        resolve();
      });
      service.on('error', ({ message }) => fail(message));
      service.on('exit', (code, signal) => fail(`it ended with ${signal ?? `code ${code}`}`));
    });
  }

  async function waitForOtherService() {
    for (let tries = 0; tries < healthTries; tries += 1) {
      if (await isOurService(configuration, http)) return;
      await pause(250);
    }
    throw new Error(`Local CRM server did not start at ${appUrl}`);
  }

  async function endChild(onLastSave?: OnLastSave) {
    if (child) await endService(child, clock, onLastSave);
  }

  return {
    get isThere() {
      return isThere;
    },
    startLocalServiceWithRetry,
    stop(onLastSave) {
      ended = true;
      reused?.cancel();
      return endChild(onLastSave);
    },
    stopNow: () => void child?.kill('SIGKILL'),
    leavePort: () => door.close(),
  };
}

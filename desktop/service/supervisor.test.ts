/*
 * Checks the supervisor's decisions and waiting times with fake timers and without starting
 * processes. machine() builds a supervisor on fakes that share one state object: a test sets there
 * who has the port and how processes behave, and reads from it afterwards what was launched, how
 * it was ended and where the door leads. start() runs all timers down, so minutes of waiting pass
 * at once and the measured times can be compared exactly.
 */
import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { systemClock } from '../../shared/clock.ts';
import { readConfiguration } from '../configuration.ts';
import { healthy } from '../testing/test-app.ts';
import { createServiceSupervisor } from './supervisor.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A machine with a port that at most one program has. */
function machine({ env = {}, starts = true }: { env?: NodeJS.ProcessEnv; starts?: boolean } = {}) {
  const configuration = readConfiguration({ DOVRA_INTERNAL_API_TOKEN: 'token' });
  const state = {
    /** Who has the port, apart from the shell: a service, a program that says it is one, or any other. */
    holder: null as 'service' | 'impostor' | 'foreign' | null,
    /** Ignores being asked to end. */
    stubborn: false,
    crashes: false,
    launched: [] as NodeJS.ProcessEnv[],
    ended: [] as string[],
    /** Where the shell's door leads. */
    doorLeadsTo: 'nobody' as 'nobody' | 'service',
  };
  // Serves both the launched child and the process on the port. It notes how each was asked and
  // answers whether that worked: a stubborn one yields only to SIGKILL.
  const end = (how: string) => {
    state.ended.push(how);
    return !state.stubborn || how === 'SIGKILL';
  };
  const launch = (environment: NodeJS.ProcessEnv) => {
    state.launched.push(environment);
    const stop = (how: string) => end(how) && child.emit('exit', 0, null);
    // send and kill both lead to stop, so the list of endings tells a 'stop' message from a
    // signal. The exit is emitted within the call, which works because endService listens for it
    // before it sends.
    const child = Object.assign(new EventEmitter(), {
      pid: 1,
      exitCode: null,
      signalCode: null,
      connected: true,
      send: stop,
      kill: (signal = 'SIGTERM') => stop(signal),
    });
    // The timer lets launch return first, so that the supervisor is listening when 'ready' comes.
    // A crash follows at 100 ms, which is after 'ready' if the service starts and during the wait
    // for it if not.
    if (starts) setTimeout(() => child.emit('message', { type: 'ready' }), 0);
    if (state.crashes) setTimeout(() => child.emit('exit', 1, null), 100);
    return child as unknown as ChildProcess;
  };
  const supervisor = createServiceSupervisor({
    configuration,
    env,
    clock: systemClock,
    http: async (address) => {
      const { searchParams } = new URL(address as URL);
      if (state.holder === null) throw new TypeError('fetch failed');
      if (state.holder === 'foreign') return Response.json({ service: 'something else' });
      // The impostor answers as a healthy service but for port 1, so it passes saysItIsService and
      // fails the proof of isOurService.
      return healthy(
        searchParams,
        state.holder === 'service' ? configuration : { ...configuration, appPort: 1 },
      );
    },
    prepareRuntimePaths: () => ({
      databasePath: '/data/crm.sqlite',
      serviceEnvironment: {
        CRM_DATABASE_PATH: '/data/crm.sqlite',
        DOVRA_CLOUD_ONLY: '0',
        DOVRA_SKIP_LEGACY_CREATOR_MIGRATION: '0',
        DOVRA_UNSAVED_WORK_PATH: '',
      },
    }),
    launch,
    door: {
      open: async () => state.holder === null,
      leadTo: (service) => (state.doorLeadsTo = service ? 'service' : 'nobody'),
      close: () => undefined,
    },
    killProcessOnPort: (_port, signal = 'SIGTERM') => {
      if (end(signal)) state.holder = null;
      return true;
    },
  });
  /** Starts, lets all waiting pass, and answers how it went and how long it took. */
  const start = async () => {
    const begin = Date.now();
    // Both outcomes become plain values before the timers run, so a failed start is never an
    // unhandled rejection. The time is taken when the start settles, not when the last timer has
    // run.
    const outcome = supervisor.startLocalServiceWithRetry().then(
      () => ({ error: null, took: Date.now() - begin }),
      (error: Error) => ({ error: error.message, took: Date.now() - begin }),
    );
    await vi.runAllTimersAsync();
    return outcome;
  };
  return { state, supervisor, start };
}

test('the service gets its port, its database, the token, and all that the shell has', async () => {
  // PORT and NODE_ENV are given here to show that the supervisor's own values win over the
  // shell's, while OWN passes through.
  const { state, start } = machine({ env: { OWN: 'kept', PORT: '1', NODE_ENV: 'development' } });
  expect(await start()).toEqual({ error: null, took: 0 });
  expect(state.launched).toEqual([
    {
      OWN: 'kept',
      NODE_ENV: 'production',
      PORT: '3000',
      CRM_DATABASE_PATH: '/data/crm.sqlite',
      DOVRA_CLOUD_ONLY: '0',
      DOVRA_SKIP_LEGACY_CREATOR_MIGRATION: '0',
      DOVRA_UNSAVED_WORK_PATH: '',
      DOVRA_INTERNAL_API_TOKEN: 'token',
    },
  ]);
});

test('another program on the port is left alone, and the start ends at once', async () => {
  const { state, start } = machine();
  state.holder = 'foreign';
  expect(await start()).toEqual({
    error: 'DOVRA_PORT_IN_USE: Port 3000 is occupied by another application',
    took: 0,
  });
  expect(state).toMatchObject({ launched: [], ended: [], holder: 'foreign' });
});

test('a service of an earlier build gives way, by force when it must', async () => {
  const willing = machine();
  willing.state.holder = 'service';
  // SIGTERM frees the port at once, but the door is tried again only after the first pause of 300
  // ms.
  expect(await willing.start()).toEqual({ error: null, took: 300 });
  expect(willing.state).toMatchObject({ ended: ['SIGTERM'], launched: [{}], doorLeadsTo: 'service' });

  const stubborn = machine();
  Object.assign(stubborn.state, { holder: 'service', stubborn: true });
  expect((await stubborn.start()).error).toBeNull();
  // The door is tried every 300 ms until the 8 s of grace are over, which is at the 27th try after
  // 8.1 s. Only then does SIGKILL follow.
  expect(stubborn.state.ended).toEqual(['SIGTERM', 'SIGKILL']);
});

test('a running service can be used as it is, once it has proved that it is one', async () => {
  const { state, supervisor, start } = machine({ env: { CRM_REUSE_SERVER: '1' } });
  state.holder = 'impostor';
  expect(await start()).toMatchObject({ error: expect.stringMatching(/^DOVRA_PORT_IN_USE/), took: 0 });
  state.holder = 'service';
  expect(await start()).toEqual({ error: null, took: 0 });
  // The supervisor has launched no child here, so stopping only cancels the watch and the other
  // service keeps running.
  await supervisor.stop();
  expect(state).toMatchObject({ launched: [], ended: [], holder: 'service' });
});

test('a service that never becomes ready is ended and started anew, three times in all', async () => {
  const { state, start } = machine({ starts: false });
  const reason = 'Local CRM server did not start at http://127.0.0.1:3000: not ready within 60 s';
  expect(await start()).toEqual({
    error: `DOVRA_SERVICE_START_FAILED: attempt 1: ${reason} | attempt 2: ${reason} | attempt 3: ${reason}`,
    took: 3 * 60_000 + 750 + 1500,
  });
  expect(state).toMatchObject({ ended: ['stop', 'stop', 'stop'], doorLeadsTo: 'nobody' });
});

test('nobody waits for a service that has crashed, and nothing is sent where it was', async () => {
  const { state, start } = machine({ starts: false });
  state.crashes = true;
  // Each crash ends its attempt after 100 ms, so with the two pauses it takes 300 + 2,250 = 2,550
  // ms, far from the 60 s of patience.
  expect((await start()).took).toBeLessThan(3_000 + 3 * 500);
  expect(state.launched).toHaveLength(3);

  const later = machine();
  // This one crashes after the start has succeeded. It isn't started again, but its exit takes the
  // door away from it.
  later.state.crashes = true;
  expect((await later.start()).error).toBeNull();
  expect(later.state.doorLeadsTo).toBe('nobody');
});

test("without a service of its own the shell waits for somebody else's", async () => {
  const { state, start } = machine({ env: { CRM_SKIP_SERVER: '1' } });
  state.holder = 'impostor';
  // One attempt asks 60 times, 250 ms apart, and gives up after 15 s. The real service thus
  // appears during the second attempt, which begins at 15.75 s.
  setTimeout(() => (state.holder = 'service'), 20_000);
  const { error, took } = await start();
  expect(error).toBeNull();
  expect(took).toBeGreaterThanOrEqual(20_000);
  expect(state.launched).toEqual([]);
});

test('the service may save its last change; one that hangs is ended by force', async () => {
  const { state, supervisor, start } = machine();
  await start();
  state.stubborn = true;
  // Not awaited yet, because it settles only once the clock has moved on.
  const stopped = supervisor.stop();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(state.ended).toEqual(['stop']);
  // Now 10 s have passed, more than the 8 s of grace; after the first 5 s only the message had
  // been sent.
  await vi.advanceTimersByTimeAsync(5_000);
  await stopped;
  expect(state.ended).toEqual(['stop', 'SIGKILL']);
});

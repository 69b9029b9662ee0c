import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { systemClock } from '../../shared/clock.ts';
import { readConfiguration } from '../configuration.ts';
import { healthy } from '../testing/test-app.ts';
import { createServiceSupervisor } from './supervisor.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A machine with a port on which at most one program listens. */
function machine({ env = {}, starts = true }: { env?: NodeJS.ProcessEnv; starts?: boolean } = {}) {
  const state = {
    listener: null as 'ours' | 'foreign' | null,
    /** Ignores being asked to end. */
    stubborn: false,
    crashes: false,
    launched: [] as NodeJS.ProcessEnv[],
    ended: [] as string[],
    requests: 0,
  };
  const end = (how: string) => {
    state.ended.push(how);
    if (state.stubborn && how !== 'SIGKILL') return false;
    state.listener = null;
    return true;
  };
  const launch = (environment: NodeJS.ProcessEnv) => {
    state.launched.push(environment);
    if (starts) state.listener = 'ours';
    const stop = (how: string) => end(how) && child.emit('exit', 0, null);
    const child = Object.assign(new EventEmitter(), {
      pid: 1,
      exitCode: null,
      signalCode: null,
      connected: true,
      send: stop,
      kill: (signal = 'SIGTERM') => stop(signal),
    });
    if (state.crashes) setTimeout(() => child.emit('exit', 1, null), 100);
    return child as unknown as ChildProcess;
  };
  const supervisor = createServiceSupervisor({
    configuration: readConfiguration({ DOVRA_INTERNAL_API_TOKEN: 'token' }),
    env,
    clock: systemClock,
    http: async () => {
      state.requests += 1;
      if (state.listener === null) throw new TypeError('fetch failed');
      return state.listener === 'ours' ? healthy() : Response.json({ service: 'something else' });
    },
    prepareRuntimePaths: () => ({
      databasePath: '/data/crm.sqlite',
      serviceEnvironment: {
        CRM_DATABASE_PATH: '/data/crm.sqlite',
        DOVRA_CLOUD_ONLY: '0',
        DOVRA_SKIP_LEGACY_CREATOR_MIGRATION: '0',
      },
    }),
    launch,
    port: {
      isPortListening: async () => state.listener !== null,
      killProcessOnPort: (_port, signal = 'SIGTERM') => {
        end(signal);
        return true;
      },
    },
  });
  /** Starts, lets all waiting pass, and answers how it went and how long it took. */
  const start = async () => {
    const begin = Date.now();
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
      DOVRA_INTERNAL_API_TOKEN: 'token',
    },
  ]);
});

test('another program on the port is left alone, and the start ends at once', async () => {
  const { state, start } = machine();
  state.listener = 'foreign';
  expect(await start()).toEqual({
    error: 'DOVRA_PORT_IN_USE: Port 3000 is occupied by another application',
    took: 0,
  });
  expect(state).toMatchObject({ launched: [], ended: [], listener: 'foreign' });
});

test('a service of an earlier run gives way, by force when it must', async () => {
  const willing = machine();
  willing.state.listener = 'ours';
  expect(await willing.start()).toEqual({ error: null, took: 300 });
  expect(willing.state).toMatchObject({ ended: ['SIGTERM'], launched: [{}] });

  const stubborn = machine();
  Object.assign(stubborn.state, { listener: 'ours', stubborn: true });
  expect((await stubborn.start()).error).toBeNull();
  expect(stubborn.state.ended).toEqual(['SIGTERM', 'SIGKILL']);
});

test('a running service can be used as it is', async () => {
  const { state, supervisor, start } = machine({ env: { CRM_REUSE_SERVER: '1' } });
  state.listener = 'ours';
  expect(await start()).toEqual({ error: null, took: 0 });
  await supervisor.stop();
  expect(state).toMatchObject({ launched: [], ended: [], listener: 'ours' });
});

test('a service that never becomes ready is ended and started anew, three times in all', async () => {
  const { state, start } = machine({ starts: false });
  const reason = 'Local CRM server did not start at http://127.0.0.1:3000';
  expect(await start()).toEqual({
    error: `DOVRA_SERVICE_START_FAILED: attempt 1: ${reason} | attempt 2: ${reason} | attempt 3: ${reason}`,
    took: 3 * 60 * 250 + 750 + 1500,
  });
  expect(state.ended).toEqual(['stop', 'stop', 'stop']);
});

test('nobody waits for a service that has crashed', async () => {
  const { state, start } = machine({ starts: false });
  state.crashes = true;
  expect((await start()).took).toBeLessThan(3_000 + 3 * 500);
  expect(state.launched).toHaveLength(3);
});

test("without a service of its own the shell waits for somebody else's", async () => {
  const { state, start } = machine({ env: { CRM_SKIP_SERVER: '1' } });
  setTimeout(() => (state.listener = 'ours'), 20_000);
  expect((await start()).error).toBeNull();
  expect(state.launched).toEqual([]);
});

test('the service may save its last change; one that hangs is ended by force', async () => {
  const { state, supervisor, start } = machine();
  await start();
  state.stubborn = true;
  const stopped = supervisor.stop();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(state.ended).toEqual(['stop']);
  await vi.advanceTimersByTimeAsync(5_000);
  await stopped;
  expect(state.ended).toEqual(['stop', 'SIGKILL']);
});

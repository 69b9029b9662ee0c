/*
 * Runs the built service in real processes on real loopback ports and looks at who answers there
 * while services start, end, die or follow one another. createShell joins a supervisor to a door
 * and a data folder and keeps each child it launches, so a test can compare what the address
 * answers with how the processes ended. The last test has no supervisor: it puts small HTTP
 * servers on one port in turn and follows what watchReusedService reports. The tests need
 * build/server/main.js to exist, as it is what they launch.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { createServer } from 'node:http';
import net from 'node:net';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { systemClock } from '../../shared/clock.ts';
import { serviceProof } from '../../shared/service-proof.ts';
import { readConfiguration } from '../configuration.ts';
import { prepareRuntimePaths } from '../runtime/paths.ts';
import { freePort } from '../../testing/free-port.ts';
import { patient } from '../../testing/patient.ts';
import { createServiceDoor } from './door.ts';
import { isOurService, saysItIsService } from './health.ts';
import { killProcessOnPort } from './port.ts';
import { launchService } from './process.ts';
import { watchReusedService } from './reused-service.ts';
import { createServiceSupervisor } from './supervisor.ts';

const appRoot = join(import.meta.dirname, '../..');

/** A supervisor of the real service, as a shell with a data folder of its own has it. */
function createShell(port: number, userDataPath = temporaryFolder()) {
  // Only PATH is handed on. A CRM_REUSE_SERVER or CRM_SKIP_SERVER from the test runner's own
  // environment would send the supervisor down another path.
  const env = { PATH: process.env.PATH };
  const children: ChildProcess[] = [];
  const configuration = readConfiguration({ PORT: String(port) });
  const supervisor = createServiceSupervisor({
    configuration,
    env,
    clock: systemClock,
    http: fetch,
    prepareRuntimePaths: () =>
      prepareRuntimePaths({ env, packaged: false, userDataPath, home: userDataPath, clock: systemClock }),
    launch(environment) {
      const child = launchService(join(appRoot, 'build/server/main.js'), appRoot, environment);
      children.push(child);
      return child;
    },
    door: createServiceDoor(),
    killProcessOnPort,
  });
  // stop() ends the child but leaves the port taken; only leavePort() closes the door and frees
  // it.
  onTestFinished(async () => {
    await supervisor.stop();
    supervisor.leavePort();
  });
  return { supervisor, children, url: configuration.appUrl, database: join(userDataPath, 'data/crm.sqlite') };
}

test('the service starts with its window page, and ends in order', async () => {
  const { supervisor, children, url, database } = createShell(await freePort());
  await supervisor.startLocalServiceWithRetry();
  expect(await (await fetch(url)).text()).toContain('<div id="root">');
  const live = new WebSocket(`${url.replace('http', 'ws')}/socket.io/?EIO=4&transport=websocket`);
  // An Engine.IO server greets with packet type 0 and a JSON handshake, so this shows that a
  // WebSocket, too, gets through the door to the service.
  expect(String((await once(live, 'message'))[0])).toMatch(/^0\{"sid"/);
  // SQLite keeps the -wal file while a database in WAL mode is open, and removes it when the last
  // connection closes properly. Its absence after stop() therefore shows that the service closed
  // its database.
  expect(existsSync(`${database}-wal`)).toBe(true);
  await supervisor.stop();
  // One pair means that the first attempt was enough. A child ended by force would show [null,
  // 'SIGKILL'] instead.
  expect(children.map(({ exitCode, signalCode }) => [exitCode, signalCode])).toEqual([[0, null]]);
  expect([existsSync(database), existsSync(`${database}-wal`)]).toEqual([true, false]);
});

test('a service of an earlier build, which has the port itself, gives way to the new one', async () => {
  const port = await freePort();
  // It is spawned without an IPC channel, so no shell can hand it connections. Its token differs
  // from the new shell's, which doesn't matter here: saysItIsService asks for no proof before the
  // supervisor makes it give way.
  const earlier = spawn(process.execPath, [join(appRoot, 'build/server/main.js')], {
    env: {
      PATH: process.env.PATH,
      PORT: String(port),
      NODE_ENV: 'production',
      CRM_DATABASE_PATH: ':memory:',
      DOVRA_INTERNAL_API_TOKEN: 'earlier',
    },
  });
  const address = `http://127.0.0.1:${port}`;
  await vi.waitFor(async () => expect(await saysItIsService(address, fetch)).toBe(true), patient);
  await createShell(port).supervisor.startLocalServiceWithRetry();
  // Code 0 means that it ended by itself after SIGTERM; after SIGKILL the exitCode would be null.
  // As it is gone, the answer below comes from the new service.
  expect(earlier.exitCode).toBe(0);
  expect(await saysItIsService(address, fetch)).toBe(true);
});

test('a program that waits on the port without listening can’t step in for the service', async () => {
  const port = await freePort();
  interface Handle {
    listen: (backlog: number) => number;
    close: () => void;
  }
  // An internal function of Node.js that binds an address without listening on it, which the
  // public API doesn't offer. Hence the cast and the small Handle type.
  const { _createServerHandle: bind } = net as unknown as {
    _createServerHandle: (address: string, port: number, family: 4) => Handle;
  };
  const waiting = bind('127.0.0.1', port, 4);
  onTestFinished(() => waiting.close());
  const { supervisor, children, url } = createShell(port);
  // Whether the door can open beside a socket that is only bound depends on the system, so the
  // test accepts both outcomes. If it can't, the start fails before anything is launched.
  const start = supervisor.startLocalServiceWithRetry();
  // Whoever listens first has the port; the other one gets nothing.
  if (
    await start.then(
      () => true,
      () => false,
    )
  ) {
    // The raw handle returns 0 when it listens and an error code otherwise.
    expect(waiting.listen(1)).not.toBe(0);
    expect(await saysItIsService(url, fetch)).toBe(true);
  } else expect(children).toEqual([]);
});

test('nobody can take the place of a service that has died', async () => {
  const port = await freePort();
  const { supervisor, children, url } = createShell(port);
  await supervisor.startLocalServiceWithRetry();
  const requests: unknown[] = [];
  const thief = createServer((request, response) => {
    requests.push(request.headers);
    response.end('{}');
  });
  // Each failed listen emits an 'error' event, which would be thrown if nobody handled it.
  thief.on('error', () => undefined);
  // Trying every millisecond catches even a short gap in which nobody holds the port.
  const trying = setInterval(() => thief.listen(port, '127.0.0.1'), 1);
  onTestFinished(() => void (clearInterval(trying), thief.close()));

  children[0]?.kill('SIGKILL');
  // The first requests may come before the shell has noticed the exit and be passed to the dead
  // process; leadTo(null) cuts those, and later ones are cut as they arrive. So every request
  // fails, and the cookie reaches nobody.
  for (let tries = 0; tries < 100; tries++) {
    await expect(fetch(url, { headers: { cookie: 'crm_session=secret' } })).rejects.toThrow();
  }
  expect([thief.listening, requests]).toEqual([false, []]);
});

test('another program on the port stays, and the start says so', async () => {
  const port = await freePort();
  const server = createServer((_request, response) => response.end('{}')).listen(port, '127.0.0.1');
  onTestFinished(() => void server.close());
  const { supervisor, url } = createShell(port);
  // The answer '{}' doesn't name the service, so the supervisor signals no process and gives up
  // without another attempt.
  await expect(supervisor.startLocalServiceWithRetry()).rejects.toThrow(`DOVRA_PORT_IN_USE: Port ${port}`);
  expect((await fetch(url)).ok).toBe(true);
});

test('the service ends when its shell is gone', async () => {
  const { supervisor, children } = createShell(await freePort());
  await supervisor.startLocalServiceWithRetry();
  const [child] = children;
  // Closing the channel is what the child would notice if the shell's process were gone.
  child?.disconnect();
  expect(await once(child as ChildProcess, 'exit')).toEqual([0, null]);
});

test('a reused service that has ended is trusted again only when its successor has proved itself', async () => {
  const { internalApiToken, appPort: port } = readConfiguration({ PORT: String(await freePort()) });
  const changes: boolean[] = [];
  // Stands in for a service that knows the given token: it answers any challenge with the proof
  // that this token yields.
  const listen = async (token: string) => {
    const server = createServer(({ url = '' }, response) => {
      const challenge = new URL(url, 'http://any').searchParams.get('challenge') ?? '';
      const proof = serviceProof(token, port, challenge);
      response.end(JSON.stringify({ service: 'dovra-crm', databaseReady: true, proof }));
    });
    await once(server.listen(port, '127.0.0.1'), 'listening');
    return async () => {
      // This cuts the connection that the watcher holds, which makes it look at once. Waiting for
      // 'close' frees the port for the next server.
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    };
  };
  const configuration = readConfiguration({ PORT: String(port), DOVRA_INTERNAL_API_TOKEN: internalApiToken });
  const endFirst = await listen(internalApiToken);
  const watch = watchReusedService({
    port,
    clock: systemClock,
    isOurs: () => isOurService(configuration, fetch),
    onChange: (isThere) => changes.push(isThere),
  });
  onTestFinished(() => watch.cancel());
  // Leaves the watcher time to connect, so that it learns of the end from a cut connection.
  await new Promise((resolve) => setTimeout(resolve, 200));

  await endFirst();
  const endThief = await listen('a guess');
  // Long enough for several looks, one second apart. Each finds a wrong proof, but onChange is
  // called only when the answer differs from the last, so a single false is expected.
  await new Promise((resolve) => setTimeout(resolve, 2_500));
  expect(changes).toEqual([false]);
  await endThief();
  const endLast = await listen(internalApiToken);
  await vi.waitFor(() => expect(changes).toEqual([false, true]), patient);
  watch.cancel();
  await endLast();
});

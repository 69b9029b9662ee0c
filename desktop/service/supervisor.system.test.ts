import { type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../../server/testing/temporary-folder.ts';
import { systemClock } from '../../shared/clock.ts';
import { readConfiguration } from '../configuration.ts';
import { prepareRuntimePaths } from '../runtime/paths.ts';
import { freePort } from '../../server/testing/free-port.ts';
import { isServerUp } from './health.ts';
import { isPortListening, killProcessOnPort } from './port.ts';
import { launchService } from './process.ts';
import { createServiceSupervisor } from './supervisor.ts';

const appRoot = join(import.meta.dirname, '../..');

/** A supervisor of the real service, as a shell with a data folder of its own has it. */
function createShell(port: number, userDataPath = temporaryFolder()) {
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
    port: { isPortListening, killProcessOnPort },
  });
  onTestFinished(() => supervisor.stop());
  return { supervisor, children, url: configuration.appUrl, database: join(userDataPath, 'data/crm.sqlite') };
}

test('the service starts with its window page, and ends in order', async () => {
  const { supervisor, children, url, database } = createShell(await freePort());
  await supervisor.startLocalServiceWithRetry();
  expect(await (await fetch(url)).text()).toContain('<div id="root">');
  expect(existsSync(`${database}-wal`)).toBe(true);
  await supervisor.stop();
  expect(children.map(({ exitCode, signalCode }) => [exitCode, signalCode])).toEqual([[0, null]]);
  expect([existsSync(database), existsSync(`${database}-wal`)]).toEqual([true, false]);
});

test('a service that an earlier run left behind gives way to the new one', async () => {
  const port = await freePort();
  const earlier = createShell(port);
  await earlier.supervisor.startLocalServiceWithRetry();
  const later = createShell(port);
  await later.supervisor.startLocalServiceWithRetry();
  expect(earlier.children[0]?.exitCode).toBe(0);
  expect(await isServerUp(later.url, fetch)).toBe(true);
});

test('another program on the port stays, and the start says so', async () => {
  const port = await freePort();
  const server = createServer((_request, response) => response.end('{}')).listen(port, '127.0.0.1');
  onTestFinished(() => void server.close());
  const { supervisor, url } = createShell(port);
  await expect(supervisor.startLocalServiceWithRetry()).rejects.toThrow(`DOVRA_PORT_IN_USE: Port ${port}`);
  expect((await fetch(url)).ok).toBe(true);
});

test('the service ends when its shell is gone', async () => {
  const { supervisor, children } = createShell(await freePort());
  await supervisor.startLocalServiceWithRetry();
  const [child] = children;
  child?.disconnect();
  expect(await once(child as ChildProcess, 'exit')).toEqual([0, null]);
});

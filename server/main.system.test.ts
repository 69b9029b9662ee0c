/*
 * Runs the bundled server as a child process and judges it from outside, by its output, its
 * answers and its exit code. The bundle is built once for all tests, while each start launches a
 * new process with its own environment. The tests of a running service wait for its start message
 * before they act, then end it with SIGTERM.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { type AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { freePort } from '../testing/free-port.ts';
import { bundleProgram } from './testing/program.ts';

let program: string;
beforeAll(async () => {
  program = await bundleProgram('server/main.ts');
  // Vitest runs a function returned from beforeAll as the teardown.
  return () => rmSync(dirname(program), { recursive: true, force: true });
});

/** Starts the service and collects what it prints. */
function start(env: NodeJS.ProcessEnv, ...options: string[]): { child: ChildProcess; printed: () => string } {
  // The environment of the test run is not passed on, and a case can override the defaults. The
  // options precede the program, so Node itself takes them. Without an IPC channel the child has
  // no process.send and opens its port itself.
  const child = spawn(process.execPath, [...options, program], {
    env: { NODE_ENV: 'production', CRM_DATABASE_PATH: ':memory:', DOVRA_INTERNAL_API_TOKEN: 'token', ...env },
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (chunk) => (output += chunk));
  return { child, printed: () => output };
}

test('a stray failure in the background ends nothing; a signal does, in order', async () => {
  const port = String(await freePort());
  // Only what fails after the start is meant.
  const stray = `process.on('newListener', (event) => event === 'uncaughtException' &&
    setInterval(() => Promise.reject(new Error('stray')), 100))`;
  // The preloaded code waits until the program registers its uncaughtException handler, then
  // rejects a promise every 100 ms. Node raises an unhandled rejection as an uncaught exception by
  // default.
  const { child, printed } = start(
    { PORT: port },
    '--import',
    `data:text/javascript,${encodeURIComponent(stray)}`,
  );
  await expect
    .poll(printed, { timeout: 20_000 })
    .toMatch(/Dovra running at http:\/\/localhost:\d+\n[^]*stray/);
  expect((await fetch(`http://127.0.0.1:${port}/api/health`)).status).toBe(200);
  child.kill('SIGTERM');
  // Code 0 and no signal mean that the process ended through its own handler instead of being
  // killed.
  expect(await once(child, 'exit')).toEqual([0, null]);
});

test('in development it ends though a page still listens for changed sources', async () => {
  const port = await freePort();
  const { child, printed } = start({ PORT: String(port), NODE_ENV: 'development' });
  await expect.poll(printed, { timeout: 20_000 }).toContain('Dovra running');
  const client = await (await fetch(`http://localhost:${port}/@vite/client`)).text();
  // Vite's client script carries the token that its WebSocket asks for.
  const token = /wsToken = "([^"]+)"/.exec(client)![1];
  const origin = `http://localhost:${port}`;
  const page = new WebSocket(`ws://localhost:${port}/__vite?token=${token}`, 'vite-hmr', { origin });
  // The connection must be open before the signal, or the test would not show that an open one
  // can't hold up the end.
  await once(page, 'open');
  child.kill('SIGTERM');
  expect(await once(child, 'exit')).toEqual([0, null]);
});

test('what keeps the service from starting ends it with the reason', async () => {
  // Port 0 lets the system choose a free port, which stays taken until the cases are done.
  const other = createServer().listen(0, '127.0.0.1');
  await once(other, 'listening');
  const taken = String((other.address() as AddressInfo).port);
  // The bundle serves twice as a bad path: as a parent directory, which a file can't be, and as a
  // database, which a script isn't.
  const cases: [NodeJS.ProcessEnv, string][] = [
    [{ PORT: taken }, 'EADDRINUSE'],
    [{ PORT: '70000' }, '70000'],
    [{ DOVRA_INTERNAL_API_TOKEN: ' ' }, 'DOVRA_INTERNAL_API_TOKEN is required in production'],
    [{ CRM_DATABASE_PATH: join(program, 'crm.sqlite') }, 'EEXIST'],
    [{ CRM_DATABASE_PATH: program }, 'not a database'],
  ];
  for (const [env, reason] of cases) {
    const { child, printed } = start(env);
    // Unlike exit, close waits for the output streams to end, so the reason has been collected in
    // full.
    expect(await once(child, 'close')).toEqual([1, null]);
    expect(printed()).toContain(reason);
  }
  other.close();
});

/*
 * Runs the built app as a process of its own and judges it from outside: by what it prints, how it
 * exits and what its port answers. Both tests share one starter, which gives each app a fresh
 * folder and gathers its two output streams in one text. One test stops the app by a signal, the
 * other takes the port first and waits for the app to give up.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { freePort } from '../testing/free-port.ts';
import { patient } from '../testing/patient.ts';

/** Starts the built app as a user without a display does. */
function startApp(port: number) {
  const folder = temporaryFolder();
  // The environment is given whole, not added to, so no other setting of the developer's shell
  // reaches the app.
  const app = spawn(process.execPath, [join(import.meta.dirname, '../build/desktop/main.js')], {
    env: {
      PATH: process.env.PATH,
      HOME: folder,
      DOVRA_USER_DATA_PATH: join(folder, 'Dovra'),
      PORT: String(port),
      DOVRA_HEADLESS: '1',
    },
  });
  // Listened for at once, so that an early exit is not missed. Awaiting it again in the clean-up
  // is harmless.
  const ended = once(app, 'exit');
  onTestFinished(async () => {
    app.kill();
    await ended;
  });
  // An object, because callers take it out once and must still see text that arrives later.
  const printed = { text: '' };
  for (const stream of [app.stdout, app.stderr]) {
    stream.on('data', (chunk: Buffer) => (printed.text += chunk.toString()));
  }
  return { app, printed, ended };
}

test('without a display the app says where its page is, and ends whole', async () => {
  const port = await freePort();
  const { app, printed, ended } = startApp(port);
  const address = `http://127.0.0.1:${port}`;
  await vi.waitFor(() => expect(printed.text).toContain(`Its page: ${address}`), patient);
  expect((await fetch(address)).ok).toBe(true);
  app.kill();
  // Code 0 and no signal: the app handled the signal and ended itself. A process killed by it
  // would give a null code and the signal's name.
  expect(await ended).toEqual([0, null]);
  await expect(fetch(address)).rejects.toThrow();
});

test('another program on the port gives the start-up message', async () => {
  const port = await freePort();
  const server = createServer((_request, response) => response.end('mine')).listen(port, '127.0.0.1');
  onTestFinished(() => void server.close());
  const { printed, ended } = startApp(port);
  await ended;
  expect(printed.text).toContain('Dovra could not start');
  expect(printed.text).toContain('Error code: DOVRA_PORT_IN_USE');
  expect(await (await fetch(`http://127.0.0.1:${port}`)).text()).toBe('mine');
});

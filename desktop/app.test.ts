import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { LOAD_ABORTED, PlatformError } from './platform/platform.ts';
import { createTestApp } from './testing/test-app.ts';

afterEach(() => void vi.restoreAllMocks());

test('the first start opens the window; closing it ends the app', async () => {
  const { open, platform, ended } = createTestApp();
  const window = await open();
  expect(window.options.url).toBe('http://127.0.0.1:3000');
  expect(platform.desktop.schemes).toEqual(['dovra']);
  await window.page.asks('window:close');
  await vi.waitFor(() => expect(ended.count).toBe(1));
  expect(platform.closed).toBe(true);
});

test('a second start, with a link or without, only brings the window forward', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const { open, platform } = createTestApp();
  const window = await open();
  await window.minimize();
  platform.emit('second-start', { args: ['dovra://invite/secret'] });
  expect(window).toMatchObject({ focusCount: 1, state: { minimized: false } });
  expect(platform.windows).toHaveLength(1);

  const second = createTestApp();
  second.platform.firstInstance = false;
  await second.app.start([]);
  expect([second.platform.started, second.platform.windows.length, second.ended.count]).toEqual([
    false,
    0,
    1,
  ]);
});

test('on macOS a closed window only goes out of sight, until the app ends', async () => {
  const { app, open, platform, ended } = createTestApp({ system: 'darwin' });
  const window = await open();
  await window.close();
  expect(window).toMatchObject({ open: true, state: { visible: false } });
  platform.emit('second-start', { args: [] });
  expect(window.state.visible).toBe(true);
  await Promise.all([app.quit(), app.quit()]);
  expect(ended.count).toBe(1);
  expect(window.options.mayClose()).toBe(true);
});

test.each([
  {
    failure: new Error('EACCES: permission\r\ndenied'),
    code: 'EACCES',
    line: 'EACCES: EACCES: permission denied',
  },
  { failure: new Error('No  colon!'), code: 'No__colon_', line: 'No__colon_: No  colon!' },
  { failure: new Error(''), code: 'startup_failed', line: 'startup_failed: ' },
  {
    failure: new PlatformError('BROWSER_MISSING', 'Install Chromium'),
    code: 'BROWSER_MISSING',
    line: 'BROWSER_MISSING: Install Chromium',
  },
])('a failed start shows the code $code', async ({ failure, code, line }) => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { app, platform, userData, ended } = createTestApp();
  platform.start = () => Promise.reject(failure);
  await app.start([]);
  const [box] = platform.desktop.boxes;
  expect(box?.detail).toMatch(new RegExp(`\n\nError code: ${code}$`));
  expect(box?.message).toBe(
    code === 'BROWSER_MISSING' ? 'Install Chromium' : 'Dovra could not start its secure local service.',
  );
  expect(readFileSync(join(userData, 'logs/sync.log'), 'utf8')).toMatch(`[startup-failed] ${line}\n`);
  expect(ended.count).toBe(1);
});

test.each([
  ['EROFS: read-only file system', /may not write to its folder/],
  ['ENOSPC: no space left on device', /disk of this computer is full/],
  ['DOVRA_SERVICE_START_FAILED: attempt 1: database or disk is full', /disk of this computer is full/],
  ['DOVRA_PORT_IN_USE: Port 3000 is occupied by another application', /uses port 3000.*setting PORT/],
])('a start that fails with "%s" says what to do, and ends with an error code', async (message, advice) => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { app, platform, ended } = createTestApp();
  platform.claimSingleInstance = () => Promise.reject(new Error(message));
  await app.start([]);
  expect(platform.desktop.boxes[0]?.message).toMatch(advice);
  expect(platform.desktop.boxes[0]?.detail).toMatch(`Error code: ${message.split(':')[0]}`);
  expect(ended).toEqual({ count: 1, code: 1 });
});

test('when the browser ends, the app comes back once and says so; soon after, the user decides', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const first = createTestApp();
  await first.open();
  first.platform.emit('lost', { reason: 'ended by SIGKILL' });
  await first.clock.pass(1_000);
  await vi.waitFor(() => expect(first.ended).toEqual({ count: 1, code: 0 }));
  expect([first.platform.relaunched, first.platform.desktop.boxes]).toEqual([true, []]);

  const second = createTestApp({ env: first.platform.relaunchedWith });
  await second.open();
  expect(second.platform.desktop.boxes).toMatchObject([{ title: 'Dovra has started again' }]);
  second.platform.emit('lost', { reason: 'ended by SIGKILL' });
  await second.clock.pass(1_000);
  await vi.waitFor(() => expect(second.ended.count).toBe(1));
  expect(second.platform.desktop.boxes[1]?.detail).toMatch(/short of memory/);
  expect(second.platform.relaunched).toBe(false);

  // At a shutdown the system ends the browser first.
  const third = createTestApp();
  await third.open();
  third.platform.emit('lost', { reason: 'ended by SIGTERM' });
  await third.app.quit();
  await third.clock.pass(1_000);
  expect(third.platform.relaunched).toBe(false);
});

test.each([
  { button: 'Restart Dovra', relaunched: true, folders: 0 },
  { button: 'Open diagnostics folder', relaunched: false, folders: 1 },
  { button: 'Quit', relaunched: false, folders: 0 },
])('after a failed start: $button', async ({ button, relaunched, folders }) => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { app, platform, ended } = createTestApp();
  platform.start = () => Promise.reject(new Error('no'));
  platform.desktop.onMessageBox = ({ buttons }) => buttons.indexOf(button);
  await app.start([]);
  expect(platform).toMatchObject({ relaunched, closed: true });
  expect(platform.desktop.folders).toHaveLength(folders);
  expect(ended.count).toBe(1);
});

test('a window that can’t be loaded again offers a restart, once', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { open, platform, ended } = createTestApp();
  const { page } = await open();
  const fail = (code: number) => page.emit('load-failed', { url: page.url, code, description: 'REFUSED' });
  fail(LOAD_ABORTED);
  expect(platform.desktop.boxes).toEqual([]);
  platform.desktop.onMessageBox = ({ buttons }) => buttons.indexOf('Restart Dovra');
  for (const code of [-102, -102]) fail(code);
  await vi.waitFor(() => expect(ended.count).toBe(1));
  expect(platform.desktop.boxes).toHaveLength(1);
  expect(platform.relaunched).toBe(true);
});

test('without a display the app says where its page is', async () => {
  const print = vi.spyOn(console, 'log').mockReturnValue();
  const { open, platform } = createTestApp();
  platform.hasDisplay = false;
  await open();
  expect(print.mock.calls.flat().join()).toMatch(/no display.*http:\/\/127\.0\.0\.1:3000/);
});

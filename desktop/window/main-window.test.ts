/*
 * Drives the desktop app through createTestApp(): a test opens a window, then speaks as its page,
 * reads the options it was opened with, or emits the platform's events. The tests cover who may
 * ask over the channels, what may be embedded and where links lead, the window's states on Windows
 * and elsewhere, and the picture taken after a load. Some of that work runs in promises that
 * nobody hands back, so these tests await settled() before they look at the outcome.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { createTestApp } from '../testing/test-app.ts';
import { professionalWindowedBounds } from './bounds.ts';

const partition = 'persist:fansly-crm-a-creator-1';
const home = 'https://fansly.com/home';
/**
 * setImmediate comes after the promise callbacks that are already queued, so a chain of awaits has
 * run to its end, provided it waits for no timer or real I/O.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));
const strangers = 'IPC request did not originate from the Dovra window';

describe('only the page of the window itself may ask', () => {
  test.each([
    ['once it shows another site', { origin: 'https://fansly.com' }],
    ['from a document of no origin', { origin: 'null' }],
  ])('not %s', async (_name, sender) => {
    const { page } = await createTestApp().open();
    await expect(page.asks('app:version', undefined, sender)).rejects.toThrow(strangers);
    // The same page is answered once it asks as itself, so it was the sender's origin that was
    // refused, not the channel.
    expect(await page.asks('app:version')).toBe('1.2.3');
  });

  test('not a Fansly page, nor a pop-up that shows the app', async () => {
    const { open, platform } = createTestApp();
    const window = await open();
    // The pop-up stands at the app's own origin, so the origin alone would let it pass. It is
    // refused for not being the window's page.
    const popup = platform.createPage('popup', null, {}, 'http://127.0.0.1:3000/');
    for (const page of [window.embeds(home, partition), popup]) {
      await expect(page?.asks('fansly:clear-partition', partition)).rejects.toThrow(strangers);
    }
    expect(platform.partition(partition).cleared).toEqual([]);
  });

  test('and not in a shape that the handler cannot read', async () => {
    const { page } = await createTestApp().open();
    // The sender is the right one here, so this refusal comes from the check of the payload: an
    // object where a name is due, and below a string where an object is.
    await expect(page.asks('fansly:clear-partition', { name: partition })).rejects.toThrow('Invalid request');
    await expect(page.asks('preferences:set-features', 'all')).rejects.toThrow('Invalid request');
  });
});

test.each([
  ['Fansly', home, partition, true],
  ['a subdomain of it', 'https://www.fansly.com/', partition, true],
  ['Fansly without encryption', 'http://fansly.com/', partition, false],
  ['a host that only ends alike', 'https://notfansly.com/', partition, false],
  ['another site', 'https://example.com/?https://fansly.com/', partition, false],
  ['Fansly in another partition', home, 'persist:other', false],
  ['Fansly in a partition that names a path', home, 'persist:fansly-crm-a/../b', false],
])('%s: embedding it in %s', async (_name, url, name, allowed) => {
  const fanslyPageScript = { source: 'bridge()', address: 'file:///bridge.js' };
  const window = await createTestApp({ fanslyPageScript }).open();
  const page = window.embeds(url, name);
  // The script shows whether the embedding was allowed. No page at all and a page without the
  // script both read as undefined here.
  expect(page?.settings.script?.source).toBe(allowed ? 'bridge()' : undefined);
});

test('links lead where they may', async () => {
  const window = await createTestApp().open();
  const app = window.options.guard;
  const guest = window.embeds(home, partition)?.settings.guard;
  // The five answers, in order: the app page navigates, the app page opens a window, a pop-up of
  // the app navigates, the Fansly page navigates, the Fansly page opens a window.
  const decide = (url: string) => [
    app.navigate(url),
    app.open(url),
    app.popups?.navigate(url),
    guest?.navigate(url),
    guest?.open(url),
  ];
  expect(decide('http://127.0.0.1:3000/?auth=login')).toEqual([
    'allow',
    'refuse',
    'refuse',
    'refuse',
    'refuse',
  ]);
  expect(decide(home)).toEqual(['browser', 'allow', 'allow', 'allow', 'allow']);
  expect(decide('https://example.com/')).toEqual(['browser', 'browser', 'refuse', 'refuse', 'browser']);
  expect(decide('file:///etc/passwd')).toEqual(['refuse', 'refuse', 'refuse', 'refuse', 'refuse']);
});

/** The page also hears of updates and sessions at its start. */
const windowStates = (window: { page: { sent: { channel: string; payload: unknown }[] } }) =>
  window.page.sent.filter(({ channel }) => channel === 'window:state');

describe('on Windows', () => {
  test('the window is full screen or windowed, and a maximised one becomes full screen', async () => {
    const window = await createTestApp({ system: 'win32' }).open();
    expect(window.options).toMatchObject({ fullscreen: true, minWidth: 960 });
    expect(await window.page.asks('window:toggle-fullscreen')).toEqual({
      ok: true,
      platform: 'win32',
      fullscreen: false,
      minimized: false,
    });
    // The new bounds are set only after the state has changed, in a promise that the answer above
    // doesn't wait for.
    await settled();
    expect(window.bounds).toEqual({ left: 240, top: 73, width: 1440, height: 894 });
    // The window answers this event with setFullscreen(true), and that change sends the second
    // state expected below.
    window.emit('maximized', {});
    await settled();
    expect(windowStates(window).map(({ payload }) => payload)).toMatchObject([
      { fullscreen: false },
      { fullscreen: true },
    ]);
  });

  test('a small screen gets the smallest window', () => {
    // Centred: (1000 − 960) / 2 = 20 from the left and (700 − 620) / 2 = 40 from the top.
    const area = { left: 0, top: 0, width: 1000, height: 700 };
    expect(professionalWindowedBounds(area)).toEqual({ left: 20, top: 40, width: 960, height: 620 });
  });
});

test('elsewhere the frame decides about full screen', async () => {
  const window = await createTestApp({ system: 'darwin' }).open();
  const state = { platform: 'darwin', fullscreen: false, minimized: false };
  // The plain state without `ok` comes back, since nothing was toggled. Accordingly only the
  // minimising sends a state below.
  expect(await window.page.asks('window:toggle-fullscreen')).toEqual(state);
  await window.page.asks('window:minimize');
  await settled();
  expect(windowStates(window)).toEqual([{ channel: 'window:state', payload: { ...state, minimized: true } }]);
});

test('every load is proved by a picture when one is wanted', async () => {
  const path = join(temporaryFolder(), 'proof/start.png');
  // The blanks around the path must be dropped, as the picture is looked for at the bare path. Its
  // folder `proof` has to be made too.
  const { open, clock } = createTestApp({ env: { DOVRA_CAPTURE_STARTUP: ` ${path} ` } });
  const { page } = await open();
  page.emit('load-finished', { url: page.url });
  // One millisecond short of the 4000 that the picture waits after a load.
  clock.advance(3_999);
  await settled();
  expect(existsSync(path)).toBe(false);
  clock.advance(1);
  await settled();
  // A PNG file begins with a byte that is no letter, followed by these three.
  expect(readFileSync(path).subarray(1, 4).toString()).toBe('PNG');
});

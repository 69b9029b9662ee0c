/*
 * Tests the window in a real browser: closing and reloading, where the keyboard goes, message
 * boxes, menus, size and notices. Most tests serve small pages, open a window on them and then act
 * from two sides. `window.page` is the app's page, and `window.host` is the host document around
 * it, which takes the raw key events and draws title bar, menus and boxes. Focus, painting and
 * window states arrive with a delay, so results are polled with the limits in `patient`, and
 * `window.capture()` comes before clicks that need a painted picture.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../testing/temporary-folder.ts';
import type { WindowState } from '../platform.ts';
import { clickWindow, open, openWindow, serve, startPlatform } from '../testing/test-platform.ts';
import { patient } from '../../../testing/patient.ts';

test('a window that may not close is kept out of sight with its pages, until it may', async () => {
  const url = await serve({ '/': '<title>App</title>' });
  const platform = await startPlatform();
  // Read anew at each attempt to close, so the test can change its answer midway.
  let mayClose = false;
  const window = await openWindow(platform, url('app'), { mayClose: () => mayClose });
  const hidden = await platform.openHiddenPage({
    partition: 'persist:a',
    width: 800,
    height: 600,
    guard: open,
  });
  const states: WindowState[] = [];
  window.on('state-changed', (state) => states.push(state));

  await window.close();
  // close() only asks, as the user would. The refusal and the minimising that stands in for hiding
  // come afterwards, hence the polling.
  await vi.waitFor(() => expect(window.state).toMatchObject({ visible: false, minimized: true }), patient);
  expect([window.open, window.page.alive, hidden.alive]).toEqual([true, true, true]);
  await window.focus();
  expect(window.state).toEqual({ visible: true, minimized: false, fullscreen: false });
  await window.setFullscreen(true);
  await window.minimize();
  // The window was minimised from full screen and has to come back to it, not to its normal size.
  // The engine passes through the normal state on the way, which must not show in the events.
  await window.focus();
  expect(window.state).toEqual({ visible: true, minimized: false, fullscreen: true });
  expect(states.at(-1)).toEqual(window.state);
  // On its way back it was never out of full screen.
  expect(states.slice(-3).map(({ fullscreen }) => fullscreen)).toEqual([true, true, true]);

  mayClose = true;
  const lost = vi.fn();
  platform.on('lost', lost);
  await window.close();
  await vi.waitFor(
    () => expect([window.open, window.page.alive, hidden.alive]).toEqual([false, false, false]),
    patient,
  );
  // The browser ends along with its last window. Neither that nor this call may count as a loss,
  // so the listener has to stay silent to the end.
  await platform.close();
  expect(lost).not.toHaveBeenCalled();
});

test('a reload or a crash gives a fresh app page, and leaves hidden pages alone', async () => {
  const url = await serve({
    '/': (_request, response) =>
      response
        .setHeader('content-type', 'text/html')
        .end(`<dovra-page src="${url('page', '/page')}" partition="persist:a">`),
    '/page': '<title>Page</title>',
  });
  const platform = await startPlatform();
  const window = await openWindow(platform, url('app'));
  const hidden = await platform.openHiddenPage({
    partition: 'persist:a',
    width: 800,
    height: 600,
    guard: open,
  });
  // Kept for comparison: the reload must replace this page object with another one.
  const before = await vi.waitUntil(() => window.embeddedPages()[0], patient);

  // A mark on the page's global object. It is gone as soon as a fresh page has taken over.
  await window.page.run('window.old = true');
  // Asks the host document to reload, as F5 would. WindowFrame turns that down and emits 'reload'
  // instead, so that just the app's page is made anew.
  await window.host.session.send('Page.reload');
  await vi.waitFor(async () => expect(await window.page.run('typeof old')).toBe('undefined'), patient);
  const after = await vi.waitUntil(() => window.embeddedPages().find((page) => page !== before), patient);
  await vi.waitFor(() => expect(after.url).toBe(url('page', '/page')), patient);
  // The hidden page lives in the host document too. Had that really reloaded, this page would be
  // gone as well.
  expect([before.alive, hidden.alive]).toEqual([false, true]);
  expect(window.embeddedPages()).toEqual([after]);

  // Not awaited, because a crashed page may never answer. The empty catch keeps a late rejection
  // from failing the test.
  window.page.session.send('Page.crash').catch(() => undefined);
  await vi.waitFor(() => expect(window.embeddedPages()).not.toContain(after), patient);
  await vi.waitUntil(
    () => window.embeddedPages().find(({ url: at }) => at === url('page', '/page')),
    patient,
  );
});

test('a press on the title bar leaves the keyboard where it was, and nothing beside a text can be marked', async () => {
  const url = await serve({ '/': '<input value="text" autofocus>' });
  const window = await openWindow(await startPlatform(), url('app'));
  const { page, host } = window;
  // Both conditions are needed: an input stays the active element of its document even while the
  // keyboard is elsewhere.
  const typesInto = () =>
    page.run<boolean>('document.hasFocus() && document.activeElement?.localName === "input"');
  await vi.waitFor(async () => expect(await typesInto()).toBe(true), patient);
  // Modifier 2 is Ctrl. For "a" the event carries the code "KeyA" and the key number 65, that of
  // the capital letter.
  const press = async (key: string, modifiers = 0) => {
    const event = {
      key,
      code: `Key${key.toUpperCase()}`,
      windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0),
    };
    await host.session.send('Input.dispatchKeyEvent', { type: 'keyDown', ...event, modifiers });
    await host.session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event, modifiers });
  };
  // What can go wrong here depends on timing, so one round would say little.
  for (let round = 0; round < 5; round++) {
    // The height counts from the top of the app's page, so -10 lies above it, in the title bar.
    await clickWindow(window, 300, -10);
    // Right away, before the keyboard can be back.
    await press('a', 2);
    await vi.waitFor(async () => expect(await typesInto()).toBe(true), patient);
    // Ctrl+A may still have reached the host document. Its selection has to stay collapsed, which
    // means that no text of the title bar is marked.
    const { result } = await host.session.send('Runtime.evaluate', {
      expression: 'getSelection().isCollapsed',
    });
    expect(result.value).toBe(true);
  }
});

test('a dialog that opens over the page in which somebody types gets what they type next', async () => {
  const url = await serve({
    '/': (_request, response) =>
      response.setHeader('content-type', 'text/html').end(`
        <dovra-page src="${url('page', '/page')}" partition="persist:a" style="position: fixed; inset: 0"></dovra-page>
        <dialog><input></dialog>`),
    '/page': '<input autofocus>',
  });
  const window = await openWindow(await startPlatform(), url('app'));
  const { page, host } = window;
  const embedded = await vi.waitUntil(() => window.embeddedPages()[0], patient);
  const typed = (one: typeof page) => one.run<string>('document.querySelector("input").value');
  // A bare character sent to the host document's session. Which page receives it depends on where
  // the focus is, and that is what the test is after.
  const type = (text: string) => host.session.send('Input.dispatchKeyEvent', { type: 'char', text });
  await embedded.focus();
  // Each try types another letter, since the first ones may come before the focus does. The
  // pattern therefore takes any number of them.
  await vi.waitFor(async () => {
    await type('a');
    expect(await typed(embedded)).toMatch(/^a+$/);
  }, patient);

  await page.run('document.querySelector("dialog").showModal()');
  await vi.waitFor(async () => {
    await type('b');
    expect(await typed(page)).toMatch(/^b+$/);
  }, patient);
  // Measured only now, because some of the b's may have gone to the embedded page while the focus
  // was moving. From here on its text must not change.
  const before = await typed(embedded);
  // One letter after the other, each awaited, so that they arrive in order.
  for (const text of 'secret') await type(text);
  await vi.waitFor(async () => expect(await typed(page)).toContain('secret'), patient);
  expect(await typed(embedded)).toBe(before);
});

test('a message box lies above everything and answers the button', async () => {
  const url = await serve({ '/': 'App' });
  const window = await openWindow(await startPlatform(), url('app'));
  const box = {
    kind: 'error' as const,
    title: 'Dovra could not start',
    message: 'The port is taken.',
    detail: 'Error code: X',
    buttons: ['Restart', 'Quit'],
    primary: 0,
    cancel: 1,
  };
  // Finds the middle of a button in the coordinates of clickWindow(), whose height counts from the
  // top of the app's page. A button at left 100, top 300, 80 wide and 40 high, with the page
  // starting at 30, gives [140, 290].
  const place = async (label: string) => {
    // Nothing can be clicked before it has been painted.
    await window.capture();
    const find = `(() => {
      const button = [...document.querySelectorAll('dialog button')].find((one) => one.textContent === '${label}');
      const { left, top, width, height } = button.getBoundingClientRect();
      const page = document.querySelector('.app').getBoundingClientRect();
      return [left + width / 2, top + height / 2 - page.top];
    })()`;
    const { result } = await window.host.session.send('Runtime.evaluate', {
      expression: find,
      returnByValue: true,
    });
    return result.value as [number, number];
  };
  // Not awaited yet: the promise settles with the click, which is still to come.
  const restart = window.host.call('showMessageBox', box);
  await clickWindow(window, ...(await place('Restart')));
  // The answer is the button's place in the list, and "Restart" is the first.
  expect(await restart).toBe(0);

  const closed = window.host.call('showMessageBox', box);
  await window.capture();
  const escape = { key: 'Escape', code: 'Escape', windowsVirtualKeyCode: 27 };
  await window.host.session.send('Input.dispatchKeyEvent', { type: 'keyDown', ...escape });
  // Escape answers with the index given as `cancel`, here 1 for "Quit".
  expect(await closed).toBe(1);
});

test('a page embedded into a window at rest takes its place', async () => {
  const url = await serve({ '/': 'App', '/page': 'Page' });
  const window = await openWindow(await startPlatform(), url('app'));
  // Waits until the app has its content, so that the embedded page joins a window that is already
  // up, not one still loading.
  await vi.waitFor(
    async () => expect(await window.page.run('document.body?.innerText')).toBe('App'),
    patient,
  );
  // The partition's name has spaces around it on purpose; the page has to be embedded all the
  // same.
  await window.page.run(`document.body.insertAdjacentHTML('beforeend',
    '<dovra-page src="${url('page', '/page')}" partition=" persist:a " style="width:400px; height:300px">')`);
  const embedded = await vi.waitUntil(() => window.embeddedPages()[0], patient);
  // The page's own view has to match the 400 by 300 pixels of its element.
  await vi.waitFor(
    async () => expect(await embedded.run('[innerWidth, innerHeight]')).toEqual([400, 300]),
    patient,
  );
});

test('the browser shows nothing of its own: no title bar with a menu, no entry in the list of apps', async () => {
  const userData = temporaryFolder();
  const url = await serve({ '/': 'App' });
  const { host } = await openWindow(await startPlatform(userData), url('app'));
  // Gives false if the window is framed, and otherwise the title bar's text. The one comparison
  // with "Test" thus covers both.
  const expression =
    'matchMedia("(display-mode: unframed)").matches && document.querySelector("header").innerText';
  const { result } = await host.session.send('Runtime.evaluate', { expression });
  expect(result.value).toBe('Test');
  const apps = join(userData, 'system/applications');
  // Reading a folder that does not exist throws and is tried again, so the test passes only with a
  // folder that is there and empty.
  await vi.waitFor(() => expect(readdirSync(apps)).toEqual([]), patient);
});

test('a right-click can cut and paste in text fields, of embedded pages too, and do nothing else', async () => {
  // The field covers the top left 300 by 100 pixels. A click at 20, 50 hits it, and one at 500,
  // 400 misses.
  const field =
    '<body style="margin:0"><input value="text" style="display:block; width:300px; height:100px">';
  const url = await serve({ '/': 'App', '/page': field });
  const window = await openWindow(await startPlatform(), url('app'));
  await vi.waitFor(
    async () => expect(await window.page.run('document.body?.innerText')).toBe('App'),
    patient,
  );
  await window.page.run(`document.body.innerHTML =
    '<dovra-page src="${url('page', '/page')}" partition="persist:a" style="position:fixed; inset:0">'`);
  const page = await vi.waitUntil(() => window.embeddedPages()[0], patient);
  const value = () => page.run('document.querySelector("input").value');
  const inHost = async (expression: string) =>
    (await window.host.session.send('Runtime.evaluate', { expression, returnByValue: true })).result
      .value as unknown;
  // The labels joined by commas, or an empty string when no menu is open.
  const menu = () =>
    inHost('[...document.querySelectorAll("dialog.menu button")].map((item) => item.textContent).join()');

  await vi.waitFor(async () => expect(await value()).toBe('text'), patient);
  // With a selection the menu offers Cut and Copy as well. After the cut nothing is left to
  // select, so Paste stands alone.
  await page.run('document.querySelector("input").select()');
  await window.capture();
  await clickWindow(window, 20, 50, 'right');
  await vi.waitFor(async () => expect(await menu()).toBe('Cut,Copy,Paste'), patient);
  // Clicks the first entry, which is Cut here and Paste the second time.
  await inHost('document.querySelector("dialog.menu button").click()');
  await vi.waitFor(async () => expect(await value()).toBe(''), patient);
  await window.capture();
  await clickWindow(window, 20, 50, 'right');
  await vi.waitFor(async () => expect(await menu()).toBe('Paste'), patient);
  await inHost('document.querySelector("dialog.menu button").click()');
  await vi.waitFor(async () => expect(await value()).toBe('text'), patient);
  await clickWindow(window, 500, 400, 'right');
  expect(await menu()).toBe('');
});

test("the browser's menu stays closed in another site's frame within a page", async () => {
  // dispatchEvent() returns false when a listener has cancelled the event, and that is what keeps
  // the menu closed. It works only for a cancelable event. The frame reports to its parent by
  // message, since the two are of different origins.
  const ask = `parent.postMessage(dispatchEvent(new MouseEvent('contextmenu', { cancelable: true })), '*')`;
  const url = await serve({
    '/page': (_request, response) =>
      response
        .setHeader('content-type', 'text/html')
        .end(
          `<script>onmessage = ({ data }) => (opens = data)</script><iframe src="${url('other', '/frame')}">`,
        ),
    '/frame': `<script>onload = () => ${ask}</script>`,
  });
  const platform = await startPlatform();
  const size = { width: 800, height: 600 };
  const page = await platform.openHiddenPage({ partition: 'persist:a', ...size, guard: open });
  await page.load(url('page', '/page'));
  // Until the message arrives the value is undefined, which is not false, so the check can't pass
  // too early.
  await vi.waitFor(async () => expect(await page.run('window.opens')).toBe(false), patient);
});

test('a window that was made too small grows, its title bar included, and its page fills it', async () => {
  const url = await serve({ '/': 'App' });
  const window = await openWindow(await startPlatform(), url('app'), { minWidth: 800, minHeight: 600 });
  // Below the least size in both directions, so WindowFrame has to enlarge it from 500 by 300 to
  // 800 by 600 after a short rest.
  await window.setBounds({ left: 10, top: 10, width: 500, height: 300 });
  const { host, page } = window;
  const inner = async () => {
    const { result } = await host.session.send('Runtime.evaluate', {
      expression: '`${outerWidth} ${outerHeight}`',
    });
    return result.value as unknown;
  };
  await vi.waitFor(async () => expect(await inner()).toBe('800 600'), patient);
  // The 600 pixels include the title bar, so the page itself must get less.
  await vi.waitFor(async () => expect(await page.run('innerHeight')).toBeLessThan(600), patient);
});

test('a notice tells when it shows, and goes on request', async () => {
  const url = await serve({ '/': '<title>App</title>' });
  const platform = await startPlatform();
  await openWindow(platform, url('app'));
  // Collects the events in order. An error's message would land here too and make the comparisons
  // below fail.
  const told: string[] = [];
  const note = (what: string) => () => void told.push(what);
  const close = platform.desktop.showNotice({
    title: 'Nytt köp',
    body: 'Sam',
    onShow: note('shown'),
    onClose: note('closed'),
    onError: ({ message }) => void told.push(message),
  });
  await vi.waitFor(() => expect(told).toEqual(['shown']), patient);
  // The function that showNotice() returned takes the notice away, and that is reported through
  // onClose.
  close();
  await vi.waitFor(() => expect(told).toEqual(['shown', 'closed']), patient);
});

/*
 * Runs a real platform against small local servers and checks what its pages do. Each test gives
 * `serve` a table of paths, starts a platform, opens a window or a hidden page, and judges by what
 * scripts inside the pages return and by what listeners on the platform's side collect. Page
 * events, messages and network reports arrive in their own time, so results are mostly polled with
 * the shared `patient` options. Where something must not happen there is nothing to poll for, and
 * a short fixed pause takes its place.
 */
import { once } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { expect, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import type { PageGuard, PlatformEvents } from '../platform.ts';
import { open, openWindow, serve, startPlatform } from '../testing/test-platform.ts';
import { patient } from '../../../testing/patient.ts';

const html = { 'content-type': 'text/html' };

test('the element of an embedded page speaks with its page', async () => {
  // The app document leaves `page` and `heard` undeclared, which makes them globals that the later
  // `app.run` calls can reach. Its listeners are added while the document is still being parsed,
  // right after the element.
  const url = await serve({
    '/page': '<title>Page</title>',
    '/other': '<title>Other</title>',
    '/': (_request, response) =>
      response.writeHead(200, html)
        .end(`<dovra-page src="${url('page', '/page')}" partition="persist:a"></dovra-page>
        <script>
          page = document.querySelector('dovra-page');
          heard = [];
          for (const name of ['page-ready', 'page-load', 'page-navigate', 'page-title', 'page-message'])
            page.addEventListener(name, ({ detail }) => heard.push([name, detail]));
        </script>`),
  });
  // Sends back both the greeting's payload and the script's own data, so the one `greeted`
  // message, `[{ name: 'Ada' }, 7]`, proves both directions and the handing over of `data`.
  const source = `pageHost.on('greet', (name) => pageHost.sendToEmbedder('greeted', [name, pageHost.data]))`;
  const window = await openWindow(await startPlatform(), url('app'), {
    embedded: { script: { source, data: 7 } },
  });
  const app = window.page;
  // Sending and running come only after `page-load`, when the embedded document is there to
  // answer.
  await vi.waitFor(
    async () => expect(await app.run('heard.some(([name]) => name === "page-load")')).toBe(true),
    patient,
  );

  await app.run('page.send("greet", { name: "Ada" })');
  expect(await app.run('page.run("2 + 3")')).toBe(5);
  await expect(app.run('page.run("missing()")')).rejects.toThrow('missing is not defined');
  // `arrayContaining` ignores order and extra entries: `page-load` is in `heard` too, but isn't
  // compared.
  await vi.waitFor(
    async () =>
      expect(await app.run('heard')).toEqual(
        expect.arrayContaining([
          ['page-navigate', { url: url('page', '/page'), withinPage: false }],
          ['page-ready', { url: url('page', '/page') }],
          ['page-title', { title: 'Page' }],
          ['page-message', { channel: 'greeted', payload: [{ name: 'Ada' }, 7] }],
        ]),
      ),
    patient,
  );

  // Nothing lies before the first page that "Back" could lead to.
  await vi.waitFor(async () => expect(await app.run('page.run("history.length")')).toBe(1), patient);
  // With one history entry before it, this load makes two, so `goBack` has exactly one place to
  // return to.
  await app.run(`page.load("${url('page', '/other')}")`);
  await vi.waitFor(
    async () => expect(await app.run('[page.url, page.pageTitle]')).toEqual([url('page', '/other'), 'Other']),
    patient,
  );
  await app.run('page.goBack()');
  await vi.waitFor(async () => expect(await app.run('page.pageTitle')).toBe('Page'), patient);

  // Appending an element that is already in the document takes it out and puts it back in. The
  // page must survive this: it still runs scripts, and the window lists the same single page as
  // before.
  const [page] = window.embeddedPages();
  await app.run('document.body.append(page)');
  await app.run('page.run("1")');
  expect(window.embeddedPages()).toEqual([page]);

  // Asks the app's document, which loses focus while the embedded page has the keyboard and must
  // get it back once the element is removed.
  const hasKeyboard = (expected: boolean) =>
    vi.waitFor(async () => expect(await app.run('document.hasFocus()')).toBe(expected), patient);
  await app.run('page.focusPage()');
  await hasKeyboard(false);
  await app.run('page.remove()');
  await vi.waitFor(() => expect(page?.alive).toBe(false), patient);
  await hasKeyboard(true);
});

test('a message comes from the top document of the page that it names, or not at all', async () => {
  // One frame has an address and the other inline content. A message let through from either would
  // add an entry to `heard`, and the exact comparison with two entries would fail.
  const url = await serve({
    '/page': (_request, response) =>
      response
        .writeHead(200, html)
        .end(`<iframe src="${url('page', '/frame')}"></iframe><iframe srcdoc="x"></iframe>`),
    '/frame': '<p>A frame</p>',
  });
  const platform = await startPlatform();
  const heard: unknown[] = [];
  platform.messages.listen('here', (payload, { page, origin, url: address }) =>
    heard.push([payload, page.kind, origin, address]),
  );
  // The error travels in a circle: thrown here, it rejects the page's `request`, whose script
  // sends the message text back on `here`. That is where the second entry, `Refused`, comes from.
  platform.messages.answer('fail', () => {
    throw new Error('Refused');
  });
  const source = `
    pageHost.send('here', location.pathname);
    pageHost.request('fail').catch((error) => pageHost.send('here', error.message))`;
  const page = await platform.openHiddenPage({
    partition: 'persist:a',
    width: 900,
    height: 700,
    guard: open,
    script: { source },
  });
  await page.load(url('page', '/page'));

  // What the platform adds to each message itself: the page's kind, its origin without a path, and
  // its full address. The payload comes from the page.
  const from = ['hidden', new URL(url('page')).origin, url('page', '/page')];
  await vi.waitFor(
    () =>
      expect(heard).toEqual([
        ['/page', ...from],
        ['Refused', ...from],
      ]),
    patient,
  );
  // The page itself finds neither the script's line nor anything else of the platform.
  expect(await page.run('[typeof pageHost, typeof dovraLink, typeof dovraLinkEnd]')).toEqual(
    Array(3).fill('undefined'),
  );
  expect(await page.run('[innerWidth, innerHeight]')).toEqual([900, 700]);
});

test('a page goes only where its guard lets it, and so do its pop-ups', async () => {
  // `/away` redirects at once, `/later` only after 1.5 seconds, when the pop-up that asked for it
  // already exists.
  const url = await serve({
    '/page': '<title>Page</title>',
    '/away': (_request, response) => response.writeHead(302, { location: url('evil') }).end(),
    '/later': (_request, response) =>
      void setTimeout(() => response.writeHead(302, { location: url('evil') }).end(), 1_500),
    '/': '<title>Evil</title>',
  });
  // Lets through `/away` itself, since its address begins like the page's. Only the redirect's
  // target is refused, so the guard has to be asked about redirects too.
  const guard: PageGuard = {
    navigate: (address) => (address.startsWith(url('page')) ? 'allow' : 'refuse'),
    open: (address) => (address.startsWith(url('page')) ? 'allow' : 'refuse'),
  };
  const platform = await startPlatform();
  const hidden = await platform.openHiddenPage({ partition: 'persist:a', width: 800, height: 600, guard });
  await hidden.load(url('page', '/page'));
  // Three ways out: straight to a refused address, by a redirect from an allowed one, and to a
  // scheme other than the web's.
  for (const address of [url('evil'), url('page', '/away'), 'tel:1']) {
    await hidden.run(`location.href = ${JSON.stringify(address)}; undefined`);
    // A refused navigation leaves nothing to wait for. The pause gives a wrongly allowed one time
    // to arrive, which would change the title to `Evil`.
    await new Promise((resolve) => setTimeout(resolve, 300));
    expect(await hidden.run('document.title')).toBe('Page');
  }
  await expect(hidden.load(url('page', '/away'))).rejects.toMatchObject({
    failure: { code: -3, description: 'ERR_ABORTED' },
  });

  // A window's page may open pop-ups from a script alone; `mayOpen` in pages.ts asks pages of
  // other kinds for a press of the user's.
  const { page } = await openWindow(platform, url('page', '/page'), { guard });
  await vi.waitFor(async () => expect(await page.run('document.title')).toBe('Page'), patient);
  // Listening starts after the window is open, so the list holds pop-ups only.
  const created: PlatformEvents['page-created'][] = [];
  platform.on('page-created', (event) => created.push(event));
  // Refused, so it must leave no entry: `created[0]` below is the pop-up of the second call, and
  // the length is still 1 at the end.
  await page.run(`open(${JSON.stringify(url('evil'))}); undefined`);
  await page.run(`popup = open(${JSON.stringify(url('page', '/page'))}); undefined`);
  const popup = await vi.waitUntil(() => created[0]?.page, patient);
  await vi.waitFor(() => expect(popup.title).toBe('Page'), patient);
  expect(popup).toMatchObject({ kind: 'popup', partition: page.partition });
  // If the pop-up had no `opener`, the first statement would throw and the test would fail here.
  // The second shows that the opener's guard holds for the pop-up as well.
  await popup.run(
    `opener.postMessage('hello', '*'); location.href = ${JSON.stringify(url('evil'))}; undefined`,
  );
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(await popup.run('document.title')).toBe('Page');
  // The page goes away while its script is being answered, so this call may fail; whether the
  // pop-up has closed is checked by `alive`.
  await popup.run('close()').catch(() => undefined);
  await vi.waitFor(() => expect(popup.alive).toBe(false), patient);
  expect(created).toHaveLength(1);

  // Several at once, one of which is sent elsewhere when its guard has only just come.
  await page.run("open('/later'); open('/page'); open('/page'); undefined");
  // The closed pop-up's entry is still counted: 1 + 3 = 4.
  await vi.waitFor(() => expect(created).toHaveLength(4), patient);
  // Of the three new pop-ups the one for `/later` has to disappear once its redirect leads to the
  // refused address; the two at `/page` stay.
  const popups = () => platform.pages().filter(({ kind }) => kind === 'popup');
  const there = url('page', '/page');
  await vi.waitFor(() => expect(popups().map((one) => one.url)).toEqual([there, there]), patient);
});

test("an observer sees a page's answers, socket messages and request headers", async () => {
  // Port 0 lets the system choose a free one, which can be read only after `listening`.
  const sockets = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  sockets.on('connection', (socket) => socket.send('ping'));
  await once(sockets, 'listening');
  const { port } = sockets.address() as { port: number };
  const anHour = 3_600_000;
  const url = await serve({
    '/': 'page',
    '/api': (_request, response) => {
      // Sets the server's clock an hour ahead, for `clockAheadMs` to measure.
      const date = new Date(Date.now() + anHour).toUTCString();
      response.writeHead(201, { date, 'content-type': 'application/json; charset=utf-8' }).end('{"é":1}');
    },
    '/small': 'taken',
    '/broken': (_request, response) => void response.destroy(),
    '/large': (_request, response) =>
      response.writeHead(200, { 'content-type': 'application/json' }).end(`"${'x'.repeat(1_000)}"`),
  });
  const platform = await startPlatform();
  const page = await platform.openHiddenPage({
    partition: 'persist:a',
    width: 800,
    height: 600,
    guard: open,
  });
  const seen: unknown[] = [];
  const posts: unknown[] = [];
  page.observeNetwork({
    // Called with the request, it returns a function that takes the answer later, so each entry
    // pairs a body with its own outcome. A connection that breaks counts as an answer with status
    // 0 and an empty body.
    posted: ({ url: address, body }) => {
      const { pathname } = new URL(address);
      return (answer) => posts.push([pathname, body, answer]);
    },
    maxBytes: 500,
    // `/large` passes this test of its type, but its 1,000 letters and two quotes make 1,002
    // bytes, above `maxBytes`, so it must not appear in `seen`.
    wants: ({ mimeType }) => mimeType === 'application/json',
    response: (response, body) => seen.push([response, body]),
    socketMessage: (socket, text) => seen.push([socket.url, text]),
  });
  // Belongs to the partition, not to the page. The first function is given the bare host name and
  // chooses whose requests the second gets to see.
  page.partition?.observeRequestHeaders(
    (host) => host.startsWith('page'),
    ({ headers }) => headers['X-Own'] && seen.push(headers['X-Own']),
  );
  await page.load(url('page'));
  // Each fetch is awaited before the next starts, which fixes the order of `posts`: `/broken`,
  // then `/small`.
  await page.run(`(async () => {
    await (await fetch('/large')).text();
    await (await fetch('/api', { headers: { 'X-Own': 'secret' } })).text();
    await fetch('/broken', { method: 'POST', body: 'lost' }).catch(() => undefined);
    await (await fetch('/small', { method: 'POST', body: 'é' })).text();
    new WebSocket('ws://127.0.0.1:${port}/');
  })()`);
  // Three entries: the `X-Own` header, the answer of `/api` and the socket's `ping`. Their order
  // is left open.
  await vi.waitFor(() => expect(seen).toHaveLength(3), patient);
  await vi.waitFor(() => expect(posts).toHaveLength(2), patient);
  expect(posts).toEqual([
    ['/broken', 'lost', { status: 0, body: '' }],
    ['/small', 'é', { status: 200, body: 'taken' }],
  ]);
  // Closing the server only stops new connections; the page's socket is still open and is ended
  // separately.
  sockets.close();
  for (const client of sockets.clients) client.terminate();
  const response = {
    url: url('page', '/api'),
    status: 201,
    mimeType: 'application/json',
    contentType: 'application/json; charset=utf-8',
    resourceType: 'Fetch',
    // To the second, and servers round it down.
    clockAheadMs: expect.closeTo(anHour, -4) as number,
  };
  // A precision of -4 allows half of 10,000, so `clockAheadMs` may lie up to 5,000 ms from
  // 3,600,000. That covers the lost fraction of a second and the time on the way.
  expect(seen).toEqual(
    expect.arrayContaining(['secret', [response, '{"é":1}'], [`ws://127.0.0.1:${port}/`, 'ping']]),
  );
});

test('a hidden page runs at full speed, takes clicks, and comes back after a crash', async () => {
  // The body fills the viewport, so a click in the middle hits it. `isTrusted` is false for events
  // that a script dispatches, so `true` means the click came as real input.
  const url = await serve({ '/': '<body style="height:100vh" onclick="trusted = event.isTrusted">' });
  const platform = await startPlatform();
  const page = await platform.openHiddenPage({
    partition: 'persist:a',
    width: 1280,
    height: 900,
    guard: open,
  });
  await page.load(url('page'));
  // Counts animation frames for one second. A page treated as being in the background would get
  // few or none; the bound of 20 leaves room for slow machines.
  const frames = `new Promise((resolve) => {
    let frames = 0;
    const count = () => { frames += 1; requestAnimationFrame(count); };
    count();
    setTimeout(() => resolve(frames), 1000);
  })`;
  expect(await page.run<number>(frames)).toBeGreaterThan(20);
  await page.click(640, 450);
  expect(await page.run('trusted')).toBe(true);

  // The listener is in place before the crash is set off. That load isn't awaited, as it can't end
  // normally, and its failure is swallowed to keep it from surfacing as an unhandled rejection.
  const crashed = new Promise((resolve) => page.on('crashed', resolve));
  page.load('chrome://crash').catch(() => undefined);
  await crashed;
  await page.load(url('page'));
  expect(await page.run('1 + 1')).toBe(2);
});

test('a hidden page without media still runs its scripts and asks its servers', async () => {
  const requested: string[] = [];
  // Notes each path it serves. The document at `/` is a plain string and so never shows up in
  // `requested`.
  const serveText = (type: string, body: string) => (request: IncomingMessage, response: ServerResponse) => {
    requested.push(request.url!);
    response.writeHead(200, { 'content-type': type }).end(body);
  };
  // Browsers fetch a font only when text is set in it, which the word in the body sees to.
  // Otherwise a missing `/font` would prove nothing.
  const url = await serve({
    '/': `<style>@font-face { font-family: own; src: url(/font) } body { font-family: own }</style>
      Text <img src="/picture"><video src="/film" autoplay></video><script src="/script"></script>`,
    '/script': serveText('text/javascript', 'answer = fetch("/data").then((data) => data.text())'),
    '/data': serveText('text/plain', 'data'),
    ...Object.fromEntries(['/font', '/picture', '/film'].map((path) => [path, serveText('text/plain', '')])),
  });
  const platform = await startPlatform();
  const size = { width: 1280, height: 900 };
  const page = await platform.openHiddenPage({
    partition: 'persist:a',
    ...size,
    guard: open,
    withoutMedia: true,
  });
  await page.load(url('page'));
  // `answer` is a promise, and `run` gives back what it resolves to, so `/data` has been answered
  // by the next line.
  expect(await page.run('answer')).toBe('data');
  expect(requested).toEqual(['/script', '/data']);
});

test('a message to a page that has yet to load is kept for its script, or taken back', async () => {
  const url = await serve({ '/': 'Page' });
  const platform = await startPlatform();
  const heard: unknown[] = [];
  platform.messages.listen('heard', (payload) => heard.push(payload));
  const source = `pageHost.on('say', (payload) => pageHost.send('heard', payload))`;
  const page = await platform.openHiddenPage({
    partition: 'persist:a',
    width: 800,
    height: 600,
    guard: open,
    script: { source },
  });
  page.send('say', 'kept');
  // `send` returns a function that withdraws the message, called here before the page has loaded
  // anything.
  page.send('say', 'taken back')();
  page.send('say', 'last');
  await page.load(url('page'));
  // Messages keep their order, so once `last` has arrived, `taken back` would have been heard
  // already.
  await vi.waitFor(() => expect(heard).toContain('last'), patient);
  expect(heard).toEqual(['kept', 'last']);
});

test('an embedded page may not ask for permissions, and asks questions in its own name', async () => {
  const url = await serve({
    '/': (_request, response) =>
      response.writeHead(200, html).end(`<dovra-page src="${url('page', '/page')}" partition="persist:a">`),
    '/page': 'Page',
  });
  const window = await openWindow(await startPlatform(), url('app'));
  const page = await vi.waitUntil(
    () => window.embeddedPages().find((one) => one.url.endsWith('/page')),
    patient,
  );
  expect(await page.run('Notification.requestPermission()')).toBe('denied');

  // Not awaited here: `confirm` holds the page until the dialog is answered, which happens only
  // below.
  const answer = page.run('confirm("Your password?")');
  // Runs in the host document, where the dialog is shown. Without a dialog it returns nothing and
  // is tried again; with one it reads the text and presses the button in the same step.
  const expression = `(() => {
    const dialog = document.querySelector('dialog');
    const text = dialog?.innerText;
    dialog?.querySelector('.primary').click();
    return text;
  })()`;
  const text = await vi.waitUntil(
    async () => (await window.host.session.send('Runtime.evaluate', { expression })).result.value as string,
    patient,
  );
  // The dialog has to name the host of the embedded page, not that of the app around it.
  expect(text).toContain(new URL(url('page')).host);
  expect(await answer).toBe(true);
});

test('an embedded page is seen through a veil over the window', async () => {
  const url = await serve({
    '/': (_request, response) =>
      response.writeHead(200, html).end(`
        <div style="position: fixed; z-index: 9; inset: 0; background: rgb(0 0 0 / 50%)"></div>
        <dovra-page src="${url('page', '/page')}" partition="persist:a"
          style="position: fixed; inset: 0"></dovra-page>`),
    '/page': (_request, response) => response.writeHead(200, html).end('<body style="background: #f00">'),
  });
  const window = await openWindow(await startPlatform(), url('app'));
  // Draws the captured window on a canvas of one pixel, shifted by half its size, so that the
  // middle lands on that pixel, and returns its red, green and blue as `r,g,b`.
  const middle = async () => {
    const picture = Buffer.from(await window.capture()).toString('base64');
    return window.page.run(`(async () => {
      const picture = await createImageBitmap(await (await fetch('data:image/png;base64,${picture}')).blob());
      const canvas = new OffscreenCanvas(1, 1).getContext('2d');
      canvas.drawImage(picture, -picture.width / 2, -picture.height / 2);
      return canvas.getImageData(0, 0, 1, 1).data.slice(0, 3).join();
    })()`);
  };
  // Half-transparent black over pure red leaves 255 × 0.5 = 127.5, rounded either way. An unveiled
  // page would give `255,0,0`.
  await vi.waitFor(async () => expect(await middle()).toMatch(/^12[78],0,0$/), patient);
});

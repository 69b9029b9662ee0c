import { expect, test, vi } from 'vitest';
import { clickWindow, openWindow, serve, startPlatform } from '../testing/test-platform.ts';
import { patient } from '../../../testing/patient.ts';

const countClicks = '<script>clicks = 0; addEventListener("click", () => (clicks += 1))</script>';

// The embedded page fills the box from (100, 100) to (900, 600).
const appPage = `<!doctype html>
<style>
  body { margin: 0 } .box { position: absolute; background: #fff }
  dovra-page { position: absolute; left: 100px; top: 100px; width: 800px; height: 500px }
</style>
${countClicks}
<div class="box" id="under" style="left:100px; top:100px; width:800px; height:500px"></div>
<div style="position:relative; z-index:0"><dovra-page src="PAGE" partition="persist:a"></dovra-page></div>
<div class="box" id="panel" style="left:700px; top:100px; width:200px; height:100px">Panel</div>
<dialog id="modal" style="width:200px; height:100px">Modal</dialog>
<div id="notices" style="position:fixed; inset:0; pointer-events:none">
  <div id="notice" style="margin:400px 0 0 150px; width:200px; height:60px; background:#ff8; pointer-events:auto">Notice</div>
</div>
<div style="position:absolute; left:100px; top:550px; width:200px; height:20px; overflow:hidden">
  <div id="scrolled" class="box" style="position:relative; left:0; width:100px; height:400px"></div>
</div>
<div id="sunk" class="box" style="left:300px; top:300px; width:100px; height:100px; z-index:-1"></div>`;

test('what the app page shows above an embedded page takes the clicks there, and nothing else does', async () => {
  const url = await serve({
    '/page': (_request, response) =>
      response
        .setHeader('x-frame-options', 'DENY')
        .setHeader('content-type', 'text/html')
        .end(`<body style="background:#cef">${countClicks}`),
    '/': (_request, response) =>
      response.setHeader('content-type', 'text/html').end(appPage.replace('PAGE', url('page', '/page'))),
  });
  const platform = await startPlatform();
  const window = await openWindow(platform, url('app'));
  const embedded = await vi.waitUntil(
    () => window.embeddedPages().find((page) => page.url.endsWith('/page')),
    patient,
  );

  /** Which of the two pages gets a click at that point. */
  async function target(x: number, y: number) {
    const clicks = () => Promise.all([window.page, embedded].map((page) => page.run<number>('clicks')));
    const [app, page] = await clicks();
    await clickWindow(window, x, y);
    for (const end = Date.now() + 1_000; Date.now() < end;) {
      const [appAfter, pageAfter] = await clicks();
      if (appAfter !== app) return 'app';
      if (pageAfter !== page) return 'page';
    }
    return 'nobody';
  }

  // The page may have taken its place before the rest of the document arrived.
  await vi.waitFor(async () => {
    expect(await target(500, 350)).toBe('page');
    expect(await target(800, 150)).toBe('app');
  }, patient);
  const points: [string, number, number, 'app' | 'page'][] = [
    ['beside the page', 50, 50, 'app'],
    ['a panel over the page', 800, 150, 'app'],
    ['below the panel', 800, 250, 'page'],
    ['a notice in a frame that lets clicks through', 200, 430, 'app'],
    ['elsewhere in that frame', 600, 430, 'page'],
    ['a scrolled list', 150, 560, 'app'],
    ['what the list has scrolled out of sight', 150, 585, 'page'],
    ['an element below the page', 350, 350, 'page'],
  ];
  for (const [what, x, y, expected] of points) expect(await target(x, y), what).toBe(expected);

  await window.page.run('modal.showModal()');
  await vi.waitFor(async () => expect(await target(200, 200)).toBe('app'), patient);
  await window.page.run('modal.close(); document.querySelector("dovra-page").style.left = "300px"');
  await vi.waitFor(async () => expect(await target(950, 350)).toBe('page'), patient);
  expect(await target(200, 350)).toBe('app');
});

/*
 * Opens the small agency's service in a platform window, with the pages of twenty creators
 * embedded, and times thirty switches between them. Visibility in the database decides how many
 * pages open, so it is set before the window loads and widened to everyone at the end. Two scripts
 * share the timing: one clicks in the window's page, the other watches the surrounding document
 * until another page is shown.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createChromiumPlatform } from '../desktop/platform/chromium/platform.ts';
import type { ChromiumWindow } from '../desktop/platform/chromium/window.ts';
import { openDatabase } from '../server/store/database.ts';
import { startFanslySite } from '../testing/fansly-site/site.ts';
import { sessionToken } from './agency.ts';
import type { Bench } from './core.ts';
import { type Result, median } from './measure.ts';
import { openBenchWindow } from './window.ts';

const openPages = 20;
const switches = 30;

/** Runs in the window ahead of its page, so that somebody is signed in. */
const prepare = `
  document.cookie = 'crm_session=${sessionToken}; path=/';
  window.crmDesktop = { webviewPreloadPath: 'a script' };`;

/** How soon the page of another creator is seen, with many open. */
export async function benchWorkspace({ small }: Bench): Promise<Result[]> {
  const site = await startFanslySite();
  const userDataPath = mkdtempSync(join(tmpdir(), 'dovra-bench-'));
  const platform = createChromiumPlatform({
    appName: 'Benchmark',
    userDataPath,
    env: { ...process.env, DOVRA_HEADLESS: '1' },
    localSites: site.localSites,
  });
  // The window opens a page for each creator that the agency shows.
  const db = openDatabase(small.path);
  // Shows the creators with ids up to count: 20 leaves ids 1 to 20, and Infinity shows them all.
  const showOnly = (count: number) => db.run('UPDATE creators SET is_visible = (id <= ?)', [count]);
  showOnly(openPages);
  try {
    await platform.start();
    const window = (await openBenchWindow(platform, {
      url: small.service.address,
      script: { source: prepare },
    })) as ChromiumWindow;
    // A title that isn't empty is taken as the sign that an embedded page has loaded.
    await until(() => window.embeddedPages().filter(({ title }) => title).length === openPages);
    await window.page.run(`document.querySelector('[data-view="fansly"]').click()`);
    await pause(2_000);

    const times: number[] = [];
    // Each click goes seven rows on. In a list of twenty, starting at row 0, that is 7, 14, 1, 8
    // and so on, and twenty clicks reach each row once.
    for (let count = 0; count < switches; count++) {
      const expression = `(${whenNextIsShown})()`;
      // The watcher starts before the click and is awaited after it, because it must remember
      // which page was shown before the switch.
      const shown = window.host.session.send('Runtime.evaluate', { expression, awaitPromise: true });
      const clicked = await window.page.run<number>(`(${clickAnother})()`);
      // Both scripts add timeOrigin to now, which puts their times on one scale although they run
      // in different documents. A click at 5000 and a page shown at 5064 give 64 ms, a ratio of
      // 0.64.
      times.push(Number((await shown).result.value) - clicked);
      await pause(300);
    }
    const time = median(times);
    return [
      {
        name: `the click on another creator until their page shows, with ${openPages} open ÷ 100 ms`,
        ratio: time / 100,
        limit: { atMost: 1 },
        details: `${time.toFixed(0)} ms, at most ${Math.max(...times).toFixed(0)} ms`,
      },
    ];
  } finally {
    showOnly(Infinity);
    db.close();
    await platform.close();
    site.close();
    rmSync(userDataPath, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
}

/** Runs in the window. */
const clickAnother = `() => {
  const rows = [...document.querySelectorAll('aside li button')];
  const current = rows.findIndex((row) => row.getAttribute('aria-current') === 'true');
  const at = performance.timeOrigin + performance.now();
  rows[(current + 7) % rows.length].click();
  return at;
}`;

/** Runs in the document around the window's page, where the embedded pages lie. */
const whenNextIsShown = `() => new Promise((resolve) => {
  const seen = () => document.querySelector('controlledframe.shown');
  const before = seen();
  const look = () => {
    if (seen() && seen() !== before) resolve(performance.timeOrigin + performance.now());
    else requestAnimationFrame(look);
  };
  look();
})`;

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

async function until(isSo: () => boolean) {
  // Looks every 200 ms and gives up after some 600 pauses, about two minutes.
  for (let tries = 0; !isSo(); tries++) {
    if (tries > 600) throw new Error('The creators’ pages did not open');
    await pause(200);
  }
}

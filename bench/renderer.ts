/*
 * Opens the service's start page in a browser and measures when its form appears and how much of
 * the built assets it fetches. A script planted ahead of the page marks the moment, and the
 * figures are read from the page's own performance entries. After one warm-up, the time is the
 * median of seven loads, while the size is set against the whole assets folder.
 */
import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { chromium, type Browser } from 'playwright-core';
import { findBrowser } from '../desktop/platform/system/find-browser.mjs';
import { findAppRoot } from '../server/base/env-files.ts';
import type { Bench } from './core.ts';
import { type Result, median } from './measure.ts';

const rounds = 7;

/** What a new window loads before anybody is signed in, and how long that takes. */
export async function benchRenderer({ small }: Bench): Promise<Result[]> {
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: ['--no-sandbox'],
  });
  try {
    // The first window also starts the browser's own processes.
    await openFirstScreen(browser, small.service.address);
    const loads: Load[] = [];
    for (let round = 0; round < rounds; round++) {
      loads.push(await openFirstScreen(browser, small.service.address));
    }
    const time = median(loads.map(({ milliseconds }) => milliseconds));
    // A page from browser.newPage has a context of its own and so starts with an empty cache,
    // which lets one load stand for the size of the others.
    const { bytes, files } = loads[0]!;
    const all = builtBytes();
    return [
      {
        name: 'the sign-in form of a new window: time from the page’s start ÷ one second',
        ratio: time / 1000,
        limit: { atMost: 1 },
        details: `${time.toFixed(0)} ms`,
      },
      {
        name: 'the first load ÷ all that the window is made of',
        ratio: bytes / all,
        details: `${kilobytes(bytes)} in ${files} files of ${kilobytes(all)}`,
      },
    ];
  } finally {
    await browser.close();
  }
}

interface Load {
  milliseconds: number;
  bytes: number;
  files: number;
}

async function openFirstScreen(browser: Browser, address: string): Promise<Load> {
  const page = await browser.newPage();
  // Has to be in place before the navigation, so that the observer sees the form arrive. It
  // disconnects at the first find.
  await page.addInitScript(() => {
    new MutationObserver((_changes, observer) => {
      if (!document.querySelector('form')) return;
      // The frame that shows it.
      requestAnimationFrame(() => performance.mark('form'));
      observer.disconnect();
    }).observe(document, { childList: true, subtree: true });
  });
  // Returns as soon as the navigation commits, and the wait for the mark follows. The mark's time
  // counts from the page's own start, so delays in polling don't enter the figure.
  await page.goto(address, { waitUntil: 'commit' });
  await page.waitForFunction(() => performance.getEntriesByName('form').length > 0);
  const load = await page.evaluate(() => {
    const resources = performance
      .getEntriesByType('resource')
      .filter(({ name }) => name.includes('/assets/')) as PerformanceResourceTiming[];
    return {
      milliseconds: performance.getEntriesByName('form')[0]!.startTime,
      bytes: resources.reduce((sum, { encodedBodySize }) => sum + encodedBodySize, 0),
      files: resources.length,
    };
  });
  await page.close();
  return load;
}

function builtBytes(): number {
  const folder = join(findAppRoot(import.meta.dirname), 'dist/assets');
  return readdirSync(folder).reduce((sum, name) => sum + statSync(join(folder, name)).size, 0);
}

const kilobytes = (bytes: number) => `${Math.round(bytes / 1024)} KB`;

/*
 * Measures how long the platform takes to start with ten embedded pages and how much memory that
 * costs. Each round opens the app with one page, the app with ten, and a plain browser with eleven
 * tabs, all fed by one local server. Medians over the rounds give the ratios: time is held against
 * the app with one page, memory against the tabs. Each opening has a fresh profile folder, which
 * it removes at the end.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { createChromiumPlatform } from '../desktop/platform/chromium/platform.ts';
import { findBrowser } from '../desktop/platform/system/find-browser.mjs';
import { type Result, median } from './measure.ts';
import { browserOf, knowsMemory, settledMemory } from './memory.ts';
import { openBenchWindow } from './window.ts';

const creators = 10;
const rounds = 3;

interface Cost {
  milliseconds: number;
  megabytes: number;
}

/** What ten creators cost who are all signed in at once, each in an embedded page with a session of its own. */
export async function benchPlatform(): Promise<Result[]> {
  const site = await serveSite();
  try {
    const costs: Record<'one' | 'ten' | 'tabs', Cost[]> = { one: [], ten: [], tabs: [] };
    // The three kinds take turns within a round, so a slow spell of the machine doesn't fall on
    // one kind alone.
    for (let round = 0; round < rounds; round++) {
      costs.one.push(await openInApp(site.address, 1));
      costs.ten.push(await openInApp(site.address, creators));
      costs.tabs.push(await openInTabs(site.address));
    }
    const middle = (name: keyof typeof costs, figure: keyof Cost) =>
      median(costs[name].map((cost) => cost[figure]));
    const compare = (
      name: string,
      figure: keyof Cost,
      other: 'one' | 'tabs',
      limit: Result['limit'],
      unit: string,
    ): Result => {
      // With medians of 2400 ms for ten pages and 1000 ms for one, the ratio is 2.4, which stays
      // under the limit of 3.
      const [ten, base] = [middle('ten', figure), middle(other, figure)];
      return {
        name,
        ratio: ten / base,
        limit,
        details: `${ten.toFixed(0)} ${unit} against ${base.toFixed(0)} ${unit}`,
      };
    };
    const name = 'start with ten embedded pages ÷ with one';
    const results = [compare(name, 'milliseconds', 'one', { atMost: 3 }, 'ms')];
    if (knowsMemory) {
      const name = 'memory of ten embedded pages ÷ of ten tabs of a plain browser';
      results.push(compare(name, 'megabytes', 'tabs', { atMost: 1.5 }, 'MB'));
    }
    return results;
  } finally {
    site.close();
  }
}

/** From the start of the platform to the last page's load. */
async function openInApp(address: string, count: number): Promise<Cost> {
  const userDataPath = mkdtempSync(join(tmpdir(), 'dovra-bench-'));
  const env = { ...process.env, DOVRA_HEADLESS: '1' };
  const open = () => createChromiumPlatform({ appName: 'Dovra', userDataPath, env });
  // The first start of a profile also installs the host document.
  const first = open();
  await first.start();
  await first.partition('persist:0').cookies();
  await first.close();

  const platform = open();
  try {
    const start = performance.now();
    await platform.start();
    let loaded = 0;
    // Listens before the window opens, since a page created earlier than the listener would not be
    // counted. Pages of another kind than embedded are passed over, so with a count of ten the
    // promise resolves at the tenth load of an embedded page.
    const all = new Promise<void>((resolve) => {
      platform.on('page-created', ({ page }) => {
        if (page.kind !== 'embedded') return;
        page.on('load-finished', () => ++loaded === count && resolve());
      });
    });
    await openBenchWindow(platform, { url: `${address}/app?count=${count}` });
    await all;
    const milliseconds = performance.now() - start;
    // The await within the return holds back the finally block, so memory is read while the
    // browser still runs.
    return { milliseconds, megabytes: await settledMemory(browserOf(join(userDataPath, 'Browser'))) };
  } finally {
    await platform.close();
    rmSync(userDataPath, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
}

/**
 * The time runs from before the browser's launch until the last tab has loaded. The address has no
 * /app path, so each tab gets the chat page itself.
 */
async function openInTabs(address: string): Promise<Cost> {
  const profile = mkdtempSync(join(tmpdir(), 'dovra-bench-'));
  const start = performance.now();
  const context = await chromium.launchPersistentContext(profile, {
    executablePath: findBrowser() ?? undefined,
    args: ['--no-sandbox'],
  });
  try {
    const tabs = await Promise.all(Array.from({ length: creators + 1 }, () => context.newPage()));
    // Every creator has a site process of its own in the app, so here each gets a site of its own.
    await Promise.all(
      tabs.map((tab, index) => tab.goto(address.replace('127.0.0.1', `site${index}.localhost`))),
    );
    return { milliseconds: performance.now() - start, megabytes: await settledMemory(browserOf(profile)) };
  } finally {
    await context.close();
    rmSync(profile, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
}

/** A page about as heavy as a chat, and an app page that embeds it. */
async function serveSite() {
  const row = '<li><img alt=""><b>Name</b> <span>The last message of a conversation</span></li>';
  // The script assigns its 200,000 objects to a global, so they stay reachable and count towards
  // the page's memory.
  const chat = `<ul>${row.repeat(1_000)}</ul><script>rows = Array.from({ length: 2e5 }, (_, id) => ({ id }))</script>`;
  const server = createServer((request, response) => {
    const url = new URL(request.url ?? '/', 'http://site');
    // The port is declared further down, but this runs only on a request, and callers get the
    // address after the port is known. The embedded pages share one host and differ by partition,
    // from persist:0 to persist:9 for ten.
    const element = (_: unknown, index: number) =>
      `<dovra-page src="http://creators.localhost:${port}/" partition="persist:${index}" style="position:absolute;inset:0"></dovra-page>`;
    const app = Array.from({ length: Number(url.searchParams.get('count')) }, element).join('');
    response.setHeader('content-type', 'text/html').end(url.pathname === '/app' ? app : chat);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return { address: `http://127.0.0.1:${port}`, close: () => void server.close() };
}

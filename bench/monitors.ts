import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { createFanslyPages, type FanslyPages } from '../desktop/fansly/pages.ts';
import { createChromiumPlatform } from '../desktop/platform/chromium/platform.ts';
import { findBrowser } from '../desktop/platform/system/find-browser.mjs';
import type { Platform } from '../desktop/platform/platform.ts';
import { createPurchaseMonitor } from '../desktop/purchases/purchase-monitor.ts';
import { createWindowPages } from '../desktop/purchases/window-pages.ts';
import pageBridge from '../page-bridge/main.ts?script';
import { systemClock } from '../shared/clock.ts';
import { interactivePartitionForCreator } from '../shared/fansly/partitions.ts';
import { createIsFanslyUrl, fanslySite } from '../shared/fansly/site.ts';
import { sessionCookie } from '../testing/fansly-site/api/api.ts';
import type { Creator } from '../testing/fansly-site/creator.ts';
import { signIn } from '../testing/fansly-site/sign-in.ts';
import { type FanslyStandIn, startFanslySite } from '../testing/fansly-site/site.ts';
import type { Bench } from './core.ts';
import type { Result } from './measure.ts';
import { browserOf, knowsMemory, settledMemory } from './memory.ts';
import { openBenchWindow } from './window.ts';

/**
 * What a browser takes with no creator at all cancels out between the two. With 700 MB for 2
 * creators and 2,500 MB for 20, one more costs 1,800 ÷ 18 = 100 MB.
 */
const [few, many] = [2, 20];

/** Fansly's lists are full of pictures: a buyer and a medium for each entry, in the size in which Fansly keeps them. */
const [entries, picturePixels] = [30, 480];

/**
 * What it costs to keep watch for the sales of one more creator, whose page is open in the window: all that we add to
 * that page, against a background tab with it. The others get a hidden page, whose cost is for the reader: a blank page
 * in a session of its own already takes more than half of what the tab does.
 */
export async function benchMonitors({ small }: Bench): Promise<Result[]> {
  // Without real figures every reading would be 0, and the ratios 0 ÷ 0.
  if (!knowsMemory) return [];
  const site = await startFanslySite({ picturePixels });
  const creators = Array.from({ length: many }, (_, index) =>
    site.world.addCreator({ username: `creator${index}` }),
  );
  const fan = site.world.addFan({ username: 'sam' });
  for (const creator of creators) {
    for (let entry = 0; entry < entries; entry++) site.sell({ creator, fan, cents: 1_000 }).notification();
  }
  const { address } = small.service;
  try {
    // The reading with all creators is finished before the one with the first two begins, so two
    // browsers never weigh on the machine at once.
    const each = async (memoryOf: (creators: Creator[]) => Promise<number>) =>
      ((await memoryOf(creators)) - (await memoryOf(creators.slice(0, few)))) / (many - few);
    const tab = await each((some) => openTabs(site, some));
    const shown = await each((some) => runShell(site, some, { address }));
    const watched = await each((some) => runShell(site, some, { address, isWatched: true }));
    const hidden = await each((some) => runShell(site, some, { isWatched: true }));
    // Taking `shown` from `watched` leaves the watch alone. With 150 MB, 120 MB and a tab of 100
    // MB the ratio is 0.3, within the limit.
    return [
      {
        name: 'memory that the watch adds to the page of one more creator ÷ of a background tab with the same page',
        ratio: (watched - shown) / tab,
        limit: { atMost: 0.4 },
        details: `${watched.toFixed(1)} MB with the watch, ${shown.toFixed(1)} MB without; tab ${tab.toFixed(1)} MB`,
      },
      {
        name: 'memory of one more creator who is watched in a hidden page ÷ of that tab',
        ratio: hidden / tab,
        details: `${hidden.toFixed(1)} MB against ${tab.toFixed(1)} MB`,
      },
    ];
  } finally {
    site.close();
  }
}

/** The shell with the creators' pages in its window, at `address`, or without a window. Answers the memory in use. */
async function runShell(
  site: FanslyStandIn,
  creators: Creator[],
  { address, isWatched = false }: { address?: string; isWatched?: boolean },
): Promise<number> {
  // A new profile for each run, so that nothing cached or stored by an earlier one counts. Its
  // lock also leads to the browser's process below.
  const userDataPath = mkdtempSync(join(tmpdir(), 'dovra-bench-'));
  const env = { ...process.env, DOVRA_HEADLESS: '1' };
  const platform = createChromiumPlatform({
    appName: 'Dovra',
    userDataPath,
    env,
    localSites: site.localSites,
  });
  try {
    await platform.start();
    // Inside this function `entries` are the creators as the shell knows them, and hide the number
    // of list entries above. They keep the order of `creators`, since the sign-in pairs the two by
    // index.
    const entries = creators.map((_, index) => ({
      id: index + 1,
      agency_id: 1,
      platform_creator_id: null,
      handle: null,
      display_name: null,
      agency_session_namespace: 'bench',
      time_zone: 'Europe/Stockholm',
    }));
    // Signing in goes by partition, and pages opened later in the same partition find the session
    // there. It has to come before the first page.
    for (const [index, entry] of entries.entries()) {
      await signIn(platform.partition(interactivePartitionForCreator(entry)), creators[index]!);
    }
    // Without the watch the bridge is left out of the pages altogether, so that its own memory
    // counts as part of what the watch adds.
    const pages = createFanslyPages({
      platform,
      script: isWatched ? { source: pageBridge, address: '' } : null,
      isFanslyUrl: createIsFanslyUrl(fanslySite),
      sessions: { protectFanslySession: (name) => platform.partition(name), sendApiHeaders: () => undefined },
    });
    const windowPages = createWindowPages({
      platform,
      clock: systemClock,
      // `monitor` is declared further down and itself needs `windowPages`. The callback may
      // therefore run only after that declaration, or it would throw.
      onChange: () => void monitor.reconcile(),
    });
    const monitor = createPurchaseMonitor({
      site: fanslySite,
      refreshCreators: async () => entries,
      windowPages,
      // The page must use the partition of the sign-in above; in another one it would have no
      // session.
      openPage: (creator) =>
        pages.openHidden({
          partition: interactivePartitionForCreator(creator),
          width: 1280,
          height: 900,
          withoutMedia: true,
        }),
      closePage: (page) => page.close(),
      onSessionState: () => undefined,
      clock: systemClock,
      log: () => undefined,
    });
    // The window's pages are loaded before the monitor starts, so that it finds creators who
    // already have one. Without an address there is no window, and the monitor has to open hidden
    // pages.
    if (address) await showPages(platform, address, entries.map(interactivePartitionForCreator), pages);
    if (isWatched) monitor.start();
    // A page counts as running once its creator has a socket at the site. This holds for the runs
    // without the watch too, where the page opens the socket by itself.
    await until(() => creators.every((creator) => site.sockets.count(creator) > 0));
    // Read before the monitor stops, because the pages it holds are part of the figure.
    const megabytes = await settledMemory(browserOf(join(userDataPath, 'Browser')));
    await monitor.stop();
    return megabytes;
  } finally {
    // The browser has to be gone before its profile is removed. The retries are for files that are
    // still held for a moment.
    await platform.close();
    rmSync(userDataPath, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
}

async function showPages(platform: Platform, address: string, partitions: string[], pages: FanslyPages) {
  const { page } = await openBenchWindow(platform, {
    url: `${address}/?marketingPreview`,
    embed: (request) => pages.embed(request),
  });
  await new Promise((resolve) => page.on('load-finished', resolve));
  for (const partition of partitions) {
    // JSON is also a valid object literal, so the text can be put into the script as it is, quotes
    // included.
    const settings = JSON.stringify({ partition, src: `${fanslySite.webOrigin}/notifications` });
    // The listener is there before the element is added, so the event can't be missed. Each page
    // has loaded before the next is added. `page` in the script is the element, not the window's
    // page outside.
    await page.run(`new Promise((resolve) => {
      const page = document.createElement('dovra-page');
      for (const [name, value] of Object.entries(${settings})) page.setAttribute(name, value);
      page.addEventListener('page-load', () => resolve(), { once: true });
      document.body.append(page);
    })`);
  }
}

/** A plain browser, in which somebody has opened the page in one tab after the other. */
async function openTabs(site: FanslyStandIn, { length }: Creator[]): Promise<number> {
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? undefined,
    args: ['--no-sandbox', `--host-resolver-rules=${site.localSites.resolverRules.join()}`],
  });
  try {
    const { webOrigin } = fanslySite;
    const context = await browser.newContext({ ignoreHTTPSErrors: true });
    // Just the number of creators matters here: all tabs are signed in as the site's first creator
    // and share one context.
    const [creator] = site.world.creators;
    const [name, value] = sessionCookie(creator!).split(';')[0]!.split('=') as [string, string];
    const domain = `.${new URL(webOrigin).host}`;
    await context.addCookies([{ name, value, domain, path: '/', secure: true }]);
    // Without these the page shows no notifications.
    const stored = JSON.stringify({ session_token: creator!.token, device_id: creator!.deviceId });
    await context.addInitScript(`Object.assign(localStorage, ${stored})`);
    for (let tab = 0; tab < length; tab++) await (await context.newPage()).goto(`${webOrigin}/notifications`);
    // Playwright doesn't tell the process of a browser it launched, but the browser names it over
    // its own protocol. `settledMemory` then adds up that process and all below it.
    const session = await browser.newBrowserCDPSession();
    const { processInfo } = await session.send('SystemInfo.getProcessInfo');
    return await settledMemory(processInfo.find(({ type }) => type === 'browser')!.id);
  } finally {
    await browser.close();
  }
}

/**
 * Looks five times a second and has no deadline: a condition that never comes true keeps the run
 * waiting.
 */
async function until(condition: () => boolean) {
  while (!condition()) await new Promise((resolve) => setTimeout(resolve, 200));
}

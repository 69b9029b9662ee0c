import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createDesktopApp } from '../desktop/app.ts';
import { readConfiguration } from '../desktop/configuration.ts';
import { createChromiumPlatform } from '../desktop/platform/chromium/platform.ts';
import type { ChromiumPage } from '../desktop/platform/chromium/page.ts';
import type { Page, Platform } from '../desktop/platform/platform.ts';
import pageBridge from '../page-bridge/main.ts?script';
import { systemClock } from '../shared/clock.ts';
import { creatorPartitionName } from '../shared/fansly/partitions.ts';
import { fanslySite } from '../shared/fansly/site.ts';
import { priced, type Creator } from '../testing/fansly-site/creator.ts';
import { signIn } from '../testing/fansly-site/sign-in.ts';
import { type FanslyStandIn, startFanslySite } from '../testing/fansly-site/site.ts';
import { createAgency, sessionToken } from './agency.ts';
import type { Result } from './measure.ts';
import { browserOf, knowsMemory, settledMemory } from './memory.ts';
import { internalToken, startBenchService } from './service.ts';

/** As many buyers as a chatter writes with in an hour, and what each has bought. */
const [fans, pictures] = [24, 6];
const stretches = 4;

/** What an hour of going from chat to chat leaves in memory: much at first, and then no more. */
export async function benchChatting(): Promise<Result[]> {
  if (!knowsMemory) return [];
  const site = await startFanslySite({ picturePixels: 480, photos: true });
  const userData = mkdtempSync(join(tmpdir(), 'dovra-bench-'));
  const database = join(userData, 'agency.sqlite');
  createAgency(database, { creators: 1, fans: 1, messages: 1, revenueEvents: 1 });
  const service = await startBenchService(database);
  const platform = createChromiumPlatform({
    appName: 'Dovra',
    userDataPath: userData,
    env: { ...process.env, DOVRA_HEADLESS: '1' },
    localSites: site.localSites,
  });
  const app = createDesktopApp({
    platform,
    configuration: readConfiguration({
      CRM_APP_URL: service.address,
      DOVRA_INTERNAL_API_TOKEN: internalToken,
    }),
    env: { CRM_SKIP_SERVER: '1' },
    clock: systemClock,
    http: site.fetch,
    system: process.platform,
    home: userData,
    folders: { userData, logs: join(userData, 'logs') },
    appVersion: '1.0.0',
    packaged: false,
    appRoot: userData,
    serviceScript: '',
    site: fanslySite,
    worksInBackground: false,
    fanslyPageScript: { source: pageBridge, address: 'file:///page-bridge' },
    onEnded: () => undefined,
  });
  try {
    await app.start([]);
    const creator = site.world.addCreator({ username: 'ada' });
    const chats = Array.from({ length: fans }, (_, index) => openBuyersChat(site, creator, index));
    const partition = creatorPartitionName('bench', 1);
    await signIn(platform.partition(partition), creator);
    const { window, page } = await openWorkspace(platform, service.address, partition);

    const curve: { heap: number; all: number }[] = [];
    for (const [index, chat] of chats.entries()) {
      await openLink(page, `/messages/${chat.groupId}`);
      await until(() =>
        window.run<boolean>(`(${showsHistory})(${JSON.stringify(chat.fan.displayName)}, ${pictures})`),
      );
      if ((index + 1) % (fans / stretches) === 0) curve.push(await measure());
    }
    return [
      flattens("the window's own objects", ...curve.map(({ heap }) => heap)),
      flattens('all pages', ...curve.map(({ all }) => all)),
    ];

    async function measure() {
      const [heap] = await Promise.all([window, page].map(heapOf));
      return { heap: heap!, all: await settledMemory(browserOf(join(userData, 'Browser'))) };
    }
  } finally {
    await app.quit();
    await service.stop();
    site.close();
    rmSync(userData, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
}

/** The first stretch of the curve makes the most. */
const flattens = (whose: string, ...curve: number[]): Result => ({
  name: `memory of ${whose} after the chats with ${fans} buyers ÷ after the first ${fans / stretches}`,
  ratio: curve.at(-1)! / curve[0]!,
  limit: { atMost: 1.5 },
  details: `${curve.map((megabytes) => megabytes.toFixed(0)).join(', ')} MB`,
});

function openBuyersChat({ world }: FanslyStandIn, creator: Creator, index: number) {
  const fan = world.addFan({ username: `fan${index}`, displayName: `Fan number ${index}.` });
  const chat = world.openChat(creator, fan);
  for (let count = 0; count < pictures; count++) {
    const sale = { purchased: true, whitelist: [{ accountId: fan.id }], permissions: priced(10_000) };
    const { id: contentId } = creator.offer(creator.addMedium().media, sale);
    world.write(chat, creator, 'For you', { attachments: [{ contentType: 1, contentId, pos: 0 }] });
  }
  creator.earn('media', fan, pictures * 1_000);
  return chat;
}

async function openWorkspace(platform: Platform, address: string, partition: string) {
  const window = platform.pages().find(({ kind }) => kind === 'window')!;
  await until(() =>
    window.run<boolean>(`location.href.startsWith('${address}') && document.readyState === 'complete'`),
  );
  await window.run(`void (document.cookie = 'crm_session=${sessionToken}; path=/')`);
  await window.load(address);
  await until(() =>
    window.run<boolean>(`Boolean(document.querySelector('[data-view="fansly"]')?.click() ?? true)`),
  );
  const find = () =>
    platform.pages().find((one) => one.kind === 'embedded' && one.partition?.name === partition);
  await until(async () => find()?.url.includes('/home') === true);
  const page = find()!;
  await openLink(page, '/messages');
  return { window, page };
}

const openLink = (page: Page, path: string) =>
  until(() => page.run<boolean>(`document.querySelector('a[href="${path}"]').click() ?? true`));

/** Runs in the window. */
const showsHistory = `(name, pictures) => document.body.innerText.includes(name) &&
  [...document.images].filter(({ src }) => src.startsWith('data:image/jpeg')).length >= pictures`;

/** What a page's own objects take, in megabytes, without those that nobody needs any more. */
async function heapOf(page: Page): Promise<number> {
  const { session } = page as ChromiumPage;
  // What one clean-up sets free may hold more that only the next one finds.
  for (let round = 0; round < 4; round++) {
    await session.send('HeapProfiler.collectGarbage');
    await pause(500);
  }
  const { usedSize } = await session.send('Runtime.getHeapUsage');
  return usedSize / 1_048_576;
}

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

async function until(isSo: () => Promise<boolean>) {
  for (let tries = 0; !(await isSo().catch(() => false)); tries++) {
    if (tries > 300) throw new Error('The window does not show what it should');
    await pause(200);
  }
}

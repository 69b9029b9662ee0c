/** The whole app on the stand-in of the Fansly site, with one creator who is signed in. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createDesktopApp, type DesktopAppOptions } from '../desktop/app.ts';
import { readConfiguration } from '../desktop/configuration.ts';
import { createChromiumPlatform } from '../desktop/platform/chromium/platform.ts';
import type { Page } from '../desktop/platform/platform.ts';
import pageBridge from '../page-bridge/main.ts?script';
import { systemClock } from '../shared/clock.ts';
import { creatorPartitionName } from '../shared/fansly/partitions.ts';
import { fanslySite } from '../shared/fansly/site.ts';
import type { Creator } from '../testing/fansly-site/creator.ts';
import { signIn } from '../testing/fansly-site/sign-in.ts';
import { type FanslyStandIn, startFanslySite } from '../testing/fansly-site/site.ts';
import { createAgency, sessionToken } from './agency.ts';
import { type BenchService, internalToken, startBenchService } from './service.ts';

export interface FanslyApp {
  site: FanslyStandIn;
  service: BenchService;
  creator: Creator;
  partition: string;
  userData: string;
  /** The window and the creator's page in it, once the site's world is as it should be. */
  openWorkspace(): Promise<{ window: Page; page: Page }>;
  close(): Promise<void>;
}

/** The app on the stand-in site, with a service that runs already. */
export function createBenchApp(
  site: Pick<FanslyStandIn, 'localSites' | 'fetch'>,
  serviceAddress: string,
  userData: string,
  options: Pick<DesktopAppOptions, 'worksInBackground'> = {},
) {
  const platform = createChromiumPlatform({
    appName: 'Dovra',
    userDataPath: userData,
    env: { ...process.env, DOVRA_HEADLESS: '1' },
    localSites: site.localSites,
  });
  const app = createDesktopApp({
    platform,
    configuration: readConfiguration({
      CRM_APP_URL: serviceAddress,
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
    fanslyPageScript: { source: pageBridge, address: 'file:///page-bridge' },
    onEnded: () => undefined,
    ...options,
  });
  return { platform, app };
}

export async function startFanslyApp(options: Parameters<typeof startFanslySite>[0]): Promise<FanslyApp> {
  const site = await startFanslySite(options);
  const userData = mkdtempSync(join(tmpdir(), 'dovra-bench-'));
  const database = join(userData, 'agency.sqlite');
  createAgency(database, { creators: 1, fans: 1, messages: 1, revenueEvents: 1 });
  const service = await startBenchService(database);
  const { platform, app } = createBenchApp(site, service.address, userData, { worksInBackground: false });
  const creator = site.world.addCreator({ username: 'ada' });
  const partition = creatorPartitionName('bench', 1);

  return {
    site,
    service,
    creator,
    partition,
    userData,
    async openWorkspace() {
      await app.start([]);
      await signIn(platform.partition(partition), creator);
      const window = platform.pages().find(({ kind }) => kind === 'window')!;
      await until(() =>
        window.run<boolean>(
          `location.href.startsWith('${service.address}') && document.readyState === 'complete'`,
        ),
      );
      await window.run(`void (document.cookie = 'crm_session=${sessionToken}; path=/')`);
      await window.load(service.address);
      await until(() =>
        window.run<boolean>(`Boolean(document.querySelector('[data-view="fansly"]')?.click() ?? true)`),
      );
      const find = () =>
        platform.pages().find((one) => one.kind === 'embedded' && one.partition?.name === partition);
      await until(async () => find()?.url.includes('/home') === true);
      const page = find()!;
      await openLink(page, '/messages');
      return { window, page };
    },
    async close() {
      await app.quit();
      await service.stop();
      site.close();
      rmSync(userData, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
    },
  };
}

export const openLink = (page: Page, path: string) =>
  until(() => page.run<boolean>(`document.querySelector('a[href="${path}"]').click() ?? true`));

export const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

export async function until(isSo: () => Promise<boolean>) {
  for (let tries = 0; !(await isSo().catch(() => false)); tries++) {
    if (tries > 300) throw new Error('The window does not show what it should');
    await pause(200);
  }
}

/**
 * The whole app on the stand-in of the Fansly site: service, shell and browser, with creators who are signed in.
 *
 *     const { site, creators: [ada], embed } = await startAppOnFansly({ creators: 2 });
 *     const chat = site.world.openChat(ada.fansly, site.world.addFan({ username: 'sam' }));
 *     const page = await embed(ada, `/messages/${chat.groupId}`);
 */
import { onTestFinished, vi } from 'vitest';
import { fanslySite } from '../../shared/fansly/site.ts';
import { createRealApp } from '../../desktop/testing/real-app.ts';
import type { Page, Platform } from '../../desktop/platform/platform.ts';
import type { FanslyPageScript } from '../../desktop/fansly/pages.ts';
import {
  type Member,
  type TestService,
  internalToken,
  startTestService,
} from '../../server/testing/test-service.ts';
import { type FakeClock, fakeClock } from '../fake-clock.ts';
import { temporaryFolder } from '../temporary-folder.ts';
import bridge from '../../page-bridge/main.ts?script';
import { patient } from '../patient.ts';
import type { Creator, Look } from './creator.ts';
import { signIn } from './sign-in.ts';
import { type FanslyStandIn, startFanslySite } from './site.ts';

export interface AppCreator {
  /** In the service. */
  id: number;
  partition: string;
  /** On the site. */
  fansly: Creator;
}

interface Options {
  /** How many there are, or how each one's pages look. */
  creators?: number | Partial<Look>[];
  /** In place of the app's own script in the site's pages. */
  script?: FanslyPageScript;
  /** An earlier app's folder, to start again on it. */
  userData?: string;
  /** Whether hidden pages work in the creators' sessions too. */
  worksInBackground?: boolean;
  /** Settings of the shell and the service. */
  env?: Record<string, string>;
  /** The site's clock. */
  now?: () => number;
  /** The window shows the app's own screens, with the creators' pages in them. Otherwise a test embeds what it needs. */
  screens?: boolean;
}

export interface AppOnFansly {
  site: FanslyStandIn;
  service: TestService;
  owner: Member;
  creators: AppCreator[];
  platform: Platform;
  /** The window's page, with the owner signed in. */
  window: Page;
  /** Opens the creator's page in the window, or leads the open one to another address. */
  embed: (creator: AppCreator, path?: string) => Promise<Page>;
  /** Ends the shell and starts it anew, on the same service and data. `platform` and `window` are then the new ones. */
  restart: () => Promise<void>;
  quit: () => Promise<void>;
}

const pageBridge: FanslyPageScript = { source: bridge, address: 'file:///page-bridge' };

export async function startAppOnFansly(options: Options = {}): Promise<AppOnFansly> {
  const { creators: wanted = 1, script = pageBridge, userData = temporaryFolder(), env, now } = options;
  const { screens = false, worksInBackground } = options;
  const site = await startFanslySite({ ...(now && { now }) });
  onTestFinished(() => site.close());
  const service = await startTestService({ clock: runningClock(), http: site.fetch, env });
  onTestFinished(() => service.stop());
  const startShell = async () => {
    const { app, platform } = createRealApp({
      userData,
      sites: { appUrl: service.baseUrl, site: fanslySite },
      script,
      internalToken,
      localSites: site.localSites,
      worksInBackground,
      env,
      http: site.fetch,
    });
    await app.start([]);
    const window = platform.pages().find(({ kind }) => kind === 'window');
    if (!window) throw new Error('The window did not open');
    return { platform, window, quit: () => app.quit() };
  };
  const shell = await startShell();
  const { platform, window } = shell;

  const owner = service.owner();
  const looks = typeof wanted === 'number' ? Array.from({ length: wanted }, () => ({})) : wanted;
  const creators = await Promise.all(
    looks.map(async (look, index) => {
      const username = `creator${index + 1}`;
      const fansly = site.world.addCreator({ username, look });
      const id = service.creator(owner.agencyId, username);
      const partition = partitionOf(service, owner.agencyId, id);
      await signIn(platform.partition(partition), fansly);
      return { id, partition, fansly };
    }),
  );
  // The first load must have ended, or it could end the next one.
  const hasLoaded = `location.href.startsWith('${service.baseUrl}') && document.readyState === 'complete'`;
  await vi.waitUntil(() => window.run<boolean>(hasLoaded), patient);
  await window.run(`void (document.cookie = 'crm_session=${owner.token}; path=/')`);
  await window.load(screens ? service.baseUrl : `${service.baseUrl}/?marketingPreview`);

  const running: AppOnFansly = {
    site,
    service,
    owner,
    creators,
    embed,
    ...shell,
    async restart() {
      await running.quit();
      Object.assign(running, await startShell());
    },
  };
  return running;

  async function embed({ partition }: AppCreator, path = '/home') {
    const url = fanslySite.webOrigin + path;
    const find = () =>
      running.platform.pages().find((page) => page.kind === 'embedded' && page.partition?.name === partition);
    const open = find();
    if (open) await open.load(url);
    else await running.window.run(`(${insertPage})(${JSON.stringify({ partition, url })})`);
    const page = find();
    if (!page) throw new Error('The page was not embedded');
    return page;
  }
}

/** Runs in the window. */
const insertPage = `({ partition, url }) => {
  const page = document.createElement('dovra-page');
  page.setAttribute('partition', partition);
  page.setAttribute('src', url);
  page.style.cssText = 'position: fixed; inset: 60px 40px 40px';
  document.body.append(page);
  return new Promise((resolve) => page.addEventListener('page-load', () => resolve(), { once: true }));
}`;

const partitionOf = ({ db }: TestService, agencyId: number, creatorId: number) => {
  const namespace = db.value<string>('SELECT session_namespace FROM agencies WHERE id = ?', [agencyId]);
  return `persist:fansly-crm-${namespace}-creator-${creatorId}`;
};

/** Goes with the real time, and a test can still move it forward. */
function runningClock(): FakeClock {
  const clock = fakeClock(new Date().toISOString());
  let last = Date.now();
  const timer = setInterval(() => {
    const now = Date.now();
    clock.advance(now - last);
    last = now;
  }, 20);
  onTestFinished(() => clearInterval(timer));
  return clock;
}

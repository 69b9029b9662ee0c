/** The whole shell on a real browser, on two local sites, with a data folder that outlives it. */
import { join } from 'node:path';
import { expect, onTestFinished, vi } from 'vitest';
import { systemClock } from '../../shared/clock.ts';
import { createDesktopApp } from '../app.ts';
import { readConfiguration } from '../configuration.ts';
import { createChromiumPlatform } from '../platform/chromium/platform.ts';
import type { LocalSites, Page, PageScript, Platform } from '../platform/platform.ts';
import { spareSystem } from '../platform/testing/test-platform.ts';
import { sitesToken, type TwoSites } from './two-sites.ts';

/**
 * A second start with the same userData finds what the first one left there. The internal token
 * falls back to the one from which the local health route computes its proof, so a test that
 * passes another gets a proof that doesn't match.
 */
interface RealAppOptions {
  userData: string;
  sites: TwoSites;
  script?: PageScript;
  localSites?: LocalSites;
  http?: typeof fetch;
  internalToken?: string;
  /** Hidden pages send requests of their own, which most tests could do without. */
  worksInBackground?: boolean;
  /** Settings of the shell. */
  env?: Record<string, string>;
}

export interface RealApp {
  platform: Platform;
  /** The window's page. */
  page: Page;
  embed: (partition: string, path?: string) => Promise<Page>;
  quit: () => Promise<void>;
}

export function createRealApp(options: RealAppOptions) {
  const {
    userData,
    sites,
    script,
    localSites,
    http = fetch,
    internalToken = sitesToken,
    env,
    worksInBackground = false,
  } = options;
  spareSystem(userData);
  const platform = createChromiumPlatform({
    appName: 'Dovra',
    userDataPath: userData,
    env: { ...process.env, DOVRA_HEADLESS: '1' },
    localSites,
  });
  // The tests' own process would start anew.
  platform.relaunch = () => undefined;
  // The test's env is spread last, so it can override even CRM_SKIP_SERVER.
  const app = createDesktopApp({
    platform,
    configuration: readConfiguration({ CRM_APP_URL: sites.appUrl, DOVRA_INTERNAL_API_TOKEN: internalToken }),
    env: { CRM_SKIP_SERVER: '1', ...env },
    clock: systemClock,
    http,
    system: process.platform,
    home: userData,
    folders: { userData, logs: join(userData, 'logs') },
    appVersion: '1.2.3',
    packaged: false,
    appRoot: userData,
    serviceScript: '',
    site: sites.site,
    worksInBackground,
    fanslyPageScript: script ? { ...script, address: 'file:///test' } : null,
    onEnded: () => undefined,
  });
  // Registered before the app starts, so a startRealApp that throws is cleaned up too. Vitest
  // accepts this only inside a running test. A test that has already quit causes a second quit
  // here.
  onTestFinished(() => app.quit());
  return { app, platform };
}

export async function startRealApp(options: RealAppOptions): Promise<RealApp> {
  const { app, platform } = createRealApp(options);
  await app.start([]);
  const page = platform.pages().find(({ kind }) => kind === 'window');
  if (!page) throw new Error('The window did not open');
  // The window's page can be listed before its script has run, and that script is what defines
  // embed. Without the wait, of ten seconds at most, a first embed could fail.
  await vi.waitFor(async () => expect(await page.run('typeof embed')).toBe('function'), 10_000);
  const { webOrigin } = options.sites.site;
  return {
    platform,
    page,
    // Both values enter the script as JSON, so a quote in them can't end the string. The path is
    // appended to the origin as it is and needs its leading slash. If pages share a partition, the
    // first one listed is returned.
    embed: async (partition, path = '/home') => {
      await page.run(`embed(${JSON.stringify(partition)}, ${JSON.stringify(webOrigin + path)})`);
      const embedded = platform.pages().find((candidate) => candidate.partition?.name === partition);
      if (!embedded) throw new Error('The page was not embedded');
      return embedded;
    },
    quit: () => app.quit(),
  };
}

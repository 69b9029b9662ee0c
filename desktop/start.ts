import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import pageBridge from '../page-bridge/main.ts?script';
import { systemClock } from '../shared/clock.ts';
import { fanslySite } from '../shared/fansly/site.ts';
import { proxiedFetch } from '../shared/proxied-fetch.ts';
import { createDesktopApp } from './app.ts';
import { readConfiguration, type Configuration } from './configuration.ts';
import { createChromiumPlatform } from './platform/chromium/platform.ts';
import { appFolders } from './platform/folders.ts';
import { systemProxy } from './platform/system/system-proxy.ts';
import type { LocalSites } from './platform/platform.ts';
import { reportStartupFailure } from './startup-failure.ts';

const appName = 'Dovra';

interface Surroundings {
  localSites?: LocalSites;
  http?: typeof fetch;
}

/** Starts the app as this machine's user has it. The caller is a bundle one folder below `build`. */
export async function startDovra({ localSites, http }: Surroundings = {}): Promise<void> {
  const appRoot = join(import.meta.dirname, '../..');
  const { version } = JSON.parse(readFileSync(join(appRoot, 'package.json'), 'utf8')) as { version: string };
  const folders = appFolders(appName);
  const platform = createChromiumPlatform({
    appName,
    userDataPath: folders.userData,
    iconPath: join(appRoot, 'dist/icon.png'),
    localSites,
  });
  let configuration: Configuration;
  try {
    configuration = readConfiguration(process.env);
  } catch (error) {
    const choice = await reportStartupFailure(error, folders.userData, platform.desktop, () => undefined);
    if (choice === 'diagnostics') platform.desktop.openFolder(folders.userData);
    if (choice === 'restart') platform.relaunch();
    return process.exit(choice === 'restart' ? 0 : 1);
  }
  const env = { ...process.env, ...(await systemProxy()) };
  const app = createDesktopApp({
    platform,
    configuration,
    env,
    clock: systemClock,
    http: http ?? (await proxiedFetch(env, (message) => console.warn(`[dovra] ${message}`))),
    system: process.platform,
    home: homedir(),
    folders,
    appVersion: version,
    packaged: !existsSync(join(appRoot, 'desktop/main.ts')),
    appRoot,
    serviceScript: join(appRoot, 'build/server/main.js'),
    site: fanslySite,
    fanslyPageScript: {
      source: pageBridge,
      address: pathToFileURL(join(appRoot, 'page-bridge/main.ts')).href,
    },
    onEnded: (exitCode) => process.exit(exitCode),
  });

  // A fault in one corner is no reason to end a workspace that people are signed in to.
  process.on('unhandledRejection', (reason) => console.error('[dovra] Unexpected failure:', reason));
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const)
    process.on(signal, () => void app.quitSoon());
  await app.start(process.argv.slice(2));
}

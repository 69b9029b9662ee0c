/** The real platform on a folder of its own, and a web server to point it at. */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { temporaryFolder } from '../../../testing/temporary-folder.ts';
import { createChromiumPlatform } from '../chromium/platform.ts';
import { ChromiumWindow } from '../chromium/window.ts';
import type { PageGuard, PageSettings, Platform, WindowOptions } from '../platform.ts';

export const open: PageGuard = { navigate: () => 'allow', open: () => 'allow' };

type Route = string | ((request: IncomingMessage, response: ServerResponse) => void);

/** Serves pages by path, under any host name that ends in `localhost`. */
export async function serve(routes: Record<string, Route>) {
  const server = createServer((request, response) => {
    const route = routes[new URL(request.url ?? '/', 'http://any').pathname];
    if (typeof route === 'function') return route(request, response);
    response.statusCode = route === undefined ? 404 : 200;
    response.setHeader('content-type', 'text/html').end(route);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  return (host: string, path = '/') => `http://${host}.localhost:${port}${path}`;
}

/** What the app enters in the user's list of apps, its links for one, goes to the folder `system` in here instead. */
export function spareSystem(folder: string): void {
  vi.stubEnv('XDG_DATA_HOME', join(folder, 'system')).stubEnv('XDG_CONFIG_HOME', join(folder, 'system'));
  onTestFinished(() => void vi.unstubAllEnvs());
}

export async function startPlatform(userDataPath = temporaryFolder()): Promise<Platform> {
  spareSystem(userDataPath);
  const platform = createChromiumPlatform({
    appName: 'Dovra',
    userDataPath,
    env: { ...process.env, DOVRA_HEADLESS: '1' },
  });
  onTestFinished(() => platform.close());
  await platform.start();
  return platform;
}

export async function openWindow(
  platform: Platform,
  url: string,
  options: Partial<WindowOptions> & { embedded?: Partial<PageSettings> } = {},
): Promise<ChromiumWindow> {
  const { embedded, ...others } = options;
  const window = await platform.openWindow({
    title: 'Test',
    url,
    width: 1000,
    height: 700,
    minWidth: 0,
    minHeight: 0,
    backgroundColor: '#0c0f14',
    fullscreen: false,
    guard: open,
    embed: () => ({ guard: open, ...embedded }),
    mayClose: () => true,
    ...others,
  });
  if (!(window instanceof ChromiumWindow)) throw new Error('Another platform');
  return window;
}

/** A click of the user's, which goes to whatever lies on top at that point of the app page. */
export async function clickWindow(
  { host: { session } }: ChromiumWindow,
  x: number,
  y: number,
  button: 'left' | 'right' = 'left',
): Promise<void> {
  const { result } = await session.send('Runtime.evaluate', {
    expression: 'document.querySelector(".app").getBoundingClientRect().top',
  });
  const at = { x, y: y + Number(result.value), button, clickCount: 1 } as const;
  await session.send('Input.dispatchMouseEvent', { ...at, type: 'mousePressed' });
  await session.send('Input.dispatchMouseEvent', { ...at, type: 'mouseReleased' });
}

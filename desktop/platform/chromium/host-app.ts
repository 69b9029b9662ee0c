/**
 * The host document is the one page that may hold embedded top-level pages. Chromium gives that right to isolated web
 * apps alone, so it is one: a bare page with a manifest, served from this process.
 */
import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { PlatformError } from '../platform.ts';
import type { Connection, ProtocolSession } from './connection.ts';
import { plainIcon } from './plain-icon.ts';

// A name of its own for the server, whose port is another one at every start.
const HOST_NAME = 'shell.localhost';
/** A computer that is busy with other things takes its time. */
export const LAUNCH_TIMEOUT_MS = 90_000;
const LATE = Symbol('late');
/** The window's colour until the shell gives it one. */
const FIRST_COLOR = '#0c0f14';

export interface HostAppServer {
  resolverRules: string;
  close(): void;
}

/**
 * The app's origin. The pages' sessions belong to it, so it must be the same at every start: it comes from the app's
 * name. It has the form of a signed bundle's id, with the type that stands for none.
 */
export function hostOrigin(appName: string): string {
  const id = [...createHash('sha256').update(appName).digest(), 0, 0, 2];
  const bits = id.map((byte) => byte.toString(2).padStart(8, '0')).join('');
  const letters = bits.match(/.{5}/g) ?? [];
  return `isolated-app://${letters.map((five) => 'abcdefghijklmnopqrstuvwxyz234567'[parseInt(five, 2)]).join('')}`;
}

/** Where notices come from. People read its name on them. */
export const noticeOrigin = (appName: string): string =>
  `http://${appName.toLowerCase().replace(/[^a-z0-9]+/g, '-')}.localhost`;

export async function serveHostApp(appName: string, iconPath = ''): Promise<HostAppServer> {
  const icon = existsSync(iconPath) ? readFileSync(iconPath) : plainIcon(192, [0x7c, 0x5c, 0xff]);
  const iconSize = icon.readUInt32BE(16); // the width in a PNG's header
  const manifest = JSON.stringify({
    name: appName,
    short_name: appName,
    id: '/',
    version: '1.0.0',
    start_url: '/',
    scope: '/',
    theme_color: FIRST_COLOR,
    background_color: FIRST_COLOR,
    display: 'standalone',
    // The host document draws the title bar.
    display_override: ['unframed'],
    icons: [{ src: '/icon.png', sizes: `${iconSize}x${iconSize}`, type: 'image/png' }],
    permissions_policy: Object.fromEntries(
      ['cross-origin-isolated', 'controlled-frame', 'idle-detection', 'window-management'].map((feature) => [
        feature,
        ['self'],
      ]),
    ),
  });
  const document = `<!doctype html><meta charset="utf-8"><title>${appName}</title><style>html { background: ${FIRST_COLOR} }</style>`;

  const server = createServer((request, response) => {
    const [type, body] = request.url?.endsWith('.webmanifest')
      ? ['application/manifest+json', manifest]
      : request.url === '/icon.png'
        ? ['image/png', icon]
        : ['text/html', document];
    response.setHeader('content-type', type).end(body);
  });
  await listen(server);
  server.unref();
  const { port } = server.address() as AddressInfo;
  return {
    resolverRules: [HOST_NAME, new URL(noticeOrigin(appName)).host]
      .map((name) => `MAP ${name}:80 127.0.0.1:${port}`)
      .join(),
    close: () => void server.close(),
  };
}

function listen(server: Server): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve);
  });
}

/** Opens the window with the host document. */
export async function launchHostApp(
  connection: Connection,
  origin: string,
): Promise<{ targetId: string; session: ProtocolSession }> {
  const { browser } = connection;
  const manifestId = `${origin}/`;
  // Installing again is refused, and needn't be done. Never uninstall: that erases every session.
  const installation = browser
    .send('PWA.install', { manifestId, installUrlOrBundleUrl: `http://${HOST_NAME}/` })
    .catch((error: Error) => {
      if (/already installed/i.test(error.message)) return;
      const advice = 'A current Chromium, Chrome or Edge is needed.';
      throw new PlatformError(
        'BROWSER_FAILED',
        `The browser can't hold the app (${error.message}). ${advice}`,
      );
    });
  // A browser that is still busy with an earlier removal may never answer; the next start then goes well.
  if ((await Promise.race([installation, sleep(LAUNCH_TIMEOUT_MS, LATE, { ref: false })])) === LATE) {
    throw new PlatformError('BROWSER_FAILED', 'The browser did not get the window ready');
  }
  await browser.send('PWA.launch', { manifestId });
  for (let waited = 0; waited < LAUNCH_TIMEOUT_MS; waited += 20) {
    const { targetInfos } = await browser.send('Target.getTargets', { filter: [{ type: 'app' }] });
    const target = targetInfos.find(({ url }) => url.startsWith(manifestId));
    if (target) return { targetId: target.targetId, session: await connection.attach(target.targetId) };
    await sleep(20);
  }
  throw new PlatformError('BROWSER_FAILED', 'The window did not open');
}

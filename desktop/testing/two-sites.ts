/**
 * Two local sites for the shell to run on without any network: the app page, and a site in the place of Fansly where
 * people sign in and that no page may frame.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { onTestFinished } from 'vitest';
import type { FanslySite } from '../../shared/fansly.ts';
import { healthy } from './test-app.ts';

export interface TwoSites {
  appUrl: string;
  site: FanslySite;
}

const appPage = `<!doctype html><title>App</title>
<style>
  body { margin: 0; font: 20px sans-serif; background: #0c0f14; color: #fff }
  header { height: 60px; padding: 16px; box-sizing: border-box }
  dovra-page { position: absolute; inset: 60px 40px 40px 40px }
  dialog { position: fixed; inset: 200px auto auto 300px; width: 300px; height: 120px; margin: 0; z-index: 1 }
</style>
<header>The app page</header>
<dialog><button onclick="window.confirmed = (window.confirmed ?? 0) + 1" style="width:100%;height:100%">Confirm</button></dialog>
<script>
  window.embed = (partition, src) => {
    const page = document.createElement('dovra-page');
    page.setAttribute('partition', partition);
    page.setAttribute('src', src);
    document.body.append(page);
    return new Promise((resolve) => page.addEventListener('page-load', () => resolve(page.url), { once: true }));
  };
</script>`;

const fanslyPage = (user: string | undefined) => `<!doctype html><title>${user ? 'Home' : 'Sign in'}</title>
<body style="margin:0;background:#cef;font:20px sans-serif" onclick="window.clicks = (window.clicks ?? 0) + 1">
<h1>${user ? `Signed in as ${user}` : 'Please sign in'}</h1>
<script>window.beats = 0; setInterval(() => (beats += 1), 10)</script>`;

async function answerApp(url: URL, response: ServerResponse) {
  if (url.pathname === '/api/health') {
    response.setHeader('content-type', 'application/json').end(await healthy().text());
  } else {
    response.setHeader('content-type', 'text/html').end(appPage);
  }
}

function answerFansly(url: URL, request: IncomingMessage, response: ServerResponse) {
  response.setHeader('x-frame-options', 'DENY').setHeader('content-type', 'text/html');
  const name = url.searchParams.get('sign-in');
  if (name) {
    response.setHeader(
      'set-cookie',
      `f_session=${name}-with-a-long-token; Max-Age=86400; HttpOnly; SameSite=Lax`,
    );
    response.writeHead(303, { location: '/home' }).end();
    return;
  }
  response.end(fanslyPage(/f_session=(\w+)-with/.exec(request.headers.cookie ?? '')?.[1]));
}

export async function startTwoSites(): Promise<TwoSites> {
  const server = createServer((request, response) => {
    const url = new URL(request.url ?? '/', `http://${request.headers.host}`);
    if (url.hostname.endsWith('fansly.localhost')) answerFansly(url, request, response);
    else void answerApp(url, response);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  return {
    appUrl: `http://127.0.0.1:${port}`,
    site: { webOrigin: `http://fansly.localhost:${port}`, apiOrigin: `http://api.fansly.localhost:${port}` },
  };
}

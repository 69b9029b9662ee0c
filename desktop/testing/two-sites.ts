/**
 * Two local sites for the shell to run on without any network: the app page, and a site in the place of Fansly where
 * people sign in and that no page may frame.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { FanslySite } from '../../shared/fansly/site.ts';
import { serviceProof } from '../../shared/service-proof.ts';
import { serve } from '../platform/testing/test-platform.ts';

export interface TwoSites {
  appUrl: string;
  site: FanslySite;
}

/** What the app page's service and the shell both know. */
export const sitesToken = 'token-of-two-sites';

const appPage = `<!doctype html><title>App</title>
<style>body { margin: 0; background: #0c0f14 } dovra-page { position: absolute; inset: 60px 40px 40px }</style>
<script>
  window.embed = (partition, src) => {
    const page = Object.assign(document.createElement('dovra-page'), { id: partition });
    page.setAttribute('partition', partition);
    page.setAttribute('src', src);
    document.body.append(page);
    return new Promise((resolve) => page.addEventListener('page-load', () => resolve(), { once: true }));
  };
</script><body>`;

function home({ headers }: IncomingMessage, response: ServerResponse) {
  const user = /f_session=(\w+)-with/.exec(headers.cookie ?? '')?.[1];
  response.setHeader('x-frame-options', 'DENY').setHeader('content-type', 'text/html');
  response.end(`<!doctype html><body style="background:#cef">
    <h1>${user ? `Signed in as ${user}` : 'Please sign in'}</h1>
    <script>window.beats = 0; setInterval(() => (beats += 1), 10)</script>`);
}

function signIn({ url }: IncomingMessage, response: ServerResponse) {
  const name = new URL(url ?? '', 'http://any').searchParams.get('name');
  response.setHeader(
    'set-cookie',
    `f_session=${name}-with-a-long-token; Max-Age=86400; HttpOnly; SameSite=Lax`,
  );
  response.writeHead(303, { location: '/home' }).end();
}

function health({ url, socket }: IncomingMessage, response: ServerResponse) {
  const challenge = new URL(url ?? '', 'http://any').searchParams.get('challenge') ?? '';
  const proof = serviceProof(sitesToken, socket.localPort ?? 0, challenge);
  response.end(JSON.stringify({ service: 'dovra-crm', databaseReady: true, proof }));
}

function answerApi(_request: IncomingMessage, response: ServerResponse) {
  response
    .setHeader('access-control-allow-origin', '*')
    .setHeader('access-control-allow-headers', 'authorization');
  response.end('{}');
}

export async function startTwoSites(): Promise<TwoSites> {
  const address = await serve({
    '/': appPage,
    '/api/health': health,
    '/api/internal/creators/1/connection': '{"ok":true}',
    '/home': home,
    '/sign-in': signIn,
    '/api/v1/account': answerApi,
  });
  return {
    // Not every system knows that names under "localhost" mean this machine; the browser does.
    appUrl: `http://127.0.0.1:${new URL(address('app')).port}`,
    site: { webOrigin: new URL(address('fansly')).origin, apiOrigin: new URL(address('api.fansly')).origin },
  };
}

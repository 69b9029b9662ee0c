/**
 * The web host: hands out the one document that every address of the site has, with its script, and keeps the open
 * pages up to date.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { sessionCookie } from './api/api.ts';
import type { Creator, Look } from './creator.ts';
import pageScript from './page/main.ts?script';
import { pageState } from './page-state.ts';
import type { LoggedRequest } from './request-log.ts';
import type { World } from './world.ts';

/** Passes on the API's requests, except for those that ask it not to, and makes those that it is sent. */
const worker = `
  addEventListener('install', () => skipWaiting());
  addEventListener('activate', (event) => event.waitUntil(clients.claim()));
  addEventListener('fetch', (event) => {
    const { url } = event.request;
    if (url.includes('/api/') && !url.includes('ngsw-bypass')) event.respondWith(fetch(event.request));
  });
  addEventListener('message', async ({ data: { url, options }, ports: [port] }) =>
    port.postMessage(await fetch(url, options).then((answer) => answer.text(), () => '')));`;

export interface Toast {
  text: string;
}

export class Pages {
  /**
   * The event streams of the connected pages, each with the creator its cookie named when it
   * connected, or undefined for a visitor without one.
   */
  readonly #open = new Map<ServerResponse, Creator | undefined>();

  constructor(
    private readonly world: World,
    private readonly look: Look,
    private readonly contentPolicy: string,
  ) {
    world.onChange(() => {
      for (const [page, creator] of this.#open) this.#tell(page, creator);
    });
  }

  serve({ path, headers }: LoggedRequest, response: ServerResponse): void {
    if (path === '/main.js') {
      response.setHeader('content-type', 'text/javascript').end(pageScript);
      return;
    }
    if (path === '/worker.js') {
      response.setHeader('content-type', 'text/javascript').end(worker);
      return;
    }
    // A path that ends in an extension, like `/favicon.ico`, is a file that doesn't exist here.
    // Any other address gets the same document, whose script decides what to show.
    if (/\.\w+$/.test(path)) {
      response.writeHead(404).end();
      return;
    }
    const visitor = this.visitor(headers.cookie);
    // Must come before the check below, so that the same request that revives the session is
    // already answered as signed in.
    if (visitor && path === '/home' && visitor.session.revivedByHome) visitor.session.alive = true;
    const creator = visitor?.session.alive ? visitor : undefined;
    if (creator) response.setHeader('set-cookie', sessionCookie(creator));
    // A `</script>` in a name or message would end the element early. The escape keeps it out of
    // the HTML, and `JSON.parse` in the page turns it back into `<`.
    const state = JSON.stringify(pageState(this.world, this.look, creator)).replaceAll('<', '\\u003c');
    response
      .setHeader('content-type', 'text/html; charset=utf-8')
      .setHeader('x-frame-options', 'DENY')
      .setHeader('content-security-policy', this.contentPolicy)
      .end(`<!doctype html><html lang="en"><meta charset="utf-8"><title>Fansly</title>
<script type="application/json">${state}</script><body><script src="/main.js"></script></body></html>`);
  }

  /** A page stays connected and hears of every change. */
  follow(request: IncomingMessage, response: ServerResponse): void {
    // The request carries cookies, and for those browsers refuse a wildcard, so the origin is
    // echoed.
    response
      .setHeader('access-control-allow-origin', request.headers.origin ?? '')
      .setHeader('access-control-allow-credentials', 'true')
      .setHeader('content-type', 'text/event-stream')
      .flushHeaders();
    const creator = this.visitor(request.headers.cookie);
    this.#open.set(response, creator);
    response.on('close', () => this.#open.delete(response));
    // The first state goes out at once, so the page doesn't miss what changed between its document
    // and this connection.
    this.#tell(response, creator);
  }

  /**
   * Reaches every open page of the creator. The named event sets it apart from the state, which
   * `#tell` sends without a name.
   */
  toast(creator: Creator, toast: Toast): void {
    for (const [page, visitor] of this.#open) {
      if (visitor === creator) page.write(`event: toast\ndata: ${JSON.stringify(toast)}\n\n`);
    }
  }

  /**
   * Finds the creator even if the session is no longer alive; the callers check that themselves.
   */
  visitor(cookies = ''): Creator | undefined {
    const id = /f-s-session=(\d+)/.exec(cookies)?.[1];
    return this.world.creators.find((creator) => creator.id === id);
  }

  /**
   * The session is checked anew for each message, so a page whose session has ended gets the
   * signed-out state with the next change. One `data:` line is enough, as `JSON.stringify` escapes
   * line breaks within texts, and the blank line ends the event.
   */
  #tell(page: ServerResponse, creator: Creator | undefined) {
    const signedIn = creator?.session.alive ? creator : undefined;
    page.write(`data: ${JSON.stringify(pageState(this.world, this.look, signedIn))}\n\n`);
  }
}

/** Follows where the top document of a page goes, and holds it to its guard. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { Emitter } from '../events.ts';
import {
  LOAD_ABORTED,
  PageLoadError,
  PlatformError,
  type LinkDecision,
  type LoadFailure,
  type PageEvents,
  type PageGuard,
} from '../platform.ts';
import type { ProtocolSession } from './connection.ts';

/** What the platform itself wants to know of a page beyond what it tells the shell. */
export interface InnerPageEvents extends PageEvents {
  /** The document's structure is there. */
  ready: { url: string };
  titled: { title: string };
}

const ABORTED: Omit<LoadFailure, 'url'> = { code: LOAD_ABORTED, description: 'ERR_ABORTED' };
const FAILED = -2;
const MEDIA = ['Image', 'Media', 'Font'] as const;

export class Navigation {
  url = '';
  /** The latest documents, the present one last. */
  #loaders: string[] = [];
  /** The last document that has finished loading. */
  #loaded = '';
  /** The present document is an error page. */
  #failed = false;
  /** The address that the shell itself opens; the guard is for where the page wants to go. */
  #ownLoad: string | null = null;

  constructor(
    private readonly session: ProtocolSession,
    private readonly topFrame: string,
    private readonly guard: PageGuard,
    private readonly events: Emitter<InnerPageEvents>,
    private readonly openLink: (url: string) => void,
  ) {
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === this.topFrame) this.#arrived(frame);
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId !== this.topFrame) return;
      this.url = url;
      this.events.emit('navigated', { url, withinPage: true });
    });
    session.on('Page.domContentEventFired', () => {
      if (!this.#failed) this.events.emit('ready', { url: this.url });
    });
    session.on('Page.loadEventFired', () => {
      this.#loaded = this.#loaders.at(-1) ?? '';
      if (!this.#failed) this.events.emit('load-finished', { url: this.url });
    });
    session.on('Fetch.requestPaused', (request) => {
      this.#decide(request).catch(() => undefined);
    });
  }

  async start({ withoutMedia = false } = {}): Promise<void> {
    const held = withoutMedia ? (['Document', ...MEDIA] as const) : (['Document'] as const);
    await Promise.all([
      this.session.send('Fetch.enable', {
        patterns: held.map((resourceType) => ({ urlPattern: '*', resourceType })),
      }),
      // A service worker would fetch them in the page's place.
      withoutMedia && this.session.send('Network.setBypassServiceWorker', { bypass: true }),
    ]);
  }

  /** Takes over a page that has opened something already. */
  async adopt(): Promise<void> {
    const { frameTree } = await this.session.send('Page.getFrameTree');
    if (!this.#loaders.length) this.#arrived(frameTree.frame);
  }

  async load(url: string, timeoutMs?: number): Promise<void> {
    const load = this.#load(url);
    if (!timeoutMs) return load;
    load.catch(() => undefined);
    const timedOut = Symbol();
    const timer = new AbortController();
    const first = await Promise.race([load, sleep(timeoutMs, timedOut, { signal: timer.signal })]).finally(
      () => timer.abort(),
    );
    if (first === timedOut)
      throw new PlatformError('TIMEOUT', `'${url}' did not load within ${timeoutMs} ms`);
  }

  async #load(url: string): Promise<void> {
    const failures: LoadFailure[] = [];
    const release = this.events.on('load-failed', (failure) => failures.push(failure));
    this.#ownLoad = withoutFragment(url);
    try {
      const { loaderId, errorText } = await this.session.send('Page.navigate', { url });
      if (errorText) throw new PageLoadError(await this.#failure(url, errorText, failures));
      // Without a loader the address differs in its fragment only, and is open already.
      if (loaderId) await this.#finished(url, loaderId);
    } finally {
      release();
    }
  }

  /** The engine names the fault here, and its number in an event of its own, which may come a little later. */
  async #failure(url: string, errorText: string, failures: LoadFailure[]): Promise<LoadFailure> {
    const description = errorText.replace(/^net::/, '');
    if (description === ABORTED.description) return { url, ...ABORTED };
    const known = () => failures.find((failure) => failure.description === description);
    for (let tries = 0; tries < 20 && !known(); tries++) await sleep(20);
    return { url, description, code: known()?.code ?? FAILED };
  }

  #finished(url: string, loader: string): Promise<void> {
    return new Promise((resolve, reject) => {
      const releases = [
        this.events.on('load-finished', () => look()),
        this.events.on('navigated', () => look()),
        this.events.on('closed', () => settle(new PlatformError('GONE', 'The page has gone'))),
        this.events.on('crashed', () => settle(new PlatformError('GONE', "The page's process ended"))),
      ];
      const settle = (error?: Error) => {
        for (const release of releases) release();
        if (error) reject(error);
        else resolve();
      };
      const look = () => {
        if (this.#loaded === loader) settle();
        // The engine answers ahead of the document's arrival or after it, maybe after another one's.
        else if (this.#loaders.slice(0, -1).includes(loader)) settle(new PageLoadError({ url, ...ABORTED }));
      };
      look();
    });
  }

  #arrived(frame: Protocol.Page.Frame) {
    this.#loaders = [...this.#loaders.slice(-4), frame.loaderId];
    this.#failed = Boolean(frame.unreachableUrl);
    this.url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? '');
    this.events.emit('navigated', { url: this.url, withinPage: false });
  }

  async #decide(paused: Protocol.Fetch.RequestPausedEvent) {
    const { requestId, frameId, request, resourceType } = paused;
    if (resourceType !== 'Document') {
      return this.session.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
    }
    const decision =
      frameId === this.topFrame ? this.#decision(request.url, Boolean(paused.redirectedRequestId)) : 'allow';
    if (decision === 'allow') return this.session.send('Fetch.continueRequest', { requestId });
    // The page stays where it is, as if the link had not been followed.
    await this.session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    if (decision === 'browser') this.openLink(request.url);
  }

  #decision(url: string, redirected: boolean): LinkDecision {
    const own = !redirected && (url === this.#ownLoad || url === withoutFragment(this.url));
    this.#ownLoad = null;
    return own ? 'allow' : this.guard.navigate(url);
  }
}

const withoutFragment = (url: string) => url.replace(/#.*/s, '');

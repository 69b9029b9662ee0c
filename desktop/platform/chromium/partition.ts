import { Emitter } from '../events.ts';
import {
  PlatformError,
  type Cookie,
  type Partition,
  type PartitionEvents,
  type Release,
  type Store,
} from '../platform.ts';
import type { Protocol } from 'devtools-protocol';
import type { ProtocolSession } from './connection.ts';
import { flushCookies, isFlushCookie } from './cookie-flush.ts';
import type { RequestHeaders } from './network-observation.ts';
import { cacheSize } from './partition-files.ts';

type HeaderObserver = Parameters<Partition['observeRequestHeaders']>;

/** The engine reaches a session only through a page that lives in it. */
export interface PartitionPages {
  /** Runs an action with any page of the session, opening a blank one when there is none. */
  use<Value>(
    partition: ChromiumPartition,
    action: (session: ProtocolSession) => Promise<Value>,
  ): Promise<Value>;
  /** Runs an action in a fresh, empty page of an origin, without asking that origin for anything. */
  useOrigin<Value>(
    partition: ChromiumPartition,
    origin: string,
    action: (run: <Answer>(script: string) => Promise<Answer>) => Promise<Value>,
  ): Promise<Value>;
  hasLivePage(partition: ChromiumPartition): boolean;
}

const engineStores: Partial<Record<Store, string>> = {
  cookies: 'cookies',
  'local-storage': 'local_storage',
  'indexed-db': 'indexeddb',
  'file-systems': 'file_systems',
  'service-workers': 'service_workers',
  'cache-storage': 'cache_storage',
};

export class ChromiumPartition extends Emitter<PartitionEvents> implements Partition {
  readonly #headerObservers = new Set<HeaderObserver>();
  /** The cookies as they were at the last flush. */
  #flushed = '';
  /** Something was written since; without a page the cookies can't change otherwise. */
  #written = false;
  #flushing: Promise<void> | null = null;

  constructor(
    readonly name: string,
    readonly folder: string,
    private readonly profile: string,
    private readonly pages: PartitionPages,
  ) {
    super();
  }

  async cookies(domain?: string): Promise<Cookie[]> {
    return (await this.pages.use(this, readCookies))
      .filter((cookie) => !domain || isWithin(cookie.domain.replace(/^\./, ''), domain))
      .map(toCookie);
  }

  async setCookie(cookie: Cookie): Promise<boolean> {
    const { domain, path, secure, ...rest } = cookie;
    const host = domain.replace(/^\./, '');
    this.#written = true;
    const set = (session: ProtocolSession) =>
      session.send('Network.setCookie', {
        ...rest,
        path,
        secure,
        url: `http${secure ? 's' : ''}://${host}${path}`,
        // Given a domain, the cookie would hold for subdomains as well.
        ...(domain.startsWith('.') && { domain }),
      });
    return this.pages.use(this, set).then(
      ({ success }) => success,
      (error) => {
        if (error instanceof PlatformError) throw error;
        return false;
      },
    );
  }

  readLocalStorage(origin: string): Promise<Record<string, string>> {
    return this.pages.useOrigin(this, origin, (run) => run('({ ...localStorage })'));
  }

  writeLocalStorage(origin: string, items: Readonly<Record<string, string>>): Promise<void> {
    return this.pages.useOrigin(this, origin, (run) =>
      run(`localStorage.clear(); Object.assign(localStorage, ${JSON.stringify(items)}); undefined`),
    );
  }

  /** The engine itself writes local storage within seconds, and at once when the session's last page closes. */
  flush(): Promise<void> {
    this.#flushing ??= this.#flush().finally(() => (this.#flushing = null));
    return this.#flushing;
  }

  async #flush() {
    if (!this.#written && !this.pages.hasLivePage(this)) return;
    this.#written = false;
    await this.pages.use(this, async (session) => {
      const state = JSON.stringify(await readCookies(session));
      if (state === this.#flushed) return;
      await flushCookies(session);
      this.#flushed = state;
    });
  }

  async clear(stores: readonly Store[]): Promise<void> {
    this.#written = true;
    await this.pages.use(this, async (session) => {
      const storageTypes = stores.flatMap((store) => engineStores[store] ?? []).join(',');
      // The star stands for every origin.
      if (storageTypes) await session.send('Storage.clearDataForOrigin', { origin: '*', storageTypes });
      if (stores.includes('http-cache') || stores.includes('code-cache')) {
        await session.send('Network.clearBrowserCache');
      }
    });
  }

  cacheSize(): Promise<number> {
    return cacheSize(this.profile, this.folder);
  }

  observeRequestHeaders(...observer: HeaderObserver): Release {
    this.#headerObservers.add(observer);
    return () => void this.#headerObservers.delete(observer);
  }

  // --- What the session's pages see

  sawRequest(request: RequestHeaders): void {
    if (!this.#headerObservers.size || !URL.canParse(request.url)) return;
    const { hostname } = new URL(request.url);
    for (const [host, listener] of this.#headerObservers) if (host(hostname)) listener(request);
  }

  sawCookies(): void {
    this.emit('cookies-changed', {});
  }
}

async function readCookies(session: ProtocolSession): Promise<Protocol.Network.Cookie[]> {
  const { cookies } = await session.send('Network.getAllCookies');
  return cookies.filter((cookie) => !isFlushCookie(cookie));
}

const isWithin = (host: string, domain: string) => host === domain || host.endsWith(`.${domain}`);

const toCookie = (cookie: Protocol.Network.Cookie): Cookie => ({
  name: cookie.name,
  value: cookie.value,
  domain: cookie.domain,
  path: cookie.path,
  secure: cookie.secure,
  httpOnly: cookie.httpOnly,
  ...(!cookie.session && { expires: cookie.expires }),
  ...(cookie.sameSite && { sameSite: cookie.sameSite }),
});

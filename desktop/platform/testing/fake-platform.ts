/**
 * The platform without a browser, for quick tests of the shell's own rules. It keeps what the shell did in plain
 * fields, and plays the other side: pages that send, users who click, partitions that hold cookies.
 */
import { Emitter } from '../events.ts';
import { MessageChannels } from '../messages.ts';
import { partitionFolder } from '../partition-name.ts';
import {
  PageLoadError,
  PlatformError,
  type AppWindow,
  type Bounds,
  type Cookie,
  type Desktop,
  type HiddenPage,
  type HiddenPageOptions,
  type LoadFailure,
  type MessageBox,
  type NetworkObserver,
  type Notice,
  type PageEvents,
  type PageKind,
  type PageSettings,
  type Partition,
  type PartitionEvents,
  type Platform,
  type PlatformEvents,
  type Release,
  type Sender,
  type Store,
  type WindowEvents,
  type WindowOptions,
  type WindowState,
} from '../platform.ts';

export interface SentMessage {
  channel: string;
  payload: unknown;
}

/**
 * Once `alive` is false, `send` drops the message without a word, while `run`, `load`, `focus`,
 * `click` and `capture` reject with `GONE`. The methods for the page's own side make no such
 * check.
 */
export class FakePage extends Emitter<PageEvents> implements HiddenPage {
  title = '';
  alive = true;
  /** What the shell sent to the page. */
  readonly sent: SentMessage[] = [];
  /**
   * Channels whose release was called, one entry for each call. The message itself stays in
   * `sent`.
   */
  readonly takenBack: string[] = [];
  readonly clicks: { x: number; y: number }[] = [];
  readonly scripts: string[] = [];
  readonly observers = new Set<NetworkObserver>();
  focusCount = 0;
  /** Answers `run`. */
  onRun: (script: string) => unknown = () => undefined;
  /** Answers `load`: nothing for a success, or how it failed. */
  onLoad: (url: string) => Omit<LoadFailure, 'url'> | void | Promise<void> = () => undefined;

  constructor(
    private readonly messages: MessageChannels,
    readonly id: string,
    readonly kind: PageKind,
    readonly partition: FakePartition | null,
    readonly settings: Partial<PageSettings>,
    public url: string,
  ) {
    super();
  }

  send(channel: string, payload?: unknown): Release {
    if (this.alive) this.sent.push({ channel, payload });
    return () => this.takenBack.push(channel);
  }

  async run<Value>(script: string): Promise<Value> {
    this.#requireLife();
    this.scripts.push(script);
    return this.onRun(script) as Value;
  }

  /**
   * `onLoad` decides the outcome. A fault is both emitted and thrown, and `url` keeps its old
   * value; a success emits `navigated` before `load-finished`. Life is checked only at the start,
   * so a page closed while `onLoad` is pending still navigates.
   */
  async load(url: string): Promise<void> {
    this.#requireLife();
    const fault = await this.onLoad(url);
    if (fault) {
      this.emit('load-failed', { url, ...fault });
      throw new PageLoadError({ url, ...fault });
    }
    this.navigate(url);
    this.emit('load-finished', { url });
  }

  /**
   * Interrupts nothing: a `load` that waits for `onLoad` goes on.
   */
  async stop(): Promise<void> {}

  async focus(): Promise<void> {
    this.#requireLife();
    this.focusCount += 1;
  }

  async click(x: number, y: number): Promise<void> {
    this.#requireLife();
    this.clicks.push({ x, y });
  }

  observeNetwork(observer: NetworkObserver): Release {
    // A set holds an observer once however often it is added, so a single release takes it out for
    // good.
    this.observers.add(observer);
    return () => void this.observers.delete(observer);
  }

  async capture(): Promise<Uint8Array> {
    this.#requireLife();
    return new Uint8Array([0x89, 0x50, 0x4e, 0x47]);
  }

  async close(): Promise<void> {
    if (!this.alive) return;
    // Set before the event, so that a listener finds the page gone already and a second `close`
    // emits nothing.
    this.alive = false;
    this.emit('closed', {});
  }

  // --- The page's own side

  navigate(url: string, { withinPage = false } = {}): void {
    // Changed before the event, because `#sender` derives the origin from it: a listener that
    // sends at once does so from the new address.
    this.url = url;
    this.emit('navigated', { url, withinPage });
  }

  /** The page's script sends a one-way message. */
  sends(channel: string, payload?: unknown, sender: Partial<Sender> = {}): void {
    // Fields given in `sender` win over the page's own, which lets a test send from a foreign
    // origin or without a page.
    this.messages.deliver(channel, payload, { ...this.#sender(), ...sender });
  }

  /** The page's script asks the shell. */
  async asks(channel: string, payload?: unknown, sender: Partial<Sender> = {}): Promise<unknown> {
    return this.messages.request(channel, payload, { ...this.#sender(), ...sender });
  }

  #sender(): Sender {
    // An address that does not parse, such as an empty one, gets the text `null` as its origin,
    // the same as `about:blank` gives.
    return { page: this, origin: URL.canParse(this.url) ? new URL(this.url).origin : 'null', url: this.url };
  }

  #requireLife() {
    if (!this.alive) throw new PlatformError('GONE', 'The page has gone');
  }
}

export class FakePartition extends Emitter<PartitionEvents> implements Partition {
  readonly jar: Cookie[] = [];
  readonly localStorage = new Map<string, Record<string, string>>();
  readonly cleared: Store[][] = [];
  flushCount = 0;
  cacheBytes = 0;
  /** Refuses the cookies for which it answers true. */
  refuses: (cookie: Cookie) => boolean = () => false;
  onFlush: () => void | Promise<void> = () => undefined;
  readonly #headerObservers = new Set<Parameters<Partition['observeRequestHeaders']>>();

  constructor(readonly name: string) {
    super();
  }

  async cookies(domain?: string): Promise<Cookie[]> {
    const belongs = (host: string) => host === domain || host.endsWith(`.${domain}`);
    return this.jar.filter((cookie) => !domain || belongs(cookie.domain.replace(/^\./, '')));
  }

  async setCookie(cookie: Cookie): Promise<boolean> {
    if (this.refuses(cookie)) return false;
    // Name, domain and path together identify a cookie. Domains are compared as written, so
    // `.example.com` and `example.com` are two cookies here, though `cookies` finds both.
    const same = (other: Cookie) =>
      other.name === cookie.name && other.domain === cookie.domain && other.path === cookie.path;
    const index = this.jar.findIndex(same);
    if (index >= 0) this.jar.splice(index, 1);
    // A replaced cookie moves to the end of the jar. The copy keeps later changes to the caller's
    // object out of it.
    this.jar.push({ ...cookie });
    this.emit('cookies-changed', {});
    return true;
  }

  async readLocalStorage(origin: string): Promise<Record<string, string>> {
    // An origin that was never written gives an empty object, as spreading undefined adds nothing.
    return { ...this.localStorage.get(origin) };
  }

  async writeLocalStorage(origin: string, items: Readonly<Record<string, string>>): Promise<void> {
    // Replaces everything the origin held; items missing from the new set are gone.
    this.localStorage.set(origin, { ...items });
  }

  async flush(): Promise<void> {
    // Counted before `onFlush` runs, so a flush that fails or hangs counts too.
    this.flushCount += 1;
    await this.onFlush();
  }

  async clear(stores: readonly Store[]): Promise<void> {
    this.cleared.push([...stores]);
    // Emptied in place, since `jar` is readonly and a test may hold on to the array. Unlike
    // `setCookie`, this emits no `cookies-changed`.
    if (stores.includes('cookies')) this.jar.length = 0;
    if (stores.includes('local-storage')) this.localStorage.clear();
    if (stores.includes('http-cache')) this.cacheBytes = 0;
  }

  async cacheSize(): Promise<number> {
    return this.cacheBytes;
  }

  observeRequestHeaders(...observer: Parameters<Partition['observeRequestHeaders']>): Release {
    // The rest parameter makes a new array on each call, so the same pair observed twice is called
    // twice, and each release removes just its own entry.
    this.#headerObservers.add(observer);
    return () => void this.#headerObservers.delete(observer);
  }

  /** A page of the session sends a request. */
  sendsRequest(url: string, headers: Record<string, string>): void {
    for (const [host, listener] of this.#headerObservers) {
      // The first function of the pair picks hosts and gets the bare hostname, without a port; the
      // second hears of the request only when it agrees.
      if (host(new URL(url).hostname)) listener({ url, headers });
    }
  }
}

export class FakeWindow extends Emitter<WindowEvents> implements AppWindow {
  open = true;
  state: WindowState;
  bounds: Bounds;
  screen: Bounds = { left: 0, top: 0, width: 1920, height: 1040 };
  focusCount = 0;
  /**
   * Closed pages stay in here; `embeddedPages` filters them out.
   */
  readonly #embedded: FakePage[] = [];

  constructor(
    private readonly platform: FakePlatform,
    readonly options: WindowOptions,
    readonly page: FakePage,
  ) {
    super();
    this.state = { fullscreen: options.fullscreen, minimized: false, visible: true };
    this.bounds = { left: 0, top: 0, width: options.width, height: options.height };
  }

  embeddedPages(): readonly FakePage[] {
    return this.#embedded.filter((page) => page.alive);
  }

  async focus(): Promise<void> {
    this.focusCount += 1;
    // Focusing also restores a minimized window and shows a hidden one, so `state-changed` may
    // come before `focused`.
    this.#change({ minimized: false, visible: true });
    this.emit('focused', {});
  }

  async minimize(): Promise<void> {
    this.#change({ minimized: true });
  }

  async setFullscreen(fullscreen: boolean): Promise<void> {
    this.#change({ fullscreen });
  }

  async setBounds(bounds: Bounds): Promise<void> {
    this.bounds = bounds;
  }

  async workArea(): Promise<Bounds> {
    return this.screen;
  }

  async close(): Promise<void> {
    if (!this.open) return;
    // When `mayClose` refuses, the window is merely hidden: it stays open, its pages live on, and
    // `closed` is not emitted.
    if (!this.options.mayClose()) return this.#change({ visible: false });
    // Cleared before the wait below, so a second `close` in the meantime returns at once. The
    // window's `closed` comes after those of its pages.
    this.open = false;
    await Promise.all([this.page, ...this.#embedded].map((page) => page.close()));
    this.emit('closed', {});
  }

  async capture(): Promise<Uint8Array> {
    return this.page.capture();
  }

  /** The app page asks to embed a page; null when the shell refuses. */
  embeds(url: string, partition: string): FakePage | null {
    const settings = this.options.embed({ url, partition });
    if (!settings) return null;
    // `createPage` emits `page-created` before the page is in `#embedded`; `page-embedded` follows
    // once it is listed there.
    const page = this.platform.createPage('embedded', this.platform.partition(partition), settings, url);
    this.#embedded.push(page);
    this.emit('page-embedded', { page });
    return page;
  }

  #change(change: Partial<WindowState>) {
    const state = { ...this.state, ...change };
    // The spread keeps the order of the keys, so equal states give equal text. Focusing a window
    // that is already visible and not minimized therefore emits no `state-changed`.
    if (JSON.stringify(state) === JSON.stringify(this.state)) return;
    this.state = state;
    this.emit('state-changed', state);
  }
}

export class FakeDesktop implements Desktop {
  supportsNotices = true;
  readonly notices: Notice[] = [];
  readonly links: string[] = [];
  readonly folders: string[] = [];
  readonly boxes: MessageBox[] = [];
  readonly schemes: string[] = [];
  readonly loginChanges: { open: boolean; hidden: boolean }[] = [];
  sleepBlockers = 0;
  /** Chooses a button of a message box; closes it by default. */
  onMessageBox: (box: MessageBox) => number | Promise<number> = (box) => box.cancel;

  showNotice(notice: Notice): Release {
    this.notices.push(notice);
    // Reports the notice as shown before the caller has its release, and whatever
    // `supportsNotices` says. That release does nothing, so the notice stays in `notices`.
    notice.onShow?.();
    return () => undefined;
  }

  openLink(url: string): void {
    this.links.push(url);
  }

  openFolder(path: string): void {
    this.folders.push(path);
  }

  async showMessageBox(box: MessageBox): Promise<number> {
    this.boxes.push(box);
    return this.onMessageBox(box);
  }

  preventSleep() {
    this.sleepBlockers += 1;
    const blocker = {
      active: true,
      release: () => {
        // The flag makes a second release harmless: the count drops once for each blocker, and 0
        // means that nothing keeps the system awake.
        if (blocker.active) this.sleepBlockers -= 1;
        blocker.active = false;
      },
    };
    return blocker;
  }

  async setOpenAtLogin(open: boolean, { hidden = false } = {}): Promise<void> {
    this.loginChanges.push({ open, hidden });
  }

  async registerLinkScheme(scheme: string): Promise<void> {
    this.schemes.push(scheme);
  }
}

export class FakePlatform extends Emitter<PlatformEvents> implements Platform {
  hasDisplay = true;
  /** Whether this process gets the single-instance lock. */
  firstInstance = true;
  started = false;
  closed = false;
  relaunched = false;
  relaunchedWith: Readonly<Record<string, string>> | undefined;
  readonly messages = new MessageChannels();
  readonly desktop = new FakeDesktop();
  readonly windows: FakeWindow[] = [];
  readonly partitions = new Map<string, FakePartition>();
  readonly #pages: FakePage[] = [];

  async claimSingleInstance(): Promise<boolean> {
    return this.firstInstance;
  }

  async start(): Promise<void> {
    this.started = true;
  }

  async close(): Promise<void> {
    this.closed = true;
    // Closes the living pages directly, not through their windows, so `mayClose` is not asked and
    // no window emits `closed`.
    await Promise.all(this.pages().map((page) => page.close()));
  }

  leave = () => () => undefined;

  relaunch(env?: Readonly<Record<string, string>>): void {
    this.relaunchedWith = env;
    this.relaunched = true;
  }

  async openWindow(options: WindowOptions): Promise<FakeWindow> {
    // The window's options serve as the page's settings as well. `page-created` is emitted before
    // the window is in `windows`.
    const page = this.createPage('window', null, options, options.url);
    const window = new FakeWindow(this, options, page);
    this.windows.push(window);
    return window;
  }

  async openHiddenPage(options: HiddenPageOptions): Promise<FakePage> {
    // Starts blank; a caller that wants an address loads it afterwards.
    return this.createPage('hidden', this.partition(options.partition), options, 'about:blank');
  }

  pages(): readonly FakePage[] {
    return this.#pages.filter((page) => page.alive);
  }

  partition(name: string): FakePartition {
    // Called only for its check of the name, as the result is dropped: if it throws, no partition
    // is stored.
    partitionFolder(name);
    // One name gives one object for the platform's whole life, so embedded and hidden pages of a
    // partition share their cookies and storage.
    const partition = this.partitions.get(name) ?? new FakePartition(name);
    this.partitions.set(name, partition);
    return partition;
  }

  createPage(
    kind: PageKind,
    partition: FakePartition | null,
    settings: Partial<PageSettings>,
    url: string,
  ): FakePage {
    const page = new FakePage(
      this.messages,
      `page-${this.#pages.length + 1}`,
      kind,
      partition,
      settings,
      url,
    );
    this.#pages.push(page);
    this.emit('page-created', { page });
    return page;
  }
}

export const createFakePlatform = () => new FakePlatform();

/**
 * What the desktop shell stands on: windows, embedded and hidden pages, their sessions, and the desktop around them.
 * The shell knows nothing below this interface. `createChromiumPlatform` makes the real one,
 * `createFakePlatform` one for quick tests.
 */
import type { Release } from '../../shared/page-host.ts';

export type { Release };

/** What `createChromiumPlatform(options)` (desktop/platform/chromium/platform.ts) needs. */
export interface PlatformOptions {
  appName: string;
  /**
   * Holds the sessions and the lock; see `appFolders` in folders.ts. Each session that was ever opened has a folder
   * there: `Partitions/<name without "persist:">`.
   */
  userDataPath: string;
  /** A square PNG file, for the window and the system's list of apps; a plain one without it. */
  iconPath?: string;
  env?: Readonly<Record<string, string | undefined>>;
  localSites?: LocalSites;
}

/** Sites that the browser finds on this machine instead of the network, as tests need them. */
export interface LocalSites {
  /** Each of the form `MAP name:port address`. */
  resolverRules: readonly string[];
  /** The base64 SHA-256 of the public key of the one certificate that the browser accepts from them. */
  certificate: string;
}

/** Typed events. A listener that throws is reported to the log and disturbs nobody else. */
export interface Events<EventMap> {
  on<Name extends keyof EventMap>(name: Name, listener: (event: EventMap[Name]) => void): Release;
}

export interface Platform extends Events<PlatformEvents> {
  /** False when there is no display: the window then lives in memory only. Settled by `start`. */
  readonly hasDisplay: boolean;

  /**
   * Takes the single-instance lock of the user data folder; when the other instance is ending, as soon as it has. With
   * false, another one keeps it: it has been told (`second-start`), and this process should end.
   */
  claimSingleInstance(args: readonly string[]): Promise<boolean>;
  /** Starts the web engine. Fails with a `PlatformError` that tells the user what to do. */
  start(): Promise<void>;
  /**
   * The app is about to end: whoever starts it now waits, and runs as soon as the function that is returned gives up the
   * single-instance lock.
   */
  leave(): Release;
  /**
   * Ends the web engine in order, so that every session's newest state is on disk. Never fails, and may be called at any
   * time and more than once.
   */
  close(): Promise<void>;
  /** Starts the app anew once this process has ended, with more in its environment. */
  relaunch(env?: Readonly<Record<string, string>>): void;

  openWindow(options: WindowOptions): Promise<AppWindow>;
  /** A page that nobody sees. It runs at full speed, also while the window is minimised. */
  openHiddenPage(options: HiddenPageOptions): Promise<HiddenPage>;
  /** Every live page, the oldest first. */
  pages(): readonly Page[];
  /** The session of that name (`persist:<letters, digits, _ and ->`), always the same object. Fails for any other name. */
  partition(name: string): Partition;

  readonly messages: Messages;
  readonly desktop: Desktop;
}

export interface PlatformEvents {
  /** The app was started again while it ran; that process has already gone. */
  'second-start': { args: readonly string[] };
  /** A page appeared: the window's, an embedded, a hidden one or a pop-up. Its scripts haven't run yet. */
  'page-created': { page: Page };
  /** The system is about to sleep (where it says so in advance). */
  suspend: object;
  resume: object;
  'screen-lock': object;
  /** The web engine ended without being asked to. Nothing of this platform works any more. */
  lost: { reason: string };
}

export type PlatformErrorCode =
  /** No Chromium, Chrome or Edge was found. */
  | 'BROWSER_MISSING'
  /** The browser didn't start, or can't do what the app needs. */
  | 'BROWSER_FAILED'
  /** A browser of another program holds the app's profile. */
  | 'PROFILE_IN_USE'
  /** The page, the window or the web engine has gone. */
  | 'GONE'
  | 'TIMEOUT'
  | 'INVALID_PARTITION';

export class PlatformError extends Error {
  override name = 'PlatformError';
  constructor(
    readonly code: PlatformErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

// --- Pages

export type PageKind = 'window' | 'embedded' | 'hidden' | 'popup';

export interface Page extends Events<PageEvents> {
  readonly id: string;
  readonly kind: PageKind;
  /** The session the page lives in; none for the app window's own page. */
  readonly partition: Partition | null;
  /** The address of the top document at present. */
  readonly url: string;
  readonly title: string;
  readonly alive: boolean;
  /**
   * A message to the script that the shell placed into the page. Dropped when the page has gone. A page that still loads
   * hears it later; until then it can be taken back.
   */
  send(channel: string, payload?: unknown): Release;
  /**
   * Runs a script in the page itself and answers its (awaited) value. In the window's own page it counts as caused by the
   * user.
   */
  run<Value = unknown>(script: string): Promise<Value>;
  /**
   * Opens an address and waits until it has loaded. Fails with a `PageLoadError`, or with the code `TIMEOUT` after
   * `timeoutMs`; the load then goes on until `stop`.
   */
  load(url: string, options?: { timeoutMs?: number }): Promise<void>;
  /** Stops loading. */
  stop(): Promise<void>;
  /** Gives the page the keyboard. */
  focus(): Promise<void>;
  /** A real left click, which the page can't tell from the user's, at a point of the page's viewport. */
  click(x: number, y: number): Promise<void>;
  /** Watches what the page exchanges with servers, without changing or delaying any of it. */
  observeNetwork(observer: NetworkObserver): Release;
  /** A PNG picture of the page. */
  capture(): Promise<Uint8Array>;
  /** Closes the page without asking it. Closing it again does nothing. The window's own page goes with the window. */
  close(): Promise<void>;
}

export interface PageEvents {
  'load-finished': { url: string };
  /** The top document didn't load. A load that gave way to a newer one has the code `LOAD_ABORTED`. */
  'load-failed': LoadFailure;
  /** A new address: by a load, or by a change within the page. */
  navigated: { url: string; withinPage: boolean };
  /** The page's process ended. The page stays, and `load` revives it. */
  crashed: { reason: string };
  closed: object;
}

/** The code of a load that gave way to a newer one. */
export const LOAD_ABORTED = -3;

export interface LoadFailure {
  url: string;
  /** The engine's number, always negative. */
  code: number;
  /** The engine's name of the fault, such as `ERR_ABORTED`. */
  description: string;
}

export class PageLoadError extends Error {
  override name = 'PageLoadError';
  constructor(readonly failure: LoadFailure) {
    super(`${failure.description} (${failure.code}) loading '${failure.url}'`);
  }
}

/** Whoever opens it closes it. */
export type HiddenPage = Page;

/**
 * A script of the shell's that runs in the top document of a page, ahead of the page's own scripts, at every load.
 * It finds a `PageHost` (shared/page-host.ts) in the free variable `pageHost`.
 */
export interface PageScript {
  source: string;
  /** Handed to the script as `pageHost.data`. */
  data?: unknown;
}

/** What becomes of an address that a page wants to open: `browser` means the user's own browser, and not the page. */
export type LinkDecision = 'allow' | 'refuse' | 'browser';

/**
 * Decides where a page may go. Its pop-ups keep the same guard. An address that can't be parsed never gets here. All but
 * the window's own page also need the user's press for each new window or tab.
 */
export interface PageGuard {
  /** The top document wants to go there, by a link, a script or a redirect. */
  navigate(url: string): LinkDecision;
  /** The page wants a new window; `allow` opens it as a window of the app, in the same session. */
  open(url: string): LinkDecision;
  /** Guards the page's pop-ups where they may go elsewhere than the page itself. */
  popups?: PageGuard;
}

export interface PageSettings {
  /** Runs in a world of its own, which shares the document with the page and none of its variables. */
  script?: PageScript;
  guard: PageGuard;
}

export interface HiddenPageOptions extends PageSettings {
  partition: string;
  /** The page does without pictures, films, sound and fonts. They cost memory, and nobody looks at it. */
  withoutMedia?: boolean;
  /** The page opens blank; send it somewhere with `load`. */
  width: number;
  height: number;
}

export interface NetworkObserver {
  /** Whether the body of this response is wanted; the others are never read. */
  wants(response: ObservedResponse): boolean;
  /** Text bodies above this size are left out, and so are longer socket messages. */
  maxBytes: number;
  response(response: ObservedResponse, body: string): void;
  /** The page posts something. What this answers hears how that ended. */
  posted?(request: PostedRequest): ((answer: PostAnswer) => void) | undefined;
  socketOpened?(socket: ObservedSocket): void;
  /** A text message from the server, on a socket that was seen opening. */
  socketMessage?(socket: ObservedSocket, text: string): void;
  socketClosed?(socket: ObservedSocket): void;
  /** A body that couldn't be read; one that has merely gone is no error. */
  failed?(error: Error): void;
}

export interface ObservedResponse {
  url: string;
  status: number;
  /** The media type without parameters, and the whole header. */
  mimeType: string;
  contentType: string;
  /** What the page asked for it as, such as `XHR`, `Fetch` or `Document`. */
  resourceType: string;
  /** By how much the server's clock is ahead of this machine's, if it told the time. */
  clockAheadMs?: number | undefined;
}

export interface PostedRequest {
  url: string;
  body: string;
}

export interface PostAnswer {
  /** 0 when no answer came. */
  status: number;
  /** Empty when it couldn't be read, or is larger than any observer wants. */
  body: string;
}

export interface ObservedSocket {
  url: string;
}

// --- The app window

export interface WindowOptions {
  title: string;
  url: string;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  /** Shown until the page paints. */
  backgroundColor: string;
  /** The window always has a title bar; full screen is the way to be without one. */
  fullscreen: boolean;
  /** Runs in the page's own world, so it can give the page an object. The page's frames and pop-ups don't get it. */
  script?: PageScript;
  guard: PageGuard;
  /** The page wants to embed another one. Null refuses. */
  embed(request: { url: string; partition: string }): PageSettings | null;
  /** The user closes the window. False keeps it and its pages and only takes it out of sight. */
  mayClose(): boolean;
}

export interface WindowState {
  fullscreen: boolean;
  minimized: boolean;
  /** False when it was closed and kept (`mayClose`). */
  visible: boolean;
}

export interface Bounds {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface AppWindow extends Events<WindowEvents> {
  readonly page: Page;
  /** False once it was closed. */
  readonly open: boolean;
  readonly state: WindowState;
  /** The embedded pages at present. */
  embeddedPages(): readonly Page[];
  /** Shows the window if it is hidden, restores it if it is minimised, and brings it to the front. */
  focus(): Promise<void>;
  minimize(): Promise<void>;
  setFullscreen(fullscreen: boolean): Promise<void>;
  setBounds(bounds: Bounds): Promise<void>;
  /** The part of the window's screen that is free for windows. */
  workArea(): Promise<Bounds>;
  /** As if the user did: `mayClose` is asked. */
  close(): Promise<void>;
  /** A PNG picture of the whole window, its embedded pages included. */
  capture(): Promise<Uint8Array>;
}

export interface WindowEvents {
  /** Full screen, minimised or visible has changed. */
  'state-changed': WindowState;
  maximized: object;
  focused: object;
  'page-embedded': { page: Page };
  closed: object;
}

// --- Messages

export interface Messages {
  /** Answers the requests on a channel; a thrown error reaches the asking script as a failure with its message. */
  answer(channel: string, handler: (payload: unknown, sender: Sender) => unknown): Release;
  /** Hears the one-way messages on a channel. Any number may listen. */
  listen(channel: string, listener: (payload: unknown, sender: Sender) => void): Release;
}

/**
 * Who sent a message, proved by the engine and not by the message. Only the script of a page's top document can send;
 * its frames, and pop-ups of the window, have no way to.
 */
export interface Sender {
  page: Page;
  /** The origin and address of the very document that sent it; the page may have moved on since. */
  origin: string;
  url: string;
}

// --- Sessions

export interface Partition extends Events<PartitionEvents> {
  readonly name: string;
  /** The cookies of a domain and its subdomains; all without one. */
  cookies(domain?: string): Promise<Cookie[]>;
  /** False when the engine refuses the cookie. */
  setCookie(cookie: Cookie): Promise<boolean>;
  /** An origin's local storage, read and replaced without loading anything from that origin. */
  readLocalStorage(origin: string): Promise<Record<string, string>>;
  writeLocalStorage(origin: string, items: Readonly<Record<string, string>>): Promise<void>;
  /** Puts what is still in memory on disk, so that it outlives a crash. */
  flush(): Promise<void>;
  /** Empties stores of every origin. */
  clear(stores: readonly Store[]): Promise<void>;
  /** The bytes of the disposable caches (`http-cache`, `code-cache`) on disk. */
  cacheSize(): Promise<number>;
  /**
   * Sees the headers that the session's pages give their requests to a host; not those that the engine adds, such as
   * cookies. It can't change or delay a request.
   */
  observeRequestHeaders(
    host: (hostname: string) => boolean,
    listener: (request: { url: string; headers: Readonly<Record<string, string>> }) => void,
  ): Release;
}

export interface PartitionEvents {
  'cookies-changed': object;
}

/** `http-cache` and `code-cache` are disposable: nobody is signed out by their loss. */
export type Store =
  | 'cookies'
  | 'local-storage'
  | 'indexed-db'
  | 'file-systems'
  | 'service-workers'
  | 'cache-storage'
  | 'http-cache'
  | 'code-cache';

export interface Cookie {
  name: string;
  value: string;
  /** With a leading dot it holds for subdomains too; without one for this host alone. */
  domain: string;
  path: string;
  secure: boolean;
  httpOnly: boolean;
  /** Seconds since 1970; none for a cookie that ends with the browser session. */
  expires?: number;
  sameSite?: 'Strict' | 'Lax' | 'None';
}

// --- The desktop around the app

export interface Desktop {
  readonly supportsNotices: boolean;
  showNotice(notice: Notice): Release;
  /** Opens an https address in the user's browser. */
  openLink(url: string): void;
  /** Opens a folder in the file browser. */
  openFolder(path: string): void;
  /** Before there is a window, and after it has gone, the system shows the box. Answers the index of the button, `cancel` when the box was closed otherwise. */
  showMessageBox(box: MessageBox): Promise<number>;
  /** Keeps the system from idle sleep, while the display may still sleep, until released. */
  preventSleep(): SleepBlocker;
  /** Windows and macOS only. */
  setOpenAtLogin(open: boolean, options?: { hidden?: boolean }): Promise<void>;
  /** Makes the app the system's handler of the scheme; a link then starts the app with the link as an argument. */
  registerLinkScheme(scheme: string): Promise<void>;
}

export interface Notice {
  title: string;
  body: string;
  silent?: boolean;
  onShow?(): void;
  onClick?(): void;
  onClose?(): void;
  onError?(error: Error): void;
}

export interface SleepBlocker {
  /** False when the system ended it, or offers no means. */
  readonly active: boolean;
  release: Release;
}

export interface MessageBox {
  kind: 'error' | 'info';
  title: string;
  message: string;
  detail: string;
  buttons: readonly string[];
  /** The indexes of the button chosen by Enter and of the answer when the box is closed. */
  primary: number;
  cancel: number;
}

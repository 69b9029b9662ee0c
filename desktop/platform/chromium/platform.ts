/**
 * The platform on an installed Chromium, Chrome or Edge. One window of the browser holds the host document, and that
 * holds the pages (client/host-document.ts); this process drives all of them over a pipe.
 */
import { join } from 'node:path';
import { Emitter } from '../events.ts';
import { takeInstanceLock, type InstanceLock } from '../instance-lock.ts';
import { MessageChannels } from '../messages.ts';
import { partitionFolder } from '../partition-name.ts';
import {
  PlatformError,
  type HiddenPageOptions,
  type Platform,
  type PlatformEvents,
  type PlatformOptions,
  type Release,
  type WindowOptions,
} from '../platform.ts';
import { findBrowser } from '../system/find-browser.mjs';
import { watchPower } from '../system/power-events.ts';
import { ownCommand, start as startProgram } from '../system/programs.ts';
import { startBrowser, type BrowserProcess } from './browser-process.ts';
import { ChromiumDesktop } from './desktop.ts';
import { DownloadConsent } from './download-consent.ts';
import { followDownloads } from './downloads.ts';
import { Frames } from './frames.ts';
import { hostOrigin, launchHostApp, noticeOrigin, serveHostApp } from './host-app.ts';
import { Host } from './host.ts';
import type { ChromiumPage } from './page.ts';
import { browserKeys } from './page-script.ts';
import { NoticePage } from './notice-page.ts';
import { Pages } from './pages.ts';
import { enterPartition } from './partition-files.ts';
import { ChromiumPartition } from './partition.ts';
import { prepareProfile } from './profile.ts';
import { SessionPages } from './session-pages.ts';
import { Targets } from './targets.ts';
import { WindowFrame } from './window-frame.ts';
import { ChromiumWindow } from './window.ts';

/**
 * Building the platform starts no browser: start() does that, and the window waits until something
 * needs a frame.
 */
export const createChromiumPlatform = (options: PlatformOptions): Platform => new ChromiumPlatform(options);

/** What there is once the window is up. */
interface Stage {
  frames: Frames;
  frame: WindowFrame;
}

/**
 * The work falls into two stages. start() brings up the browser process; the window with the host
 * document waits for the first call of #staged(), which openWindow(), openHiddenPage(), the
 * session pages and the download questions all go through. #running() guards the way to the
 * browser: it throws GONE before start() has one and again once close() has begun.
 */
class ChromiumPlatform extends Emitter<PlatformEvents> implements Platform {
  readonly hasDisplay: boolean;
  readonly messages = new MessageChannels();
  readonly desktop: ChromiumDesktop;
  readonly #env: NodeJS.ProcessEnv;
  readonly #profile: string;
  readonly #origin: string;
  readonly #pages: Pages;
  readonly #sessionPages: SessionPages;
  /**
   * One object for each name. SessionPages compares partitions by identity and uses them as map
   * keys, so a second object for the same name would pass for another session.
   */
  readonly #partitions = new Map<string, ChromiumPartition>();
  #lock: InstanceLock | null = null;
  #browser: BrowserProcess | null = null;
  /**
   * A promise and not the finished stage, so that callers who arrive during the opening wait for
   * the same window.
   */
  #stage: Promise<Stage> | null = null;
  #closing: Promise<void> | null = null;
  /** The browser ends with its last window, and the shell has heard of that from the window. */
  #windowClosed = false;
  /**
   * What start() set up beside the browser. close() undoes it in the order in which it was added.
   */
  readonly #releases: Release[] = [];

  constructor(private readonly options: PlatformOptions) {
    super();
    const { appName, userDataPath, env = process.env } = options;
    this.#env = env;
    this.#profile = join(userDataPath, 'Browser');
    this.#origin = hostOrigin(appName);
    this.hasDisplay = hasDisplay(env);
    // Handed on as a function: calling it opens the window if need be, while building the platform
    // must not.
    const frames = async () => (await this.#staged()).frames;
    this.desktop = new ChromiumDesktop(
      appName,
      async () => (await frames()).host,
      new NoticePage(() => this.#running().connection, noticeOrigin(appName)),
      () => this.hasDisplay,
    );
    this.#pages = new Pages(this, this.messages, (url) => this.desktop.openLink(url));
    this.#sessionPages = new SessionPages(frames, () => this.#pages.all());
  }

  async claimSingleInstance(args: readonly string[]): Promise<boolean> {
    // While the lock is held, another claim answers true without asking again. After a refusal the
    // field is still null, so the next call tries anew.
    this.#lock ??= await takeInstanceLock(this.options.userDataPath, args, (others) => {
      this.emit('second-start', { args: others });
    });
    return this.#lock !== null;
  }

  async start(): Promise<void> {
    // Looked for first, so that a machine without a browser gets the error before a profile is
    // written or a server runs.
    const program = findBrowser(this.#env);
    if (!program) throw new PlatformError('BROWSER_MISSING', BROWSER_MISSING);
    // Has to come before the browser runs: the preferences are written only where no such file
    // exists, and a browser that has started makes its own.
    await prepareProfile(this.#profile, this.#origin);
    const { appName, iconPath, localSites } = this.options;
    const server = await serveHostApp(appName, iconPath);
    // Noted before the browser starts, so that close() ends the server even if that start fails.
    this.#releases.push(() => server.close());
    // join() without an argument puts commas between the rules: the server's rule A and the local
    // sites' B and C become "A,B,C". Without local sites the server's rule stands alone.
    const browser = await startBrowser({
      program,
      profile: this.#profile,
      headless: !this.hasDisplay,
      resolverRules: [server.resolverRules, ...(localSites?.resolverRules ?? [])].join(),
      certificate: localSites?.certificate,
    });
    this.#browser = browser;
    // Not awaited, since it settles when the browser ends, perhaps hours later. #ended() then
    // decides whether that end counts as a loss.
    void browser.ended.then((reason) => this.#ended(reason));
    const consent = new DownloadConsent(
      (targetId) => this.#pages.all().find((page) => page.targetId === targetId),
      async (box) => (await this.#staged()).frames.host.call('showMessageBox', box),
    );
    const inProgress = join(this.options.userDataPath, 'Downloads in progress');
    // Awaited within start(), so whoever waits for start() opens no page before downloads are
    // followed.
    await followDownloads(browser.connection, inProgress, (download) => consent.maySave(download));
    const power = watchPower({
      suspend: () => this.emit('suspend', {}),
      resume: () => this.emit('resume', {}),
    });
    this.#releases.push(power);
  }

  /**
   * Leaving has two steps: the lock hears of it at once, but stays held until the returned
   * function is called. After that claimSingleInstance() can take a new one.
   */
  leave(): Release {
    this.#lock?.leave();
    return () => {
      this.#lock?.release();
      this.#lock = null;
    };
  }

  close(): Promise<void> {
    // A second call gets the promise of the first. The field is also a sign to others: #running()
    // refuses from now on, and #ended() knows that this end was wanted.
    this.#closing ??= (async () => {
      await this.#browser?.close();
      // Comes after the browser's end, so the server of the host app is there as long as the
      // browser may ask for it.
      for (const release of this.#releases.splice(0)) release();
    })();
    return this.#closing;
  }

  relaunch(env: Readonly<Record<string, string>> = {}): void {
    const [program = process.execPath, ...args] = ownCommand();
    // At the very end, so that the new process finds the lock free.
    process.once('exit', () => startProgram(program, [...args, ...process.argv.slice(2)], env));
  }

  async openWindow(options: WindowOptions): Promise<ChromiumWindow> {
    const { frames, frame } = await this.#staged();
    // Asked for after the wait, because close() may have begun while the window was opening; then
    // this throws GONE.
    const { connection } = this.#running();
    return ChromiumWindow.open(options, {
      frame,
      frames,
      connection,
      pages: this.#pages,
      hostOrigin: this.#origin,
      partition: (name) => this.partition(name),
    });
  }

  async openHiddenPage(options: HiddenPageOptions): Promise<ChromiumPage> {
    // Comes before the window, so that an invalid name is refused without opening one.
    const partition = this.partition(options.partition);
    const { frames } = await this.#staged();
    return this.#pages.open(frames, { ...options, kind: 'hidden', partition });
  }

  pages(): readonly ChromiumPage[] {
    return this.#pages.all();
  }

  /**
   * Answers at once. An invalid name throws in partitionFolder() before anything is stored. The
   * entry in the list is written in the background, and if that fails there is a warning while the
   * partition stays in use.
   */
  partition(name: string): ChromiumPartition {
    const known = this.#partitions.get(name);
    if (known) return known;
    const folder = partitionFolder(name);
    const partition = new ChromiumPartition(name, folder, this.#profile, this.#sessionPages);
    this.#partitions.set(name, partition);
    enterPartition(this.options.userDataPath, folder).catch((error: Error) => {
      console.warn(`[dovra] The session ${name} could not be entered in the list: ${error.message}`);
    });
    return partition;
  }

  #running(): BrowserProcess {
    if (!this.#browser || this.#closing) throw new PlatformError('GONE', 'The web engine is not running');
    return this.#browser;
  }

  /** The window opens when the first page needs it. */
  #staged(): Promise<Stage> {
    this.#stage ??= this.#openStage();
    return this.#stage;
  }

  /**
   * The order matters: permissions first, then the tracking of targets, then the host app, and
   * last the objects that need both. The stage is handed out when all of it stands, so no page is
   * opened into a half-built window.
   */
  async #openStage(): Promise<Stage> {
    const { connection } = this.#running();
    const { browser } = connection;
    // What any page may do in a browser when the user clicks. Everything else is refused without a question.
    await browser.send('Browser.grantPermissions', { permissions: ['clipboardSanitizedWrite'] });
    // Given with an origin, these hold for the host document alone and not for the pages inside
    // it.
    await browser.send('Browser.grantPermissions', {
      origin: this.#origin,
      permissions: ['notifications', 'idleDetection', 'windowManagement'],
    });
    const targets = new Targets(connection);
    // Must run before any frame is opened, because find() knows only the targets that the browser
    // has reported.
    await targets.start();
    const { session, targetId } = await launchHostApp(connection, this.#origin);
    const host = new Host(session);
    // Built before the host starts, so that its listeners are in place by then.
    const frame = new WindowFrame(host, connection, targetId);
    await host.start();
    await host.call('keepBrowserOut', browserKeys);
    // On macOS the engine's title bar has no menu, and Wayland lets no window choose its place.
    if (process.platform !== 'darwin' && !this.#env.WAYLAND_DISPLAY) await host.call('ownTitleBar');

    const frames = new Frames(host, connection, targets);
    this.#pages.follow(frames, connection);
    this.desktop.windowOpened();
    host.on('screen-lock', () => this.emit('screen-lock', {}));
    // The browser's own end follows this one. The flag keeps #ended() from reporting it as a loss.
    frame.on('closed', () => {
      this.#pages.endAll();
      this.#windowClosed = true;
    });
    return { frames, frame };
  }

  /**
   * Pages end in any case, but 'lost' is for an end that nobody asked for. If the process is
   * killed, both flags are unset and the event goes out; after close() or the closing of the
   * window it does not.
   */
  #ended(reason: string) {
    this.#pages.endAll();
    if (!this.#closing && !this.#windowClosed) this.emit('lost', { reason });
  }
}

const BROWSER_MISSING =
  'Dovra needs Chromium, Google Chrome or Microsoft Edge. Install one of them, or name its program in the setting DOVRA_BROWSER_PATH.';

/**
 * Decides whether the browser runs headless. On Linux one of the two variables must be set and not
 * empty; elsewhere a display is assumed. Only the exact value "1" forces headless, so "true"
 * changes nothing.
 */
function hasDisplay(env: NodeJS.ProcessEnv): boolean {
  if (env.DOVRA_HEADLESS === '1') return false;
  return process.platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY);
}

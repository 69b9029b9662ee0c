import { setTimeout as sleep } from 'node:timers/promises';
import { z } from 'zod';
import { Emitter } from '../events.ts';
import {
  PlatformError,
  type HiddenPage,
  type NetworkObserver,
  type PageGuard,
  type PageKind,
  type PageScript,
  type Release,
} from '../platform.ts';
import type { Scope } from './client/link-protocol.ts';
import type { ProtocolSession } from './connection.ts';
import type { Host } from './host.ts';
import { Navigation, type InnerPageEvents } from './navigation.ts';
import { NetworkObservation } from './network-observation.ts';
import { PageMessages, type PageMessageHandlers } from './page-messages.ts';
import { browserKeys, joinPageScripts } from './page-script.ts';
import type { ChromiumPartition } from './partition.ts';

/** The isolated world in which the shell's scripts run. */
const WORLD = 'dovra';
const names = { binding: 'dovraLink', receiver: 'dovraLinkEnd' };

/** A press counts for as long as in a browser. */
const PRESS_LASTS_MS = 5_000;
/** How long the page's word of a press may take to get here. */
const PRESS_TRAVELS_MS = 300;

const editRequest = z.object({
  x: z.number(),
  y: z.number(),
  commands: z.array(z.enum(['cut', 'copy', 'paste'])),
});

export interface PageOptions {
  id: string;
  kind: PageKind;
  targetId: string;
  session: ProtocolSession;
  host: Host;
  partition: ChromiumPartition | null;
  guard: PageGuard;
  withoutMedia?: boolean;
  scripts: readonly (PageScript & { scope: Scope })[];
  /** The size of a page that no window gives one. */
  viewport: { width: number; height: number } | null;
  messages: PageMessageHandlers;
  openLink: (url: string) => void;
}

export class ChromiumPage extends Emitter<InnerPageEvents> implements HiddenPage {
  readonly id: string;
  readonly kind: PageKind;
  readonly partition: ChromiumPartition | null;
  readonly session: ProtocolSession;
  readonly targetId: string;
  alive = true;
  title = '';
  readonly #navigation: Navigation;
  readonly #network: NetworkObservation;
  readonly #messages: PageMessages;
  /** When the user last pressed a key or a mouse button in the page, until that has been made use of. */
  #pressedAt = -Infinity;
  #clickedAt = -Infinity;
  /** How often the page was loaded anew, other than by itself. */
  reloads = 0;

  constructor(private readonly options: PageOptions) {
    super();
    const { session, targetId, partition } = options;
    this.id = options.id;
    this.kind = options.kind;
    this.partition = partition;
    this.session = session;
    this.targetId = targetId;
    this.#navigation = new Navigation(session, targetId, options.guard, this, options.openLink);
    this.#network = new NetworkObservation(session, {
      requestHeaders: (request) => partition?.sawRequest(request),
      cookiesSet: () => partition?.sawCookies(),
    });
    this.#messages = new PageMessages(session, names, this.#world, targetId, this, options.messages);
    session.on('Inspector.targetCrashed', () => this.emit('crashed', { reason: 'crashed' }));
    // "Back" must not lead to the blank page in which the scripts were put in place.
    const release = this.on('ready', ({ url }) => {
      if (url.startsWith('about:blank')) return;
      release();
      session.send('Page.resetNavigationHistory').catch(() => undefined);
    });
  }

  get guard() {
    return this.options.guard;
  }

  /** The window's script gives the page an object, so it runs in the page's own world. */
  get #world() {
    return this.kind === 'window' ? null : WORLD;
  }

  /** Everything is in place before the page opens its first address. */
  async start(): Promise<void> {
    const { session, options } = this;
    const { scripts, viewport } = options;
    const world = this.#world;
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      this.#network.start(),
      this.#navigation.start({ withoutMedia: options.withoutMedia }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: browserKeys,
        worldName: `${WORLD}-keys`,
      }),
      // The window's own page hears the truth about its focus, and shows less while nobody looks. Others work on.
      // Where it paints nothing or only a veil, the embedded pages below it are seen.
      this.kind === 'window'
        ? session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r: 0, g: 0, b: 0, a: 0 } })
        : session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
      viewport &&
        session.send('Emulation.setDeviceMetricsOverride', {
          ...viewport,
          deviceScaleFactor: 0,
          mobile: false,
        }),
      ...(scripts.length
        ? [
            session.send('Runtime.addBinding', {
              name: names.binding,
              ...(world && { executionContextName: world }),
            }),
            session.send('Page.addScriptToEvaluateOnNewDocument', {
              source: joinPageScripts(names, scripts),
              // A pop-up has set off before the platform could get hold of it.
              runImmediately: this.kind === 'popup',
              ...(world && { worldName: world }),
            }),
          ]
        : []),
    ]);
    if (this.kind === 'popup') await this.#navigation.adopt();
  }

  /** The platform's own script in the page has noticed something. */
  noticed(what: string, detail: unknown): void {
    if (what === 'cookies-changed') this.partition?.sawCookies();
    // The shell's own clicks are none of the user's.
    if (what === 'pressed' && performance.now() - this.#clickedAt > PRESS_TRAVELS_MS)
      this.#pressedAt = performance.now();
    if (what === 'title' && typeof detail === 'string') {
      this.title = detail;
      this.emit('titled', { title: detail });
    }
  }

  /** Whether the user has just pressed something in the page. One press is good for one thing. */
  async takePress(): Promise<boolean> {
    const isPressed = () => performance.now() - this.#pressedAt < PRESS_LASTS_MS;
    if (!isPressed()) await sleep(PRESS_TRAVELS_MS);
    const pressed = isPressed();
    this.#pressedAt = -Infinity;
    return pressed;
  }

  /** The user has clicked with the right button where text can be cut, copied or pasted. */
  async offerEditing(request: unknown): Promise<void> {
    const { success, data } = editRequest.safeParse(request);
    if (!success || this.kind === 'hidden') return;
    try {
      const command = await this.options.host.call('showEditMenu', this.id, data);
      await this.focus();
      if (command) {
        await this.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
      }
    } catch {
      // The page may go while its menu is open.
    }
  }

  get url() {
    return this.#navigation.url;
  }

  send(channel: string, payload?: unknown): Release {
    return this.sendTo('shell', channel, payload);
  }

  sendTo(scope: Scope, channel: string, payload: unknown): Release {
    return this.alive ? this.#messages.send(scope, channel, payload) : () => undefined;
  }

  async run<Value = unknown>(script: string): Promise<Value> {
    const { result, exceptionDetails } = await this.session.send('Runtime.evaluate', {
      expression: script,
      awaitPromise: true,
      returnByValue: true,
      // Another site's page could use it to fill the clipboard.
      userGesture: this.kind === 'window',
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as Value;
  }

  load(url: string, { timeoutMs }: { timeoutMs?: number } = {}): Promise<void> {
    return this.#navigation.load(url, timeoutMs);
  }

  async stop(): Promise<void> {
    await this.session.send('Page.stopLoading');
  }

  async reload(): Promise<void> {
    this.reloads++;
    // The protocol's own command would reload the host document, and every page with it.
    await this.options.host.call('reload', this.id);
  }

  async goBack(): Promise<void> {
    await this.options.host.call('goBack', this.id);
  }

  async focus(): Promise<void> {
    if (!this.alive) throw new PlatformError('GONE', 'The page has gone');
    // A hidden page always believes that it has the keyboard. The real one stays with the user.
    if (this.kind !== 'hidden') await this.options.host.call('focusFrame', this.id);
  }

  async click(x: number, y: number): Promise<void> {
    const at = { x, y, button: 'left', clickCount: 1 } as const;
    this.#clickedAt = performance.now();
    await this.session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y });
    await this.session.send('Input.dispatchMouseEvent', { ...at, type: 'mousePressed' });
    await this.session.send('Input.dispatchMouseEvent', { ...at, type: 'mouseReleased' });
    this.#clickedAt = performance.now();
  }

  observeNetwork(observer: NetworkObserver): Release {
    return this.#network.add(observer);
  }

  async capture(): Promise<Uint8Array> {
    return capture(this.session);
  }

  async close(): Promise<void> {
    if (!this.alive) return;
    this.ended();
    if (this.kind === 'popup') this.options.host.tell('closePopup', this.id);
    else await this.options.host.call('removeFrame', this.id).catch(() => undefined);
  }

  /** The page has gone, whoever closed it. */
  ended(): void {
    if (!this.alive) return;
    this.alive = false;
    this.emit('closed', {});
  }
}

export async function capture(session: ProtocolSession): Promise<Uint8Array> {
  const { data } = await session.send('Page.captureScreenshot', { format: 'png' });
  return Buffer.from(data, 'base64');
}

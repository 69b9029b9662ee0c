/** The system's window around the host document: its size and state, and whether it may close. */
import { setTimeout as sleep } from 'node:timers/promises';
import { Emitter } from '../events.ts';
import type { Bounds, WindowState } from '../platform.ts';
import type { Connection } from './connection.ts';
import type { Host } from './host.ts';

const CALM_MS = 300;

type EngineState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export interface WindowFrameEvents {
  'state-changed': WindowState;
  maximized: object;
  closed: object;
  /** The user asks for a fresh page, as with F5. */
  reload: object;
}

export class WindowFrame extends Emitter<WindowFrameEvents> {
  state: WindowState = { fullscreen: false, minimized: false, visible: true };
  open = true;
  /** The title bar included. */
  leastSize = { width: 0, height: 0 };
  /** Asked before the window closes. */
  mayClose: () => boolean = () => true;
  #engineState: EngineState = 'normal';
  /** The state to come back to from a minimised window. */
  #restored: EngineState = 'normal';
  #reloading = false;
  /** On its way to another state the window passes through some that nobody has asked for. */
  #changing = false;
  #growing: NodeJS.Timeout | undefined;

  constructor(
    private readonly host: Host,
    private readonly connection: Connection,
    private readonly targetId: string,
  ) {
    super();
    const { session } = host;
    host.on('resized', () => {
      void this.refresh();
      this.#keepLeastSize();
    });
    host.on('toggle-maximized', () => {
      void this.setState(this.#engineState === 'maximized' ? 'normal' : 'maximized').catch(() => undefined);
    });
    session.on('Page.frameStartedNavigating', ({ navigationType }) => {
      this.#reloading = navigationType.startsWith('reload');
    });
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      // The window may go before it is out of sight.
      if (type === 'beforeunload') void this.#leaving().catch(() => undefined);
    });
    connection.browser.on('Target.targetDestroyed', ({ targetId }) => {
      if (targetId === this.targetId) this.ended();
    });
  }

  /** Reads the window's state anew; it changes by the user's hand as well. */
  async refresh(): Promise<void> {
    const bounds = await this.#bounds().catch(() => null);
    if (!bounds || this.#changing) return;
    const state = bounds.windowState ?? 'normal';
    const maximized = state === 'maximized' && this.#restored !== 'maximized';
    if (state !== 'minimized') this.#restored = state;
    this.#engineState = state;
    const minimized = state === 'minimized';
    this.#change({
      fullscreen: this.#restored === 'fullscreen',
      minimized,
      visible: this.state.visible || !minimized,
    });
    if (maximized) this.emit('maximized', {});
  }

  async show(): Promise<void> {
    await this.refresh();
    if (this.#engineState === 'minimized') await this.setState(this.#restored);
    this.#change({ visible: true });
    await this.host.session.send('Page.bringToFront');
  }

  async setState(state: EngineState): Promise<void> {
    this.#changing = true;
    try {
      // The engine goes from one special state to another only by way of the normal one.
      if (this.#engineState !== 'normal' && state !== 'normal') await this.#set({ windowState: 'normal' });
      await this.#set({ windowState: state });
      for (let tries = 0; tries < 50 && (await this.#bounds()).windowState !== state; tries++)
        await sleep(20);
    } finally {
      this.#changing = false;
    }
    await this.refresh();
  }

  async setBounds(bounds: Bounds): Promise<void> {
    await this.refresh();
    if (this.#engineState !== 'normal') await this.setState('normal');
    await this.#set(bounds);
  }

  /** As if the user did. */
  async close(): Promise<void> {
    await this.host.session.send('Page.close').catch(() => undefined);
  }

  ended(): void {
    if (!this.open) return;
    this.open = false;
    this.emit('closed', {});
  }

  /** The host document is about to go, and would take every page along. */
  async #leaving() {
    const reload = this.#reloading;
    this.#reloading = false;
    const accept = !reload && this.mayClose();
    await this.host.session.send('Page.handleJavaScriptDialog', { accept }).catch(() => undefined);
    if (reload) this.emit('reload', {});
    else if (!accept) await this.#hide();
  }

  /** A browser window can't be hidden, so a closed window that is kept is minimised. */
  async #hide() {
    await this.setState('minimized');
    this.#change({ visible: false });
  }

  /** A browser window has no least size, so one that the user has made too small grows when the hand rests. */
  #keepLeastSize() {
    clearTimeout(this.#growing);
    this.#growing = setTimeout(() => void this.#grow().catch(() => undefined), CALM_MS).unref();
  }

  async #grow() {
    const { windowState = 'normal', left = 0, top = 0, width = 0, height = 0 } = await this.#bounds();
    const area = await this.host.call('workArea');
    const least = {
      width: Math.min(this.leastSize.width, area.width),
      height: Math.min(this.leastSize.height, area.height),
    };
    if (windowState !== 'normal' || (width >= least.width && height >= least.height)) return;
    const size = { width: Math.max(width, least.width), height: Math.max(height, least.height) };
    await this.#set({
      left: Math.max(area.left, Math.min(left, area.left + area.width - size.width)),
      top: Math.max(area.top, Math.min(top, area.top + area.height - size.height)),
      ...size,
    });
  }

  #change(change: Partial<WindowState>) {
    const state = { ...this.state, ...change };
    const keys = Object.keys(state) as (keyof WindowState)[];
    if (keys.every((key) => state[key] === this.state[key])) return;
    this.state = state;
    this.emit('state-changed', state);
  }

  async #bounds() {
    return (await this.connection.browser.send('Browser.getWindowForTarget', { targetId: this.targetId }))
      .bounds;
  }

  async #set(bounds: Bounds | { windowState: EngineState }) {
    const { browser } = this.connection;
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId: this.targetId });
    await browser.send('Browser.setWindowBounds', { windowId, bounds });
  }
}

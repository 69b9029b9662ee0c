/*
 * Builds the app window from two halves: a frame, which holds size, state and closing, and a page,
 * which shows the app. `open` sets the look, permissions and size first, then opens the page, and
 * only then joins both in a `ChromiumWindow`. From there the frame's events are passed on as the
 * window's own, and many methods just hand their work to the frame. Messages from the page come
 * back through `hear`, which settles a few itself and leaves the rest to the embedded pages.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { RELOAD_ASKED } from '../../../shared/reload.ts';
import { Emitter } from '../events.ts';
import type { AppWindow, Bounds, WindowEvents, WindowOptions, WindowState } from '../platform.ts';
import appPage from './client/app-page.ts?script';
import type { Connection } from './connection.ts';
import { EmbeddedPages } from './embedded-pages.ts';
import type { Frames } from './frames.ts';
import type { Host } from './host.ts';
import { capture, type ChromiumPage } from './page.ts';
import type { InnerMessage, Pages } from './pages.ts';
import type { ChromiumPartition } from './partition.ts';
import type { WindowFrame } from './window-frame.ts';

/**
 * How long the page has to say that it handles a reload; silence beyond that counts as a no.
 */
const ANSWER_MS = 1_000;

/** What the app page may use without asking: the clipboard and notices. */
const PERMISSIONS = ['clipboardReadWrite', 'clipboardSanitizedWrite', 'notifications'] as const;

export interface WindowSurroundings {
  frame: WindowFrame;
  frames: Frames;
  pages: Pages;
  connection: Connection;
  hostOrigin: string;
  partition: (name: string) => ChromiumPartition;
}

export class ChromiumWindow extends Emitter<WindowEvents> implements AppWindow {
  private constructor(
    readonly page: ChromiumPage,
    private readonly frame: WindowFrame,
    readonly host: Host,
    private readonly pages: Pages,
  ) {
    super();
    frame.on('state-changed', (state) => this.emit('state-changed', state));
    frame.on('maximized', () => this.emit('maximized', {}));
    frame.on('closed', () => this.emit('closed', {}));
    const reload = () => void page.reload().catch(() => undefined);
    frame.on('reload', () => {
      // It may have a question, which an embedded page with the keyboard would keep from being answered.
      void asksItself(page).then((asks) => (asks ? page.focus().catch(() => undefined) : reload()));
    });
    // The window would stay grey. A page that crashes again and again gets a pause in between.
    page.on('crashed', () => void setTimeout(reload, 1_000).unref());
  }

  /**
   * Resolves once the page exists and has been given the keyboard, not once the address has
   * loaded. The load is started last and runs on, so a returned window may still be blank.
   */
  static async open(options: WindowOptions, surroundings: WindowSurroundings): Promise<ChromiumWindow> {
    const { frame, frames, pages, connection, hostOrigin, partition } = surroundings;
    const { title, url, width, height, minWidth, minHeight, backgroundColor, fullscreen } = options;
    const { origin } = new URL(url);

    await frames.host.call('setLook', { title, backgroundColor });
    frame.leastSize = { width: minWidth, height: minHeight };
    await connection.browser.send('Browser.grantPermissions', { origin, permissions: [...PERMISSIONS] });
    if (fullscreen) await frame.setState('fullscreen');
    else await frame.setBounds(centred(await frames.host.call('workArea'), { width, height }));

    // `window` is declared further down, because it needs the page and the page needs `hear`.
    // These callbacks may only run after that declaration; naming `window` any earlier throws.
    const embedded = new EmbeddedPages(frames, pages, partition, options, (page) => {
      window.emit('page-embedded', { page });
    });
    const hear = (page: ChromiumPage, message: InnerMessage) => {
      // Only the app's own page has a say over the window and its embedded pages.
      if (message.sender.origin !== origin) throw new Error(`${message.sender.origin} is not the app`);
      if (message.channel === 'connect-layout') return frames.host.call('connectLayout', origin);
      if (message.channel === 'window-changed') return frame.refresh();
      if (message.channel === 'window-focused') return window.emit('focused', {});
      return embedded.answer(page, message);
    };
    const page = await pages.open(frames, {
      kind: 'window',
      partition: null,
      width,
      height,
      guard: options.guard,
      ...(options.script && { script: options.script }),
      inner: [{ source: appPage, data: { hostOrigin } }],
      hear,
    });
    const window = new ChromiumWindow(page, frame, frames.host, pages);
    frame.mayClose = () => options.mayClose();
    // A new document replaces the one that asked for the embedded pages, so they are dropped. A
    // change of address within the page keeps the document, and them.
    page.on('navigated', ({ withinPage }) => {
      if (!withinPage) embedded.clear();
    });
    await page.focus();
    // The page tells of a failure itself, and the user can load it again.
    page
      .load(url)
      .catch((error: Error) => console.warn(`[dovra] The app page did not load: ${error.message}`));
    return window;
  }

  get open(): boolean {
    return this.frame.open;
  }

  get state(): WindowState {
    return this.frame.state;
  }

  embeddedPages(): readonly ChromiumPage[] {
    return this.pages.all().filter((page) => page.kind === 'embedded');
  }

  focus(): Promise<void> {
    return this.frame.show();
  }

  minimize(): Promise<void> {
    return this.frame.setState('minimized');
  }

  /**
   * Leaving full screen asks for `normal`, whatever the state was before.
   */
  setFullscreen(fullscreen: boolean): Promise<void> {
    return this.frame.setState(fullscreen ? 'fullscreen' : 'normal');
  }

  setBounds(bounds: Bounds): Promise<void> {
    return this.frame.setBounds(bounds);
  }

  workArea(): Promise<Bounds> {
    return this.host.call('workArea');
  }

  close(): Promise<void> {
    return this.frame.close();
  }

  capture(): Promise<Uint8Array> {
    return capture(this.host.session);
  }
}

/** Whether the page sees to a reload itself. One that hangs doesn't. */
function asksItself(page: ChromiumPage): Promise<boolean> {
  // `dispatchEvent` gives false only when a listener called `preventDefault`. Negated, that is
  // true when the page takes the reload on, and false when nobody listens.
  const ask = `!dispatchEvent(new Event('${RELOAD_ASKED}', { cancelable: true }))`;
  // A script that fails also counts as a no. The timer is unreferenced, so it can't keep the
  // process alive.
  return Promise.race([page.run<boolean>(ask).catch(() => false), sleep(ANSWER_MS, false, { ref: false })]);
}

/** A box of that size in the middle of an area, and no larger than it. */
function centred(area: Bounds, size: { width: number; height: number }): Bounds {
  // For 1280 × 800 in an area of 1920 × 1040 at left 0 and top 40, this gives left 320 and top
  // 160. A width of 2500 is cut to 1920, which leaves left at 0.
  const width = Math.min(size.width, area.width);
  const height = Math.min(size.height, area.height);
  return {
    left: area.left + Math.round((area.width - width) / 2),
    top: area.top + Math.round((area.height - height) / 2),
    width,
    height,
  };
}

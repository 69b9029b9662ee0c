/**
 * Notices of the system. The browser writes the name of the site on each, and that of the host document is a riddle: so
 * they come from a page that nobody sees, on a site with the app's name.
 */
import { randomUUID } from 'node:crypto';
import type { Notice, Release } from '../platform.ts';
import type { Connection, ProtocolSession } from './connection.ts';

type NoticeEvent = { id: string; what: 'show' | 'click' | 'close' | 'error' };

export class NoticePage {
  readonly #notices = new Map<string, Notice>();
  #session: Promise<ProtocolSession> | null = null;

  constructor(
    private readonly connection: () => Connection,
    private readonly origin: string,
  ) {}

  show(notice: Notice): Release {
    const id = randomUUID();
    const { title, body, silent = false } = notice;
    this.#notices.set(id, notice);
    this.#run(`notices.show(${JSON.stringify({ id, title, body, silent })})`).catch((error: Error) => {
      this.#notices.delete(id);
      notice.onError?.(error);
    });
    return () => {
      if (this.#notices.has(id)) this.#run(`notices.close('${id}')`).catch(() => undefined);
    };
  }

  async #run(expression: string, isAgain = false): Promise<void> {
    this.#session ??= this.#open();
    try {
      const session = await this.#session;
      const { exceptionDetails } = await session.send('Runtime.evaluate', { expression });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    } catch (error) {
      // The page may have ended since the last notice.
      this.#session = null;
      if (isAgain) throw error;
      await this.#run(expression, true);
    }
  }

  async #open(): Promise<ProtocolSession> {
    const connection = this.connection();
    const { browser } = connection;
    await browser.send('Browser.grantPermissions', { origin: this.origin, permissions: ['notifications'] });
    const url = `${this.origin}/`;
    const { targetId } = await browser.send('Target.createTarget', { url, hidden: true, background: true });
    const session = await connection.attach(targetId);
    session.on('Runtime.bindingCalled', ({ payload }) => this.#hear(JSON.parse(payload) as NoticeEvent));
    const loaded = session.next('Page.loadEventFired', () => true, LOAD_TIMEOUT_MS);
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: 'tellNotice' }),
    ]);
    const { result } = await session.send('Runtime.evaluate', { expression: IS_LOADED });
    if (result.value === true) loaded.catch(() => undefined);
    else await loaded;
    await session.send('Runtime.evaluate', { expression: SCRIPT });
    return session;
  }

  #hear({ id, what }: NoticeEvent) {
    const notice = this.#notices.get(id);
    if (what === 'close' || what === 'error') this.#notices.delete(id);
    if (what === 'show') notice?.onShow?.();
    if (what === 'click') notice?.onClick?.();
    if (what === 'close') notice?.onClose?.();
    if (what === 'error') notice?.onError?.(new Error('The system refused the notice'));
  }
}

const LOAD_TIMEOUT_MS = 20_000;
const IS_LOADED = `location.protocol === 'http:' && document.readyState === 'complete'`;

/** Runs in the page. */
const SCRIPT = `globalThis.notices = {
  shown: new Map(),
  show({ id, title, body, silent }) {
    const notice = new Notification(title, { body, silent, tag: id, icon: '/icon.png' });
    this.shown.set(id, notice);
    for (const what of ['show', 'click', 'close', 'error']) {
      notice.addEventListener(what, () => {
        if (what === 'close' || what === 'error') this.shown.delete(id);
        tellNotice(JSON.stringify({ id, what }));
        if (what === 'click') notice.close();
      });
    }
  },
  close(id) {
    this.shown.get(id)?.close();
  },
}; 0`;

import type { Desktop, MessageBox, Notice, Release } from '../platform.ts';
import { registerLinkScheme } from '../system/link-scheme.ts';
import { setOpenAtLogin } from '../system/login-item.ts';
import { showSystemMessageBox } from '../system/message-box.ts';
import { openWithSystem } from '../system/programs.ts';
import { preventSleep } from '../system/sleep-blocker.ts';
import type { Host } from './host.ts';
import type { NoticePage } from './notice-page.ts';

/** Boxes come from the window's document, notices from a page of their own, and everything else from the system's own programs. */
export class ChromiumDesktop implements Desktop {
  #hasWindow = false;

  constructor(
    private readonly appName: string,
    private readonly host: () => Promise<Host>,
    private readonly notices: Pick<NoticePage, 'show'>,
    /** Without one nobody could see a notice or answer a box. */
    private readonly hasDisplay: () => boolean,
  ) {}

  get supportsNotices() {
    return this.hasDisplay();
  }

  /** There is a window from now on. */
  windowOpened() {
    this.#hasWindow = true;
  }

  showNotice(notice: Notice): Release {
    return this.notices.show(notice);
  }

  openLink(url: string): void {
    if (URL.canParse(url) && new URL(url).protocol === 'https:') openWithSystem(url);
  }

  openFolder(path: string): void {
    openWithSystem(path);
  }

  async showMessageBox(box: MessageBox): Promise<number> {
    // Whoever started the app in a terminal reads it there too.
    if (!this.#hasWindow || !this.hasDisplay()) {
      console.error([box.title, box.message, box.detail].filter(Boolean).join('\n'));
    }
    if (this.hasDisplay()) {
      // A window of its own would take long to open, if it ever did.
      const ways = [() => this.#showInWindow(box), () => showSystemMessageBox(box)];
      for (const show of this.#hasWindow ? ways : ways.reverse()) {
        const answer = await show();
        // What was only to be told went with the window.
        if (answer !== null || box.kind === 'info') return answer ?? box.cancel;
      }
    }
    return box.cancel;
  }

  async #showInWindow(box: MessageBox): Promise<number | null> {
    try {
      return await (await this.host()).call('showMessageBox', box);
    } catch (error) {
      console.warn(`[dovra] There is no window for a message: ${(error as Error).message}`);
      return null;
    }
  }

  preventSleep = preventSleep;

  setOpenAtLogin(open: boolean, { hidden = false }: { hidden?: boolean } = {}): Promise<void> {
    return setOpenAtLogin(this.appName, open, hidden);
  }

  registerLinkScheme(scheme: string): Promise<void> {
    return registerLinkScheme(scheme, this.appName);
  }
}

/*
 * Builds an element class that stands for a page living outside the element's own document.
 * Connecting gives the element a fresh id, under which the layout follows it and the host embeds
 * the page; commands then carry that id until the element is really removed. News comes back
 * through `hear`, which updates the stored address or title before dispatching the event, so
 * listeners read current values.
 */
import type { EmbeddedPageElement } from '../../../../shared/embedded-page.ts';
import type { PageHost } from '../../../../shared/page-host.ts';
import type { PageCommand, PageNews } from './element-protocol.ts';
import type { LayoutFollower } from './layout-follower.ts';

/** The class of `<dovra-page>`, which speaks to the platform through `host` and is placed by `layout`. */
export function embeddedPageElement(host: PageHost, layout: LayoutFollower) {
  return class extends HTMLElement implements EmbeddedPageElement {
    #id: string | null = null;
    #url = '';
    #title = '';

    get url() {
      return this.#url;
    }

    get pageTitle() {
      return this.#title;
    }

    connectedCallback() {
      // An id still in place means the element was only moved, so its page is kept and not
      // embedded a second time.
      if (this.#id) return;
      const id = (this.#id = crypto.randomUUID());
      this.#url = this.getAttribute('src') ?? '';
      layout.add(id, this);
      const request = { id, url: this.#url, partition: this.getAttribute('partition') ?? '' };
      void host.request('embed', request).then((admitted) => {
        // The answer may come after the element was removed and connected again. Comparing ids
        // keeps a late refusal from clearing the address of the newer page.
        if (!admitted && this.#id === id) this.#url = '';
      });
    }

    disconnectedCallback() {
      // An element that is only moved is connected again before this turn of the event loop ends.
      queueMicrotask(() => {
        if (this.isConnected || !this.#id) return;
        // Must come before the id is cleared, because `#command` sends nothing without one.
        this.#command({ type: 'remove' });
        layout.remove(this.#id);
        this.#id = null;
      });
    }

    send(channel: string, payload?: unknown) {
      this.#command({ type: 'send', channel, payload });
    }

    run(script: string): Promise<unknown> {
      if (!this.#id) return Promise.reject(new Error('The page is not in the document'));
      return host.request('run', { id: this.#id, script });
    }

    load(url: string) {
      this.#command({ type: 'load', url });
    }

    reload() {
      this.#command({ type: 'reload' });
    }

    goBack() {
      this.#command({ type: 'go-back' });
    }

    focusPage() {
      this.#command({ type: 'focus' });
    }

    override focus() {
      this.focusPage();
    }

    /** The platform tells something of the page. */
    hear({ name, detail }: PageNews) {
      if (name === 'page-navigate') this.#url = detail.url;
      if (name === 'page-title') this.#title = detail.title;
      this.dispatchEvent(new CustomEvent(name, { detail }));
    }

    #command(command: PageCommand) {
      // Commands to an element without a page are dropped silently; `run` rejects instead, as its
      // caller waits for a result.
      if (this.#id) host.send('command', { id: this.#id, ...command });
    }
  };
}

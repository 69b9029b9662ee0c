/** What all parts of an open page share: the newest state from the server, the address, and who wants to know. */
import type { PageState } from '../page-state.ts';

/** One part of the page. It lives until the address leads elsewhere. */
export interface View {
  element: HTMLElement;
  /** The state has changed. */
  update?: () => void;
  /** A new address that this view can show itself. False when it can't. */
  move?: (path: string) => boolean;
}

const embedded = document.querySelector('script[type="application/json"]')!;

export const site = {
  state: JSON.parse(embedded.textContent) as PageState,
  go(path: string): void {
    history.pushState(null, '', path);
    dispatchEvent(new PopStateEvent('popstate'));
  },
};

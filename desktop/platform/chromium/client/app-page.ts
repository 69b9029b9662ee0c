/**
 * Runs in the app page ahead of its own scripts: defines the element of an embedded page, and keeps the pages where
 * their elements are.
 */
import { EMBEDDED_PAGE_TAG } from '../../../../shared/embedded-page.ts';
import type { PageHost } from '../../../../shared/page-host.ts';
import type { PageNews } from './element-protocol.ts';
import { embeddedPageElement } from './embedded-page-element.ts';
import { LAYOUT_PORT, type LayoutNews } from './host-protocol.ts';
import { LayoutFollower } from './layout-follower.ts';

declare const pageHost: PageHost;

const { hostOrigin } = pageHost.data as { hostOrigin: string };

const port = new Promise<MessagePort>((resolve) => {
  addEventListener(
    'message',
    function receive(event) {
      if (event.origin !== hostOrigin || event.data !== LAYOUT_PORT || !event.ports[0]) return;
      event.stopImmediatePropagation();
      removeEventListener('message', receive, true);
      resolve(event.ports[0]);
    },
    true,
  );
});

const layout = new LayoutFollower((news) => void port.then((open) => open.postMessage(news)));
const Element = embeddedPageElement(pageHost, layout);
customElements.define(EMBEDDED_PAGE_TAG, Element);

// The page below gets the press itself, so here the element stands in: an open menu then closes as for any press outside.
void port.then((open) => {
  open.onmessage = ({ data }: MessageEvent<LayoutNews>) => {
    const element = layout.element(data.focused);
    for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup']) {
      const press = { bubbles: true, composed: true };
      element?.dispatchEvent(
        type.startsWith('pointer') ? new PointerEvent(type, press) : new MouseEvent(type, press),
      );
    }
  };
  addEventListener('blur', () => open.postMessage('blurred'));
});

pageHost.on('news', (news) => {
  const element = layout.element((news as PageNews).id);
  if (element instanceof Element) element.hear(news as PageNews);
});

const style = new CSSStyleSheet();
// Without weight, so that any rule of the page's own wins.
style.replaceSync(`:where(${EMBEDDED_PAGE_TAG}) { display: block; position: relative; }`);
document.adoptedStyleSheets = [style];
// At once: elements are measured while the document still arrives, and what comes after them may cover them.
layout.start();
document.addEventListener('visibilitychange', () => pageHost.send('window-changed'));
addEventListener('focus', () => pageHost.send('window-focused'));
pageHost.send('connect-layout');

/** Runs in every page but the window's own, and tells the platform what the engine doesn't. */
import type { PageHost } from '../../../../shared/page-host.ts';

declare const pageHost: PageHost;
/** Only pages with a secure origin have it. */
declare const cookieStore: EventTarget | undefined;

let told = '';
const look = () => {
  if (document.title === told) return;
  told = document.title;
  pageHost.send('title', told);
};
const start = () => {
  look();
  new MutationObserver(look).observe(document.head ?? document, {
    subtree: true,
    childList: true,
    characterData: true,
  });
};
if (document.readyState === 'loading') addEventListener('DOMContentLoaded', start);
else start();

// The guard sees what goes over the network. A link to another program, such as `tel:`, would only end in an error page.
navigation.addEventListener('navigate', (event) => {
  if (!/^(https?|blob|about):/.test(event.destination.url)) event.preventDefault();
});

// Cookies that the page's own scripts set; the engine tells of those that servers send. The store tells of changes only
// from a moment after it was asked to, so the page's start counts as one.
for (const started of ['DOMContentLoaded', 'load']) {
  addEventListener(started, () => pageHost.send('cookies-changed'));
}
if (typeof cookieStore !== 'undefined') {
  cookieStore.addEventListener('change', () => pageHost.send('cookies-changed'));
}

// A page that wants a new tab needs a press for it, and the platform can't see one by itself.
const tellPress = (event: Event) => {
  if (event.isTrusted) pageHost.send('pressed');
};
addEventListener('pointerdown', tellPress, { capture: true });
addEventListener('keydown', (event) => /^( |Enter)$/.test(event.key) && tellPress(event), { capture: true });

/** The site's page. One document serves all addresses, and moving between them reloads nothing. */
import type { PageState } from '../page-state.ts';
import { h } from './dom.ts';
import { earnings } from './earnings.ts';
import { header } from './header.ts';
import { messages } from './messages.ts';
import { home, login, notifications, profile, vault } from './plain-pages.ts';
import { type View, site } from './site.ts';
import { showToast } from './toast.ts';

/**
 * The first match wins, so the order counts: the last pattern fits every path and takes whatever
 * is left as a profile.
 */
const routes: [RegExp, (path: string) => View][] = [
  [/^\/login/, login],
  [/^\/(home)?$/, home],
  [/^\/messages/, messages],
  [/^\/notifications/, notifications],
  [/^\/creator\/earnings/, earnings],
  [/^\/creator\/vault/, vault],
  [/^\//, profile],
];

document.documentElement.lang = site.state.look.language;
Object.assign(document.body.style, {
  margin: '0',
  font: '14px/1.4 sans-serif',
  color: '#222',
  background: '#fff',
});

const top = header();
const main = h('main', { style: { position: 'fixed', top: '56px', left: '0', right: '0', bottom: '0' } });
document.body.append(top.element, main);
let view: View | null = null;

function show() {
  const path = location.pathname;
  // The login page is exempt, or it would be sent to itself.
  if (!site.state.user && !/^\/login/.test(path)) return site.go('/login');
  // A view that returns true has dealt with the new path itself and stays. The chats do this to
  // keep their list while another chat opens.
  if (view?.move?.(path)) return;
  view = routes.find(([pattern]) => pattern.test(path))![1](path);
  main.replaceChildren(view.element);
}

addEventListener('popstate', show);
document.addEventListener('click', (event) => {
  // The click often lands on a picture or text inside the link; the composed path finds the link
  // around it, even within a shadow root.
  const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
  // Links to other origins, and clicks that another listener has handled, are left to the browser.
  if (!link || event.defaultPrevented || link.origin !== location.origin) return;
  event.preventDefault();
  site.go(link.pathname);
});
if (site.state.look.asks !== 'page') void navigator.serviceWorker.register('/worker.js');
show();

// Each page follows the site on a host of its own, since a browser opens only a few connections to one.
const feed = new EventSource(`https://feed${Math.random().toString(36).slice(2)}.fansly.com/`, {
  withCredentials: true,
});
feed.addEventListener('message', ({ data }) => {
  const wasSignedIn = Boolean(site.state.user);
  // Each message brings the whole state, which must be in place before the header and the view
  // read it.
  site.state = JSON.parse(data) as PageState;
  top.update?.();
  // Signing in or out calls for another page. Any other change just updates the view, since
  // building it anew would lose what is typed in it.
  if (wasSignedIn !== Boolean(site.state.user)) show();
  else view?.update?.();
});
feed.addEventListener('toast', ({ data }) => showToast((JSON.parse(data) as { text: string }).text));
if (site.state.user) new WebSocket('wss://wsv3.fansly.com/');

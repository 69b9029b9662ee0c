/*
 * Draws the bar across the top from the shared `site.state`. The outer element is made once and
 * stays, while `update` replaces everything in it: at creation, and again whenever the caller has
 * put a new state in place. Without a user there is just the logo and a link to log in.
 */
import { api } from './api.ts';
import { dollars, h } from './dom.ts';
import { type View, site } from './site.ts';

/**
 * Changes nothing on the page itself; the badge and the button follow when a new state arrives and
 * `update` runs.
 */
const markAsRead = () => void api('/messaging/groups/read', {});

export function header(): View {
  const element = h('header', {
    style: {
      position: 'fixed',
      top: '0',
      left: '0',
      right: '0',
      height: '56px',
      display: 'flex',
      alignItems: 'center',
      gap: '18px',
      padding: '0 16px',
      borderBottom: '1px solid #ddd',
      whiteSpace: 'nowrap',
    },
  });
  const badge = (count: number) =>
    h(
      'span',
      {
        style: {
          display: 'inline-block',
          minWidth: '18px',
          height: '18px',
          borderRadius: '9px',
          background: 'rgb(230, 30, 90)',
          color: '#fff',
          textAlign: 'center',
          fontSize: '11px',
        },
      },
      String(count),
    );
  const update = () => {
    const { user } = site.state;
    const logo = h('a', { href: '/home', style: { fontWeight: 'bold' } }, 'Fansly');
    element.replaceChildren(logo);
    // Ends here because all further items need a user.
    if (!user) return element.append(h('a', { href: '/login' }, 'Log in'));
    const items = [
      h('a', { href: '/messages' }, 'Messages', user.unread > 0 && badge(user.unread)),
      h('a', { href: '/notifications' }, 'Notifications'),
      h('a', { href: '/creator/earnings/statistics' }, 'Earnings'),
      h('a', { href: '/creator/vault' }, 'Vault'),
      user.unread > 0 &&
        h('button', { type: 'button', on: { click: markAsRead } }, `Mark as read (${user.unread})`),
      user.onlineFans.length > 0 && h('span', {}, `Online fans (${user.onlineFans.length})`),
      h('span', { style: { marginLeft: 'auto' } }, `#${user.rank}`),
      h('span', {}, dollars(user.balanceCents)),
      h('a', { href: `/${user.username}` }, `@${user.username}`),
    ];
    // Items that do not apply are `false`, which `append` would print as the word "false".
    element.append(...items.filter((item) => item !== false));
  };
  update();
  return { element, update };
}

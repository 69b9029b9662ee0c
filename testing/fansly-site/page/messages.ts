/** The chats: the list on the left, the open one on the right. */
import { api } from './api.ts';
import { chat } from './chat.ts';
import { h } from './dom.ts';
import { type View, site } from './site.ts';

export interface Group {
  groupId: string;
  partnerAccountId: string;
  unreadCount: number;
}

interface Groups {
  data: Group[];
  aggregationData: {
    accounts: { id: string; username: string; displayName: string; avatar: { url: string } }[];
    groups: { id: string; lastMessage: { content: string } | null }[];
  };
}

export type Partner = Groups['aggregationData']['accounts'][number];

/**
 * Keeps one row per chat and at most one open chat. `load` fills both `partners` and the list, and
 * `showChat` depends on `partners`, so a chat can open only after the answer that names its
 * partner.
 */
export function messages(): View {
  const rows = new Map<string, HTMLAnchorElement>();
  const list = h('div', { style: { flex: '1', overflow: 'auto' } });
  const search = h('input', {
    placeholder: 'Search conversations',
    style: { margin: '12px', height: '24px' },
  });
  const aside = h(
    'div',
    { style: { width: '34%', display: 'flex', flexDirection: 'column', borderRight: '1px solid #ddd' } },
    search,
    list,
  );
  const pane = h('div', { style: { flex: '1', position: 'relative' } });
  const element = h('section', { style: { display: 'flex', height: '100%' } }, aside, pane);
  const partners = new Map<string, Partner>();
  let open: { groupId: string; view: View } | null = null;

  function showChat(groupId: string | undefined) {
    // Building the open chat again would throw away its typed text and staged media.
    if (open?.groupId === groupId) return;
    const partner = groupId && partners.get(groupId);
    open = partner ? { groupId, view: chat(groupId, partner) } : null;
    pane.replaceChildren(...(open ? [open.view.element] : []));
  }

  // `/messages/123` gives `123`; `/messages` gives undefined, which empties the pane.
  const opened = () => /^\/messages\/(\d+)/.exec(location.pathname)?.[1];

  // Offset 0 refreshes the top of the list, and a higher one adds further chats at its end.
  async function load(offset = 0) {
    const { data, aggregationData } = await api<Groups>(`/messaging/groups?limit=100&offset=${offset}`);
    const accounts = new Map(aggregationData.accounts.map((account) => [account.id, account]));
    const latest = new Map(aggregationData.groups.map(({ id, lastMessage }) => [id, lastMessage]));
    for (const group of data) partners.set(group.groupId, accounts.get(group.partnerAccountId)!);
    const read = data.map((group) => {
      // Known rows are used again and just get their new last line.
      const row = rows.get(group.groupId) ?? conversation(group, partners.get(group.groupId)!);
      rows.set(group.groupId, row);
      // `||` covers both a chat without a last message and a message without text.
      row.querySelector('p')!.textContent = latest.get(group.groupId)?.content || 'Media';
      return row;
    });
    // Rows that this answer does not name are kept. If the list is A, B, C and a refresh answers
    // C, A, the new order is C, A, B; with an offset, the kept rows come first.
    const others = [...list.children].filter((row) => !read.includes(row as HTMLAnchorElement));
    const wanted = offset ? [...others, ...read] : [...read, ...others];
    // The list is touched only if its order differs, so a refresh without news leaves the elements
    // in place.
    if (wanted.some((row, index) => list.children[index] !== row)) list.replaceChildren(...wanted);
    // Opens the chat in the address once its partner is known. If that chat comes on a later page
    // of the list, a later `load` does it.
    if (!open) showChat(opened());
  }
  const refresh = () => void load().catch(() => undefined);
  refresh();
  list.addEventListener('scroll', () => {
    const isAtEnd = list.scrollTop + list.clientHeight > list.scrollHeight - 200;
    // The number of rows shown serves as the next offset.
    if (isAtEnd) void load(list.childElementCount).catch(() => undefined);
  });

  return {
    element,
    update() {
      refresh();
      open?.view.update?.();
    },
    move(next) {
      // Returning false makes the caller build another view for the path.
      if (!next.startsWith('/messages')) return false;
      const { chatDelayMs } = site.state.look;
      // The delay applies when switching from an open chat. The address is read when the time is
      // up, so after two quick moves the last one counts.
      if (open && chatDelayMs) setTimeout(() => showChat(opened()), chatDelayMs);
      else showChat(opened());
      return true;
    },
  };
}

const conversation = ({ groupId }: Group, { displayName, avatar }: Partner) =>
  h(
    'a',
    {
      href: `/messages/${groupId}`,
      style: {
        display: 'flex',
        gap: '10px',
        height: '64px',
        padding: '8px',
        boxSizing: 'border-box',
        color: 'inherit',
        textDecoration: 'none',
        overflow: 'hidden',
      },
    },
    h('img', { src: avatar.url, alt: '', width: 40, height: 40 }),
    h('div', {}, h('strong', {}, displayName), h('p', { style: { margin: '0', color: '#666' } })),
  );

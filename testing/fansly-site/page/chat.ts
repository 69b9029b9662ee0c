/** One open chat: who it is with, what was said, and where the next message is written. */
import type { Message } from '../records.ts';
import { api } from './api.ts';
import { composer } from './composer.ts';
import { h } from './dom.ts';
import type { Partner } from './messages.ts';
import { type View, site } from './site.ts';

const pageSize = 100;

export function chat(groupId: string, { id, username, displayName, avatar }: Partner): View {
  const shown = new Map<string, HTMLElement>();
  const lines = h('div', { style: { flex: '1', overflow: 'auto', padding: '12px 24px' } });
  const top = h(
    'div',
    {
      style: {
        height: '64px',
        padding: '8px 8px 8px 12%',
        boxSizing: 'border-box',
        borderBottom: '1px solid #ddd',
      },
    },
    h(
      'a',
      { href: `/user${id}`, style: { display: 'flex', gap: '10px', alignItems: 'center', color: 'inherit' } },
      h('img', { src: avatar.url, alt: '', width: 40, height: 40 }),
      h('strong', {}, displayName),
      h('span', {}, `@${username}`),
    ),
  );

  async function load(before = '0'): Promise<void> {
    const query = `groupId=${groupId}&limit=${pageSize}${before === '0' ? '' : `&before=${before}`}`;
    const { messages } = await api<{ messages: Message[] }>(`/message?${query}`);
    const fresh = messages.filter((message) => !shown.has(message.id)).reverse();
    for (const message of fresh) shown.set(message.id, bubble(message));
    const elements = fresh.map((message) => shown.get(message.id)!);
    if (before === '0') lines.append(...elements);
    else lines.prepend(...elements);
    if (before === '0') lines.scrollTop = lines.scrollHeight;
  }
  const loadOlder = () => {
    const [oldest] = lines.children as unknown as HTMLElement[];
    if (lines.scrollTop < 40 && oldest) void load(oldest.dataset.message).catch(() => undefined);
  };
  const update = () => void load().catch(() => undefined);
  lines.addEventListener('scroll', loadOlder);
  update();
  const element = h(
    'div',
    { style: { display: 'flex', flexDirection: 'column', height: '100%' } },
    top,
    lines,
    composer({ groupId, fanId: id, username, onSent: update }),
  );
  return { element, update };
}

function bubble({ id, senderId, content, attachments }: Message): HTMLElement {
  const own = senderId === site.state.user?.id;
  return h(
    'div',
    { 'data-message': id, style: { textAlign: own ? 'right' : 'left', margin: '6px 0' } },
    content && h('span', { style: { background: own ? '#cde' : '#eee', padding: '6px 10px' } }, content),
    ...attachments.map(() => h('div', { style: { color: '#666' } }, 'Media')),
  );
}

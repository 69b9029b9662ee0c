/** One open chat: who it is with, what was said, and where the next message is written. */
import type { AccountMedium, Bundle, Message } from '../records.ts';
import { api } from './api.ts';
import { composer } from './composer.ts';
import { control } from './control.ts';
import { dollars, h } from './dom.ts';
import type { Partner } from './messages.ts';
import { overlay } from './overlay.ts';
import { type View, site } from './site.ts';

const pageSize = 100;

interface ChatPage {
  messages: Message[];
  accountMedia: AccountMedium[];
  accountMediaBundles: Bundle[];
}

export function chat(groupId: string, { id, username, displayName, avatar }: Partner): View {
  // The elements by message id. It lets `load` run again and again over the same page of messages
  // and add just those that are missing.
  const shown = new Map<string, HTMLElement>();
  const { messagesFloat } = site.state.look;
  const lines = h('div', {
    style: {
      flex: '1',
      overflow: 'auto',
      padding: '12px 24px',
      ...(messagesFloat && { position: 'absolute', inset: '0' }),
    },
  });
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

  // Gets the newest page for `'0'`, or else the page before the given message id. The messages are
  // taken to come newest first, hence the `reverse`: an answer 9, 8, 7 is put on the page as 7, 8,
  // 9.
  async function load(before = '0'): Promise<void> {
    const query = `groupId=${groupId}&limit=${pageSize}${before === '0' ? '' : `&before=${before}`}`;
    const page = await api<ChatPage>(`/message?${query}`);
    // Filtering comes after the await, and nothing waits between it and the `set` below. Two loads
    // that overlap therefore cannot show a message twice.
    const fresh = page.messages.filter((message) => !shown.has(message.id)).reverse();
    for (const message of fresh) shown.set(message.id, bubble(message, page));
    const elements = fresh.map((message) => shown.get(message.id)!);
    if (before === '0') lines.append(...elements);
    else lines.prepend(...elements);
    // Older messages are put in above, where a jump to the end would take the reader away from
    // them.
    if (before === '0') lines.scrollTop = lines.scrollHeight;
  }
  // The topmost element carries the oldest id in `data-message`, which `bubble` put there. An
  // empty chat has no such element and loads nothing.
  const loadOlder = () => {
    const [oldest] = lines.children as unknown as HTMLElement[];
    if (lines.scrollTop < 40 && oldest) void load(oldest.dataset.message).catch(() => undefined);
  };
  const update = () => void load().catch(() => undefined);
  lines.addEventListener('scroll', loadOlder);
  update();
  // Floating lines are positioned absolutely, so they need a positioned parent to fill; otherwise
  // they would also cover the top bar.
  const element = h(
    'div',
    { style: { display: 'flex', flexDirection: 'column', height: '100%' } },
    top,
    messagesFloat ? h('div', { style: { flex: '1', position: 'relative' } }, lines) : lines,
    ...composer({ groupId, fanId: id, username, onSent: update }),
  );
  return { element, update };
}

/**
 * Text and attachments are both optional: `h` leaves out empty content, and a price button appears
 * just above zero. The page of the same answer is needed because a message names its attachments
 * by id alone.
 */
function bubble({ id, senderId, content, attachments }: Message, page: ChatPage): HTMLElement {
  const own = senderId === site.state.user?.id;
  return h(
    'div',
    { 'data-message': id, style: { textAlign: own ? 'right' : 'left', margin: '6px 0' } },
    content && h('span', { style: { background: own ? '#cde' : '#eee', padding: '6px 10px' } }, content),
    ...attachments.map(({ contentId }) => {
      const price = priceOf(contentId, page);
      return h(
        'div',
        {},
        h('img', { src: pictureOf(contentId, page), alt: '', width: 120, height: 90 }),
        price > 0 && control(dollars(price), () => overlay({ top: '30%' }, 'dialog', 'Bought by nobody')),
      );
    }),
  );
}

/**
 * Prices come in thousandths of a dollar and leave here in cents: 5000 becomes 500, shown as
 * $5.00. An attachment without a known price counts as 0.
 */
const priceOf = (contentId: string, { accountMedia, accountMediaBundles }: ChatPage) =>
  ([...accountMedia, ...accountMediaBundles].find(({ id }) => id === contentId)?.permissions
    .permissionFlags[0]?.price ?? 0) / 10;

/**
 * A bundle has no picture of its own and shows its first medium. When no bundle has the id, it is
 * taken as that of a medium.
 */
function pictureOf(contentId: string, { accountMedia, accountMediaBundles }: ChatPage) {
  const cover = accountMediaBundles.find(({ id }) => id === contentId)?.accountMediaIds[0];
  const shown = accountMedia.find(({ id }) => id === (cover ?? contentId));
  return shown?.media.variants[0]?.locations[0]?.location ?? '';
}

/*
 * Pins down how readings of a page are merged, when a chat counts as open, and how fans and
 * sections are told apart. The cases start from a full state of chat 501 and a probe reading of
 * the same chat, and change one or two fields at a time. No page or window is needed, since the
 * functions work on plain objects.
 */
import { expect, test } from 'vitest';
import { isSameChat, matchesFanContext, readOpenChat } from './open-chat.ts';
import {
  mergeFanslySnapshot,
  mergeProbe,
  pageStatusLine,
  type PageState,
  type ProbeReading,
} from './page-state.ts';
import { currentFanslySection } from './sections.ts';

const site = 'https://fansly.com';
const at = '2026-03-01T10:00:00.000Z';
const composerRect = {
  left: 0,
  top: 600,
  bottom: 640,
  width: 400,
  height: 40,
  viewportWidth: 900,
  viewportHeight: 700,
};
const inChat: PageState = {
  url: `${site}/messages/501`,
  isMessagesView: true,
  isChatOpen: true,
  hasComposer: true,
  composerRect,
  activeChatGroupId: '501',
  activeChatAccountId: '123456789',
  activeChatHandle: '@sam',
  activeChatName: 'Sam',
  unreadCount: 3,
  unreadObserved: true,
};
/**
 * Has no unread fields and an empty handle, as when the composer's label gives no name.
 */
const probed: ProbeReading = {
  url: `${site}/messages/501`,
  title: 'Messages',
  isMessagesView: true,
  isChatOpen: true,
  hasComposer: true,
  composerLabel: 'Message Sam',
  composerRect,
  activeChatHandle: '',
  onlineCount: 0,
  onlineObserved: false,
  loggedInHint: true,
};

test('a count stays until somebody has counted again', () => {
  const counted = mergeFanslySnapshot({}, { unreadObserved: true, unreadCount: 3 }, at);
  expect(counted).toMatchObject({ unreadCount: 3, unreadObserved: true, unreadSource: 'inbox' });
  // The 0 comes with unreadObserved false. The other values claim to be observed but are no finite
  // number from 0 up, so the earlier 3 stays and the flag turns false for all four.
  for (const unreadCount of [0, -1, 'many' as never, NaN]) {
    const unreadObserved = unreadCount !== 0;
    expect(mergeFanslySnapshot(counted, { unreadObserved, unreadCount }, at)).toMatchObject({
      unreadCount: 3,
      unreadObserved: false,
    });
  }
  const online = mergeFanslySnapshot(
    {},
    { onlineObserved: true, onlineCount: 2, onlineFans: [{ name: 'Jo' }] },
    at,
  );
  // An unobserved empty list must not wipe the names: count and fans are kept together, and only
  // the flag changes.
  expect(
    mergeFanslySnapshot(online, { onlineObserved: false, onlineCount: 0, onlineFans: [] }, at),
  ).toMatchObject({
    onlineCount: 2,
    onlineFans: [{ name: 'Jo' }],
    onlineObserved: false,
  });
});

test('the probe covers what it sees: whom the page has named stays, unless the chat is another', () => {
  const known = { activeChatAccountId: '123456789', activeChatHandle: '@sam', activeChatName: 'Sam' };
  expect(mergeProbe(inChat, probed, at)).toMatchObject({ ...known, unreadCount: 3, unreadObserved: true });
  const next = { ...probed, url: `${site}/messages/502`, activeChatHandle: '@kim' };
  expect(mergeProbe(inChat, next, at)).toMatchObject({
    activeChatAccountId: '',
    activeChatHandle: '@kim',
    activeChatGroupId: '502',
    unreadCount: 3,
  });
});

test('a page’s state in one line', () => {
  expect(pageStatusLine(undefined)).toBe('Not loaded');
  // Without loggedInHint the line says that it waits, even though a reading has been taken.
  expect(pageStatusLine({ sentAt: at, title: 'Fansly' })).toBe('Waiting for login/chat · Fansly');
  const messages = { sentAt: at, loggedInHint: true, title: 'Messages', unreadCount: 3 };
  expect(pageStatusLine(messages)).toBe('Fansly loaded · Messages · 3 unread');
});

test('a chat is open only with a message field, and never under the name of the one before', () => {
  const chat = readOpenChat(7, inChat)!;
  expect(chat).toMatchObject({ groupId: '501', key: '7:123456789', fan: { handle: '@sam', name: 'Sam' } });
  expect(readOpenChat(7, { ...inChat, composerRect: null })).toBeNull();
  expect(readOpenChat(7, { ...inChat, isChatOpen: false })).toBeNull();
  // The path /messages/501 alone is enough to count as the messages view.
  expect(readOpenChat(7, { ...inChat, isMessagesView: false })).not.toBeNull();

  const movedOn = readOpenChat(7, { ...inChat, address: `${site}/messages/502` })!;
  // The address is already at 502 while the last reading is of 501. The group comes from the
  // address, the fan is left blank, and without account or handle there is no key.
  expect(movedOn).toMatchObject({ groupId: '502', key: '', fan: { accountId: '', handle: '', name: '' } });
  expect(isSameChat(chat, movedOn)).toBe(false);
  // The account may become known only after the chat was opened.
  const unverified = readOpenChat(7, { ...inChat, activeChatAccountId: '' })!;
  // Without an account id the key falls back to the handle, stripped of its @ and lowercased.
  expect(unverified.key).toBe('7:sam');
  // The keys differ, 7:sam against 7:123456789, but both chats have group 501, and that decides.
  expect(isSameChat(unverified, chat)).toBe(true);
  expect(isSameChat(chat, { ...chat, creatorId: 8 })).toBe(false);
});

test('what was loaded of a fan belongs to one creator and one account', () => {
  const context = { fan: { creatorId: 7, platformFanId: '123456789', handle: 'fan' } };
  const matches = (creatorId: string | number, platformFanId: string, handle = '') =>
    matchesFanContext(context, { creatorId, platformFanId, handle });
  // Creator ids are compared as text and account ids trimmed, so "7" matches 7 and the padding
  // does no harm.
  expect(matches('7', ' 123456789 ')).toBe(true);
  expect(matches(8, '123456789')).toBe(false);
  // Once an account id is given it alone decides, and the equal handle doesn't help.
  expect(matches(7, '999', 'fan')).toBe(false);
  expect(matches(7, '', '@FAN')).toBe(true);
  // With neither account nor handle there is nothing to compare, and that must not pass as a
  // match.
  expect(matches(7, '')).toBe(false);
});

test.each([
  ['/creator/vault', 'media-vault'],
  ['/creator/earnings/statistics', 'earning-statistics'],
  ['/creator', 'creator-dashboard'],
  ['/chat/123', 'messages'],
  ['/somebody', 'lists'],
])('%s lies in the section %s', (path, id) => {
  expect(currentFanslySection(site + path, 'lists').id).toBe(id);
  // An empty address gives home, although "lists" is handed in as the second argument.
  expect(currentFanslySection('', 'lists').id).toBe('home');
});

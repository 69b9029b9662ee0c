/** Which fan's chat is open, as far as the page has told. Everything that shows or sends something for a fan asks here. */
import type { OpenChat } from '../scripts/chat-scripts.ts';
import { chatGroupIn, handleKey, type PageState } from './page-state.ts';

export function readOpenChat(creatorId: number, state: PageState | undefined): OpenChat | null {
  if (!state || !isChatOpen(state)) return null;
  const { address = state.url } = state;
  const groupId = chatGroupIn(address) || state.activeChatGroupId || '';
  // The page has gone on to another chat, and what was read last is of the one before.
  const isRead = chatGroupIn(address) === chatGroupIn(state.url);
  const handle = (isRead && state.activeChatHandle) || '';
  const fan = {
    accountId: isRead ? String(state.activeChatAccountId ?? '').trim() : '',
    handle,
    name: (isRead && state.activeChatName) || '',
    avatarUrl: isRead ? String(state.activeChatAvatarUrl ?? '').trim() : '',
  };
  const key = fanContextKey({
    enabled: true,
    isChatOpen: true,
    creatorId,
    platformFanId: fan.accountId,
    handle,
  });
  return { creatorId, groupId, key, fan };
}

function isChatOpen(state: PageState): boolean {
  const { address = state.url ?? '', isMessagesView, composerRect } = state;
  const path = URL.parse(address)?.pathname ?? '';
  const inMessages = isMessagesView === true || /\/(messages?|chats?|inbox)(\/|$)/i.test(path);
  return inMessages && state.isChatOpen === true && state.hasComposer === true && Boolean(composerRect);
}

/** Whether both are the same chat, though one of them may know more of its fan. */
export function isSameChat(one: OpenChat, other: OpenChat | null): boolean {
  if (one.creatorId !== other?.creatorId) return false;
  if (one.groupId && other.groupId) return one.groupId === other.groupId;
  const [a, b] = [one.fan, other.fan];
  if (a.accountId && b.accountId) return a.accountId === b.accountId;
  return handleKey(a.handle) !== '' && handleKey(a.handle) === handleKey(b.handle);
}

interface FanIdentity {
  creatorId: number | string | null | undefined;
  platformFanId: string;
  handle: string;
}

/** Names a creator's fan; empty when nothing is to be known of them. */
function fanContextKey({
  enabled,
  isChatOpen,
  creatorId,
  platformFanId,
  handle,
}: FanIdentity & { enabled: boolean; isChatOpen: boolean }): string {
  const identity = platformFanId.trim() || handleKey(handle);
  return enabled && isChatOpen && creatorId && identity ? `${creatorId}:${identity}` : '';
}

/** Whether what was loaded of a fan belongs to this creator and fan. */
export function matchesFanContext(
  context: { fan?: { creatorId?: unknown; platformFanId?: string; handle?: unknown } } | null | undefined,
  { creatorId, platformFanId, handle }: FanIdentity,
): boolean {
  const fan = context?.fan;
  if (!fan || !creatorId || String(fan.creatorId) !== String(creatorId)) return false;
  const accountId = platformFanId.trim();
  if (accountId) return (fan.platformFanId ?? '').trim() === accountId;
  return handleKey(handle) !== '' && handleKey(fan.handle) === handleKey(handle);
}

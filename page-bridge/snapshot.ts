/** Tells the app window what the page shows right now. */
import type { WebviewSnapshot } from '../shared/fansly/host-messages.ts';
import type { ChatIdentities } from './chat/identities.ts';
import type { OpenChat } from './chat/open-chat.ts';
import { readOpenFan } from './chat/open-fan.ts';
import type { PageContext } from './context.ts';
import type { SendToHost } from './host-messages.ts';
import { fanslyAuthSnapshot, loggedInHint, profileIdentitySnapshot } from './readers/account.ts';
import { activeChatContext, composerRectSnapshot, isMessagesView } from './readers/chat.ts';
import { onlineFansSnapshot } from './readers/online-fans.ts';
import { viewPage, type PageView } from './readers/page-view.ts';
import { unreadSnapshot } from './readers/unread.ts';
import { extractVisibleRevenue } from './readers/visible-revenue.ts';

interface SnapshotNeeds extends Pick<PageContext, 'document' | 'clock' | 'log'> {
  sendToHost: SendToHost;
  openChat: OpenChat;
  identities: Pick<
    ChatIdentities,
    'get' | 'remember' | 'isNameOfAnother' | 'isCreator' | 'scheduleMessagingIdentity'
  >;
  /** The spend badges follow what the page shows. */
  scheduleFanSpendTagRender: (delayMs: number) => void;
}

export function createSnapshot(needs: SnapshotNeeds): () => void {
  const { document, clock, log, sendToHost, openChat, identities, scheduleFanSpendTagRender } = needs;
  let lastRevenueLogSignature = '';

  return function snapshot() {
    const view = viewPage(document);
    const chat = readChat(view);
    scheduleFanSpendTagRender(chat.isChatOpen ? 30 : 90);

    const unread = unreadSnapshot(view);
    const profile = profileIdentitySnapshot(view);
    sendToHost('snapshot', {
      heading: visibleText(view, 'h1, h2'),
      handle: visibleText(view, '[class*="handle" i], [class*="username" i]'),
      avatarUrl: avatarUrl(view),
      unreadCount: unread.count,
      unreadObserved: unread.observed,
      unreadSource: unread.source,
      ...profile,
      ...onlineFansSnapshot(view),
      ...chat,
      loggedInHint: loggedInHint(view),
      ...fanslyAuthSnapshot(view, profile),
      visibleRevenue: readRevenue(view),
    });
  };

  function readChat(view: PageView) {
    const context = activeChatContext(view);
    const composerRect = composerRectSnapshot(view);
    const isInMessages = isMessagesView(view);
    // The list of chats shows rows of fans too; only a message field proves that one of them is open.
    const isChatOpen = isInMessages && context.hasComposer === true && composerRect !== null;
    const groupId = isChatOpen ? openChat.resolveActiveGroupId() : '';
    const fan = readOpenFan(identities, view, groupId, context);
    identities.scheduleMessagingIdentity(groupId);
    return {
      ...context,
      activeChatGroupId: groupId,
      activeChatAccountId: fan.accountId,
      activeChatHandle: fan.handle,
      activeChatName: fan.displayName,
      activeChatAvatarUrl: fan.avatarUrl,
      activeChatIdentityVerified: fan.verified,
      isMessagesView: isInMessages,
      isChatOpen,
      composerRect,
    };
  }

  function readRevenue(view: PageView): WebviewSnapshot['visibleRevenue'] {
    const revenue = extractVisibleRevenue(view, clock);
    if (!revenue.ok) return null;
    const signature = JSON.stringify(revenue.totals);
    if (signature !== lastRevenueLogSignature) log(`The page shows the month's revenue: ${signature}`);
    lastRevenueLogSignature = signature;
    return revenue;
  }
}

const visibleText = (view: PageView, selector: string) => view.find(selector)[0]?.textContent.trim() ?? '';

function avatarUrl(view: PageView): string | null {
  const images = 'img[alt*="avatar" i], img[class*="avatar" i], [class*="avatar" i] img, header img';
  return (view.find(images)[0] as HTMLImageElement | undefined)?.src || null;
}

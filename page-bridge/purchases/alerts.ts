/** Reports each sale once, with the open chat when its fan is the buyer. */
import type { PagePurchaseSignal, PurchaseSignal } from '../../shared/fansly/purchase-text.ts';
import type { ChatIdentities } from '../chat/identities.ts';
import type { OpenChat } from '../chat/open-chat.ts';
import type { PageContext } from '../context.ts';
import type { ChatContext } from '../readers/chat.ts';

export type DetectedPurchase = PurchaseSignal & Pick<PagePurchaseSignal, 'transport'>;

const MEMORY_MS = 10 * 60_000;

interface AlertNeeds extends Pick<PageContext, 'window' | 'document' | 'clock' | 'shell'> {
  openChat: OpenChat;
  identities: Pick<ChatIdentities, 'get'>;
  readChat: () => ChatContext;
  /** The buyer's spend badge is out of date. */
  refreshFanSpend: (accountId: string) => void;
}

export function createPurchaseAlerts(needs: AlertNeeds) {
  const { window, document, clock, shell, openChat, identities, readChat, refreshFanSpend } = needs;
  /** When each sale was first seen. */
  const seenLivePurchaseAlerts = new Map<string, number>();

  function rememberPurchaseAlert(purchase: DetectedPurchase, notify = true) {
    const now = clock.millis();
    for (const [fingerprint, seenAt] of seenLivePurchaseAlerts) {
      if (now - seenAt > MEMORY_MS) seenLivePurchaseAlerts.delete(fingerprint);
    }
    if (seenLivePurchaseAlerts.has(purchase.fingerprint)) return;
    seenLivePurchaseAlerts.set(purchase.fingerprint, now);
    if (!notify) return;

    const chat = chatOf(purchase.buyer);
    if (chat.chatAccountId) refreshFanSpend(chat.chatAccountId);
    const page = { pageUrl: window.location.href, pageTitle: document.title };
    shell.send('dovra:purchase-detected', { ...purchase, ...chat, ...page } satisfies PagePurchaseSignal);
  }

  function chatOf(buyer: string) {
    const groupId = openChat.resolveActiveGroupId();
    const identity = identities.get(groupId);
    const context = readChat();
    const names = [
      identity?.handle,
      identity?.displayName,
      context.activeChatHandle,
      context.activeChatName,
    ].map(comparable);
    const isBuyer = comparable(buyer) !== '' && names.includes(comparable(buyer));
    const handle = identity?.handle || context.activeChatHandle || '';
    return {
      chatGroupId: isBuyer ? groupId : '',
      chatAccountId: isBuyer ? (identity?.accountId ?? '') : '',
      chatHandle: isBuyer ? handle : '',
      chatDisplayName: isBuyer ? identity?.displayName || context.activeChatName || '' : '',
      chatIdentityVerified: isBuyer && Boolean(identity?.accountId || handle),
    };
  }

  return { rememberPurchaseAlert };
}

const comparable = (name = '') => name.trim().replace(/^@/, '').replace(/\s+/g, ' ').trim().toLowerCase();

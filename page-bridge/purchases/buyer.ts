/** Some purchases reach the shell without a buyer, as those do that are made while the page loads. Their chat has one. */
import type { PagePushes } from '../../shared/fansly/page-channels.ts';
import type { PagePurchaseSignal } from '../../shared/fansly/purchase-text.ts';
import type { ChatIdentities } from '../chat/identities.ts';
import type { PageContext } from '../context.ts';

interface BuyerNeeds extends Pick<PageContext, 'window' | 'document' | 'shell'> {
  identities: Pick<ChatIdentities, 'get' | 'fetchMessagingPartnerAccountId'>;
}

/** Reports a purchase once more, with the fan in whose chat it was made. */
export function createTellBuyer({ window, document, shell, identities }: BuyerNeeds) {
  return async (payload: unknown): Promise<void> => {
    const purchase = payload as PagePushes['dovra:purchase-buyer'];
    const chatAccountId = await identities.fetchMessagingPartnerAccountId(purchase.chatGroupId);
    const fan = identities.get(purchase.chatGroupId);
    if (!chatAccountId || fan?.accountId !== chatAccountId) return;
    shell.send('dovra:purchase-detected', {
      ...purchase,
      buyer: fan.displayName || fan.handle || purchase.buyer,
      chatAccountId,
      chatHandle: fan.handle,
      chatDisplayName: fan.displayName,
      chatIdentityVerified: true,
      pageUrl: window.location.href,
      pageTitle: document.title,
    } satisfies PagePurchaseSignal);
  };
}

/** Reports each sale once, with the open chat when its fan is the buyer. */
import type { PagePurchaseSignal, PurchaseSignal } from '../../shared/fansly/purchase-text.ts';
import type { OpenFan } from '../chat/open-fan.ts';
import type { PageContext } from '../context.ts';
import { comparable } from '../dom/texts.ts';

export type DetectedPurchase = PurchaseSignal &
  Pick<PagePurchaseSignal, 'transport' | 'risenSince' | 'mayBeOld' | 'mayBeListed' | 'seenAt'>;

const MEMORY_MS = 10 * 60_000;

interface AlertNeeds extends Pick<PageContext, 'window' | 'document' | 'clock' | 'shell'> {
  readOpenFan: () => OpenFan;
  /** The buyer's spend badge is out of date. */
  refreshFanSpend: (accountId: string) => void;
}

export function createPurchaseAlerts(needs: AlertNeeds) {
  const { window, document, clock, shell, readOpenFan, refreshFanSpend } = needs;
  /** When each sale was first seen. */
  const seenLivePurchaseAlerts = new Map<string, number>();

  function rememberPurchaseAlert(purchase: DetectedPurchase, notify = true) {
    const now = clock.millis();
    for (const [fingerprint, seenAt] of seenLivePurchaseAlerts) {
      if (now - seenAt > MEMORY_MS) seenLivePurchaseAlerts.delete(fingerprint);
    }
    // One that was in doubt comes again when it is sure.
    const name = `${purchase.mayBeListed ? 'listed ' : ''}${purchase.fingerprint}`;
    if (seenLivePurchaseAlerts.has(name)) return;
    seenLivePurchaseAlerts.set(name, now);
    if (!notify) return;

    const chat = chatOf(purchase.buyer);
    if (chat.chatAccountId) refreshFanSpend(chat.chatAccountId);
    const page = { pageUrl: window.location.href, pageTitle: document.title };
    shell.send('dovra:purchase-detected', { ...purchase, ...chat, ...page } satisfies PagePurchaseSignal);
  }

  function chatOf(buyer: string) {
    const { groupId, accountId, handle, displayName } = readOpenFan();
    const names = [handle, displayName].map(comparable);
    const isBuyer = comparable(buyer) !== '' && names.includes(comparable(buyer));
    return {
      chatGroupId: isBuyer ? groupId : '',
      chatAccountId: isBuyer ? accountId : '',
      chatHandle: isBuyer ? handle : '',
      chatDisplayName: isBuyer ? displayName : '',
      chatIdentityVerified: isBuyer && Boolean(accountId || handle),
    };
  }

  return { rememberPurchaseAlert };
}

/**
 * Who has bought. Fansly tells of a sale with the number of its chat, never with a name, and the page's own texts name
 * anybody who is called so. What is sold in a chat is a copy made for its fan alone, and has the file of its medium.
 */
import type { PagePushes } from '../../shared/fansly/page-channels.ts';
import type { PagePurchaseSignal } from '../../shared/fansly/purchase-text.ts';
import type { ChatIdentities } from '../chat/identities.ts';
import { firstText, recordOf, recordsOf, type FanslyRecord } from '../../shared/fansly/records.ts';
import type { PageContext } from '../context.ts';
import type { Gateway } from '../gateway/gateway.ts';

interface BuyerNeeds extends Pick<PageContext, 'window' | 'document' | 'shell' | 'site'> {
  identities: Pick<ChatIdentities, 'get' | 'fetchMessagingPartnerAccountId'>;
  gateway: Pick<Gateway, 'fetchFanslyJson' | 'readFanslyApiHeaders'>;
}

/** Reports a purchase once more, with the fan in whose chat it was made. */
export function createTellBuyer({ window, document, shell, site, identities, gateway }: BuyerNeeds) {
  async function readMedium(id: string): Promise<FanslyRecord> {
    if (!/^\d{8,30}$/.test(id)) return {};
    const address = `${site.apiOrigin}/api/v1/account/media?ids=${id}&ngsw-bypass=true`;
    const media = await gateway.fetchFanslyJson(address, gateway.readFanslyApiHeaders()).catch(() => []);
    return recordOf(media[0]);
  }

  return async (payload: unknown): Promise<void> => {
    const purchase = payload as PagePushes['dovra:purchase-buyer'];
    const partner = await identities.fetchMessagingPartnerAccountId(purchase.chatGroupId);
    const medium = await readMedium(purchase.fanslyMediaId);
    const [viewer, ...others] = recordsOf(medium.whitelist)
      .map(({ accountId }) => firstText(accountId))
      .filter((account) => account !== firstText(medium.accountId));
    const chatAccountId = partner || (others.length === 0 && viewer) || '';
    if (!chatAccountId) return;
    const known = identities.get(purchase.chatGroupId);
    const fan = known?.accountId === chatAccountId ? known : { displayName: '', handle: '' };
    shell.send('dovra:purchase-detected', {
      ...purchase,
      fanslyFileId: firstText(medium.mediaId),
      chatAccountId,
      chatHandle: fan.handle,
      chatDisplayName: fan.displayName,
      chatIdentityVerified: true,
      pageUrl: window.location.href,
      pageTitle: document.title,
    } satisfies PagePurchaseSignal);
  };
}

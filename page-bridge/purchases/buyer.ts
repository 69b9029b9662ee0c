/**
 * Who has bought. Fansly tells of a sale with the number of its chat, never with a name, and the page's own texts name
 * anybody who is called so. What is sold in a chat is a copy made for its fan alone, and has the file of its medium.
 */
import type { PagePushes } from '../../shared/fansly/page-channels.ts';
import type { PagePurchaseSignal } from '../../shared/fansly/purchase-text.ts';
import type { FindFanNames } from '../chat/fan-names.ts';
import type { ChatIdentities } from '../chat/identities.ts';
import type { FanIdentity } from '../chat/messaging-groups.ts';
import { firstText, recordsOf, type FanslyRecord } from '../../shared/fansly/records.ts';
import type { PageContext } from '../context.ts';
import { joinRunningFor } from '../join-running.ts';
import { FanslyRefusal } from '../gateway/envelope.ts';
import type { Gateway, RequestOptions } from '../gateway/gateway.ts';

const PAST_MS = 10 * 60_000;

interface BuyerNeeds extends Pick<PageContext, 'window' | 'document' | 'clock' | 'shell' | 'site'> {
  identities: Pick<ChatIdentities, 'get' | 'fetchMessagingPartnerAccountId' | 'readOlder'>;
  gateway: Pick<Gateway, 'fetchFanslyResponse' | 'readFanslyApiHeaders'>;
  findFanNames: FindFanNames;
}

/** Reports a purchase once more, with the fan in whose chat it was made. */
export function createTellBuyer(needs: BuyerNeeds) {
  const { window, document, clock, shell, site, identities, gateway, findFanNames } = needs;
  async function readMedium(id: string, options: RequestOptions): Promise<FanslyRecord> {
    if (!/^\d{8,30}$/.test(id)) return {};
    const address = `${site.apiOrigin}/api/v1/account/media?ids=${id}&ngsw-bypass=true`;
    const headers = gateway.readFanslyApiHeaders();
    try {
      const media = await gateway.fetchFanslyResponse(address, headers, undefined, options);
      return recordsOf(media)[0] ?? {};
    } catch (error) {
      // Without its medium a purchase may pass for a tip. The shell asks again.
      if (error instanceof FanslyRefusal && error.isLasting) return {};
      throw error;
    }
  }

  /** A link on the page proves nobody. */
  function partnerOf(groupId: string): string {
    const known = identities.get(groupId);
    return known && !known.source ? known.accountId : '';
  }

  async function findPartner(groupId: string, options: RequestOptions): Promise<string> {
    let partner = await identities.fetchMessagingPartnerAccountId(groupId, options);
    while (!partner && (await identities.readOlder())) partner = partnerOf(groupId);
    return partner;
  }

  async function tell(purchase: PagePushes['dovra:purchase-buyer']): Promise<void> {
    // After a start there may be hundreds of sales to look up.
    const isPast = clock.millis() - Date.parse(purchase.detectedAt) > PAST_MS;
    const options: RequestOptions = isPast ? { priority: 'idle' } : {};
    const medium = await readMedium(purchase.fanslyMediaId, options);
    const [viewer, ...others] = recordsOf(medium.whitelist)
      .map(({ accountId }) => firstText(accountId))
      .filter((account) => account !== firstText(medium.accountId));
    const buyer = others.length === 0 && viewer;
    const { chatGroupId } = purchase;
    const chatAccountId = partnerOf(chatGroupId) || buyer || (await findPartner(chatGroupId, options));
    if (!chatAccountId) return;
    const report = ({ handle = '', displayName = '' }: Partial<FanIdentity> = {}) =>
      shell.send('dovra:purchase-detected', {
        ...purchase,
        fanslyFileId: firstText(medium.mediaId),
        chatAccountId,
        chatHandle: handle,
        chatDisplayName: displayName,
        chatIdentityVerified: true,
        pageUrl: window.location.href,
        pageTitle: document.title,
      } satisfies PagePurchaseSignal);
    const known = identities.get(chatGroupId);
    if (known?.accountId === chatAccountId) return report(known);
    // The booking doesn't wait for the name. The alert does, and a past sale has none.
    report();
    const [named] = isPast ? [] : await findFanNames([chatAccountId]);
    if (named) report(named);
  }

  // The shell asks again while an answer takes its time.
  const tellOnce = joinRunningFor((_: string, purchase: PagePushes['dovra:purchase-buyer']) =>
    tell(purchase),
  );
  return (payload: unknown): Promise<void> => {
    const purchase = payload as PagePushes['dovra:purchase-buyer'];
    return tellOnce(purchase.fingerprint, purchase).catch(() => undefined);
  };
}

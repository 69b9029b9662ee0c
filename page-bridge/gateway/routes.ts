/** Where the answers to the bridge's own requests go, besides to who asked. */
import { isFanslyFanEarningsUrl } from '../../shared/fansly/earnings.ts';
import type { SpendBadges } from '../badges/badges.ts';
import type { ChatIdentities } from '../chat/identities.ts';
import { MESSAGING_GROUPS_PATH } from '../chat/messaging-groups.ts';
import type { PageContext } from '../context.ts';
import type { SendToHost } from '../host-messages.ts';
import type { Vault } from '../vault/vault.ts';
import type { Gateway } from './gateway.ts';

interface RouteNeeds extends Pick<PageContext, 'log'> {
  gateway: Pick<Gateway, 'onAnswer'>;
  identities: Pick<ChatIdentities, 'rememberMessagingIdentities'>;
  vault: Pick<Vault, 'ingestVaultApi'>;
  badges: Pick<SpendBadges, 'ingestFanSpendTagResponse'>;
  sendToHost: SendToHost;
}

export function routeFanslyAnswers(needs: RouteNeeds): void {
  const { gateway, identities, vault, badges, sendToHost, log } = needs;
  gateway.onAnswer((address, answer) => {
    if (address.pathname !== MESSAGING_GROUPS_PATH) return false;
    identities.rememberMessagingIdentities(answer);
    return true;
  });
  gateway.onAnswer(vault.ingestVaultApi);
  // One fan's figures must never count as the creator's revenue.
  gateway.onAnswer((address, answer) => {
    if (!isFanslyFanEarningsUrl(address.href)) return false;
    badges.ingestFanSpendTagResponse(address, answer);
    return true;
  });
  // The app window hands it on to the shell, which reads the creator's revenue out of it.
  gateway.onAnswer((address, payload) => {
    log(`Read ${address.pathname}`);
    sendToHost('earnings-api', { url: address.href, payload });
  });
}

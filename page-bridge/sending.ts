/** Everything in this page that writes to people. All of it shares one lock. */
import type { ChatIdentities } from './chat/identities.ts';
import type { OpenChat } from './chat/open-chat.ts';
import { createHands } from './composer/hands.ts';
import { createProbe } from './composer/probe.ts';
import { createStaging } from './composer/staging.ts';
import { createMediaControl } from './composer/media-control.ts';
import { sleepMs, type PageContext } from './context.ts';
import { createApiDelivery, readMessageIds } from './delivery/api-delivery.ts';
import { createAttachmentBuilder } from './delivery/attachments.ts';
import { createDeliveryChecks } from './delivery/checks.ts';
import { createFanslyClock } from './delivery/fansly-clock.ts';
import { createFanslyRequests } from './delivery/fansly-requests.ts';
import { createOndiSend } from './delivery/ondi-send.ts';
import { createOwnMessages } from './delivery/own-messages.ts';
import { createPricedMedia } from './delivery/priced-media.ts';
import { createSendLock } from './delivery/send-lock.ts';
import { createSessionProbe } from './delivery/session.ts';
import type { Gateway, RequestOptions } from './gateway/gateway.ts';
import type { BridgeJobs } from './relay.ts';
import { createMediaLookup } from './vault/media-lookup.ts';
import { createFindMissingMedia } from './vault/missing-media.ts';

/** A big vault takes minutes to read, and a person waits for their message. What is new is there within seconds. */
const VAULT_LOOK_MS = 10_000;

export interface SendingNeeds {
  gateway: Gateway;
  identities: Pick<ChatIdentities, 'all' | 'get' | 'fetchMessagingPartnerAccountId' | 'isSomebodyElse'>;
  openChat: OpenChat;
  vault: {
    readVaultSnapshot: () => { items: readonly object[] };
    syncVaultLibraryNow: () => Promise<unknown>;
  };
}

export function createSending(
  context: PageContext,
  { gateway, identities, openChat, vault }: SendingNeeds,
): Pick<BridgeJobs, 'stageComposer' | 'probeStage' | 'sendOndiActionToFansly'> {
  const resolveMediaLookup = createMediaLookup({ ...context, ...vault, gateway });
  const requests = createFanslyRequests({ ...context, gateway });
  const partners = { fetchMessagingPartnerAccountId: identities.fetchMessagingPartnerAccountId };
  const lookIntoVault = () =>
    Promise.race([vault.syncVaultLibraryNow().catch(() => undefined), sleepMs(context.clock, VAULT_LOOK_MS)]);
  const shared = {
    ...context,
    ...partners,
    ...vault,
    lookIntoVault,
    mediaControl: createMediaControl(context),
    ...openChat,
    requests,
    resolveMediaLookup,
    lock: createSendLock(context),
    fanslyClock: createFanslyClock(context),
    ownMessages: createOwnMessages(context),
    checks: createDeliveryChecks({ ...context, ...partners, requests }),
    findSessionProblem: createSessionProbe({ ...context, gateway }),
    buildApiAttachments: createAttachmentBuilder({ requests, resolveMediaLookup }),
    findMissingMedia: createFindMissingMedia({ ...context, gateway, identities, resolveMediaLookup }),
    readMessageIds: (groupId: string, options: RequestOptions) => readMessageIds(requests, groupId, options),
  };
  const attachMediaViaFanslyApi = createApiDelivery({ ...shared, pricedMedia: createPricedMedia(shared) });
  const stage = createStaging({ ...shared, identities, attachMediaViaFanslyApi });
  const probe = createProbe(shared);

  const handsOfProbe = () =>
    createHands({ ...context, signal: new AbortController().signal, requireSameChat: () => undefined });

  return {
    async stageComposer(fields) {
      if (fields.apiProbeOnly) return probe.probeFanslyApiStage(fields);
      return fields.probeOnly ? probe.probeWithOpenChat(handsOfProbe()) : stage(fields);
    },
    probeStage: probe.probeStage,
    sendOndiActionToFansly: createOndiSend({ ...shared, attachMediaViaFanslyApi }),
  };
}

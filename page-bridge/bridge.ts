/** Puts the bridge together: each part is made here, once, and knows only what it is given. */
import { CHAT_REQUEST, SNAPSHOT_REQUEST, type WantedChat } from '../shared/fansly/host-messages.ts';
import type { PagePushes } from '../shared/fansly/page-channels.ts';
import { bootWhenReady } from './boot.ts';
import { createFindFanNames } from './chat/fan-names.ts';
import { createChatIdentities } from './chat/identities.ts';
import { createLeadToChat } from './chat/lead-to-chat.ts';
import { createOpenChat } from './chat/open-chat.ts';
import { readOpenFan } from './chat/open-fan.ts';
import type { PageContext } from './context.ts';
import { createGateway } from './gateway/gateway.ts';
import { routeFanslyAnswers } from './gateway/routes.ts';
import { createSendToHost } from './host-messages.ts';
import { createPurchaseAlerts } from './purchases/alerts.ts';
import { createTellBuyer } from './purchases/buyer.ts';
import { createHeaderBalance } from './purchases/header-balance.ts';
import { createNotificationsRead } from './purchases/notifications-read.ts';
import { createToastReader } from './purchases/toasts.ts';
import { isMessagesView } from './readers/chat.ts';
import { viewPage } from './readers/page-view.ts';
import { createReading } from './reading.ts';
import { answerRelayJobs } from './relay.ts';
import { createSending } from './sending.ts';
import { createSnapshot } from './snapshot.ts';

export function startBridge(context: PageContext): void {
  const { document, shell } = context;
  const sendToHost = createSendToHost(context);
  const gateway = createGateway(context);

  const identities = createChatIdentities({
    ...context,
    gateway,
    isMessagesView: () => isMessagesView(viewPage(document)),
  });
  const openChat = createOpenChat({ ...context, identities });

  const { vault, badges, jobs } = createReading(context, { gateway, identities, openChat });
  identities.onRemembered(() => badges.scheduleFanSpendTagRender());

  const { rememberPurchaseAlert } = createPurchaseAlerts({
    ...context,
    readOpenFan: () => readOpenFan(identities, viewPage(document), openChat.resolveActiveGroupId()),
    refreshFanSpend: badges.refreshFanSpendTagAfterPurchase,
  });
  const balance = createHeaderBalance({ ...context, report: rememberPurchaseAlert });
  const toasts = createToastReader({ ...context, report: rememberPurchaseAlert });
  const notifications = createNotificationsRead({ ...context, gateway });

  const snapshot = createSnapshot({
    ...context,
    sendToHost,
    openChat,
    identities,
    ...badges,
  });
  identities.onIdentified(snapshot);
  routeFanslyAnswers({ ...context, gateway, identities, vault, badges, sendToHost });

  answerRelayJobs({
    shell,
    sendToHost,
    jobs: { ...jobs, ...createSending(context, { gateway, identities, openChat, vault }) },
  });

  shell.on('dovra:purchase-probe', (probe) => {
    const { before } = (probe ?? {}) as PagePushes['dovra:purchase-probe'];
    void (before
      ? notifications.readOlderNotifications(before)
      : notifications.pollFanslyPurchaseNotifications({ force: true }));
  });
  const findFanNames = createFindFanNames({ ...context, identities, gateway });
  const tellBuyer = createTellBuyer({ ...context, identities, gateway, findFanNames });
  shell.on('dovra:purchase-buyer', (purchase) => void tellBuyer(purchase));
  // Never a reason for a request: the shell would catch its headers, and send them again.
  shell.on('dovra-fansly-api-headers', (headers) => gateway.rememberFanslyApiHeaders(headers));
  shell.on(SNAPSHOT_REQUEST, snapshot);
  const leadToChat = createLeadToChat({ document, identities });
  shell.on(CHAT_REQUEST, (chat) => void leadToChat(chat as WantedChat));

  bootWhenReady({
    ...context,
    ...balance,
    ...toasts,
    snapshot,
    begin() {
      void identities.refreshMessagingIdentities({ force: true });
      void notifications.pollFanslyPurchaseNotifications({ force: true });
      notifications.schedulePurchaseNotificationPoll();
    },
  });
}

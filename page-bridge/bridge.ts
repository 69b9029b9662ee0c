/** Puts the bridge together: each part is made here, once, and knows only what it is given. */
import { createChatIdentities } from './chat/identities.ts';
import { MESSAGING_GROUPS_PATH } from './chat/messaging-groups.ts';
import { createOpenChat } from './chat/open-chat.ts';
import type { PageContext } from './context.ts';
import { createGateway } from './gateway/gateway.ts';

export function startBridge(context: PageContext): void {
  const { shell, window } = context;
  const gateway = createGateway(context);
  const identities = createChatIdentities({
    ...context,
    gateway,
    isMessagesView: () => window.location.pathname.startsWith('/messages'),
  });
  createOpenChat({ ...context, identities });

  gateway.onAnswer((address, answer) => {
    if (address.pathname !== MESSAGING_GROUPS_PATH) return false;
    identities.rememberMessagingIdentities(answer);
    return true;
  });
  shell.on('dovra-fansly-api-headers', (headers) => gateway.rememberFanslyApiHeaders(headers));
}

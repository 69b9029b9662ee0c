/**
 * The fan of the open chat, as one value for all who show them, sell to them or tell of their purchases: first what
 * Fansly says, then the link in the chat's header, then the page's text.
 */
import { activeChatContext, type ChatContext } from '../readers/chat.ts';
import type { PageView } from '../readers/page-view.ts';
import type { ChatIdentities } from './identities.ts';
import type { FanIdentity } from './messaging-groups.ts';
import { visibleChatProfileIdentity } from './profile-link.ts';

export type OpenFan = Omit<FanIdentity, 'source'>;

type Identities = Pick<ChatIdentities, 'get' | 'remember' | 'isNameOfAnother' | 'isCreator'>;

/** `groupId` is the open chat's, empty when that is unknown. */
export function readOpenFan(
  identities: Identities,
  view: PageView,
  groupId: string,
  context: ChatContext = activeChatContext(view),
): OpenFan {
  // Right after a change of chat the page still shows the fan of the one before.
  const own = (name = '') => (groupId && identities.isNameOfAnother(groupId, name) ? '' : name);
  const names = {
    activeChatHandle: own(context.activeChatHandle),
    activeChatName: own(context.activeChatName),
  };
  const seen = visibleChatProfileIdentity(view, groupId, names, identities.isCreator);
  const fan = seen ? identities.remember(seen) : identities.get(groupId);
  const handle = fan?.handle || names.activeChatHandle;
  return {
    groupId,
    accountId: fan?.accountId ?? '',
    handle,
    displayName: fan?.displayName || names.activeChatName || handle,
    avatarUrl: fan?.avatarUrl ?? '',
    verified: fan?.verified ?? false,
  };
}

import type { WantedChat } from '../../shared/fansly/host-messages.ts';
import type { PageContext } from '../context.ts';
import type { ChatIdentities } from './identities.ts';

interface LeadNeeds extends Pick<PageContext, 'document'> {
  identities: Pick<ChatIdentities, 'all' | 'readNewest'>;
}

/** Shows the chat with a fan, or the list of chats where Fansly names none with them among the newest. */
export const createLeadToChat =
  ({ document, identities }: LeadNeeds) =>
  async ({ accountId, groupId }: WantedChat): Promise<void> => {
    // A link on the page may name somebody else.
    const find = () =>
      [...identities.all()].find((one) => one.accountId === accountId && !one.source)?.groupId;
    const known = groupId || find() || (await identities.readNewest().then(find));
    const path = known ? `/messages/${known}` : '/messages';
    // A link of the page's own loads nothing anew.
    const link = document.querySelector<HTMLElement>(`a[href="${path}"]`);
    if (link) link.click();
    else document.location.assign(path);
  };

/**
 * Which chat is open: the one place that knows it. What is sent goes there, so the answer is read from the page each
 * time, and is empty unless the page proves it. Requests in the background say nothing about it.
 */
import type { PageContext } from '../context.ts';
import type { ChatIdentities } from './identities.ts';
import { headerProfileLink } from './profile-link.ts';

export interface OpenChat {
  /** The message group of the open chat, or empty text. */
  resolveActiveGroupId(): string;
}

interface OpenChatNeeds extends Pick<PageContext, 'window' | 'document'> {
  identities: Pick<ChatIdentities, 'all'>;
}

export function createOpenChat({ window, document, identities }: OpenChatNeeds): OpenChat {
  /** Some addresses of the messages name no group. The fan in the chat's header then tells it, if they have only one. */
  function groupOfVisibleFan() {
    if (!/^\/messages(\/|$)/i.test(window.location.pathname)) return '';
    const accountId = headerProfileLink(document)?.accountId;
    if (!accountId) return '';
    const groups = [...identities.all()].filter((identity) => identity.accountId === accountId);
    return groups.length === 1 ? groups[0]!.groupId : '';
  }

  return {
    resolveActiveGroupId: () =>
      /\/messages\/(\d+)/i.exec(window.location.pathname)?.[1] ?? groupOfVisibleFan(),
  };
}

/** The chat that a staging belongs to, whatever the page shows meanwhile. */
import type { StagedFor } from '../../shared/fansly/staging.ts';
import type { ChatIdentities } from '../chat/identities.ts';
import { showsAnotherFan } from '../chat/shown-fan.ts';
import { findComposer } from './finder.ts';
import { StageStop } from './result.ts';

export interface StagedChat {
  /** Empty when neither the request nor the page knows it. */
  groupId: string;
  /** Tells this chat from the page's others. */
  name: string;
  isOpen: () => boolean;
  /** The address names it, and the site still draws the chat before. */
  isComing: () => boolean;
  /** Fails with `chat_changed` when another chat is open. */
  requireOpen: () => void;
}

interface Page {
  document: Document;
  identities: Pick<ChatIdentities, 'all' | 'get'>;
  resolveActiveGroupId: () => string;
}

/** A request that names no chat means the one that is open now. */
export function createStagedChat(
  { document, identities, resolveActiveGroupId }: Page,
  wanted: Pick<StagedFor, 'groupId' | 'handle'>,
): StagedChat {
  /** Whom the composer names. */
  const addressee = () => {
    const composer = findComposer(document);
    const labels = ['placeholder', 'aria-label'].map((name) => composer?.getAttribute(name)?.trim() ?? '');
    return labels.find((label) => label.includes('@')) ?? labels.find(Boolean) ?? '';
  };
  const groupId = wanted.groupId || resolveActiveGroupId();
  const atFirst = addressee();
  const handle = wanted.handle.toLowerCase();

  function isOpen() {
    if (groupId && resolveActiveGroupId() !== groupId) return false;
    if (groupId && showsAnotherFan({ document, identities }, { groupId, handle }, addressee())) return false;
    if (wanted.groupId) return true;
    const named = /@[\w.-]+/.exec(addressee())?.[0].toLowerCase();
    return (groupId !== '' || addressee() === atFirst) && (!handle || !named || named === handle);
  }

  return {
    groupId,
    name: groupId || handle || atFirst,
    isOpen,
    isComing: () => wanted.groupId !== '' && resolveActiveGroupId() === groupId && !isOpen(),
    requireOpen() {
      if (!isOpen()) throw new StageStop('chat_changed');
    },
  };
}

/**
 * Media that a failed staging has put into the message. They are taken out again; where that fails, the next text must
 * not carry them along to the fan, unpriced.
 */
import type { Hands } from './hands.ts';
import { vaultOrUploadMenuOpened } from './media-menu.ts';
import { composerThumbnails, removeAttachedMedia } from './thumbnails.ts';
import { findUploadMediaHeading } from './upload-modal.ts';

export interface Leftovers {
  /** Closes what the staging has opened, and takes out what came in since `before`. */
  clear(hands: Hands, groupId: string, before: ReadonlySet<Element>): Promise<void>;
  /** Whether media of a failed staging still show in this chat. */
  show(document: Document, groupId: string): boolean;
}

export function createLeftovers(): Leftovers {
  let left: { groupId: string; before: ReadonlySet<Element> } | null = null;

  return {
    async clear(hands, groupId, before) {
      left = { groupId, before };
      const isOpen = () => vaultOrUploadMenuOpened(hands.document) || findUploadMediaHeading(hands.document);
      let layers = 0;
      do {
        hands.closeTransientUi();
        await hands.pause(100);
        layers += 1;
      } while (isOpen() && layers < 3);
      if (await removeAttachedMedia(hands, before)) left = null;
    },
    show(document, groupId) {
      if (left?.groupId !== groupId) return false;
      if (composerThumbnails(document, left.before).length > 0) return true;
      left = null;
      return false;
    },
  };
}

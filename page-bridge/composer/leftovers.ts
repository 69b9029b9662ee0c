/**
 * Media that a failed staging has put into the message. They are taken out again; where that fails, the next text must
 * not carry them along to the fan, unpriced.
 */
import type { Hands } from './hands.ts';
import { vaultOrUploadMenuOpened } from './media-menu.ts';
import { selfAndParents } from './nodes.ts';
import { composerThumbnails, removeAttachedMedia } from './thumbnails.ts';
import { findUploadMediaHeading } from './upload-modal.ts';

export interface Leftovers {
  /** Notes where the media lie that came into the message since `before`, in case nobody can take them out later. */
  watch(document: Document, before: ReadonlySet<Element>): void;
  /** The message has gone, and its media with it. */
  forget(): void;
  /** Closes what the staging has opened, and takes out what came into the message since `before`. */
  clear(hands: Hands, before: ReadonlySet<Element>): Promise<void>;
  /** Whether media of a failed staging still show. */
  show(document: Document): boolean;
}

export function createLeftovers(): Leftovers {
  /** The strip above the composer that holds them. The page may draw the pictures in it anew. */
  let strip: Element | null = null;

  function watch(document: Document, before: ReadonlySet<Element>) {
    const [thumbnail] = composerThumbnails(document, before);
    strip = thumbnail ? (selfAndParents(thumbnail, 3).at(-1) ?? null) : null;
  }

  return {
    watch,
    forget: () => void (strip = null),
    async clear(hands, before) {
      const isOpen = () => vaultOrUploadMenuOpened(hands.document) || findUploadMediaHeading(hands.document);
      let layers = 0;
      do {
        hands.closeTransientUi();
        await hands.pause(100);
        layers += 1;
      } while (isOpen() && layers < 3);

      watch(hands.document, before);
      if (strip && (await removeAttachedMedia(hands, before))) strip = null;
    },
    show: (document) =>
      strip?.isConnected === true &&
      composerThumbnails(document).some((thumbnail) => strip?.contains(thumbnail)),
  };
}

/** What a failed staging has left in the composer. The next text would carry it along to the fan, unpriced. */
import type { Hands } from './hands.ts';
import { vaultOrUploadMenuOpened } from './media-menu.ts';
import { removeAttachedMedia } from './thumbnails.ts';
import { findUploadMediaHeading } from './upload-modal.ts';

/** Closes what the staging has opened, and takes its media out. What stays nevertheless keeps the next message back. */
export async function clearLeftovers(hands: Hands): Promise<void> {
  const isOpen = () => vaultOrUploadMenuOpened(hands.document) || findUploadMediaHeading(hands.document);
  let layers = 0;
  do {
    hands.closeTransientUi();
    await hands.pause(100);
    layers += 1;
  } while (isOpen() && layers < 3);
  await removeAttachedMedia(hands);
}

/** The small pictures above the composer that show what is attached to the message. */
import { findComposer } from './finder.ts';
import type { Hands } from './hands.ts';
import { buttonLabel, CLICKABLE, controlsIn, elementAt, elementsIn, innermost } from './nodes.ts';

const THUMBNAILS = [
  'img, video',
  ...['thumb', 'preview', 'attachment', 'media-item'].map((piece) => `[class*="${piece}" i]`),
].join(', ');
/** Never "delete": that is what a picture in the chat itself offers. */
const REMOVES = /remove|clear|close|ta bort|stäng|^[×✕✖x]$/;

/** Those that are there, without the ones that were there `before`: the chat's own pictures come as close. */
export function composerThumbnails(document: Document, before?: ReadonlySet<Element>): HTMLElement[] {
  const field = findComposer(document)?.getBoundingClientRect();
  if (!field) return [];
  return elementsIn(document, THUMBNAILS).filter((node) => {
    const { width, height, top, bottom } = node.getBoundingClientRect();
    const isNear = top >= field.top - 220 && bottom <= field.top + 110;
    return width >= 36 && height >= 36 && isNear && !before?.has(node);
  });
}

export function verifyComposerHasMedia(
  document: Document,
  expectedCount = 1,
  before?: ReadonlySet<Element>,
): { ok: boolean; count: number } {
  const count = composerThumbnails(document, before).length;
  return { ok: findComposer(document) !== null && count >= expectedCount, count };
}

/** Takes out of the message what came into it since `before`. False when some of it is still there. */
export async function removeAttachedMedia(hands: Hands, before: ReadonlySet<Element>): Promise<boolean> {
  const { document } = hands;
  const attached = () => innermost(composerThumbnails(document, before));
  for (let left = attached(); left.length > 0; left = attached()) {
    const count = left.length;
    hands.forceClick(removeButtonOf(left[0]!));
    if (!(await hands.see(() => attached().length < count, 700))) return false;
  }
  return true;
}

/** By its name, or by its place in the upper right corner. */
function removeButtonOf(thumbnail: HTMLElement): HTMLElement | null {
  const { ownerDocument: document } = thumbnail;
  const { left, right, top, bottom } = thumbnail.getBoundingClientRect();
  const named = controlsIn(document, `${CLICKABLE}, div, span, i, svg`).filter((node) => {
    const box = node.getBoundingClientRect();
    const [x, y] = [(box.left + box.right) / 2, (box.top + box.bottom) / 2];
    const isAtIt = x >= left - 12 && x <= right + 12 && y >= top - 12 && y <= bottom + 12;
    return isAtIt && REMOVES.test(buttonLabel(node));
  });
  if (named.length > 0) return innermost(named)[0]!;
  const corner = elementAt(document, right - 8, top + 8);
  return corner === thumbnail ? null : corner;
}

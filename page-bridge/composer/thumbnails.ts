/** The small pictures above the composer that show what is attached to the message. */
import { findComposer } from './finder.ts';
import type { Hands } from './hands.ts';
import {
  buttonLabel,
  CLICKABLE,
  controlsIn,
  elementAt,
  elementsIn,
  innermost,
  selfAndParents,
} from './nodes.ts';
import { StageStop } from './result.ts';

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

/** How tall the part of the page may be in which a message is written. What is taller holds the chat too. */
const TALLEST_AREA = 320;

/** The media that would go out with the message. The chat's own pictures aren't among them. */
export function attachedMedia(document: Document): HTMLElement[] {
  const field = findComposer(document);
  if (!field) return [];
  const { top } = field.getBoundingClientRect();
  const around = selfAndParents(field);
  const tooTall = around.findIndex((node) => node.getBoundingClientRect().height > TALLEST_AREA);
  const area = tooTall < 0 ? around.at(-1) : around[tooTall - 1];
  const isAboveField = (node: HTMLElement) =>
    node.matches('img, video') &&
    node.getBoundingClientRect().bottom <= top + 4 &&
    area !== undefined &&
    selfAndParents(node).includes(area);
  return innermost(composerThumbnails(document)).filter(
    (node) => isAboveField(node) || removeButtonsAt(node).length > 0,
  );
}

/** Somebody may attach media by hand while a staging runs. They would go out with its message, at its price. */
export function requireNoMoreMedia(document: Document, count: number): void {
  if (attachedMedia(document).length > count) throw new StageStop('media_left_in_composer');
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
  const [named] = removeButtonsAt(thumbnail);
  if (named) return named;
  const { ownerDocument: document } = thumbnail;
  const { right, top } = thumbnail.getBoundingClientRect();
  const corner = elementAt(document, right - 8, top + 8);
  return corner === thumbnail ? null : corner;
}

function removeButtonsAt(thumbnail: HTMLElement): HTMLElement[] {
  const { ownerDocument: document } = thumbnail;
  const { left, right, top, bottom } = thumbnail.getBoundingClientRect();
  const named = controlsIn(document, `${CLICKABLE}, div, span, i, svg`).filter((node) => {
    const box = node.getBoundingClientRect();
    const [x, y] = [(box.left + box.right) / 2, (box.top + box.bottom) / 2];
    const isAtIt = x >= left - 12 && x <= right + 12 && y >= top - 12 && y <= bottom + 12;
    return isAtIt && REMOVES.test(buttonLabel(node));
  });
  return innermost(named);
}

/**
 * The small pictures that show what is attached to the message. They hang in the composer's own part of the page. The
 * chat's pictures may lie as close to the message field, look the same and have any words beside them.
 */
import { isTall, scrolls, scrollsLikeChat } from './conversation.ts';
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

const PICTURES = 'img, video, [style*="background-image"]';
const THUMBNAILS = [
  PICTURES,
  ...['thumb', 'preview', 'attachment', 'media-item'].map((piece) => `[class*="${piece}" i]`),
].join(', ');
/** Never "delete": that is what a picture in the chat itself offers. */
const REMOVES = /\b(remove|clear|close|ta bort|stäng|entfernen|schließen)\b|[×✕✖]|^x$/;

/** The media that would go out with the message. */
export function attachedMedia(document: Document): HTMLElement[] {
  const field = findComposer(document);
  if (!field) return [];
  const { top } = field.getBoundingClientRect();
  const near = elementsIn(document, THUMBNAILS).filter((node) => {
    const box = node.getBoundingClientRect();
    const isLarge = box.width >= 36 && box.height >= 36;
    return isLarge && box.top >= top - 220 && box.bottom <= top + 110;
  });
  const around = selfAndParents(field);
  return innermost(near).filter((node) => {
    const place = placeOf(node, around);
    if (place === 'elsewhere') return false;
    const isPictureAbove = node.matches(PICTURES) && node.getBoundingClientRect().bottom <= top + 4;
    return (place === 'composer' && isPictureAbove) || removeButtonsAt(node).length > 0;
  });
}

/** Where a node hangs, told by what it shares with the message field, of which `around` are the surroundings. */
function placeOf(node: HTMLElement, around: readonly HTMLElement[]): 'composer' | 'elsewhere' | 'unclear' {
  const path = selfAndParents(node);
  const depth = path.findIndex((parent) => around.includes(parent));
  const shared = path[depth];
  if (depth < 1 || !shared) return 'elsewhere';
  const own = path.slice(0, depth);
  if (own.some(isTall)) return 'elsewhere';
  if (own.some(scrollsLikeChat)) return 'unclear';
  if (!isTall(shared)) return 'composer';
  if (shared !== around.find(isTall)) return 'elsewhere';
  // A row of its own between the chat and the composer.
  const { top } = node.getBoundingClientRect();
  const isBelowChat = ([...shared.children] as HTMLElement[]).some(
    (other) =>
      !own.includes(other) &&
      !around.includes(other) &&
      (isTall(other) || scrolls(other)) &&
      other.getBoundingClientRect().bottom <= top + 4,
  );
  return isBelowChat ? 'composer' : 'unclear';
}

/**
 * Somebody may attach media by hand while a staging runs. They would go out with its message, at its price. And a message
 * that the user has just sent may have cleared the staged ones away.
 */
export function requireMedia(document: Document, count: number): void {
  const attached = attachedMedia(document).length;
  if (attached > count) throw new StageStop('media_left_in_composer');
  if (attached < count) throw new StageStop('thumbnails_not_visible');
}

/** Takes all media out of the message, as far as the page lets it. */
export async function removeAttachedMedia(hands: Hands): Promise<void> {
  const attached = () => attachedMedia(hands.document);
  for (let left = attached(); left.length > 0; left = attached()) {
    const count = left.length;
    hands.forceClick(removeButtonOf(left[0]!));
    if (!(await hands.see(() => attached().length < count, 700))) return;
  }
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

/** Only what acts as a button: people write such words too. */
function removeButtonsAt(thumbnail: HTMLElement): HTMLElement[] {
  const { ownerDocument: document } = thumbnail;
  const { left, right, top, bottom } = thumbnail.getBoundingClientRect();
  const named = controlsIn(document, `${CLICKABLE}, [aria-label], [title]`).filter((node) => {
    const box = node.getBoundingClientRect();
    const [x, y] = [(box.left + box.right) / 2, (box.top + box.bottom) / 2];
    const isAtIt = x >= left - 12 && x <= right + 12 && y >= top - 12 && y <= bottom + 12;
    const label = buttonLabel(node);
    return isAtIt && label.length <= 40 && REMOVES.test(label);
  });
  return innermost(named);
}

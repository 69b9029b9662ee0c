/** Tells what of Fansly's media menus and its vault picker is open. */
import { toolsIn } from './controls.ts';
import { floats, saidBeside } from './conversation.ts';
import { findComposer } from './finder.ts';
import {
  elementsIn,
  holds,
  innermost,
  isVisibleComposerControl,
  leadsAway,
  selfAndParents,
  textOf,
  visibleTextOf,
} from './nodes.ts';

const MEDIA = [
  'img, video, [style*="background-image"]',
  ...['thumb', 'tile', 'media-item'].map((piece) => `[class*="${piece}" i]`),
].join(', ');

const MENU_ITEMS = 'button, [role="menuitem"], a, li, div, span';
const FILE_NAME = /IMG_|\.jpe?g|\.mp4|\.mov|\.webm/i;
const ADD_COUNTED_MEDIA = /add\s*\d+\s*media/i;

/** The list of chats repeats what was said last, in links. */
const offersSources = (node: Element) => holds(textOf(node), 'from vault', 'upload new') && !leadsAway(node);

export const visibleMenuItems = (document: Document) =>
  toolsIn(document, MENU_ITEMS).filter((node) => {
    const { length } = textOf(node);
    return length >= 3 && length <= 59;
  });

export function uploadMenuNearComposer(document: Document): HTMLElement[] {
  const field = findComposer(document)?.getBoundingClientRect();
  if (!field) return [];
  return visibleMenuItems(document).filter((node) => {
    const { top, bottom, left, right } = node.getBoundingClientRect();
    const inHeight = top >= field.top - 220 && bottom <= field.bottom + 60;
    return inHeight && left >= field.left - 280 && right <= field.left + 120;
  });
}

/** The small menu "From Vault" / "Upload New" that opens from the composer's control for media. */
export function hasUploadSourceMenu(document: Document): boolean {
  if (uploadMenuNearComposer(document).some(offersSources)) return true;
  const composer = findComposer(document);
  if (!composer) return false;
  const field = composer.getBoundingClientRect();
  const menus = ['popover', 'dropdown', 'menu'].map((piece) => `[class*="${piece}" i]`);
  return toolsIn(document, [...menus, '[role="menu"]', '[role="listbox"]'].join(', ')).some((node) => {
    const { top, bottom } = node.getBoundingClientRect();
    const isNear = bottom >= field.top - 120 && top <= field.bottom + 90;
    return isNear && !node.contains(composer) && offersSources(node);
  });
}

/** The overlay in which media of the vault are chosen. */
export function findVaultPickerRoot(document: Document): HTMLElement | null {
  const composer = findComposer(document);
  const isPicker = (node: HTMLElement) => holdsMedia(node) && liesOverChat(node, composer);
  const headings = toolsIn(document, 'h1, h2, h3, h4, strong, div, span, button').filter((node) => {
    const text = textOf(node);
    // The menu's entry "From Vault" leads to the picker. It heads nothing, whatever pictures stand near it.
    if (text.length > 48 || offersSources(node)) return false;
    return holds(text, 'vault', 'select media', 'upload media') || ADD_COUNTED_MEDIA.test(text);
  });
  for (const heading of headings) {
    const root = selfAndParents(heading, 12).find((node) => {
      const { width, height } = node.getBoundingClientRect();
      return width > 260 && height > 180 && holdsMedia(node);
    });
    if (root && isPicker(root)) return root;
  }
  const overlays = ['modal', 'overlay', 'drawer', 'picker'].map((piece) => `[class*="${piece}" i]`);
  const candidates = toolsIn(document, ['[role="dialog"]', ...overlays].join(', '));
  const titles = ['vault', 'select media', 'add media', 'all media'];
  return (
    candidates.find((node) => isPicker(node) && !offersSources(node) && holds(textOf(node), ...titles)) ??
    null
  );
}

export function isVaultGridView(document: Document): boolean {
  const root = findVaultPickerRoot(document);
  if (!root) return showsLooseGrid(document);
  const text = textOf(root);
  return (
    elementsIn(root, MEDIA).some(isVisibleComposerControl) ||
    FILE_NAME.test(text) ||
    ADD_COUNTED_MEDIA.test(text)
  );
}

/** A grid without a heading or pictures still shows its albums and file names. */
function showsLooseGrid(document: Document) {
  if (!holds(visibleTextOf(document), 'upload to vault', 'overview', 'posts', 'messages')) return false;
  const composer = findComposer(document);
  const names = toolsIn(document, 'div, span, p').filter((node) => FILE_NAME.test(textOf(node)));
  return innermost(names).some((node) => liesOverChat(node, composer));
}

export const vaultOrUploadMenuOpened = (document: Document) =>
  hasUploadSourceMenu(document) || isVaultGridView(document);

const holdsMedia = (node: Element) => elementsIn(node, MEDIA).length > 0;

/**
 * Whether the node belongs to something that lies over the chat. Words and pictures in the chat itself look much like
 * a picker's.
 */
export function liesOverChat(node: HTMLElement, composer = findComposer(node.ownerDocument)): boolean {
  if (saidBeside(composer)(node)) return false;
  const around = composer ? selfAndParents(composer) : [];
  return selfAndParents(node).some((parent) => !around.includes(parent) && floats(parent));
}

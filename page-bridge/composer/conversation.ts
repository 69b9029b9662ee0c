/**
 * What was said in the open chat. People write "from vault" and "$5" too, and their pictures lie close to the message
 * field, so whoever looks for Fansly's tools or for attached media must not look there.
 */
import { selfAndParents } from './nodes.ts';

/** How tall the part of the page may be in which a message is written. What is taller holds the chat too. */
const TALLEST_PART = 320;
/** A row of attached media may scroll sideways. What scrolls and is taller than such a row is a chat. */
const TALLEST_ROW = 160;

export const isTall = (node: Element) => node.getBoundingClientRect().height > TALLEST_PART;

const styleOf = (node: Element) => node.ownerDocument.defaultView?.getComputedStyle(node);

export const scrolls = (node: Element) => /auto|scroll/.test(styleOf(node)?.overflowY ?? '');

export const scrollsLikeChat = (node: Element) =>
  scrolls(node) &&
  (node.getBoundingClientRect().height > TALLEST_ROW || node.scrollHeight > node.clientHeight + 2);

/** Whether a node, or something around it, lies over the page instead of in it. */
export const floats = (node: Element) =>
  node.matches('dialog, [role="dialog"], [aria-modal="true"]') ||
  /fixed|absolute/.test(styleOf(node)?.position ?? '');

/** The closest surroundings of the message field that hold its chat as well. */
const paneAround = (composer: HTMLElement): HTMLElement | undefined => selfAndParents(composer).find(isTall);

/** Tells whether a node belongs to what was said in the composer's chat. */
export function saidBeside(composer: HTMLElement | null): (node: Element) => boolean {
  const pane = composer && paneAround(composer);
  if (!pane) return () => false;
  const around = selfAndParents(composer);
  const { top } = composer.getBoundingClientRect();
  const { width } = pane.getBoundingClientRect();
  const chats = ([...pane.children] as HTMLElement[]).filter((part) => {
    if (around.includes(part) || !(isTall(part) || scrollsLikeChat(part))) return false;
    // Some pages lay the chat out that way. Unlike a dialog it fills its pane down to the composer.
    const box = part.getBoundingClientRect();
    return !floats(part) || (box.width >= 0.9 * width && box.bottom <= top + 4);
  });
  return (node) => chats.some((chat) => chat.contains(node));
}

/** Opens a chat by itself, whichever the list shows first. Only for probes: nothing may be sent to a fan found this way. */
import { findComposer, isOnMessagesPath } from './finder.ts';
import type { Hands } from './hands.ts';
import { elementsIn, textOf } from './nodes.ts';

const HANDLE = /@[\w.-]{2,}/;
const NO_CHATS = /search|filter|compose|new message|mass message/i;
/**
 * With plain `div` and `button` in it, this list matches nearly everything, so the choice rests on
 * the filter in `chatRow`.
 */
const ROWS = [
  'a[href*="messages"]',
  ...['conversation', 'chat-item', 'thread', 'group'].map((piece) => `[class*="${piece}" i]`),
  '[class*="message-list" i] a',
  '[class*="inbox" i] a',
  'div',
  'button',
].join(', ');

/**
 * Returns at once when a composer is there. Otherwise it works only on the given origin, goes to
 * the messages path if needed and clicks up to two candidates. The result is read from the page at
 * the end, not taken from the clicks.
 */
export async function ensureMessagesComposerOpen(hands: Hands, webOrigin: string): Promise<boolean> {
  const { document } = hands;
  const isOpen = () => findComposer(document) !== null;
  if (isOpen()) return true;
  if (document.location.origin !== webOrigin) return false;
  if (!isOnMessagesPath(document)) {
    document.location.assign(`${webOrigin}/messages`);
    await hands.pause(2_200);
  }
  await openRow(hands, chatRow(document));
  if (!isOpen()) await openRow(hands, nameInList(document));
  return isOpen();
}

/**
 * Does nothing without a row. What `see` returns is dropped, because the caller looks for the
 * composer itself before it tries the next candidate.
 */
async function openRow(hands: Hands, row: HTMLElement | undefined) {
  if (!row) return;
  row.click();
  await hands.see(() => findComposer(hands.document) !== null, 1_800);
}

function chatRow(document: Document): HTMLElement | undefined {
  const width = document.defaultView?.innerWidth ?? 0;
  const rows = elementsIn(document, ROWS).filter((node) => {
    const box = node.getBoundingClientRect();
    const text = textOf(node);
    // Height counts only for nodes without a chat link or a handle: 44 to 120 pixels with at least
    // two characters.
    const isChat =
      leadsToChat(node) || HANDLE.test(text) || (box.height >= 44 && box.height <= 120 && text.length >= 2);
    const isInList = box.width > 72 && box.height > 28 && box.left < width / 2;
    return isChat && isInList && text.length < 160 && !NO_CHATS.test(text);
  });
  const named = rows.filter((row) => HANDLE.test(textOf(row)));
  // A link to a chat beats a handle: first a row with both, then any chat link, then a handle
  // alone, then whatever passed the filter.
  return named.find(leadsToChat) ?? rows.find(leadsToChat) ?? named[0] ?? rows[0];
}

const leadsToChat = (node: Element) => /groupid|\/messages\//i.test(node.getAttribute('href') ?? '');

/**
 * The fallback when the click on `chatRow`'s choice opened no composer. It asks for a handle in a
 * short text, within the left 42 percent of the window: left of 537.6 in one 1280 wide.
 */
function nameInList(document: Document): HTMLElement | undefined {
  const width = document.defaultView?.innerWidth ?? 0;
  return elementsIn(document, 'div, span, a, button, p').find((node) => {
    const { left, height } = node.getBoundingClientRect();
    const text = textOf(node);
    return HANDLE.test(text) && text.length < 80 && left < 0.42 * width && height > 30 && height < 120;
  });
}

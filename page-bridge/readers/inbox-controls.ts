/** Where a page leads to its messages, and which badges belong there. */
import { rectDistance } from '../dom/boxes.ts';
import type { SeenElement } from '../dom/survey.ts';
import type { PageView } from './page-view.ts';

const CONTROLS = 'a, button, [role="button"], [role="link"]';
const NAMES = ['href', 'aria-label', 'title', 'data-testid', 'data-test', 'class'];
const INBOX_WORDS = /\b(messages?|inbox|conversations?|chat|mail|envelope)\b/i;
const CONTEXT_WORDS = /\b(messages?|inbox|conversations?|chat)\b/i;
const NOTICE_WORDS = /\b(notifications?|bell|alert)\b/i;
const MARKUP_LENGTH = 1_800;
const NEAR = 44;

export interface InboxControls {
  /** Whether the element says that it is about messages, or stands beside a control that leads to them. */
  belongsToInbox(seen: SeenElement): boolean;
}

export function inboxControls({ document, onScreen, viewport }: PageView): InboxControls {
  const lowest = Math.min(260, viewport.height * 0.36);
  const controls = onScreen.filter(({ node, box }) => {
    if (box.top > lowest || !node.matches(CONTROLS)) return false;
    const descriptor = nodeDescriptor(node);
    return INBOX_WORDS.test(descriptor) && !NOTICE_WORDS.test(descriptor);
  });

  /** What an element contains is no context: a page's frame holds the way to the messages, and everything else too. */
  function hasMessageContext(node: Element) {
    let place: Element | null = node;
    for (let level = 0; place && place !== document.documentElement && level <= 7; level += 1) {
      if (CONTEXT_WORDS.test(ownNames(place))) return true;
      place = place.parentElement;
    }
    return false;
  }

  /** Navigation bars hold both, and the bell's badge counts no messages. */
  function isOfNotifications(node: Element) {
    const control = node.closest(CONTROLS);
    return control !== null && NOTICE_WORDS.test(nodeDescriptor(control));
  }

  return {
    belongsToInbox: ({ node, box }) =>
      !isOfNotifications(node) &&
      (controls.some((control) => rectDistance(control.box, box) <= NEAR) || hasMessageContext(node)),
  };
}

/** What an element says about itself, and the beginning of its contents. */
const nodeDescriptor = (node: Element) => `${ownNames(node)} ${startOfMarkup(node)}`;

const ownNames = (node: Element) => NAMES.map((name) => node.getAttribute(name) ?? '').join(' ');

/** Written by hand, since `outerHTML` writes out the whole page for an element at its top. */
function startOfMarkup(node: Element): string {
  const walker = node.ownerDocument.createTreeWalker(node, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT);
  let markup = '';
  for (let part: Node | null = node; part && markup.length < MARKUP_LENGTH; part = walker.nextNode()) {
    markup +=
      part instanceof Element
        ? `<${part.localName} ${part
            .getAttributeNames()
            .map((name) => `${name}="${part.getAttribute(name)}"`)
            .join(' ')}>`
        : (part.nodeValue ?? '');
  }
  return markup.slice(0, MARKUP_LENGTH);
}

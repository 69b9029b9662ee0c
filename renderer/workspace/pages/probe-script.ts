/*
 * Reads a page from its visible elements and text alone. It first picks the element most likely to
 * be the message field, then takes the fan's name from that field's label and the online count
 * from the page's text. Whether a chat is open, and partly whether somebody is signed in, follows
 * from having found such a field. It is handed to the page to run, so everything it needs is
 * defined inside it.
 */
import type { ProbeReading } from './page-state.ts';

/** Runs inside a Fansly page (run-in-page.ts): what the window can see there without the help of the page's script. */
export function readFanslyPage(): ProbeReading {
  const height = window.innerHeight;
  const oneLine = (text: string) => text.replace(/\s+/g, ' ').trim();
  const labelOf = (element: Element) =>
    oneLine(
      [element.getAttribute('placeholder'), element.getAttribute('aria-label'), element.textContent].join(
        ' ',
      ),
    );
  const composers = [
    ...document.querySelectorAll<HTMLElement>(
      'textarea, [contenteditable]:not([contenteditable="false"]), [role="textbox"], input[type="text"], input:not([type])',
    ),
  ].filter((element) => {
    const box = element.getBoundingClientRect();
    const isVisible = box.width > 0 && box.height > 0 && box.bottom > 0 && box.top < height;
    // The field must start in the lower part of the window: at a height of 700, below 315. This
    // leaves out inputs near the top.
    const isLow = box.width > 120 && box.height > 18 && box.top > 0.45 * height;
    return isVisible && isLow && !/search|filter/i.test(labelOf(element));
  });
  const lowest = (a: HTMLElement, b: HTMLElement) =>
    b.getBoundingClientRect().bottom - a.getBoundingClientRect().bottom;
  // A field that has the focus wins over position; otherwise the one reaching furthest down is
  // taken.
  const composer =
    composers.find((element) => element === document.activeElement) ?? composers.sort(lowest)[0] ?? null;

  const text = document.body.innerText ?? document.body.textContent ?? '';
  const label = composer ? labelOf(composer) : '';
  const name = /message\s+@?([\w.-]{2,40})/i.exec(label)?.[1];
  // Reads both "Online fans (12)" and "12 online fans", each with its own group. Without a match
  // the count is reported as unobserved, not as a real 0.
  const online = /online fans\s*\(?(\d{1,4})\)?|(\d{1,4})\s+online fans/i.exec(text);
  const isMessagesView =
    /\/(messages?|chats?|inbox)(\/|$)/i.test(location.pathname) ||
    /search conversations|fan insights|mark as read|message\s*@/i.test(text);
  const box = composer?.getBoundingClientRect();
  return {
    url: location.href,
    title: document.title,
    isMessagesView,
    isChatOpen: isMessagesView && composer !== null,
    hasComposer: composer !== null,
    composerLabel: label,
    composerRect: box
      ? {
          left: Math.round(box.left),
          top: Math.round(box.top),
          bottom: Math.round(box.bottom),
          width: Math.round(box.width),
          height: Math.round(box.height),
          viewportWidth: window.innerWidth,
          viewportHeight: height,
        }
      : null,
    activeChatHandle: name ? `@${name}` : '',
    onlineCount: Number(online?.[1] ?? online?.[2] ?? 0),
    onlineObserved: online !== null,
    loggedInHint: composer !== null || document.querySelector('a[href*="messages"]') !== null,
  };
}

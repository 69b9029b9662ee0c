/** How many conversations are unread, by the best evidence that the page shows. */
import type { UnreadSource } from '../../shared/fansly/host-messages.ts';
import { cssColorParts, pseudoContent, type Colour } from '../dom/looks.ts';
import { COUNT, countOf, numberFromText } from '../dom/texts.ts';
import { inboxControls, type InboxControls } from './inbox-controls.ts';
import type { SeenElement } from '../dom/survey.ts';
import type { PageView } from './page-view.ts';

/**
 * An empty `source` goes with `observed: false`. A count of 0 that was observed is a real answer
 * and names its source.
 */
export interface UnreadSnapshot {
  count: number;
  /** False when the page showed nothing about it: the count is then unknown, not 0. */
  observed: boolean;
  source: UnreadSource | '';
}

/**
 * The whole text must be a count, with a plus sign at most, as in "99+". A number within a
 * sentence does not pass.
 */
const SHORT_COUNT = new RegExp(`^(${COUNT})\\+?$`);
const MARK_AS_READ = new RegExp(String.raw`mark\s*as\s*read\s*\(\s*(${COUNT})\s*\)`, 'i');
const IN_TITLE = new RegExp(String.raw`[([](${COUNT})[)\]]`);
const LABELLED = ['aria-label', 'title']
  .flatMap((name) => [`[${name}*="unread" i]`, `[${name}*="message" i]`])
  .concat('[data-unread-count]', '[data-badge-count]')
  .join();
const ROWS = [
  ...['unread', 'conversation', 'thread'].map((word) => `[class*="${word}"]`),
  '[data-unread="true"]',
  '[aria-label*="unread" i]',
].join();
/** A longer text is no label but the contents of a whole area, with numbers of any kind. */
const LABEL_LENGTH = 80;

/**
 * The evidence is tried from the strongest to the weakest, and the first that gives a count above
 * 0 ends the search. Changing the order changes the answer wherever two sources disagree.
 */
export function unreadSnapshot(view: PageView): UnreadSnapshot {
  const { document, text } = view;
  const marked = MARK_AS_READ.exec(text)?.[1];
  // The match is text, so "0" is truthy here and gives an observed count of 0, without a look at
  // weaker evidence.
  if (marked) return { count: countOf(marked), observed: true, source: 'mark-as-read' };

  const controls = inboxControls(view);
  const titled = /message|inbox|unread/i.test(document.title)
    ? IN_TITLE.exec(document.title)?.[1]
    : undefined;
  // These are functions so that a later, dearer look at the page is taken only when the earlier
  // ones found nothing.
  const evidence: [UnreadSource, () => number][] = [
    ['message-navigation-badge', () => messageNavigationBadgeCount(view, controls)],
    ['inbox-badge', () => explicitUnreadCount(view, controls)],
    ['title', () => countOf(titled)],
    ['unread-rows', () => unreadRowFallback(view)],
  ];
  for (const [source, read] of evidence) {
    const count = read();
    // A title such as "(0) Messages" settles the matter, while a 0 from the other sources only
    // means that they found nothing.
    if (count > 0 || (source === 'title' && titled)) return { count, observed: true, source };
  }
  return hasMarkAsRead(view)
    ? { count: 0, observed: true, source: 'mark-read-empty' }
    : { count: 0, observed: false, source: '' };
}

/**
 * The largest count is taken, not the sum, since nested elements can show the same badge more than
 * once. The cheap checks of size and text come before the walk through the ancestors and the
 * computed styles.
 */
function messageNavigationBadgeCount({ onScreen }: PageView, controls: InboxControls): number {
  const counts = onScreen.map((seen) => {
    const { node, box } = seen;
    const fits = box.width >= 8 && box.width <= 46 && box.height >= 8 && box.height <= 38;
    if (!fits || node.childElementCount > 3) return 0;
    const text = node.textContent.trim();
    // An empty element stays in, because its number may be drawn by a pseudo-element, which is
    // read further down.
    if (text !== '' && !SHORT_COUNT.test(text)) return 0;
    if (!controls.belongsToInbox(seen)) return 0;
    const shown = (text + pseudoContent(node)).trim();
    return SHORT_COUNT.test(shown) && isColorfulBadge(node) ? numberFromText(shown) : 0;
  });
  return Math.max(0, ...counts);
}

/**
 * One sign is enough: round corners, a background that is coloured and not too transparent, or
 * coloured text. Grey has a spread of 0, while rgb(255, 59, 48) has 207.
 */
function isColorfulBadge(node: Element): boolean {
  const style = node.ownerDocument.defaultView?.getComputedStyle(node);
  if (!style) return false;
  const background = cssColorParts(style.backgroundColor);
  return (
    parseFloat(style.borderTopLeftRadius) >= 8 ||
    ((background?.a ?? 0) > 0.2 && spread(background) > 40) ||
    spread(cssColorParts(style.color)) > 50
  );
}

const spread = (colour: Colour | null) =>
  colour ? Math.max(colour.r, colour.g, colour.b) - Math.min(colour.r, colour.g, colour.b) : 0;

function explicitUnreadCount({ onScreen }: PageView, controls: InboxControls): number {
  const counts = onScreen
    .filter((seen) => seen.node.matches(LABELLED) && controls.belongsToInbox(seen))
    .map(({ node }) => {
      const text = node.textContent.trim();
      // The parts are joined with the data attribute first. "Inbox" with the label "4 unread" is
      // read as "Inbox 4 unread", which gives 4. Parts that are absent, empty or too long drop
      // out.
      return numberFromText(
        [
          node.getAttribute('data-unread-count') ?? node.getAttribute('data-badge-count'),
          text.length <= LABEL_LENGTH && text,
          node.getAttribute('aria-label'),
          node.getAttribute('title'),
        ]
          .filter(Boolean)
          .join(' '),
      );
    });
  return Math.max(0, ...counts);
}

const unreadRowFallback = ({ onScreen }: PageView): number =>
  onScreen.filter(({ node }: SeenElement) => {
    // `ROWS` also takes in plain conversations and threads. Only those whose own attributes speak
    // of something unread are counted, one for each element.
    if (!node.matches(ROWS)) return false;
    const said = ['class', 'aria-label', 'data-unread'].map((name) => node.getAttribute(name)).join(' ');
    return /unread|new message|unopened|true/i.test(said);
  }).length;

/**
 * Asked last, when no count was found. It searches hidden buttons too, so a closed menu can still
 * show that there is nothing to mark.
 */
const hasMarkAsRead = (view: PageView): boolean =>
  view
    .find('button, [role="button"]')
    .some((node) =>
      /mark as read/i.test(
        `${node.textContent} ${node.getAttribute('aria-label') ?? ''} ${node.getAttribute('title') ?? ''}`,
      ),
    );

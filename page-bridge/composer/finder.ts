/**
 * Finds the message field of the open chat. Fansly's markup changes, so nothing here knows its classes or ids: every
 * editable field is scored by where it lies and what its placeholder says. Nothing is remembered between two calls,
 * because chats, menus and pickers open and close at any time.
 */
import { recordOf } from '../../shared/fansly/records.ts';
import { viewportOf } from '../dom/boxes.ts';
import { saidBeside } from './conversation.ts';
import {
  buttonLabel,
  CLICKABLE,
  elementAt,
  elementsIn,
  leadsAway,
  isVisibleComposerControl,
  selfAndParents,
  visibleTextOf,
} from './nodes.ts';

/**
 * Deliberately wide: the class and test-id pieces also hit wrappers and buttons, which the check
 * for editable nodes drops later.
 */
const CANDIDATES = [
  'textarea',
  'input[type="text"]',
  '[contenteditable]',
  '[role="textbox"]',
  ...['composer', 'message-input', 'chat-input', 'messageInput'].map((piece) => `[class*="${piece}" i]`),
  ...['message', 'composer'].map((piece) => `[data-testid*="${piece}" i]`),
].join(', ');

/**
 * The lookbehind keeps "message" from matching as the tail of a longer word. Without a g flag,
 * test() carries no position from one call to the next.
 */
const MESSAGE_AT = /(?<!\w)message\s*@/i;
const INVITATIONS = ['type a message', 'write a message', 'send a message'];
const SEARCHES = ['search conversations', 'search fans', 'search users', 'filter fans'];

export const isOnMessagesPath = (document: Document) => document.location.pathname.includes('/messages');

/** Placeholder, accessible label and text, in lower case. */
export const composerNodeLabel = (node: Element | null | undefined) =>
  [node?.getAttribute('placeholder'), node?.getAttribute('aria-label'), node?.textContent]
    .map((part) => part ?? '')
    .join(' ')
    .toLowerCase();

/**
 * An empty contenteditable attribute means true in HTML, hence the comparison with ''.
 * isContentEditable also covers elements that inherit it from a parent.
 */
function isEditableComposerNode(node: HTMLElement): boolean {
  const editable = node.getAttribute('contenteditable')?.toLowerCase();
  return (
    /^(textarea|input)$/i.test(node.tagName) ||
    node.isContentEditable ||
    editable === 'true' ||
    editable === ''
  );
}

function isSearchLikeComposer(node: Element): boolean {
  const label = composerNodeLabel(node);
  return SEARCHES.some((search) => label.includes(search));
}

/** −1 for what can't be the composer; otherwise the more the likelier. */
function scoreComposerCandidate(node: HTMLElement | null | undefined, document: Document): number {
  if (!node || !isEditableComposerNode(node) || isSearchLikeComposer(node)) return -1;
  const { height: viewportHeight } = viewportOf(document);
  const { width, height, top, bottom } = node.getBoundingClientRect();
  // Hidden elements measure 0 by 0 and drop out here, as do fields scrolled wholly above or below
  // the viewport.
  if (width < 80 || height < 14 || bottom <= 0 || top >= viewportHeight) return -1;
  const label = composerNodeLabel(node);
  const namesFan = MESSAGE_AT.test(label);
  // In a viewport 800 high, a field in an open chat must start at 440 or lower unless its label
  // names the fan.
  if (isOnMessagesPath(document) && top < 0.55 * viewportHeight && !namesFan) return -1;
  // Bottom is above 0 here, so a score can't be mistaken for −1. In a viewport 800 high, a field
  // from 740 to 780 gets 780 + 1,200 = 1,980, and 5,980 when it names the fan. The name thus
  // outweighs place and invitation together.
  return (
    bottom +
    (top > 0.62 * viewportHeight ? 1_200 : 0) +
    (namesFan ? 4_000 : 0) +
    (INVITATIONS.some((invitation) => label.includes(invitation)) ? 1_200 : 0)
  );
}

/** What is searched; a snapshot has gone through the page already. */
interface Sight {
  find(selector: string): readonly Element[];
  readonly text: string;
}

const wholePage = (document: Document): Sight => ({
  find: (selector) => elementsIn(document, selector),
  // A getter, so that the page's text is gathered only if no field has scored.
  get text() {
    return visibleTextOf(document);
  },
});

/** The likeliest first. */
function visibleComposerCandidates(document: Document, sight: Sight = wholePage(document)): HTMLElement[] {
  const nodes = sight.find(CANDIDATES) as HTMLElement[];
  const scored = nodes
    .map((node) => ({ node, score: scoreComposerCandidate(node, document) }))
    .filter(({ score }) => score >= 0);
  // Sorting happens on the array that map and filter have made, so the list that a snapshot handed
  // in keeps its order.
  if (scored.length > 0) return scored.sort((one, other) => other.score - one.score).map(({ node }) => node);

  // From here on no node has scored. The looser measures below count only if the page itself
  // speaks of a message to someone; otherwise a small field would pass for the composer.
  if (!MESSAGE_AT.test(sight.text)) return [];
  return nodes
    .filter((node) => {
      const { width, height, bottom } = node.getBoundingClientRect();
      const fits = width > 60 && height > 12 && bottom > 0.55 * viewportOf(document).height;
      return fits && isEditableComposerNode(node) && !isSearchLikeComposer(node);
    })
    .sort(lowestFirst);
}

/**
 * The focused field wins if it scores, then the likeliest that names the fan, then the best score.
 * Candidates from the looser search have no score: on the messages path one of them must name the
 * fan, elsewhere the lowest will do.
 */
export function findComposer(document: Document, sight?: Sight): HTMLElement | null {
  const candidates = visibleComposerCandidates(document, sight);
  const scores = (node: HTMLElement) => scoreComposerCandidate(node, document) >= 0;
  const focused = focusedElement(document);
  return (
    candidates.find((node) => node === focused && scores(node)) ??
    candidates.find((node) => MESSAGE_AT.test(composerNodeLabel(node))) ??
    candidates.find(scores) ??
    (isOnMessagesPath(document) ? null : [...candidates].sort(lowestFirst)[0]) ??
    null
  );
}

export const composerRect = (document: Document): DOMRect | null =>
  findComposer(document)?.getBoundingClientRect() ?? null;

/** Other tools of the composer's row. */
export const OTHER_TOOLS =
  /send|skicka|gif|emoji|script|mic|microphone|record|tip|dricks|paper plane|schedule|mass|broadcast|upload new|from vault/;
/** Focuses what can be written to where the app window last saw the composer; failing that, the composer. */
export function focusComposerAtRect(document: Document, rect: unknown): HTMLElement | null {
  const { left, top, width, height } = recordOf(rect);
  const at = (from: unknown, size: unknown) => Number(from) + Math.max(8, (Number(size) || 0) / 2);
  // The rect comes in as unknown. Without this check Number(null) would become 0 and aim at the
  // page's corner; NaN fails the comparison with 0. A left of 500 with a width of 500 aims at 750,
  // and with no width at 508.
  const isGiven = typeof left === 'number' && typeof top === 'number' && left >= 0 && top >= 0;
  const hit = isGiven ? elementAt(document, at(left, width), at(top, height)) : null;
  const field = hit?.closest<HTMLElement>(
    'textarea, input[type="text"], [contenteditable], [role="textbox"]',
  );
  // Something else may stand at the remembered place by now, such as a search field, so what was
  // hit must score like any candidate.
  const composer = field && scoreComposerCandidate(field, document) >= 0 ? field : findComposer(document);
  composer?.focus();
  composer?.click();
  return composer;
}

const UPLOAD_WORDS = /upload|attach|media|image|photo|gallery|vault/;

/** The control just left of the composer that most likely opens the menu for media. */
export function findComposerUploadButton(document: Document): HTMLElement | null {
  const composer = findComposer(document);
  if (!composer) return null;
  const field = composer.getBoundingClientRect();
  const isSaid = saidBeside(composer);
  const isUpload = (node: HTMLElement) => {
    // These exclusions come before both ways to qualify, so even a link labelled "media" is
    // refused if it leads away.
    if (node === composer || isSaid(node) || !isVisibleComposerControl(node) || leadsAway(node)) return false;
    const { right, bottom, width } = node.getBoundingClientRect();
    // With a field that starts at 500, the control's right edge may reach 528, a slight overlap.
    // Its bottom must lie less than 48 from the field's.
    const beside =
      right <= field.left + 28 && Math.abs(bottom - field.bottom) < 48 && width >= 18 && width <= 80;
    const label = `${node.getAttribute('aria-label') ?? ''} ${node.getAttribute('title') ?? ''}`;
    // A neighbour qualifies unless its label names another tool. A control whose own label speaks
    // of uploading qualifies wherever it stands in the container.
    return (beside && !OTHER_TOOLS.test(buttonLabel(node))) || UPLOAD_WORDS.test(label.toLowerCase());
  };
  // Goes outward from the composer's parent and stops at the first container with a match, so a
  // control close by beats one further left in an outer part of the page.
  for (const container of selfAndParents(composer, 11).slice(1)) {
    const [first, ...others] = elementsIn(container, `${CLICKABLE}, div, span`).filter(isUpload);
    // On equal left edges the one found earlier stays, because the comparison is strict.
    if (first) return others.reduce((left, node) => (leftOf(node) < leftOf(left) ? node : left), first);
  }
  return null;
}

/** The focus as the innermost shadow root sees it. */
function focusedElement(document: Document): Element | null {
  let focused = document.activeElement;
  // Each root reports only the host of the next one as focused, so this descends until a root has
  // no focus inside. A closed root shows no shadowRoot, and the descent ends at its host.
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  return focused;
}

const leftOf = (node: Element) => node.getBoundingClientRect().left;

/**
 * Reads the layout at each comparison. Bottoms of 680 and 780 put the 780 first.
 */
const lowestFirst = (one: Element, other: Element) =>
  other.getBoundingClientRect().bottom - one.getBoundingClientRect().bottom;

import { viewportOf } from '../dom/boxes.ts';
import { collectDeepNodes } from '../dom/deep-nodes.ts';

/** What pages make their controls of. */
export const CLICKABLE = 'button, [role="button"], a, [tabindex="0"]';

/** Fansly's pages come in several languages. */
export const SENDS = /\b(send|skicka|senden)\b/;
export const GIVES = /\btip\b|gift|dricks|gåva|trinkgeld|geschenk/;

/** Elements at or below the root, also those that a page keeps in open shadow roots. */
export const elementsIn = (root: Document | Element, selector: string) =>
  collectDeepNodes(selector, root) as HTMLElement[];

/** The same, as far as they are on screen. */
export const controlsIn = (root: Document | Element, selector: string) =>
  elementsIn(root, selector).filter(isVisibleComposerControl);

const collapsed = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ').trim();

export const textOf = (node: Element) => collapsed(node.textContent);

/** The page's text as a person sees it. */
export const visibleTextOf = ({ body }: Document) => body?.innerText || body?.textContent || '';

/** Editors keep line breaks and blanks in their own ways. */
export const sameText = (one: string, other: string) => one.replace(/\s/g, '') === other.replace(/\s/g, '');

/** What follows after the start, whatever space stands in between. Null when the text begins otherwise. */
export function textAfter(text: string, start: string): string | null {
  let end = 0;
  for (const letter of start.replace(/\s/g, '').split('')) {
    while (/\s/.test(text.charAt(end))) end += 1;
    if (text.charAt(end) !== letter) return null;
    end += 1;
  }
  return text.slice(end);
}

/** What a control says about itself: text, accessible label and title, in lower case. */
export function buttonLabel(node: Element): string {
  const parts = [node.textContent, node.getAttribute('aria-label'), node.getAttribute('title')];
  return collapsed(parts.join(' ')).toLowerCase();
}

/** On screen and large enough to be used. Sideways nothing is tested, since narrow windows cut pages off. */
export function isVisibleComposerControl(node: Element): boolean {
  const { width, height, top, bottom } = node.getBoundingClientRect();
  return width >= 8 && height >= 8 && bottom > 0 && top < viewportOf(node).height;
}

/** Whether the pieces of a phrase follow each other in the text, with blanks between them or without. */
export const holds = (text: string, ...phrases: string[]) =>
  phrases.some((phrase) => patternOf(phrase).test(text));

const patterns = new Map<string, RegExp>();

function patternOf(phrase: string): RegExp {
  const known = patterns.get(phrase);
  if (known) return known;
  const words = phrase.split(' ').map((word) => word.replace(/[$.*+?^()[\]{}|\\]/g, '\\$&'));
  const pattern = new RegExp(words.join('\\s*'), 'i');
  patterns.set(phrase, pattern);
  return pattern;
}

/**
 * Of nodes in document order those that enclose no other of them. A text is found in every element around it; the one
 * that is meant is the innermost, never the page as a whole.
 */
export function innermost<Node extends Element>(nodes: readonly Node[]): Node[] {
  return nodes.filter((node, index) => {
    const next = nodes[index + 1];
    return !next || !node.contains(next);
  });
}

/** Controls as a person reads them: row by row, each from the left. A row holds what begins close to its first control. */
export function inReadingOrder<Node extends Element>(nodes: readonly Node[], rowHeight: number): Node[] {
  const placed = nodes.map((node) => ({ node, box: node.getBoundingClientRect(), row: 0 }));
  placed.sort((one, other) => one.box.top - other.box.top);
  let rowTop = -Infinity;
  let row = 0;
  for (const entry of placed) {
    if (entry.box.top - rowTop > rowHeight) {
      rowTop = entry.box.top;
      row += 1;
    }
    entry.row = row;
  }
  placed.sort((one, other) => one.row - other.row || one.box.left - other.box.left);
  return placed.map(({ node }) => node);
}

/** The parent, across the border of a shadow root. */
function parentOf(node: Element): Element | null {
  if (node.parentElement) return node.parentElement;
  const root = node.getRootNode();
  return 'host' in root ? (root.host as Element) : null;
}

/** The node and what encloses it, from the inside out. */
export function selfAndParents(node: Element, atMost = Infinity): HTMLElement[] {
  const nodes: Element[] = [];
  for (let at: Element | null = node; at && nodes.length < atMost; at = parentOf(at)) nodes.push(at);
  return nodes as HTMLElement[];
}

/** What a click at that point of the viewport would hit. */
export function elementAt(document: Document, x: number, y: number): HTMLElement | null {
  let node = document.elementFromPoint(x, y);
  while (node?.shadowRoot) {
    const inner = node.shadowRoot.elementFromPoint(x, y);
    if (!inner || inner === node) break;
    node = inner;
  }
  return node as HTMLElement | null;
}

/** Whether a click on it opens another address, such as another fan's chat. */
export const leadsAway = (node: Element | null): boolean =>
  node !== null &&
  selfAndParents(node).some((parent) =>
    parent.matches('a[href]:not([href^="#"]):not([href^="javascript:"])'),
  );

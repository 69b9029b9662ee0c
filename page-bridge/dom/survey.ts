/**
 * Goes through a page as it stands on the screen. A chat of two thousand messages has twenty thousand elements, and this
 * happens several times a second, so of long lists only the entries on screen are looked into.
 */
import { viewportOf } from './boxes.ts';

export interface Survey {
  /** In the document's order; those of an open shadow root follow their host. Hidden ones are there too. */
  readonly elements: readonly SeenElement[];
  readonly longLists: readonly LongList[];
}

export interface SeenElement {
  node: Element;
  box: DOMRect;
  isOnScreen: boolean;
}

interface LongList {
  list: Element;
  entries: readonly Element[];
}

const LONG = 30;
/** From here on, entries are searched by halves instead of one by one. */
const VERY_LONG = 200;
const SAMPLES = 12;

export function surveyPage(document: Document): Survey {
  const { height } = viewportOf(document);
  const elements: SeenElement[] = [];
  const longLists: LongList[] = [];
  if (document.body) visit(document.body);
  return { elements, longLists };

  function visit(parent: Element | ShadowRoot) {
    let entries: Iterable<Element> = parent.children;
    if (parent instanceof Element && parent.childElementCount > LONG) {
      const shown = entriesOnScreen(parent.children, height);
      longLists.push({ list: parent, entries: shown });
      entries = shown;
    }
    for (const node of entries) {
      const box = node.getBoundingClientRect();
      elements.push({ node, box, isOnScreen: box.width > 0 && isBetween(box, height) });
      if (node.shadowRoot) visit(node.shadowRoot);
      // The parts of a drawing say nothing.
      if (node.localName !== 'svg') visit(node);
    }
  }
}

const isBetween = ({ top, bottom }: DOMRect, height: number) => bottom > top && bottom > 0 && top < height;

/** Entries without a height of their own count, since their contents may have one. */
function entriesOnScreen(children: HTMLCollection, height: number): Element[] {
  const isWanted = (node: Element) => {
    const box = node.getBoundingClientRect();
    return box.height === 0 || isBetween(box, height);
  };
  const near = children.length > VERY_LONG ? entriesNearScreen(children, height) : [];
  return near.length > 0 ? near : [...children].filter(isWanted);
}

/** The entries of a list that goes down the page, or up. Of any other order it answers none. */
function entriesNearScreen(children: HTMLCollection, height: number): Element[] {
  const last = children.length - 1;
  const topAt = (index: number) => children[index]!.getBoundingClientRect().top;
  const goesUp = topAt(0) > topAt(last);
  const at = (position: number) => children[goesUp ? last - position : position]!;
  const boxAt = (position: number) => at(position).getBoundingClientRect();

  const samples = Array.from({ length: SAMPLES }, (_, index) =>
    boxAt(Math.floor((index * last) / (SAMPLES - 1))),
  );
  // Hidden entries are nowhere, and can't tell the way.
  const isInOrder = samples.every(
    ({ top, height }, index) => height > 0 && top >= (samples[index - 1]?.top ?? -Infinity),
  );
  if (!isInOrder) return [];

  let first = 0;
  for (let end = children.length; first < end;) {
    const middle = (first + end) >> 1;
    if (boxAt(middle).bottom <= 0) first = middle + 1;
    else end = middle;
  }
  const found: Element[] = [];
  for (let position = first; position <= last && boxAt(position).top < height; position += 1) {
    found.push(at(position));
  }
  return goesUp ? found.reverse() : found;
}

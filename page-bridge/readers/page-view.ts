/**
 * One look at the page, for all readers of one snapshot. Snapshots are frequent and chats are long, so what is dear to
 * find out is found out once, and only if somebody asks.
 */
import { findComposer } from '../composer/finder.ts';
import { viewportOf } from '../dom/boxes.ts';

export interface PageView {
  readonly document: Document;
  readonly viewport: { width: number; height: number };
  /** The page's rendered text. */
  readonly text: string;
  /** What can be seen, in the document's order, with its box. */
  readonly onScreen: readonly SeenElement[];
  /** The message field of the open chat. */
  readonly composer: HTMLElement | null;
}

export interface SeenElement {
  node: Element;
  box: DOMRect;
}

/** Of longer lists only the entries on screen are looked into. */
const LONG_LIST = 30;

export function viewPage(document: Document): PageView {
  const viewport = viewportOf(document);
  const text = once(() => document.body?.innerText || document.body?.textContent || '');
  const onScreen = once(() => (document.body ? seenBelow(document.body, viewport.height) : []));
  const composer = once(() => findComposer(document));
  return {
    document,
    viewport,
    get text() {
      return text();
    },
    get onScreen() {
      return onScreen();
    },
    get composer() {
      return composer();
    },
  };
}

function seenBelow(root: Element, height: number): SeenElement[] {
  const seen: SeenElement[] = [];
  visit(root);
  return seen;

  function visit(parent: Element) {
    const isLong = parent.childElementCount > LONG_LIST;
    for (let node = parent.firstElementChild; node; node = node.nextElementSibling) {
      const box = node.getBoundingClientRect();
      const isVisible = box.width > 0 && box.height > 0 && box.bottom > 0 && box.top < height;
      if (isVisible) seen.push({ node, box });
      // A box without a size may still have contents with one.
      if (isVisible || !isLong || box.height === 0) visit(node);
    }
  }
}

function once<Value>(find: () => Value): () => Value {
  let found: { value: Value } | undefined;
  return () => (found ??= { value: find() }).value;
}

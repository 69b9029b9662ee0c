/**
 * One look at the page, for all readers of one snapshot. Snapshots are frequent, so what is dear to find out is found
 * out once, and only if somebody asks.
 */
import { findComposer } from '../composer/finder.ts';
import { viewportOf } from '../dom/boxes.ts';
import { renderedText } from '../dom/page-text.ts';
import { surveyPage, type SeenElement } from '../dom/survey.ts';

export interface PageView {
  readonly document: Document;
  readonly viewport: { width: number; height: number };
  /** The page's text as a person sees it. */
  readonly text: string;
  /** What can be seen, in the document's order, with its box. */
  readonly onScreen: readonly SeenElement[];
  /** The message field of the open chat. */
  readonly composer: HTMLElement | null;
  /** The elements that match, hidden ones too. */
  find(selector: string): readonly Element[];
}

export function viewPage(document: Document): PageView {
  const survey = once(() => surveyPage(document));
  const text = once(() => renderedText(document, survey()));
  const onScreen = once(() => survey().elements.filter(({ isOnScreen }) => isOnScreen));
  const composer = once(() => findComposer(document, view));
  const view: PageView = {
    document,
    viewport: viewportOf(document),
    get text() {
      return text();
    },
    get onScreen() {
      return onScreen();
    },
    get composer() {
      return composer();
    },
    find: (selector) => survey().elements.flatMap(({ node }) => (node.matches(selector) ? node : [])),
  };
  return view;
}

function once<Value>(find: () => Value): () => Value {
  let found: { value: Value } | undefined;
  return () => (found ??= { value: find() }).value;
}

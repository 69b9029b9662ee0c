/** Finds the element that shows a fan's name, by where it stands and what it says. */
import type { FanIdentity } from '../chat/messaging-groups.ts';
import { viewportOf } from '../dom/boxes.ts';
import { cleanText, comparable } from '../dom/texts.ts';

export type Placement = 'list' | 'header';

export const TIER_CLASS = 'dovra-fan-spend-tag';
export const AMOUNT_CLASS = 'dovra-fan-spend-amount';
const BADGES = `.${TIER_CLASS}, .${AMOUNT_CLASS}`;

const LABELS = "strong, b, [class*='name' i], [class*='username' i], span, div";
const NO_NAME = /search conversations|mark as read|messages|subscribers|followers/i;
/**
 * The look to both sides keeps BUYER from matching within NON-BUYER, and spares names such as
 * `whale_99`.
 */
const TIER_WORDS = /(?<![\w-])(NON-BUYER|BUYER|HIGH VALUE|WHALE)(?![\w-])/gi;

/** What a fan may be called on the page. */
export const fanSpendIdentityKeys = ({ handle, displayName }: FanIdentity): string[] =>
  [handle, displayName].map((name) => comparable(cleanText(name))).filter(({ length }) => length >= 2);

/** What the page itself says there. */
export function textBesideBadges(element: Element): string {
  // Without badges inside, the text is taken whole. Otherwise the nodes are walked at every depth,
  // and a badge counts as a blank so that the texts around it don't run together.
  if (!element.querySelector(BADGES)) return element.textContent;
  return [...element.childNodes]
    .map((node) => {
      if (node instanceof Element) return node.matches(BADGES) ? ' ' : textBesideBadges(node);
      return node instanceof Text ? node.data : '';
    })
    .join('');
}

/** A text as it was before the badges. */
export const textWithoutFanSpendTag = (element: Element): string =>
  cleanText(element.textContent).replace(TIER_WORDS, '').trim();

/** −1 for an element that isn't the fan's label. */
export function identityLabelScore(element: Element, identity: FanIdentity, placement: Placement): number {
  if (element.matches(BADGES) || !isPlaced(element, placement)) return -1;
  const text = textWithoutFanSpendTag(element);
  if (!text || text.length > 100 || NO_NAME.test(text)) return -1;
  // The leading −1 stands for a fan without a usable name, whose list of keys is empty.
  const likeness = Math.max(
    -1,
    ...fanSpendIdentityKeys(identity).map((key) => likenessOf(comparable(text), key)),
  );
  if (likeness < 0) return -1;
  // A `strong` of class `name` that says just `Anna` gets 16 + 4 + 3 + 2 − 4 / 30, about 24.9. The
  // weakest match still gets 7 − 100 / 30, about 3.7, so a match can't fall below zero. Short
  // texts win, which favours the name over a box around it.
  return (
    likeness +
    (element.matches('strong, b') ? 4 : 0) +
    (/name|display/i.test(element.getAttribute('class') ?? '') ? 3 : 0) +
    (element.childElementCount <= 2 ? 2 : 0) -
    Math.min(4, text.length / 30)
  );
}

function isPlaced(element: Element, placement: Placement): boolean {
  const { width, height } = viewportOf(element);
  const box = element.getBoundingClientRect();
  // Too small to be seen, or wholly above or below the viewport.
  if (box.width < 2 || box.height < 2 || box.bottom < 0 || box.top > height) return false;
  // In a viewport of 1500 by 1000, a header label starts 35 to 235 from the top and at least 570
  // from the left; one in the list starts at least 105 down and at most 1050 from the left. At a
  // height of 500 the header ends at 180.
  return placement === 'header'
    ? box.top >= 35 && box.top <= Math.min(235, 0.36 * height) && box.left >= 0.38 * width
    : box.top >= 105 && box.height <= 150 && box.left <= 0.7 * width;
}

function likenessOf(text: string, key: string): number {
  if (text === key) return 16;
  if (text.startsWith(`${key} `)) return 12;
  if (text.includes(`@${key}`)) return 10;
  return key.length >= 4 && text.includes(key) ? 7 : -1;
}

export interface Label {
  element: Element;
  score: number;
}

/** The first of the best. */
export function bestLabel(
  elements: Iterable<Element>,
  identity: FanIdentity,
  placement: Placement,
): Label | null {
  let best: Label | null = null;
  for (const element of elements) {
    const score = identityLabelScore(element, identity, placement);
    if (score >= 0 && score > (best?.score ?? -1)) best = { element, score };
  }
  return best;
}

/**
 * The root is added because querySelectorAll finds only what is inside it. It comes first, so it
 * wins a tie with its descendants.
 */
export const findFanSpendLabel = (root: Element, identity: FanIdentity, placement: Placement): Label | null =>
  bestLabel([root, ...root.querySelectorAll(LABELS)], identity, placement);

/** Where Fansly takes the price of a message: its field, and the switch "Require Purchase". Pages may be Swedish. */
import { findComposer } from './finder.ts';
import {
  buttonLabel,
  CLICKABLE,
  controlsIn,
  elementsIn,
  holds,
  innermost,
  selfAndParents,
  textOf,
} from './nodes.ts';

const REQUIRE_PURCHASE = [
  'require purchase',
  'purchase required',
  'kräv köp',
  'köp krävs',
  'locked content',
  'ppv',
];
const PRICE_WORDS = ['price', 'amount', '$', 'purchase', 'pay', 'pris', 'kosta'];
const PRICED_SURROUNDINGS = [
  'require purchase',
  'purchase required',
  'kräv köp',
  'köp krävs',
  'price',
  'pris',
  'amount',
  '$',
  'ppv',
  'locked media',
];
const GROUPS = 'label, div, section, form, article';
const SEARCH = /search|sök|filter|find/i;

/** The fields on screen that ask for a price, the surest first: what a field says of itself counts before its surroundings. */
export function priceInputsIn(root: Document | Element): HTMLInputElement[] {
  const document = root.ownerDocument ?? root;
  const composer = findComposer(document);
  const inputs = controlsIn(root, 'input:not([type="hidden"], [type="checkbox"], [type="radio"])').filter(
    (input) => input !== composer && !SEARCH.test(ownWords(input)),
  ) as HTMLInputElement[];
  const named = inputs.filter((input) => holds(ownWords(input), ...PRICE_WORDS));
  const surrounded = inputs.filter((input) => !named.includes(input) && standsBesidePriceWords(input));
  return [...named, ...surrounded];
}

/** Only a short text names the field in it. The chat around it may speak of prices too. */
const standsBesidePriceWords = (input: Element) =>
  selfAndParents(input, 5)
    .filter((node) => node.matches(GROUPS))
    .map(textOf)
    .some((text) => text.length <= 120 && holds(text, ...PRICED_SURROUNDINGS));

const ownWords = (input: Element) =>
  ['placeholder', 'aria-label', 'name'].map((name) => input.getAttribute(name) ?? '').join(' ');

/** Failing a field that asks for a price, the field that stands closest above the composer. */
export function findVisiblePriceInput(document: Document): HTMLInputElement | null {
  const [first] = priceInputsIn(document);
  if (first) return first;
  const composer = findComposer(document);
  const field = composer?.getBoundingClientRect();
  if (!field) return null;
  const near = controlsIn(document, 'input:not([type="hidden"], [type="checkbox"], [type="radio"])').filter(
    (input) => {
      const { top, bottom } = input.getBoundingClientRect();
      const isNear = bottom <= field.top + 40 && top >= field.top - 420;
      return isNear && input !== composer && !SEARCH.test(ownWords(input));
    },
  );
  const lowest = near.sort(
    (one, other) => other.getBoundingClientRect().top - one.getBoundingClientRect().top,
  )[0];
  return (lowest as HTMLInputElement | undefined) ?? null;
}

/** The words beside the option. People write them in chats too, so there must be something to switch. */
export const findRequirePurchaseLabelNode = (root: Document | Element): HTMLElement | undefined =>
  innermost(
    controlsIn(root, 'label, button, span, strong, p, div').filter((node) =>
      holds(textOf(node), ...REQUIRE_PURCHASE),
    ),
  ).find((node) => switchOf(node) !== null);

const SWITCHES = 'input[type="checkbox"], [role="switch"], [role="checkbox"], [aria-checked], [aria-pressed]';

/** The switch that a label belongs to: beside it, around it, or the label itself. */
export function switchOf(label: HTMLElement): HTMLElement | null {
  const around = selfAndParents(label, 4).filter((node) => textOf(node).length <= 120);
  for (const group of around) {
    const [found] = elementsIn(group, SWITCHES);
    if (found) return found;
  }
  return label.closest<HTMLElement>(`${CLICKABLE}, label`);
}

export function isSwitchedOn(control: HTMLElement): boolean {
  if ((control as HTMLInputElement).checked) return true;
  return ['aria-checked', 'aria-pressed'].some((name) => control.getAttribute(name) === 'true');
}

export const isPriceControl = (node: Element) =>
  holds(buttonLabel(node), '$', 'price', 'pris', 'lock', 'ppv', 'purchase', 'pay');

/** Whether a field holds that price, however the page has written it. */
export const showsPrice = ({ value }: HTMLInputElement, priceCents: number) =>
  Math.round(Number(value.replace(',', '.').replace(/[^\d.]/g, '')) * 100) === priceCents;

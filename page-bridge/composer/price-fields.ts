/** Where Fansly takes the price of a message: its field, and the switch "Require Purchase". Pages may be Swedish. */
import { toolsIn } from './controls.ts';
import { findComposer } from './finder.ts';
import type { Hands } from './hands.ts';
import {
  buttonLabel,
  CLICKABLE,
  controlsIn,
  elementsIn,
  GIVES,
  innermost,
  leadsAway,
  selfAndParents,
  SENDS,
  textOf,
} from './nodes.ts';

const REQUIRE_PURCHASE =
  /require\s*purchase|purchase\s*required|kräv\s*köp|köp\s*krävs|locked\s*content|\bppv\b/i;
/** Whole words, since "display" holds "play" and "block" holds "lock". */
const PRICE = /\bprice|\bamount|\$|purchase|\bpay\b|\bpris\b|kosta/i;
const BESIDE_A_PRICE = new RegExp(
  `${REQUIRE_PURCHASE.source}|locked\\s*media|\\bprice|\\bpris\\b|\\bamount|\\$`,
  'i',
);
const PRICE_CONTROL = /\$|\bprice|\bpris\b|\block(ed)?\b|\bppv\b|purchase|\bpay\b/;
const OTHER_FIELDS = /search|sök|filter|find|\btip\b|gift|note/i;
const GROUPS = 'label, div, section, form, article';
const FIELDS = 'input:not([type="hidden"], [type="checkbox"], [type="radio"])';

/** The fields on screen that ask for a price, the surest first: what a field says of itself counts before its surroundings. */
export function priceInputsIn(root: Document | Element): HTMLInputElement[] {
  const inputs = fieldsIn(root);
  const named = inputs.filter((input) => PRICE.test(ownWords(input)));
  const surrounded = inputs.filter((input) => !named.includes(input) && standsBesidePriceWords(input));
  return [...named, ...surrounded];
}

function fieldsIn(root: Document | Element): HTMLInputElement[] {
  const composer = findComposer(root.ownerDocument ?? root);
  const fields = controlsIn(root, FIELDS) as HTMLInputElement[];
  return fields.filter((input) => input !== composer && !OTHER_FIELDS.test(ownWords(input)));
}

/** Only a short text names the field in it. The chat around it may speak of prices too. */
const standsBesidePriceWords = (input: Element) =>
  selfAndParents(input, 5)
    .filter((node) => node.matches(GROUPS))
    .map(textOf)
    .some((text) => text.length <= 120 && BESIDE_A_PRICE.test(text));

const ownWords = (input: Element) =>
  ['placeholder', 'aria-label', 'name'].map((name) => input.getAttribute(name) ?? '').join(' ');

/** Failing a field that asks for a price, the closest one above the composer that takes a number. */
export function findVisiblePriceInput(document: Document): HTMLInputElement | null {
  const [first] = priceInputsIn(document);
  const field = findComposer(document)?.getBoundingClientRect();
  if (first || !field) return first ?? null;
  const near = fieldsIn(document).filter((input) => {
    const { top, bottom } = input.getBoundingClientRect();
    return bottom <= field.top + 40 && top >= field.top - 420 && takesNumber(input);
  });
  const topOf = (input: Element) => input.getBoundingClientRect().top;
  return near.sort((one, other) => topOf(other) - topOf(one))[0] ?? null;
}

/** A price in a field for words would be lost, and the media would go out for nothing. */
const takesNumber = (input: HTMLInputElement) =>
  input.type === 'number' || /decimal|numeric/.test(input.inputMode) || /^[\s\d.,]*$/.test(ownWords(input));

/** The words beside the option. People write them in chats too, so there must be something to switch. */
export const findRequirePurchaseLabelNode = (root: Document | Element): HTMLElement | undefined =>
  innermost(
    toolsIn(root, 'label, button, span, strong, p, div').filter((node) =>
      REQUIRE_PURCHASE.test(textOf(node)),
    ),
  ).find((node) => !leadsAway(node) && switchOf(node) !== null);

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

function isSwitchedOn(control: HTMLElement): boolean {
  if ((control as HTMLInputElement).checked) return true;
  return ['aria-checked', 'aria-pressed'].some((name) => control.getAttribute(name) === 'true');
}

/** Controls that don't tell their state are neither on nor off. */
const isSwitchedOff = (control: HTMLElement) => control.matches(SWITCHES) && !isSwitchedOn(control);

/** While it is visibly off the media cost nothing, whatever the field beside it says. */
export function isPurchaseOff(root: Document | Element): boolean {
  const label = findRequirePurchaseLabelNode(root);
  const option = label && switchOf(label);
  return Boolean(option && isSwitchedOff(option));
}

/** Some pages heed only the user's own clicks here. A second click on a switch that is on would turn it off again. */
export async function switchOn(hands: Hands, control: HTMLElement): Promise<void> {
  const isOff = () => control.isConnected && isSwitchedOff(control);
  if (isSwitchedOn(control)) return;
  hands.forceClick(control);
  if (!isOff() || (await hands.see(() => !isOff(), 400))) return;
  const { left, top, width, height } = hands.show(control);
  await hands.nativeClickAt(left + width / 2, top + height / 2);
  await hands.see(() => !isOff(), 400);
}

export const isPriceControl = (node: Element) => {
  const label = buttonLabel(node);
  return PRICE_CONTROL.test(label) && !GIVES.test(label) && !SENDS.test(label);
};

/** Whether a field holds that price, however the page has written it. */
export const showsPrice = ({ value }: HTMLInputElement, priceCents: number) =>
  Math.round(Number(value.replace(',', '.').replace(/[^\d.]/g, '')) * 100) === priceCents;

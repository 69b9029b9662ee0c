/** Puts the price on the message where the upload dialog took none. Fansly has several places for it. */
import { findBottomComposerControls, findComposerToolbarButtons, findOverlayButton } from './controls.ts';
import type { Hands } from './hands.ts';
import { liesOverChat } from './media-menu.ts';
import { buttonLabel, CLICKABLE, controlsIn, holds, selfAndParents } from './nodes.ts';
import {
  findRequirePurchaseLabelNode,
  findVisiblePriceInput,
  isPriceControl,
  isPurchaseOff,
  priceInputsIn,
  showsPrice,
  switchOf,
  switchOn,
} from './price-fields.ts';

/**
 * Looked for only when neither an option with a switch nor a price control near the composer is
 * found. `holds` ignores case and lets the blanks be absent.
 */
const GATES = [
  ...['require purchase', 'purchase required', 'kräv köp', 'köp krävs', 'locked media', 'ppv', 'pay to view'],
  ...['advanced permission', 'behörighet'],
];
/** The way through the dialog of permissions. */
const PERMISSION_STEPS = [/add\s*new/, /new\s*permission/, /add\s*price|^price$/];
const CONFIRMS = /\b(confirm|save|done|apply|add)\b/;

/** True once a field of the page holds the price. */
export async function setRequirePurchasePrice(hands: Hands, priceCents: number): Promise<boolean> {
  // Written as a negation so that NaN is refused along with zero and negative prices.
  if (!(priceCents > 0)) return false;
  const write = () => writePrice(hands, priceCents);
  // The panel is opened when no field asks for a price by its own or nearby words, or when the
  // option is visibly off. A field that merely takes numbers doesn't count here, though
  // `writePrice` may still use it.
  if (priceInputsIn(hands.document).length === 0 || isPurchaseOff(hands.document)) {
    await openRequirePurchasePanel(hands);
    await hands.pause(450);
  }
  if (write()) return true;
  // The second try is left out when the dialog of permissions is already showing; the way through
  // that dialog follows instead.
  if (!permissionsShow(hands.document)) {
    await openRequirePurchasePanel(hands);
    await hands.pause(300);
    if (write()) return true;
  }
  return setRequirePurchasePriceViaAdvancedPermissions(hands, priceCents);
}

function writePrice(hands: Hands, priceCents: number): boolean {
  const field = findVisiblePriceInput(hands.document);
  if (!field) return false;
  // The field takes whole units with two decimals: 1550 becomes "15.50", 5 becomes "0.05".
  hands.setControlledInputValue(field, (priceCents / 100).toFixed(2));
  // The value is read back from the field, since a page may reject or rewrite it. A matching price
  // still fails while the option is off.
  return showsPrice(field, priceCents) && !isPurchaseOff(hands.document);
}

/** Turns "Require Purchase" on, or opens whatever the page has in its place. False when it has nothing. */
async function openRequirePurchasePanel(hands: Hands): Promise<boolean> {
  const { document } = hands;
  const label = findRequirePurchaseLabelNode(document);
  const gate = label && switchOf(label);
  // `switchOn` leaves a switch that is already on alone, so passing here a second time doesn't
  // turn it off.
  if (gate) {
    await switchOn(hands, gate);
    await hands.pause(320);
    return true;
  }
  // Controls around the composer come first, the toolbar's before the bottom ones. The wider
  // search by wording runs only if none of them is a price control.
  const control =
    [...findComposerToolbarButtons(document), ...findBottomComposerControls(document)].find(isPriceControl) ??
    findOverlayButton(document, (text) => holds(text, ...GATES));
  if (!control) return false;
  hands.forceClick(control);
  await hands.pause(320);
  return true;
}

const permissionsShow = (document: Document) =>
  findOverlayButton(
    document,
    (label, node) => liesOverChat(node) && holds(label, 'add new', 'new permission', 'add price'),
  ) !== undefined;

async function setRequirePurchasePriceViaAdvancedPermissions(
  hands: Hands,
  priceCents: number,
): Promise<boolean> {
  const { document } = hands;
  const click = async (control: HTMLElement | undefined) => {
    if (!control) return;
    hands.forceClick(control);
    await hands.pause(400);
  };
  // The entry is clicked only while the dialog isn't showing.
  if (!permissionsShow(document)) {
    await click(findOverlayButton(document, (label) => holds(label, 'advanced permission', 'behörighet')));
  }
  // The order follows the dialog, each step looking at the page as the last click left it. A step
  // whose button is absent is skipped without a pause. `liesOverChat` keeps the same words in the
  // chat from being clicked.
  for (const step of PERMISSION_STEPS) {
    await click(findOverlayButton(document, (label, node) => liesOverChat(node) && step.test(label)));
  }
  await hands.pause(250);
  if (!writePrice(hands, priceCents)) return false;
  await hands.pause(200);
  // Confirming comes after the price has been read back. The field is looked up anew, and without
  // a field or a matching button nothing is clicked.
  await click(confirmButtonOf(findVisiblePriceInput(document)));
  await hands.pause(300);
  return true;
}

/** The one that stands closest around the field: pages have others that save something else. */
function confirmButtonOf(field: HTMLElement | null): HTMLElement | undefined {
  // Goes outward from the field one enclosing element at a time and takes the first group with a
  // matching button on screen. Without a field the loop has nothing to visit.
  for (const group of field ? selfAndParents(field) : []) {
    const button = controlsIn(group, CLICKABLE).find((node) => CONFIRMS.test(buttonLabel(node)));
    if (button) return button;
  }
  return undefined;
}

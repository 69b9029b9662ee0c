/** Puts the price on the message where the upload dialog took none. Fansly has several places for it. */
import { findBottomComposerControls, findComposerToolbarButtons, findOverlayButton } from './controls.ts';
import type { Hands } from './hands.ts';
import { holds } from './nodes.ts';
import {
  findRequirePurchaseLabelNode,
  findVisiblePriceInput,
  isPriceControl,
  isSwitchedOn,
  priceInputsIn,
  showsPrice,
  switchOf,
} from './price-fields.ts';

const GATES = [
  ...['require purchase', 'purchase required', 'kräv köp', 'köp krävs', 'locked media', 'ppv', 'pay to view'],
  ...['advanced permission', 'behörighet'],
];
/** The ways into the dialog of permissions, from the outside in. */
const PERMISSION_STEPS = [
  ['advanced permission', 'behörighet'],
  ['add new'],
  ['new permission'],
  ['add price'],
];

/** True once a field of the page holds the price. */
export async function setRequirePurchasePrice(hands: Hands, priceCents: number): Promise<boolean> {
  if (!(priceCents > 0)) return false;
  const write = () => writePrice(hands, priceCents);
  if (priceInputsIn(hands.document).length === 0) {
    await enableRequirePurchaseGate(hands);
    await hands.pause(450);
  }
  if (write()) return true;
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
  hands.setControlledInputValue(field, (priceCents / 100).toFixed(2));
  return showsPrice(field, priceCents);
}

/** Turns "Require Purchase" on, or opens whatever the page has in its place. False when it has nothing. */
export async function openRequirePurchasePanel(hands: Hands): Promise<boolean> {
  const { document } = hands;
  const label = findRequirePurchaseLabelNode(document);
  const gate = label && switchOf(label);
  // A second click would turn the price off again.
  if (gate && isSwitchedOn(gate)) return true;
  const control =
    gate ??
    [...findComposerToolbarButtons(document), ...findBottomComposerControls(document)].find(isPriceControl) ??
    findOverlayButton(document, (text) => holds(text, ...GATES));
  if (!control) return false;
  hands.forceClick(control);
  await hands.pause(320);
  return true;
}

export const enableRequirePurchaseGate = openRequirePurchasePanel;

const permissionsShow = (document: Document) =>
  findOverlayButton(document, (label) => holds(label, 'add new', 'new permission', 'add price')) !==
  undefined;

export async function setRequirePurchasePriceViaAdvancedPermissions(
  hands: Hands,
  priceCents: number,
): Promise<boolean> {
  const { document } = hands;
  const clickFirst = async (fits: (label: string) => boolean) => {
    const control = findOverlayButton(document, fits);
    if (!control) return;
    hands.forceClick(control);
    await hands.pause(400);
  };
  for (const labels of permissionsShow(document) ? PERMISSION_STEPS.slice(1) : PERMISSION_STEPS) {
    await clickFirst((label) => holds(label, ...labels) || (labels[0] === 'add price' && label === 'price'));
  }
  await hands.pause(250);
  if (!writePrice(hands, priceCents)) return false;
  await hands.pause(200);
  await clickFirst((label) => /confirm|save|done|apply|add(?!\w)/.test(label));
  await hands.pause(300);
  return true;
}

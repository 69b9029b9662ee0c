/** Fansly's dialog "Upload Media", which takes the chosen media into the message and may put a price on them. */
import { toolsIn } from './controls.ts';
import type { Hands } from './hands.ts';
import { CLICKABLE, innermost, isVisibleComposerControl, selfAndParents, textOf } from './nodes.ts';
import {
  findRequirePurchaseLabelNode,
  isPurchaseOff,
  priceInputsIn,
  showsPrice,
  switchOf,
  switchOn,
} from './price-fields.ts';

interface UploadOutcome {
  /**
   * True once the button was found and clicked, even if the dialog is still there afterwards.
   */
  uploaded: boolean;
  /**
   * Also true when no price was asked for.
   */
  priceSet: boolean;
}

/**
 * Elements around the heading can have the same text, so the innermost match is taken.
 */
export const findUploadMediaHeading = (document: Document): HTMLElement | undefined =>
  innermost(
    toolsIn(document, 'h1, h2, h3, h4, strong, div, span').filter((node) =>
      /^upload ?media$/i.test(textOf(node)),
    ),
  )[0];

/** What encloses both the heading and the button; the whole page without a heading. */
function findUploadMediaModalRoot(document: Document): HTMLElement {
  const heading = findUploadMediaHeading(document);
  const surroundings = heading ? selfAndParents(heading) : [];
  // Climbing from the heading, the first ancestor that also holds the button is the smallest such
  // area. If none does, the body is used too.
  return surroundings.find((node) => uploadButtonIn(node) !== undefined) ?? document.body;
}

const uploadButtonIn = (root: Element) =>
  innermost(toolsIn(root, `${CLICKABLE}, div, span`).filter((node) => /^upload$/i.test(textOf(node))))[0];

export async function completeUploadMediaModal(hands: Hands, priceCents = 0): Promise<UploadOutcome> {
  const { document } = hands;
  // Searched anew on each call, so that a dialog redrawn meanwhile doesn't leave a stale button.
  const uploadButton = () => uploadButtonIn(findUploadMediaModalRoot(document));
  await hands.pause(180);
  await hands.see(() => uploadButton() !== undefined, 4_000);

  // A price that couldn't be set doesn't stop the upload; it is only reported in the outcome.
  const priceSet = priceCents > 0 ? await setPrice(hands, priceCents) : true;
  const button = uploadButton();
  if (!button) return { uploaded: false, priceSet };
  await hands.reliableNativeClick(button, () => !button.isConnected || !isVisibleComposerControl(button));
  await hands.pause(500);
  return { uploaded: true, priceSet };
}

async function setPrice(hands: Hands, priceCents: number): Promise<boolean> {
  const root = findUploadMediaModalRoot(hands.document);
  const label = findRequirePurchaseLabelNode(root);
  const option = label && switchOf(label);
  // The switch goes first, and the price field is looked for only after the pause that follows.
  if (option) await switchOn(hands, option);
  await hands.pause(160);
  const [field] = priceInputsIn(root);
  if (!field) return false;
  // Cents become whole units: 1250 is typed as "12.5", 1999 as "19.99".
  hands.setControlledInputValue(field, String(Math.round(priceCents) / 100));
  await hands.pause(60);
  // Read back after a pause, because the page may have changed the value or left the purchase
  // switch off.
  return showsPrice(field, priceCents) && !isPurchaseOff(root);
}

/** Opens Fansly's vault picker, and presses its button once media are chosen. */
import { findOverlayButton, toolsIn } from './controls.ts';
import type { Hands } from './hands.ts';
import type { MediaControl } from './media-control.ts';
import {
  findVaultPickerRoot,
  hasUploadSourceMenu,
  isVaultGridView,
  liesOverChat,
  uploadMenuNearComposer,
  visibleMenuItems,
} from './media-menu.ts';
import { CLICKABLE, holds, innermost, leadsAway, textOf } from './nodes.ts';
import { findUploadMediaHeading } from './upload-modal.ts';

/** How long the picker may take to show its media. */
const LOADING_MS = 10_000;

export async function openFanslyVaultPicker(hands: Hands, mediaControl: MediaControl): Promise<boolean> {
  const { document } = hands;
  if (isVaultGridView(document)) return true;
  const fromMenu = hasUploadSourceMenu(document) && (await clickFromVaultMenu(hands));
  if (!fromMenu) {
    if (!(await mediaControl.clickComposerImageIcon(hands)) && !hasUploadSourceMenu(document)) return false;
    if (isVaultGridView(document)) return true;
    await hands.pause(240);
    if (!(await clickFromVaultMenu(hands))) return false;
  }
  return ensureVaultGridView(hands);
}

/** The entry "From Vault" of the small menu. */
async function clickFromVaultMenu(hands: Hands): Promise<boolean> {
  const { document } = hands;
  // The picker comes at once, its media when Fansly has sent them. That the menu has gone is enough for now.
  const hasWorked = () =>
    hands.see(() => isVaultGridView(document) || !hasUploadSourceMenu(document), 2_200, 120);
  const items = innermost([...new Set([...uploadMenuNearComposer(document), ...visibleMenuItems(document)])]);
  const entry = (text: string, maxLength: number) =>
    items.find((item) => textOf(item).length <= maxLength && holds(textOf(item), text) && !leadsAway(item));

  const fromVault = entry('from vault', 24);
  if (fromVault) {
    const { left, top, width, height } = fromVault.getBoundingClientRect();
    await hands.nativeClickAt(left + width / 2, top + height / 2);
    if (await hasWorked()) return true;
    hands.forceClick(fromVault);
    if (await hasWorked()) return true;
  }
  const uploadNew = entry('upload new', 20);
  if (uploadNew && !fromVault) {
    // Fansly lists the vault right below.
    const { left, bottom, width } = uploadNew.getBoundingClientRect();
    await hands.nativeClickAt(left + width / 2, bottom + 24);
    if (await hasWorked()) return true;
  }
  const button = findOverlayButton(document, (label) => holds(label, 'from vault'));
  if (button) {
    hands.forceClick(button);
    await hands.pause(320);
  }
  return button !== undefined || isVaultGridView(document);
}

/** Waits for the picker's media. Where it shows albums first, the one of all media is opened. */
export async function ensureVaultGridView(hands: Hands): Promise<boolean> {
  const { document } = hands;
  const shows = () => isVaultGridView(document);
  if (await hands.see(shows, 2_500)) return true;
  const all = innermost(
    toolsIn(document, `${CLICKABLE}, div, span`).filter(
      (node) => /^all( \d+)?$/i.test(textOf(node)) && liesOverChat(node),
    ),
  )[0];
  if (all) hands.forceClick(all);
  return hands.see(shows, LOADING_MS);
}

/**
 * The button that adds the chosen media to the message. One that counts them otherwise doesn't fit: a click on a tile
 * went wrong, and the fan would get too few media, or some that nobody meant to sell.
 */
export function findAddMediaButton(document: Document, expectedCount: number): HTMLElement | undefined {
  const labels = innermost(
    toolsIn(findVaultPickerRoot(document) ?? document.body, `${CLICKABLE}, div, span`).filter((node) =>
      /^.{0,8}add .{0,20}$/i.test(textOf(node)),
    ),
  );
  return (
    labels.find((node) => new RegExp(`\\badd ${expectedCount} media`, 'i').test(textOf(node))) ??
    labels.find((node) => /^add media$/i.test(textOf(node)))
  );
}

export async function clickAddMediaButton(hands: Hands, expectedCount: number): Promise<boolean> {
  const { document } = hands;
  const button = findAddMediaButton(document, expectedCount);
  if (!button) return false;
  const hasWorked = () => !button.isConnected || findUploadMediaHeading(document) !== undefined;
  await hands.reliableNativeClick(button, hasWorked);
  await hands.pause(600);
  return true;
}

/** What the page shows instead of the button that was looked for. */
export const addMediaLabels = (document: Document) =>
  toolsIn(document, `${CLICKABLE}, div, span`)
    .map(textOf)
    .filter((text) => /add.*media/i.test(text) && text.length <= 200)
    .slice(0, 6);

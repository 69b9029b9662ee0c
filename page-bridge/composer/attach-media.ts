/** Attaches media of the vault to the message through Fansly's own picker, step by step as a person would. */
import { firstText } from '../../shared/fansly/records.ts';
import type { ResolveMediaLookup } from '../vault/media-lookup.ts';
import type { MediaReference } from '../vault/media-reference.ts';
import { composerIconButtons, findComposerToolbarButtons } from './controls.ts';
import { composerNodeLabel, composerRect, findComposer } from './finder.ts';
import type { Hands } from './hands.ts';
import type { MediaControl } from './media-control.ts';
import { hasUploadSourceMenu, visibleMenuItems } from './media-menu.ts';
import { buttonLabel, holds, innermost, selfAndParents, elementAt, textOf } from './nodes.ts';
import { STAGING_PRIORITY } from './request.ts';
import { attachedMedia } from './thumbnails.ts';
import { completeUploadMediaModal } from './upload-modal.ts';
import {
  addMediaLabels,
  findAddMediaButton,
  clickAddMediaButton,
  ensureVaultGridView,
  openFanslyVaultPicker,
} from './vault-picker.ts';
import { findVaultTileForMediaIdWithScroll, searchVaultPickerForMedia } from './vault-tiles.ts';

export interface VaultAttachResult {
  attached: number;
  requested: number;
  confirmed?: boolean;
  uploaded?: boolean;
  priceSet?: boolean;
  verified?: boolean;
  thumbnailsVisible?: number;
  /** Names of media that weren't chosen, at most 4. */
  misses?: string[];
  reason?: string;
  /** What the page showed instead of what was looked for. */
  [detail: string]: unknown;
}

interface AttachNeeds {
  hands: Hands;
  resolveMediaLookup: ResolveMediaLookup;
  mediaControl: MediaControl;
  /** Renews what is known of the vault, as far as that is quick. */
  lookIntoVault: () => Promise<unknown>;
}

export async function attachVaultMediaItems(
  { resolveMediaLookup, mediaControl, lookIntoVault, ...needs }: AttachNeeds,
  mediaItems: readonly MediaReference[],
  mode: 'paid' | 'preview',
  priceCents: number,
): Promise<VaultAttachResult> {
  const hands = attentive(needs.hands);
  const { document } = hands;
  const requested = mediaItems.length;
  if (requested === 0) return { attached: 0, requested };
  const before = attachedMedia(document).length;
  // A part of the step's time, so only media without a name are worth it.
  if (!mediaItems.every(hasName)) await hands.waitFor(lookIntoVault());

  const open = mode === 'preview' ? openPreviewPicker : openPaidPicker;
  const problem = await open(hands, mediaControl);
  if (problem) return { attached: 0, requested, ...problem };
  if (!(await ensureVaultGridView(hands))) {
    return { attached: 0, requested, reason: 'vault_grid_not_open' };
  }

  const { attached, misses } = await chooseTiles(hands, resolveMediaLookup, mediaItems);
  if (attached < requested) {
    // A part of what was asked for is never sent, so it needn't be attached.
    hands.closeTransientUi();
    const reason = misses[0] === 'missing_media_id' ? 'missing_media_id' : 'tile_not_found';
    return { attached, requested, misses: misses.slice(0, 4), ...(attached === 0 && { reason }) };
  }
  let added = await clickAddMediaButton(hands, attached);
  if (!added) {
    await hands.pause(400);
    added = await clickAddMediaButton(hands, attached);
  }
  if (!added) {
    const addLabels = addMediaLabels(document);
    hands.closeTransientUi();
    return { attached, requested, confirmed: false, reason: 'add_media_button_not_found', addLabels };
  }

  const { uploaded, priceSet } = await completeUploadMediaModal(hands, mode === 'preview' ? 0 : priceCents);
  const attachedNow = () => attachedMedia(document).length;
  const verified = uploaded && (await hands.see(() => attachedNow() >= before + attached, 4_000));
  return {
    attached,
    requested,
    confirmed: verified,
    priceSet,
    uploaded,
    thumbnailsVisible: attachedNow(),
    verified,
    misses: [],
    ...(!verified && { reason: uploaded ? 'thumbnails_not_visible' : 'upload_modal_failed' }),
  };
}

/** The picker closes when another chat is opened. Whoever waits for it then must hear of the chat, not of the picker. */
const attentive = (hands: Hands): Hands => ({
  ...hands,
  see: (sight, ...wait) =>
    hands.see(
      () => {
        hands.mayGoOn();
        return sight();
      },
      ...wait,
    ),
});

const hasName = (item: MediaReference) => firstText(item.custom_filename, item.title) !== '';

async function openPaidPicker(hands: Hands, mediaControl: MediaControl) {
  const { document } = hands;
  if (await openFanslyVaultPicker(hands, mediaControl)) return null;
  const box = composerRect(document);
  return {
    reason: 'picker_not_found',
    uploadMenuOpen: hasUploadSourceMenu(document),
    composerRect: box && { left: box.left, top: box.top, width: box.width, height: box.height },
    composerLabel: composerNodeLabel(findComposer(document)),
    iconButtons: composerIconButtons(document).slice(0, 8).map(buttonLabel),
    toolbar: findComposerToolbarButtons(document).slice(0, 8).map(buttonLabel),
  };
}

async function openPreviewPicker(hands: Hands, mediaControl: MediaControl) {
  if (!(await mediaControl.clickComposerImageIcon(hands))) return { reason: 'image_icon_not_found' };
  const entries = visibleMenuItems(hands.document).filter((item) =>
    holds(textOf(item), 'free preview', 'preview media', 'add preview'),
  );
  hands.forceClick(innermost(entries)[0]);
  await hands.pause(280);
  return null;
}

async function chooseTiles(
  hands: Hands,
  resolveMediaLookup: ResolveMediaLookup,
  mediaItems: readonly MediaReference[],
) {
  const misses: string[] = [];
  const taken = new Set<Element>();
  for (const item of mediaItems) {
    const mediaId = firstText(item.fansly_media_id, item.fanslyMediaId);
    const lookup = await hands.waitFor(resolveMediaLookup(item, { priority: STAGING_PRIORITY }));
    const name = firstText(lookup.title, mediaId, lookup.ids[0]);
    if (!name) {
      misses.push('missing_media_id');
      continue;
    }
    await searchVaultPickerForMedia(hands, item, lookup);
    const tile = await findVaultTileForMediaIdWithScroll(
      hands,
      mediaId || (lookup.ids[0] ?? ''),
      item,
      lookup,
      taken,
    );
    if (!tile || !(await chooseTile(hands, tile, taken.size + 1))) {
      misses.push(name);
      continue;
    }
    taken.add(tile);
  }
  return { attached: mediaItems.length - misses.length, misses };
}

/**
 * A tile is chosen with the switch in its upper right corner. The page's own events come first, since they surely hit
 * this tile: by the time that a real click arrives, the page may have put another in its place.
 */
async function chooseTile(hands: Hands, tile: HTMLElement, chosenThen: number): Promise<boolean> {
  const { document } = hands;
  const toggle = () => {
    const { right, top } = hands.show(tile);
    const hit = elementAt(document, right - 14, top + 14);
    return hit && selfAndParents(hit).includes(tile) ? { hit, x: right - 14, y: top + 14 } : null;
  };
  const isCounted = () => findAddMediaButton(document, chosenThen) !== undefined;
  const at = toggle();
  if (!at) return false;
  hands.forceClick(at.hit);
  if (await hands.see(isCounted, 900)) return true;
  const still = toggle();
  if (still) await hands.nativeClickAt(still.x, still.y);
  await hands.see(isCounted, 900);
  return true;
}

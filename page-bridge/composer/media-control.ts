/**
 * Opens Fansly's media menu with whatever control of the composer does it. The controls rarely say what they are, so
 * each is tried by itself, likeliest first, with a look at the page after every try. That takes long, so the place of
 * the one that worked is remembered.
 */
import type { PageContext } from '../context.ts';
import {
  composerIconButtons,
  findComposerToolbarButtons,
  isComposerIconButton,
  toolsIn,
} from './controls.ts';
import { composerRect, findComposerUploadButton } from './finder.ts';
import type { Hands } from './hands.ts';
import { vaultOrUploadMenuOpened } from './media-menu.ts';
import { CLICKABLE, buttonLabel, innermost, leadsAway } from './nodes.ts';

const OPENS_MEDIA = /image|photo|media|attach|gallery|upload|vault/;

const STORAGE_KEY = 'dovraMediaControl';
const SAME_PLACE = 8;

export interface MediaControl {
  clickComposerImageIcon(hands: Hands): Promise<boolean>;
}

export function createMediaControl({ storage }: Pick<PageContext, 'storage'>): MediaControl {
  /** How far right of the message field's left edge it stands. */
  let place = read();

  function read(): number {
    try {
      return Number(storage.local.getItem(STORAGE_KEY) ?? NaN);
    } catch {
      return NaN;
    }
  }

  function remember(offset: number) {
    place = Math.round(offset);
    try {
      storage.local.setItem(STORAGE_KEY, String(place));
    } catch {
      // This document remembers it all the same.
    }
  }

  return {
    async clickComposerImageIcon(hands) {
      const { document } = hands;
      if (vaultOrUploadMenuOpened(document)) return true;
      const left = composerRect(document)?.left ?? 0;
      const known = composerIconButtons(document).find(
        (icon) => Math.abs(middleOf(icon) - left - place) < SAME_PLACE,
      );
      const at = (await tryEach(hands, [known])) ?? (await findByTrying(hands));
      if (at !== null) remember(at - left);
      return at !== null;
    },
  };
}

const middleOf = (node: Element) => {
  const { left, width } = node.getBoundingClientRect();
  return left + width / 2;
};

const waitForVaultUi = (hands: Hands, maxMs = 1_800) =>
  hands.see(() => vaultOrUploadMenuOpened(hands.document), maxMs);

/** Answers how far right on the page the control stands, as do all below. */
async function findByTrying(hands: Hands): Promise<number | null> {
  const { document } = hands;
  const icons = findComposerToolbarButtons(document).filter(isComposerIconButton);
  const likeliest = () => icons.find((icon) => OPENS_MEDIA.test(buttonLabel(icon))) ?? icons[0];
  return (
    (await tryEach(hands, [findComposerUploadButton(document)], 3_000)) ??
    (await tryEach(hands, composerIconButtons(document).slice(0, 8))) ??
    (await clickAriaUploadTriggers(hands)) ??
    (await tryEach(hands, [likeliest()])) ??
    scanComposerLeftForUploadMenu(hands)
  );
}

async function tryEach(
  hands: Hands,
  controls: readonly (HTMLElement | null | undefined)[],
  waitMs = 1_200,
): Promise<number | null> {
  for (const control of controls) {
    if (!control) continue;
    const middle = middleOf(control);
    if (await clickMediaTriggerOnce(hands, control, waitMs)) return middle;
    hands.closeTransientUi();
    await hands.pause(80);
  }
  return null;
}

/**
 * The control is a toggle: a second click would close again what the first has opened. So the page's own events come
 * only when the real click has done nothing.
 */
async function clickMediaTriggerOnce(hands: Hands, element: Element, waitMs: number) {
  const box = element.getBoundingClientRect();
  if (box.width < 2 || box.height < 2) return false;
  await hands.nativeClickAt(box.left + box.width / 2, box.top + box.height / 2);
  if (await waitForVaultUi(hands, waitMs)) return true;
  hands.closeTransientUi();
  await hands.pause(100);
  hands.forceClick(element);
  return waitForVaultUi(hands, waitMs);
}

/** Whatever at the height of the composer says that it is for media. Elsewhere such controls are for profiles and posts. */
function clickAriaUploadTriggers(hands: Hands) {
  const field = composerRect(hands.document);
  const triggers = toolsIn(hands.document, `${CLICKABLE}, div, span, i`).filter((node) => {
    const isNear = field !== null && node.getBoundingClientRect().top >= field.top - 220;
    return isNear && OPENS_MEDIA.test(buttonLabel(node)) && !leadsAway(node);
  });
  return tryEach(hands, innermost(triggers).slice(0, 3));
}

/** The last resort: clicks along the row left of the composer, where Fansly draws its media control. */
async function scanComposerLeftForUploadMenu(hands: Hands): Promise<number | null> {
  const field = composerRect(hands.document);
  if (!field) return null;
  for (const y of [field.bottom - 18, field.top + 12]) {
    for (let x = field.left - 20; x >= field.left - 260; x -= 24) {
      await hands.nativeClickAt(x, y);
      if (await waitForVaultUi(hands, 700)) return x;
      hands.closeTransientUi();
    }
  }
  return null;
}

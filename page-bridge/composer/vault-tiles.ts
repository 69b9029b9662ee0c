/**
 * Finds a medium's tile in the open vault picker. A wrong tile would sell the wrong picture, so the surest sign counts
 * first: an id on the tile, then its picture's address. Files may share a name, so a name decides only when it is the
 * only one of its kind.
 */
import type { MediaLookup } from '../vault/media-lookup.ts';
import type { MediaReference } from '../vault/media-reference.ts';
import { firstText } from '../../shared/fansly/records.ts';
import type { Hands } from './hands.ts';
import { findVaultPickerRoot } from './media-menu.ts';
import {
  controlsIn,
  elementsIn,
  innermost,
  isVisibleComposerControl,
  selfAndParents,
  textOf,
} from './nodes.ts';

const ID_ATTRIBUTES = ['data-media-id', 'data-account-media-id', 'data-content-id', 'data-id', 'id'];
const PICTURES = 'img, video, source, [style*="background-image"]';
const TILE = /tile|item|media|vault|selectable|card|thumb|grid|preview/;
/** What may stand before a file's name: its length, its folder or a sign. "old beach.jpg" is not "beach.jpg". */
const NO_PART_OF_A_NAME = /^(.*\/|(\d+:)+\d+|[^\p{L}\d]*)\s*$/u;
const EXTENSION = /\.\w{2,5}$/;

/** The names that a tile may show for the medium, in lower case. */
function mediaFilenameCandidates(item: MediaReference, lookup: MediaLookup): string[] {
  const title = firstText(lookup.customFilename, lookup.title, item.custom_filename, item.title);
  const path = firstText(lookup.previewUrl, item.path, item.local_path);
  const names = [title, title.split('/').pop(), path.split('/').pop()?.replace(/\?.*/, '')];
  return [...new Set(names.map((name) => (name ?? '').toLowerCase()))].filter(Boolean);
}

/** Types the medium's name into the picker's search field. False when the picker has none. */
export async function searchVaultPickerForMedia(
  hands: Hands,
  item: MediaReference,
  lookup: MediaLookup,
): Promise<boolean> {
  const id = firstText(item.fansly_media_id, item.fanslyMediaId, lookup.ids[0]);
  const query = firstText(lookup.title, item.title, id.slice(-8));
  const field = controlsIn(pickerOf(hands.document), 'input, textarea').find((input) =>
    /search|sök|filter|find/i.test(
      `${input.getAttribute('placeholder') ?? ''} ${input.getAttribute('aria-label') ?? ''}`,
    ),
  );
  if (!query || !field) return false;
  hands.setControlledInputValue(field, query);
  await hands.pause(900);
  return true;
}

/**
 * The medium's tile, scrolling on while it doesn't show. Tiles in `taken` belong to other media. A name alone counts
 * only when nothing further down is called the same.
 */
export async function findVaultTileForMediaIdWithScroll(
  hands: Hands,
  mediaId: string,
  item: MediaReference,
  lookup: MediaLookup,
  taken: ReadonlySet<Element>,
): Promise<HTMLElement | null> {
  const named = new Set<HTMLElement>();
  for (let attempt = 0; attempt < 8; attempt += 1) {
    const { sure, likely } = findVaultTiles(hands.document, mediaId, item, lookup, taken);
    if (sure) return sure;
    for (const tile of likely) named.add(tile);
    if (named.size > 1) return null;
    const scrollers = vaultPickerScrollers(hands.document);
    const isAtEnd = scrollers.every(
      ({ scrollTop, clientHeight, scrollHeight }) => scrollTop + clientHeight >= scrollHeight - 2,
    );
    if (named.size > 0 && isAtEnd) break;
    hands.scroll(scrollers, 420);
    await hands.pause(180);
  }
  const [tile] = named;
  return tile?.isConnected ? tile : null;
}

interface FoundTiles {
  /** The one with the medium's id or picture. */
  sure?: HTMLElement;
  /** Those that are only called the same. */
  likely: HTMLElement[];
}

export function findVaultTiles(
  document: Document,
  mediaId: string,
  item: MediaReference,
  lookup: MediaLookup,
  taken: ReadonlySet<Element> = new Set(),
): FoundTiles {
  const picker = pickerOf(document);
  const ids = [...new Set([mediaId, lookup.accountMediaId, lookup.mediaId, ...lookup.ids])].filter(Boolean);
  const title = firstText(lookup.title, item.title).toLowerCase();
  const tilesOf = (nodes: HTMLElement[]) =>
    [...new Set(nodes.map(clickableMediaTile))].filter(
      (node) => isVisibleComposerControl(node) && !taken.has(node),
    );
  const [sure] = [
    ...tilesOf(byAttribute(picker, ids)),
    ...tilesOf(byPicture(picker, ids, firstText(lookup.previewUrl, item.path, item.local_path))),
  ];
  if (sure) return { sure, likely: [] };
  const called = tilesOf(byFileName(picker, mediaFilenameCandidates(item, lookup)));
  return { likely: called.length > 0 || !title ? called : tilesOf(byTitle(picker, title)) };
}

const pickerOf = (document: Document) => findVaultPickerRoot(document) ?? document.body;

const byAttribute = (picker: Element, ids: readonly string[]) =>
  elementsIn(picker, ID_ATTRIBUTES.map((name) => `[${name}]`).join(', ')).filter((node) =>
    ID_ATTRIBUTES.some((name) => ids.includes(node.getAttribute(name) ?? '')),
  );

/** The captions that fit best, all of them. */
function byFileName(picker: Element, names: readonly string[]): HTMLElement[] {
  const labels = captionsIn(picker);
  const fits = [
    (text: string, name: string) =>
      text.endsWith(name) && NO_PART_OF_A_NAME.test(text.slice(0, -name.length)),
    (text: string, name: string) => {
      const [, end] = /^(?:…|\.{3})(.{4,})$/.exec(text) ?? [];
      return end !== undefined && name.endsWith(end);
    },
  ];
  for (const fit of fits) {
    for (const name of names) {
      const fitting = labels.filter(({ text }) => fit(text, name));
      if (fitting.length > 0) return fitting.map(({ node }) => node);
    }
  }
  return [];
}

const captionsIn = (picker: Element) =>
  innermost(controlsIn(picker, 'span, div, p, label, small, strong, button')).map((node) => ({
    node,
    text: textOf(node).toLowerCase(),
  }));

function byPicture(picker: Element, ids: readonly string[], previewUrl: string): HTMLElement[] {
  const needles = [
    ...(previewUrl.length > 16 ? [32, 24, 18] : [])
      .map((length) => previewUrl.slice(-length))
      .filter(isTelling),
    ...ids.filter((id) => id.length >= 8).flatMap((id) => [id, id.slice(-12)]),
  ];
  const pictures = elementsIn(picker, PICTURES);
  for (const needle of needles) {
    const found = pictures.filter((node) => sourceOf(node).includes(needle));
    if (found.length === 1) return found;
  }
  return [];
}

/** Many addresses end in the same file name. Enough of what stands before it must be there. */
const isTelling = (end: string) => !end.includes('/') || end.lastIndexOf('/') >= 8;

const sourceOf = (node: HTMLElement) => {
  const { currentSrc, src, style } = node as HTMLImageElement;
  return currentSrc || src || node.getAttribute('src') || style.backgroundImage;
};

const byTitle = (picker: Element, title: string) =>
  captionsIn(picker)
    .filter(({ text }) => text !== '' && text.replace(EXTENSION, '') === title.replace(EXTENSION, ''))
    .map(({ node }) => node);

/** The tile around a label or a picture: what holds the picture and nobody else's. */
function clickableMediaTile(node: HTMLElement): HTMLElement {
  const around = selfAndParents(node, 6);
  const holder = around.find((parent) => !parent.matches('img, video, source') && picturesIn(parent) > 0);
  if (holder && picturesIn(holder) === 1) return holder;
  const named = around.find(
    (parent) =>
      parent.matches('button, a, [role="button"]') ||
      TILE.test((parent.getAttribute('class') ?? '').toLowerCase()),
  );
  return named && picturesIn(named) <= 1 ? named : node;
}

const picturesIn = (node: Element) => elementsIn(node, PICTURES).length;

function vaultPickerScrollers(document: Document): HTMLElement[] {
  return elementsIn(pickerOf(document), '*').filter((node) => {
    if (node.scrollHeight <= node.clientHeight + 40) return false;
    return /auto|scroll/.test(document.defaultView?.getComputedStyle(node).overflowY ?? '');
  });
}

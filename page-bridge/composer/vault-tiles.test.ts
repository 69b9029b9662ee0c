// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { layOutPage } from '../testing/laid-out-page.ts';
import type { MediaLookup } from '../vault/media-lookup.ts';
import { findVaultTiles } from './vault-tiles.ts';

/**
 * Each case lays its own known fields over this one, so it names only what the search may go by.
 */
const lookup: MediaLookup = {
  ids: [],
  previewUrl: '',
  title: '',
  customFilename: '',
  accountMediaId: '',
  mediaId: '',
};

/** A picker of tiles, each with a picture and a caption. */
function find(tiles: string[], known: Partial<MediaLookup>) {
  // Each tile's string continues its opening tag. Tiles start 130 apart and are 120 wide, so
  // neighbours keep a gap of 10.
  const document = layOutPage(`
    <div role="dialog" at="400 100 600 600"><h3 at="420 110 200 20">Media Vault</h3><div at="420 140 560 500">
    ${tiles.map((tile, index) => `<div id="tile${index}" at="${430 + index * 130} 150 120 110" ${tile}</div>`).join('')}
    </div></div>`);
  // The sure tile comes first, then the likely ones in their order. The ids alone are compared, so
  // a case doesn't tell whether its tile was sure or just likely.
  const { sure, likely } = findVaultTiles(document, '', {}, { ...lookup, ...known });
  return [sure, ...likely].filter((tile) => tile !== undefined).map(({ id }) => id);
}

/**
 * It starts with the ">" that closes the tile's tag, which lets a case put an attribute such as
 * `data-media-id` in front.
 */
const caption = (text: string) =>
  `><img src="/p" at="430 150 120 90"><small at="430 240 120 16">${text}</small>`;
/**
 * Without a caption, only the picture's address can identify the tile.
 */
const picture = (address: string) => `><img src="${address}" at="430 150 120 90">`;

// Each row holds the case's name, the tiles, the known fields and the ids expected, in order. For
// the title "sea.jpg", the caption "0:12 Sea.jpg" fits despite its length in front and its
// capital, while "mysea.jpg" and "sea.jpg.png" don't. An id outranks a caption with the right
// name, and two tiles that share a name are both returned. An address ending common to all tiles
// finds none.
test.each([
  [
    'its id, whatever else is called the same',
    [caption('sea.jpg'), `data-media-id="22222222" ${caption('')}`],
    { ids: ['22222222'], title: 'sea.jpg' },
    ['tile1'],
  ],
  ['its whole file name', [caption('mysea.jpg'), caption('sea.jpg')], { title: 'sea.jpg' }, ['tile1']],
  [
    'a name after its length',
    [caption('sea.jpg.png'), caption('0:12 Sea.jpg')],
    { title: 'sea.jpg' },
    ['tile1'],
  ],
  [
    'its picture, where two files are called the same',
    [caption('sea.jpg'), caption('sea.jpg').replace('/p', '/media/3333333333/x')],
    { ids: ['3333333333'], title: 'sea.jpg' },
    ['tile1'],
  ],
  [
    'its name, which two files may share',
    [caption('sea.jpg'), caption('0:12 sea.jpg')],
    { title: 'sea.jpg' },
    ['tile0', 'tile1'],
  ],
  ['the end of a long name', [caption('…holiday.jpg')], { title: 'Our long holiday.jpg' }, ['tile0']],
  [
    'no name that only ends alike',
    [caption('old beach.jpg'), caption('each.jpg'), caption('beach party')],
    { title: 'beach.jpg' },
    [],
  ],
  [
    'its title without the ending',
    [caption('beach party.mp4'), caption('Beach.mp4')],
    { title: 'beach' },
    ['tile1'],
  ],
  ['no end that fits any name', [caption('.jpg'), caption('')], { title: 'sea.jpg' }, []],
  [
    "its picture's address",
    [picture('/a/1'), picture('/media/3333333333/x')],
    { ids: ['3333333333'] },
    ['tile1'],
  ],
  [
    'no address that ends like all others',
    [picture('/1/preview-small.png'), picture('/2/preview-small.png')],
    { previewUrl: 'https://cdn/9/preview-small.png' },
    [],
  ],
  ['nothing at all', [caption('a'), caption('b')], { ids: ['44444444'], title: 'sea.jpg' }, []],
])('a medium is found by %s', (_case, tiles, known, found) => expect(find(tiles, known)).toEqual(found));

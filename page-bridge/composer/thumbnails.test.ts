// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { layOutPage } from '../testing/laid-out-page.ts';
import { attachedMedia } from './thumbnails.ts';

/**
 * Its top of 650 and bottom of 710 lie in the band that `attachedMedia` searches around the
 * field's top of 740, from 520 to 850. So position alone never rules it out, and each case turns
 * on where it hangs.
 */
const picture = '<img at="500 650 60 60">';
/**
 * "Close" and "remove" both match `REMOVES`, and the text is short enough for a label, so only its
 * not being a button keeps it from counting.
 */
const words = '<span at="500 640 300 20">Come close and remove that</span>';
const remove = '<button aria-label="Remove" at="545 650 16 16"></button>';
const field = '<textarea placeholder="Message @sam" at="500 740 500 40"></textarea>';
const composer = (attached = '') => `<form at="400 640 800 150">${attached}${field}</form>`;
/**
 * The default box ends at 640, above the picture's top of 650. The low window passes a box from
 * 540 to 720, which encloses the picture.
 */
const chat = (messages = '', at = '400 100 800 540') =>
  `<div at="${at}" style="overflow-y: auto">${messages}</div>`;
const pane = (...parts: string[]) => `<section at="400 80 800 720">${parts.join('')}</section>`;
const row = (content: string) => `<div at="400 645 800 70">${content}</div>`;

test.each([
  [0, 'a chat’s picture with any words', pane(chat(words + picture), composer())],
  [0, 'a chat’s picture with a button of its own', pane(chat(words + picture + remove), composer())],
  [0, 'a picture in a chat of a low window', pane(chat(words + picture, '400 540 800 180'), composer())],
  [0, 'a picture among messages that stand beside the composer', pane(row(words + picture), composer())],
  [1, 'a picture in the composer', pane(chat(), composer(picture))],
  [1, 'one with a button', pane(chat(), composer(picture + remove))],
  [
    1,
    'one drawn as a background',
    pane(chat(), composer('<i style="background-image: url(a.png)" at="500 650 60 60"></i>')),
  ],
  [1, 'a picture between the chat and the composer', pane(chat(), row(picture), composer())],
  [1, 'one with a button, where no chat scrolls', pane(row(picture + remove), composer())],
])('%i attached: %s', (count, _case, page) => {
  expect(attachedMedia(layOutPage(page))).toHaveLength(count);
});

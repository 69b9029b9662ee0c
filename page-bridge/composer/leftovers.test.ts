// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { fakeClock } from '../../testing/fake-clock.ts';
import { layOutPage } from '../testing/laid-out-page.ts';
import { createHands } from './hands.ts';
import { clearLeftovers } from './leftovers.ts';
import { attachedMedia } from './thumbnails.ts';

/** A failed staging has added two media to a message above which the chat shows a picture. */
async function clear(removeButton: string, requireSameChat = () => {}) {
  const clock = fakeClock();
  // The remove button goes 32 right of its picture's left edge: for the medium at 500 it spans 532
  // to 548, the right end of the 48 wide picture.
  const medium = (left: number) =>
    `<div><img at="${left} 690 48 48">${removeButton.replace('LEFT', `${left + 32}`)}</div>`;
  const document = layOutPage(`
    <main at="400 100 800 580"><img id="chat" at="500 600 80 80"></main>
    <footer><div id="strip">${medium(500)}${medium(560)}</div>
      <textarea placeholder="Message @sam" at="500 740 500 40"></textarea></footer>`);
  const strip = document.querySelector('#strip')!;
  // Plays the page's part: a click on a remove button takes away the button's parent, which is the
  // wrapper with the picture. The shell below refuses mouse clicks, so only dispatched events can
  // get here.
  strip.addEventListener('click', ({ target }) => (target as Element).parentElement!.remove());
  const hands = createHands({
    document,
    clock,
    shell: { request: async () => ({ ok: false }) },
    signal: new AbortController().signal,
    requireSameChat,
  });
  // Both must run together, since the pauses of the clearing end only as the fake clock passes.
  // The catch lets a clearing that breaks off still hand back the page for inspection.
  await Promise.all([clearLeftovers(hands).catch(() => undefined), clock.pass(5_000)]);
  return { document, strip };
}

test('media of a failed staging are taken out of the message, and the chat’s own pictures stay', async () => {
  const { document, strip } = await clear('<button aria-label="Remove" at="LEFT 690 16 16"></button>');
  expect(strip.children).toHaveLength(0);
  expect(document.querySelector('#chat')).not.toBeNull();
  // The chat's picture is still in the document, so the empty list also shows that it isn't
  // counted as attached.
  expect(attachedMedia(document)).toEqual([]);
});

const movedOn = () => {
  throw new Error('chat_changed');
};

// With undefined the default check applies and the clearing runs through, finding nothing to
// press. With movedOn it fails at its first touch of the page.
test.each([
  ['have no button for it', undefined],
  ['may have come along into another chat', movedOn],
])('media that %s are known until they are gone', async (_case, requireSameChat) => {
  const { document, strip } = await clear('', requireSameChat);
  expect(attachedMedia(document)).toHaveLength(2);
  // Empties the strip as the page would after sending; the count must follow the page and not a
  // remembered list.
  strip.replaceChildren();
  expect(attachedMedia(document)).toEqual([]);
});

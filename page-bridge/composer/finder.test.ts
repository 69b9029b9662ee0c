// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { layOutPage } from '../testing/laid-out-page.ts';
import { findComposer, findComposerUploadButton } from './finder.ts';

/**
 * Its box is as wide and as low as a real composer's, so only the placeholder can rule it out. It
 * has no id, so if it were found the helper below would answer an empty string and not null.
 */
const search = '<input type="text" placeholder="Search conversations" at="20 700 300 40">';
const found = (html: string, path?: string) => findComposer(layOutPage(html, path))?.id ?? null;

// The four numbers of "at" are left, top, width and height. A width of 79 falls one short of the
// 80 that scoring asks for. In the case with two fields, x ends at 680 and gains 4,000 for naming
// the fan, while y ends at 790 and can gain no more than 1,200.
test.each([
  ['a text area', '<textarea id="x" at="500 740 500 40"></textarea>', 'x'],
  ['an editable element', '<div id="x" contenteditable at="500 740 500 40"></div>', 'x'],
  ['never the search', search, null],
  ['nothing too narrow', '<textarea id="x" at="500 740 79 40"></textarea>', null],
  ['in an open chat nothing in the upper half', '<textarea id="x" at="500 200 500 40"></textarea>', null],
  [
    'unless it names the fan',
    '<textarea id="x" placeholder="Message @sam" at="500 200 500 40"></textarea>',
    'x',
  ],
  [
    'the field that names the fan, rather than a lower one',
    '<textarea id="y" at="500 750 500 40"></textarea><textarea id="x" placeholder="Message @sam" at="500 640 500 40"></textarea>',
    'x',
  ],
  [
    'a narrow field when the page speaks of a message to the fan',
    '<p>Message @sam</p><textarea id="x" placeholder="Message @sam" at="500 740 70 40"></textarea>',
    'x',
  ],
])('the composer is %s', (_case, html, id) => expect(found(html)).toBe(id));

test('the composer may lie in a shadow root, and the focus decides between two', () => {
  const document = layOutPage('<div id="host"></div><textarea id="light" at="500 740 500 40"></textarea>');
  const root = document.querySelector('#host')!.attachShadow({ mode: 'open' });
  root.innerHTML = '<textarea id="deep" at="500 640 500 40"></textarea>';
  expect(findComposer(document)?.id).toBe('light');
  // The document itself reports only the host as focused, so the finder has to look into the
  // shadow root to prefer the higher field.
  root.querySelector('textarea')!.focus();
  expect(findComposer(document)?.id).toBe('deep');
});

test('the control for media is the left-most beside the composer, and never a link to another chat', () => {
  // Emoji would be the left-most at 380 but is named as another tool, which leaves media at 420
  // ahead of voice at 460.
  const document = layOutPage(`
    <a href="/messages/2" at="20 740 70 40"></a>
    <div>
      <button id="emoji" title="Emoji" at="380 740 36 36"></button>
      <button id="media" at="420 740 36 36"></button>
      <button id="voice" at="460 740 36 36"></button>
      <textarea at="500 740 500 40"></textarea>
    </div>`);
  expect(findComposerUploadButton(document)?.id).toBe('media');
});

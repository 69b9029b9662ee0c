// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { layOutPage } from '../testing/laid-out-page.ts';
import { viewPage } from '../readers/page-view.ts';

/** Messages of 40 px, of which the first to be seen is number 300. */
const line = (id: number) =>
  `<p at="400 ${(id - 300) * 40} 600 40"><b at="400 ${(id - 300) * 40} 60 40">${id}</b></p>`;
const ids = Array.from({ length: 600 }, (_, id) => id);
const seen = ids.slice(300, 320).map(String);

test.each([
  ['down', ids, seen],
  ['up', ids.toReversed(), seen.toReversed()],
])(
  'of a long list that goes %s only the entries on screen are looked into',
  (_direction, order, expected) => {
    const document = layOutPage(`
    <header at="0 0 1280 40">Online fans (7)</header>
    <main at="0 0 1280 800">${order.map(line).join('')}</main>`);
    const view = viewPage(document);
    expect(view.find('b').map((node) => node.textContent)).toEqual(expected);
    expect(view.text.match(/\d+/g)).toEqual(['7', ...expected]);
  },
);

test('a list in no order is looked through entry by entry', () => {
  const document = layOutPage(`<main>${ids.map((id) => line((id * 7) % 600)).join('')}</main>`);
  expect(viewPage(document).find('b')).toHaveLength(20);
});

test('what lies in an open shadow root is seen too', () => {
  const document = layOutPage('<div id="host"></div>');
  document.querySelector('#host')!.attachShadow({ mode: 'open' }).innerHTML =
    '<textarea at="500 740 500 40"></textarea>';
  expect(viewPage(document).composer?.localName).toBe('textarea');
});

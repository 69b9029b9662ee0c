// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { layOutPage } from '../testing/laid-out-page.ts';
import { findComposerSendButton } from './message.ts';
import {
  findRequirePurchaseLabelNode,
  findVisiblePriceInput,
  isPriceControl,
  showsPrice,
  switchOf,
} from './price-fields.ts';

/**
 * The composer's place matters to the cases: without a field that names a price,
 * `findVisiblePriceInput` measures from the composer's top, here 740.
 */
const composer = '<textarea placeholder="Message @sam" at="500 740 500 40"></textarea>';
const input = (attributes: string) => `<input ${attributes} at="500 690 90 24">`;

// "0.00" names no price, so that case passes through the fallback: the input's top of 690 and
// bottom of 714 lie between 320 and 780. "Tip amount" and "Search media" are dropped by their own
// words before "amount", or the "Price" around the search, can count. Where nothing is found,
// `null?.id` gives undefined.
test.each([
  ['asks for it', input('id="x" placeholder="Amount"'), 'x'],
  ['asks for it in Swedish', input('id="x" aria-label="Pris"'), 'x'],
  ['stands beside the option', `<div at="1 1 1 1"><span>Kräv köp</span>${input('id="x"')}</div>`, 'x'],
  ['takes a number', input('id="x" inputmode="decimal" placeholder="0.00"'), 'x'],
  ['isn’t for words', input('placeholder="Nickname"'), undefined],
  ['isn’t for tips', input('placeholder="Tip amount"'), undefined],
  ['isn’t a search', `<div>Price ${input('placeholder="Search media"')}</div>`, undefined],
])('a price goes into the field that %s', (_case, html, id) =>
  expect(findVisiblePriceInput(layOutPage(html + composer))?.id).toBe(id),
);

// The link "new ppv!" matches the wording too, but it leads away. `innermost` drops the div and
// `main` around the span, and `switchOf` then climbs from the span to the div, where it meets the
// switch before it could reach `main`.
test('the option is the switch beside its words, not the page around them', () => {
  const document = layOutPage(`
    <main at="0 0 1280 800">
      <button id="other" at="10 10 80 30">Other</button>
      <a href="/messages/2" at="10 60 300 60">new ppv!</a>
      <div at="500 650 300 30">
        <span at="500 650 150 20">Require Purchase</span>
        <div id="option" role="switch" aria-checked="true" at="660 650 40 20"></div>
      </div>
      ${composer}
    </main>`);
  const label = findRequirePurchaseLabelNode(document);
  expect(label && switchOf(label)?.id).toBe('option');
});

test('a price is read however the page writes it', () => {
  const field = document.createElement('input');
  // The same input is reused, its value overwritten each time. 1,550 is in cents.
  const shows = (value: string) => showsPrice(Object.assign(field, { value }), 1_550);
  expect(['15.50', '$15.5', '15,50'].map(shows)).toEqual([true, true, true]);
  // These come to 1,500, 155,000 and 0 cents. An empty field counts as zero, not as a match.
  expect(['15', '1550', ''].map(shows)).toEqual([false, false, false]);
});

// "Block" fails because `lock` must be a whole word, while the textless button passes by its title
// alone.
test('buttons near the composer that only sound alike are left alone', () => {
  const document = layOutPage(`
    <button at="900 10 80 30">Send tip</button><button at="900 50 80 30">Send</button>
    <div at="400 700 800 100">
      <button id="block" at="410 740 40 40">Block</button><button id="lock" at="455 740 40 40" title="Lock"></button>
      ${composer}
      <button id="script" at="1010 740 40 40">Send script</button><button id="send" at="1060 740 40 40">Send</button>
    </div>`);
  expect([...document.querySelectorAll('button')].filter(isPriceControl).map(({ id }) => id)).toEqual([
    'lock',
  ]);
  // The plain "Send" at the top ends at 80, far above the limit of 600 (740 less 140), and "Send
  // script" is ruled out by its label.
  expect(findComposerSendButton(document)?.id).toBe('send');
  document.querySelector<HTMLButtonElement>('#send')!.disabled = true;
  // With its own button disabled, the composer has none. The search doesn't fall back to the
  // distant "Send".
  expect(findComposerSendButton(document)).toBeNull();
});

/** The places where the site lets a creator put a price on media. */
import { control } from './control.ts';
import { h } from './dom.ts';
import { overlay } from './overlay.ts';
import { site } from './site.ts';

const words = {
  en: { require: 'Require Purchase', price: 'Price', permissions: 'Advanced Permissions' },
  sv: { require: 'Kräv köp', price: 'Pris', permissions: 'Avancerad behörighet' },
};

/**
 * Accepts a decimal comma as well: `12,50` gives 1250. Rounding removes floating-point remainders,
 * as 19.99 times 100 falls just short of 1999. Text that isn't a number, like an empty field,
 * gives 0.
 */
const cents = (text: string) => Math.round(Number(text.replace(',', '.')) * 100) || 0;

/** A switch that shows a field once it is on. */
export function purchaseOption(
  { require, field }: { require: string; field: string },
  onPrice: (cents: number) => void,
  priceCents = 0,
): HTMLElement {
  const box = h('input', { type: 'checkbox', checked: priceCents > 0 });
  const amount = h('input', {
    placeholder: field,
    inputmode: 'decimal',
    style: { height: '24px', width: '90px' },
  });
  const { purchaseHears } = site.state.look;
  // A prevented click puts the checkbox back and fires no `change`, so `show` doesn't run. With
  // `users`, clicks made by a script, which aren't trusted events, are ignored this way; with
  // `nobody`, every click is.
  box.addEventListener('click', (event) => {
    if (purchaseHears === 'nobody' || (purchaseHears === 'users' && !event.isTrusted)) event.preventDefault();
  });
  if (priceCents) amount.value = String(priceCents / 100);
  const show = () => {
    // The field hides only while the box is off and `purchaseHears` is `any`; with the other
    // values it is visible from the start.
    amount.style.display = box.checked || purchaseHears !== 'any' ? '' : 'none';
    // Switched off, the price is 0 whatever the field holds, but the text stays for switching on
    // again.
    onPrice(box.checked ? cents(amount.value) : 0);
  };
  box.addEventListener('change', show);
  amount.addEventListener('input', show);
  // Sets the first visibility and also reports the first price, so `onPrice` is called before this
  // function returns.
  show();
  return h('div', {}, h('label', {}, box, h('span', {}, require)), amount);
}

/** Beside the message field, while there are media without a price from their upload. */
export function priceControls(priceCents: number, onPrice: (cents: number) => void): HTMLElement | null {
  // Null tells the caller that this look has no price control beside the message field.
  const { priceIn, language } = site.state.look;
  const { require, price, permissions } = words[language];
  if (priceIn === 'upload') return null;
  if (priceIn === 'composer') return purchaseOption({ require, field: price }, onPrice, priceCents);
  return control(permissions, () => permissionsDialog(onPrice));
}

/**
 * Each step replaces the one before in the same container. The handlers may name controls declared
 * further down because they run only on a click, when all are set. The price is reported on Save
 * alone.
 */
function permissionsDialog(onPrice: (cents: number) => void): void {
  const steps = h(
    'div',
    {},
    control('Add New Permission', () => steps.replaceChildren(addPrice)),
  );
  const addPrice = control('Add Price', () => steps.replaceChildren(amount, save));
  const amount = h('input', { placeholder: '$ 0.00', style: { height: '24px' } });
  const save = control('Save', () => {
    onPrice(cents(amount.value));
    dialog.close();
  });
  const dialog = overlay({ top: '30%', left: '45%', padding: '20px' }, 'dialog', steps);
}

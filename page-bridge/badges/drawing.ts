/** Draws a fan's badge into Fansly's page. What is right already stays untouched: each change would be looked at. */
import { AMOUNT_CLASS, TIER_CLASS } from './labels.ts';
import type { FanSpend } from './spend-loads.ts';
import type { BadgeTarget } from './targets.ts';

const STYLE_ID = 'dovra-fan-spend-tag-styles';
const dollars = new Intl.NumberFormat('en-US', { style: 'currency', currency: 'USD' });

const colours: Record<FanSpend['tier']['id'], string> = {
  'non-buyer': 'background: #4a1620; color: #ff9aa8',
  buyer: 'background: #10381f; color: #7fe3a1',
  'high-value': 'background: #46320a; color: #ffd070',
  whale: 'background: #10305c; color: #9cc9ff; box-shadow: 0 0 6px rgba(80, 160, 255, .55)',
};

const pill = `display: inline-flex; align-items: center; height: 17px; padding: 0 6px; border-radius: 9px;
  font: 600 10px/1 system-ui, sans-serif; white-space: nowrap; vertical-align: middle; pointer-events: none;
  user-select: none; box-sizing: border-box`;

/**
 * A class with an attribute outweighs the class alone, so the 18px of the header win over the
 * pill's 17px although both are important.
 */
const rules = [
  [`.${TIER_CLASS}, .${AMOUNT_CLASS}`, pill],
  [`.${TIER_CLASS}`, 'margin-left: 6px'],
  [
    `.${AMOUNT_CLASS}`,
    'margin-left: 3px; background: #263040; color: #dbe4f0; font-variant-numeric: tabular-nums',
  ],
  [`.${TIER_CLASS}[data-placement=header], .${AMOUNT_CLASS}[data-placement=header]`, 'height: 18px'],
  ...Object.entries(colours).map(([tier, colour]) => [`.${TIER_CLASS}[data-tier=${tier}]`, colour]),
];

/**
 * Each semicolon marks the declaration before it, and the end marks the last: `a: 1; b: 2` becomes
 * `a: 1 !important; b: 2 !important`. So a style may neither end in a semicolon nor hold one
 * within a value.
 */
const styles = rules
  .map(([selector, style]) => `${selector} { ${style!.replaceAll(';', ' !important;')} !important }`)
  .join('\n');

export function injectFanSpendTagStyles(document: Document): void {
  // The element stays in the head even where the policy refuses its styles. That keeps later
  // passes from adopting the sheet again.
  if (document.getElementById(STYLE_ID)) return;
  const element = document.createElement('style');
  element.id = STYLE_ID;
  element.textContent = styles;
  document.head.append(element);
  if (element.sheet) return;
  // The page's policy refuses styles in the document, but not those that a script makes.
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(styles);
  document.adoptedStyleSheets.push(sheet);
}

/** Answers the elements that now show the fan's spend; none when there is nothing to show. */
export function upsertFanSpendTag({ label, placement }: BadgeTarget, spend: FanSpend): Element[] {
  // A label may have left the page since it was found. With no elements answered, the caller
  // removes what was drawn for it before.
  if (!label.isConnected) return [];
  const { accountId, tier, totalSpendCents } = spend;
  const amount = dollars.format(totalSpendCents / 100);
  const proof = 'verified lifetime spend';
  // The order is label, badge, chip, as siblings. Each is looked for right after the one before
  // it, so the badge has to be in place before the chip.
  const badge = after(label, TIER_CLASS);
  update(badge, tier.label, {
    'data-account-id': accountId,
    'data-tier': tier.id,
    'data-placement': placement,
    title: `${tier.label} · ${amount} ${proof} · Live from Fansly`,
    'aria-label': `${tier.label}, ${amount} ${proof}`,
  });
  // Without spend the tier stands alone. A chip from an earlier pass isn't answered, and so the
  // caller removes it.
  if (totalSpendCents <= 0) return [badge];
  const chip = after(badge, AMOUNT_CLASS);
  // The badge's aria-label already tells the amount; hidden, the chip isn't read out a second
  // time.
  update(chip, amount, {
    'data-account-id': accountId,
    'data-placement': placement,
    title: `${amount} ${proof} · Live from Fansly`,
    'aria-hidden': 'true',
  });
  return [badge, chip];
}

/** The next sibling when it is such an element, else a new one in its place. */
function after(element: Element, className: string): Element {
  // Only the direct neighbour counts. If the page has put something between, a new element is made
  // and the caller clears away the old one, which no pass answers any more.
  const next = element.nextElementSibling;
  if (next?.classList.contains(className)) return next;
  const made = element.ownerDocument.createElement('span');
  made.className = className;
  element.after(made);
  return made;
}

/**
 * Attributes are set but never taken away, so an element must get the same names each time.
 */
function update(element: Element, text: string, attributes: Record<string, string>) {
  if (element.textContent !== text) element.textContent = text;
  for (const [name, value] of Object.entries(attributes)) {
    if (element.getAttribute(name) !== value) element.setAttribute(name, value);
  }
}

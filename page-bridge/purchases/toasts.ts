/** Reads the toasts with which Fansly announces a sale, such as "Sam has purchased your media for $15". */
import {
  cleanPurchaseText,
  MAX_PURCHASE_TEXT,
  parsePurchaseText,
  UNKNOWN_BUYER,
  type PurchaseSignal,
} from '../../shared/fansly/purchase-text.ts';
import type { PageContext } from '../context.ts';
import { viewportOf } from '../dom/boxes.ts';
import { cssColorParts } from '../dom/looks.ts';
import { isScrolledContent } from '../dom/page-content.ts';
import type { DetectedPurchase } from './alerts.ts';
import { createToastSightings } from './toast-sightings.ts';

const TOAST_WORDS = /\b(purchased|bought|unlocked|paid\s+for|opened|tipped|sent\s+(you\s+)?a\s+tip)\b/i;
/**
 * Whole words only, unlike the selector below, which also finds a part of a class name: "toastBox"
 * is gathered by the selector but doesn't pass here, while "toast-box" does both.
 */
const SUCCESS_WORDS = /\b(alert|status|polite|assertive|toast|snack|success|notification)\b/i;
const TOASTS = ['toast', 'snack', 'success', 'notification']
  .map((word) => `[class*="${word}" i]`)
  .concat('[role="alert"]', '[role="status"]', '[aria-live]')
  .join();
const MAX_ADDED_ELEMENTS = 40;
const MAX_ALERTS = 3;

interface Candidate {
  node: Element;
  purchase: PurchaseSignal;
}

interface ToastNeeds extends Pick<PageContext, 'window' | 'clock'> {
  /** With `notify` off the toast only counts as seen. */
  report: (purchase: DetectedPurchase, notify: boolean) => void;
}

export function createToastReader({ window, clock, report }: ToastNeeds) {
  const sightings = createToastSightings({ window, clock, report });

  function parseLivePurchaseText(value: string): PurchaseSignal | null {
    // One character more than allowed is asked for, so that a text that is too long shows by its
    // length and is refused, not cut off and read as if it were whole.
    const text = cleanPurchaseText(value, MAX_PURCHASE_TEXT + 1);
    if (text.length > MAX_PURCHASE_TEXT || !TOAST_WORDS.test(text)) return null;
    return parsePurchaseText(text, { detectedAt: clock.now(), sourceUrl: window.location.pathname });
  }

  function inspectPurchaseMutations(batch: readonly MutationRecord[]) {
    // Must come before the early return: a change that adds nothing may still have removed a toast
    // or changed the address, and the sightings learn of it only here.
    sightings.followPage();
    const added = batch
      .flatMap(({ addedNodes }) => [...addedNodes])
      .filter((node) => node instanceof Element);
    // Most changes have nothing to do with sales, and this sees all of them.
    if (!added.some((node) => TOAST_WORDS.test(node.textContent))) return;

    // Keyed by fingerprint, so equal texts under several added nodes of one batch count as one
    // sale.
    const purchases = new Map<string, Candidate>();
    let elements = 0;
    for (const node of added) {
      elements += 1 + node.getElementsByTagName('*').length;
      for (const toast of livePurchases(node)) purchases.set(toast.purchase.fingerprint, toast);
    }
    // A page that opens draws its past sales all at once.
    const isBulk = elements > MAX_ADDED_ELEMENTS || purchases.size > MAX_ALERTS;
    // History applies to the whole batch: with four sales at once, none of them is announced, but
    // all are remembered as seen.
    for (const { purchase, node } of purchases.values()) sightings.see(purchase, node, isBulk);
  }

  /** The toasts below an added element. The elements around a toast's text say the same, often with more beside it. */
  function livePurchases(added: Element): Candidate[] {
    const candidates = livePurchaseCandidates(added);
    const says = ({ purchase }: Candidate) => purchase.buyer !== UNKNOWN_BUYER;
    const isWithin = (inner: Candidate, outer: Candidate) =>
      inner !== outer && outer.node.contains(inner.node);
    // Between two nested candidates that both name a buyer, or both don't, the inner one stays, as
    // it has less text around it. If only one names a buyer, that one stays, inside or outside: in
    // "Sam <span>has purchased it for $15</span>" the outer element wins.
    return candidates.filter(
      (one) =>
        !candidates.some((other) =>
          says(one) === says(other) ? isWithin(other, one) : says(other) && isRelated(one, other),
        ),
    );

    function isRelated(one: Candidate, other: Candidate) {
      return isWithin(one, other) || isWithin(other, one);
    }
  }

  function livePurchaseCandidates(added: Element): Candidate[] {
    // `querySelectorAll` looks only below an element, so the added one is put in by itself. The
    // Set further down removes those found by several ways.
    const toasts = [added, ...added.querySelectorAll(TOASTS)];
    const texts = toasts.flatMap((toast) => [...toast.querySelectorAll('div, span, p')]);
    return [...new Set([...toasts, ...texts])].flatMap((node) => {
      // The text is judged first, so that position and style are measured only for the few
      // elements that speak of a sale.
      const purchase = node.childElementCount <= 8 ? parseLivePurchaseText(node.textContent) : null;
      const isToast =
        purchase !== null &&
        node.isConnected &&
        isOnScreen(node) &&
        nodeHasSuccessAppearance(node) &&
        !isScrolledContent(node);
      return isToast ? { node, purchase } : [];
    });
  }

  return { inspectPurchaseMutations };
}

function isOnScreen(node: Element): boolean {
  const { width, height, top, bottom } = node.getBoundingClientRect();
  return width >= 4 && height >= 4 && bottom >= 0 && top <= viewportOf(node).height;
}

/** Fansly says good news in green, or in an element made for news. */
function nodeHasSuccessAppearance(node: Element): boolean {
  // Looks at the element and up to four around it, since the role or class often sits on a wrapper
  // of the text.
  let place: Element | null = node;
  for (let level = 0; place && level <= 4; level += 1) {
    const said = ['role', 'aria-live', 'class'].map((name) => place?.getAttribute(name)).join(' ');
    if (SUCCESS_WORDS.test(said) || isGreen(place)) return true;
    place = place.parentElement;
  }
  return false;
}

function isGreen(node: Element): boolean {
  const colour = cssColorParts(node.ownerDocument.defaultView?.getComputedStyle(node).color ?? '');
  // Green has to be bright, clearly above red and may fall slightly short of blue. rgb(40, 200,
  // 90) passes; the grey rgb(200, 200, 200) doesn't, as 200 isn't above 224.
  return colour !== null && colour.g > 115 && colour.g > 1.12 * colour.r && colour.g > 0.92 * colour.b;
}

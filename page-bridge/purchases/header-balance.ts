/** Watches the balance that Fansly shows at the top of each page: when it rises, somebody has paid. */
import type { Timer } from '../../shared/clock.ts';
import { toRevenueAmount } from '../../shared/fansly/earnings-text.ts';
import { UNKNOWN_BUYER } from '../../shared/fansly/purchase-text.ts';
import type { PageContext } from '../context.ts';
import { viewportOf } from '../dom/boxes.ts';
import { isScrolledContent } from '../dom/page-content.ts';
import type { DetectedPurchase } from './alerts.ts';

const CONFIRMATION_MS = 350;
const MAX_RISE_CENTS = 10_000_000;
const BALANCE = /^\$\s*\d[\d,]*(\.\d{2})?$/;

interface BalanceNeeds extends Pick<PageContext, 'document' | 'clock'> {
  report: (purchase: DetectedPurchase) => void;
}

export function createHeaderBalance({ document, clock, report }: BalanceNeeds) {
  let baseline: number | undefined;
  let candidate: number | undefined;
  let confirmation: Timer | undefined;

  function observeHeaderRevenueIncrease() {
    const balance = visibleHeaderRevenueCents(document);
    if (balance === 0 || balance === candidate) return;
    if (baseline === undefined) {
      baseline = balance;
      return;
    }
    confirmation?.cancel();
    candidate = balance === baseline ? undefined : balance;
    if (candidate !== undefined) confirmation = clock.after(CONFIRMATION_MS, () => confirm(balance));
  }

  /** Pages count up to a new balance, and show others while they change. Only one that stays is true. */
  function confirm(balance: number) {
    candidate = undefined;
    if (visibleHeaderRevenueCents(document) !== balance) return;
    const previous = baseline ?? balance;
    baseline = balance;
    const rise = balance - previous;
    if (rise > 0 && rise <= MAX_RISE_CENTS) report(riseOf(previous, balance));
  }

  function riseOf(previous: number, balance: number): DetectedPurchase {
    const amount = (balance - previous) / 100;
    return {
      amountCents: balance - previous,
      amount,
      currency: 'USD',
      buyer: UNKNOWN_BUYER,
      kind: 'purchase',
      rawText: `Fansly revenue increased by $${amount.toFixed(2)}`,
      detectedAt: clock.now(),
      fanslyMediaId: '',
      fingerprint: `fansly:header-revenue:${previous}:${balance}:${Math.floor(clock.millis() / 60_000)}`,
      transport: 'header-revenue',
    };
  }

  return { observeHeaderRevenueIncrease };
}

/** The balance in the page's header; 0 when none is shown. */
export function visibleHeaderRevenueCents(document: Document): number {
  const [smallest] = amountsAtTop(document).sort((a, b) => a.area - b.area);
  return smallest?.cents ?? 0;
}

/** This runs three times a second, so it goes from the few texts with a dollar sign to their elements. */
function amountsAtTop(document: Document): { cents: number; area: number }[] {
  if (!document.body) return [];
  const found: { cents: number; area: number }[] = [];
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const text = walker.currentNode.nodeValue ?? '';
    if (!text.includes('$') || !text.trim().startsWith('$')) continue;
    // The amount may have an element of its own within the one that shows the balance.
    const { parentElement } = walker.currentNode;
    for (const node of [parentElement, parentElement?.parentElement]) {
      const amount = node && isHeaderAmount(node) ? amountOf(node) : null;
      if (amount) found.push(amount);
    }
  }
  return found;
}

function amountOf(node: Element) {
  const text = node.textContent.replace(/\s+/g, ' ').trim();
  if (node.childElementCount > 1 || !BALANCE.test(text)) return null;
  const { width, height, top, bottom, left, right } = node.getBoundingClientRect();
  const fits = width >= 20 && width <= 220 && height >= 10 && height <= 90;
  const isAtTop = bottom >= 0 && top <= 165 && left >= 0 && right <= viewportOf(node).width + 4;
  const cents = Math.round(toRevenueAmount(text) * 100);
  return fits && isAtTop && cents > 0 ? { cents, area: width * height } : null;
}

const isHeaderAmount = (node: Element) =>
  node.matches('header :is(span, div), nav :is(span, div), body > div span') && !isScrolledContent(node);

/** Watches the balance that Fansly shows at the top of each page: when it rises, somebody has paid. */
import type { Timer } from '../../shared/clock.ts';
import { toRevenueAmount } from '../../shared/fansly/revenue-totals.ts';
import { UNKNOWN_BUYER } from '../../shared/fansly/purchase-text.ts';
import type { PageContext } from '../context.ts';
import { viewportOf } from '../dom/boxes.ts';
import { isScrolledContent } from '../dom/page-content.ts';
import type { DetectedPurchase } from './alerts.ts';

const CONFIRMATION_MS = 350;
const MAX_RISE_CENTS = 10_000_000;
const LOWEST_TOP = 165;
const LONG_LIST = 30;
const BALANCE = /^\$\s*\d[\d,]*(\.\d{2})?$/;

interface BalanceNeeds extends Pick<PageContext, 'document' | 'clock'> {
  report: (purchase: DetectedPurchase) => void;
}

export function createHeaderBalance({ document, clock, report }: BalanceNeeds) {
  let baseline: number | undefined;
  let shownSince = '';
  let candidate: number | undefined;
  let confirmation: Timer | undefined;

  function observeHeaderRevenueIncrease() {
    const balance = visibleHeaderRevenueCents(document);
    if (balance === 0 || balance === candidate) return;
    if (baseline === undefined) {
      baseline = balance;
      shownSince = clock.now();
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
    const risenSince = shownSince;
    baseline = balance;
    shownSince = clock.now();
    const rise = balance - previous;
    if (rise > 0 && rise <= MAX_RISE_CENTS) report(riseOf(previous, balance, risenSince));
  }

  function riseOf(previous: number, balance: number, risenSince: string): DetectedPurchase {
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
      risenSince,
    };
  }

  return { observeHeaderRevenueIncrease };
}

/** The balance in the page's header; 0 when none is shown. */
function visibleHeaderRevenueCents(document: Document): number {
  const [smallest] = amountsAtTop(document).sort((a, b) => a.area - b.area);
  return smallest?.cents ?? 0;
}

/** This runs three times a second, so it looks at the page's top alone, and into no list. */
function amountsAtTop(document: Document): { cents: number; area: number }[] {
  const { width: viewportWidth } = viewportOf(document);
  const found: { cents: number; area: number }[] = [];
  if (document.body) visit(document.body);
  return found;

  function visit(parent: Element) {
    for (const node of parent.children) {
      const { width, height, top, bottom, left, right } = node.getBoundingClientRect();
      const isAtTop = bottom >= 0 && top <= LOWEST_TOP;
      // What has no height of its own may still hold something that has.
      if (!isAtTop && height > 0) continue;
      const fits = width >= 20 && width <= 220 && height >= 10 && height <= 90;
      if (fits && left >= 0 && right <= viewportWidth + 4 && node.childElementCount <= 1) {
        const text = node.textContent.replace(/\s+/g, ' ').trim();
        const cents = BALANCE.test(text) ? Math.round(toRevenueAmount(text) * 100) : 0;
        if (cents > 0 && isHeaderAmount(node)) found.push({ cents, area: width * height });
      }
      if (node.childElementCount <= LONG_LIST) visit(node);
    }
  }
}

const isHeaderAmount = (node: Element) =>
  node.matches('header :is(span, div), nav :is(span, div), body > div span') && !isScrolledContent(node);

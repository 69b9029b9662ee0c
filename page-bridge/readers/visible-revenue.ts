import { localDay } from '../../shared/clock.ts';
import { parseEarningsText } from '../../shared/fansly/earnings-text.ts';
import type { VisibleRevenueSnapshot } from '../../shared/fansly/host-messages.ts';
import { profileHandleIn } from '../../shared/fansly/profile-text.ts';
import type { PageContext } from '../context.ts';
import type { PageView } from './page-view.ts';

interface NoVisibleRevenue {
  ok: false;
  reason: 'not_earnings_page' | 'missing_explicit_total';
  pageUrl: string;
}

export function extractVisibleRevenue(
  { document, text }: PageView,
  clock: PageContext['clock'],
): VisibleRevenueSnapshot | NoVisibleRevenue {
  const pageUrl = document.location.href;
  if (!/\/creator\/earnings/i.test(pageUrl)) return { ok: false, reason: 'not_earnings_page', pageUrl };
  const totals = parseEarningsText(text, new Date(clock.millis()));
  if (!totals) return { ok: false, reason: 'missing_explicit_total', pageUrl };
  return {
    ok: true,
    capturedAt: clock.now(),
    pageUrl,
    profileHandle: profileHandleIn(text),
    currency: 'USD',
    day: `${localDay(clock.millis()).slice(0, 8)}01`,
    mode: 'absolute',
    source: 'earnings-dom',
    hasExplicitTotal: true,
    totals,
    extractedFromBody: {
      hasNumericSignals: /[$\d]/.test(text),
      hasRevenueKeywords: /statements|subscription|media|tip|live|locked|adjusted|total/i.test(text),
    },
  };
}

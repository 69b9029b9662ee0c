/*
 * Reads the current month's earnings from the text of the earnings page. The address is checked
 * first, then the text is parsed for today's month, and either step can end in a reason instead of
 * a snapshot. A result therefore always rests on a total that the page itself states.
 */
import { calendarOf, machineTimeZone, monthStartOf } from '../../shared/calendar.ts';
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
  // A page knows nothing of the workspace. The shell takes no reading of another month than the workspace's.
  const today = calendarOf(machineTimeZone()).dayOf(clock.millis());
  // `today` serves twice, for the parser and for the `day` below, so the totals and their date
  // cannot fall in different months.
  const totals = parseEarningsText(text, today);
  if (!totals) return { ok: false, reason: 'missing_explicit_total', pageUrl };
  // `day` is the first of the month, since the totals cover a month: a reading on 10 March is
  // filed under 1 March.
  return {
    ok: true,
    capturedAt: clock.now(),
    pageUrl,
    profileHandle: profileHandleIn(text),
    currency: 'USD',
    day: monthStartOf(today),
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

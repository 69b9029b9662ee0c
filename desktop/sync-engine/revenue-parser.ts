/** Turns what the shell sees of a creator's earnings into snapshots of revenue. Bad data give null. */
import { type Calendar, monthStartOf } from '../../shared/calendar.ts';
import { currentMonthLines, earningsInLines } from '../../shared/fansly/earnings-text.ts';
import { startOfOtherMonth } from '../../shared/fansly/months.ts';
import { profileHandleIn } from '../../shared/fansly/profile-text.ts';
import { type RevenueTotals, normalizeTotals, toRevenueAmount } from '../../shared/fansly/revenue-totals.ts';
import { deepFindEarnings } from './revenue-search.ts';
import { type DayRevenue, parseFanslyEarningsDailyRows, parseFanslyMonthlyStats } from './wallet-answers.ts';

interface RevenueReading {
  /** The current month's first day. */
  day: string;
  currency: 'USD';
  pageUrl: string;
  mode: 'absolute';
  hasExplicitTotal: boolean;
  totals: RevenueTotals;
}

export interface NetworkRevenueSnapshot extends RevenueReading {
  source: 'fansly-api';
  dailyRows?: DayRevenue[];
}

export interface EarningsPageSnapshot extends RevenueReading {
  source: 'earnings-dom';
  profileHandle: string;
}

export type RevenueAnswer = 'months' | 'earnings' | 'other';

export const revenueAnswerOf = (url: string): RevenueAnswer =>
  /monthlystats/i.test(url) ? 'months' : /earnings\/stats/i.test(url) ? 'earnings' : 'other';

export const isEarningsPageUrl = (url: string): boolean => /\/creator\/earnings/i.test(url);

/** What one answer of Fansly's API says. A list of earnings gives the total of all its days. */
export function parseNetworkRevenuePayload(
  answer: unknown,
  url: string,
  now: number,
  calendar: Calendar,
): NetworkRevenueSnapshot | null {
  const kind = revenueAnswerOf(url);
  const today = calendar.dayOf(now);
  const dailyRows = kind === 'earnings' ? parseFanslyEarningsDailyRows(answer, calendar) : [];
  const totals = {
    months: () => parseFanslyMonthlyStats(answer, today),
    earnings: () => addTotals(dailyRows),
    other: () => deepFindEarnings(answer, today),
  }[kind]();
  if (!totals?.total) return null;
  return {
    day: monthStartOf(today),
    currency: 'USD',
    pageUrl: url,
    mode: 'absolute',
    source: 'fansly-api',
    hasExplicitTotal: totals.hasExplicitTotal,
    totals,
    ...(dailyRows.length > 0 && { dailyRows }),
  };
}

export function addTotals(rows: readonly DayRevenue[]): RevenueTotals | null {
  const [first, ...rest] = rows.map(({ totals }) => totals);
  if (!first) return null;
  return rest.reduce(
    (sum, totals) => ({
      total: sum.total + totals.total,
      subscription: sum.subscription + totals.subscription,
      media: sum.media + totals.media,
      tips: sum.tips + totals.tips,
      live: sum.live + totals.live,
      lockedText: sum.lockedText + totals.lockedText,
      adjusted: sum.adjusted + totals.adjusted,
      hasExplicitTotal: true,
    }),
    first,
  );
}

/** What the earnings page shows of the current month. */
export function parseDomRevenueSnapshot(
  page: { text?: string; pageUrl?: string; profileHandle?: string; buckets?: Record<string, unknown> | null },
  today: string,
): EarningsPageSnapshot | null {
  const { text = '', pageUrl = '', buckets } = page;
  if (!isEarningsPageUrl(pageUrl)) return null;
  const totals = buckets
    ? normalizeTotals(buckets, { requireExplicitTotal: true })
    : parseEarningsPage(text, today);
  if (!totals) return null;
  return {
    day: monthStartOf(today),
    currency: 'USD',
    pageUrl,
    profileHandle: page.profileHandle ?? profileHandleIn(text),
    mode: 'absolute',
    source: 'earnings-dom',
    hasExplicitTotal: true,
    totals,
  };
}

/**
 * The page may show its report, or a part of it, as one run of text without lines to go by. Beside the current month's
 * lines the rest of the page is only searched when they name no total. One that refunds have emptied is named too.
 */
function parseEarningsPage(text: string, today: string): RevenueTotals | null {
  const lines = currentMonthLines(text, today);
  const totals = addFromRun(earningsInLines(lines), lines.join(' '));
  const isNamed = totals.total > 0 || lines.some((line) => /^(total|net|gross)\b/i.test(line));
  const run = text.replace(/\s+/g, ' ');
  const all = isNamed ? totals : addFromRun(totals, run.slice(0, startOfOtherMonth(run, today)));
  return normalizeTotals({ ...all }, { requireExplicitTotal: true });
}

function addFromRun(known: RevenueTotals, text: string): RevenueTotals {
  const amounts = (label: string) =>
    [
      ...text.matchAll(
        new RegExp(String.raw`(?:^|\s)(?:${label})\s*:?\s*\$?\s*(\d[\d,]*(?:\.\d{2})?)`, 'gi'),
      ),
    ].map(([, amount]) => toRevenueAmount(amount));
  const first = (label: string) => amounts(label)[0] ?? 0;
  return {
    ...known,
    total: known.total || first(String.raw`net\s+income`) || first(String.raw`total\s+(?:revenue|earnings)`),
    subscription: known.subscription || first('subscriptions?'),
    media: amounts(String.raw`media(?:\s+sets)?`).reduce((sum, amount) => sum + amount, 0) || known.media,
    tips: known.tips || first('tips?'),
    live: known.live || first(String.raw`live(?:\s+(?:income|revenue))?`),
    lockedText: known.lockedText || first(String.raw`locked\s+(?:text|messages?)`),
  };
}

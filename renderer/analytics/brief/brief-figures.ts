import type { Calendar } from '../../../shared/calendar.ts';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import type { YesterdayReport } from '../../../shared/dashboard.ts';

type Pair = readonly [english: string, swedish: string];

const categories: readonly [string, Exclude<keyof YesterdayReport['totals'], 'changePercent'>, Pair, Pair][] =
  [
    ['media', 'mediaCents', ['Media sales', 'Medieförsäljning'], ['Media', 'Media']],
    [
      'subscription',
      'subscriptionCents',
      ['Subscriptions', 'Prenumerationer'],
      ['Subscriptions', 'Prenumerationer'],
    ],
    ['tip', 'tipCents', ['Tips', 'Dricks'], ['Tips', 'Dricks']],
    ['locked_text', 'lockedTextCents', ['Locked text', 'Låst text'], ['Locked text', 'Låst text']],
    ['live', 'liveCents', ['Lives', 'Livesändningar'], ['Lives', 'Live']],
  ];

/** What the day's revenue was made of. The first of the largest leads. */
export function revenueMix({ totals }: YesterdayReport) {
  const mix = categories.map(([key, field, label, shortLabel]) => ({
    key,
    label,
    shortLabel,
    cents: totals[field],
    share: totals.totalCents ? (totals[field] / totals.totalCents) * 100 : 0,
  }));
  return { mix, top: mix.reduce((best, category) => (category.cents > best.cents ? category : best)) };
}

/** The day against the mean of its week; null without one. */
export const againstAverage = ({ totals, rolling7 }: YesterdayReport): number | null =>
  rolling7.dailyAverageCents > 0
    ? ((totals.totalCents - rolling7.dailyAverageCents) / rolling7.dailyAverageCents) * 100
    : null;

/**
 * How far the day has come from Fansly: whose figures were read after it had ended, and who can't be read before they
 * are signed in again. The others may have earned more.
 */
export function progressOf(
  { reportDay }: Pick<YesterdayReport, 'reportDay'>,
  creators: readonly Pick<CreatorWithStats, 'id' | 'last_sync_at'>[],
  signedOut: readonly number[],
  calendar: Calendar,
) {
  const missing = creators.filter(
    ({ last_sync_at }) => calendar.dayOf(Date.parse(last_sync_at ?? '') || 0) <= reportDay,
  );
  return {
    all: creators.length,
    synced: creators.length - missing.length,
    signedOut: missing.filter(({ id }) => signedOut.includes(id)).length,
  };
}

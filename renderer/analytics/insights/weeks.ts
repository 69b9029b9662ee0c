/*
 * Turns daily revenue rows into one summary per calendar week of a month, Monday to Sunday. The
 * weeks are built in order, since each one reads the row before it to work out its change. Days
 * outside the month or after today are dropped first, so the weeks at either edge may hold fewer
 * than seven days and are marked partial. Days are YYYY-MM-DD strings throughout, which sort as
 * text in calendar order and can therefore be compared directly.
 */
import type { DailyRevenueRow } from '../../../shared/dashboard.ts';
import { isoWeekNumber, monthEndDay, weekStartMonday } from '../../shell/calendar.ts';
import { addDays } from '../days.ts';
import { sum, validChange } from '../figures.ts';

/** One calendar week of a month. Money in cents. */
export interface WeekRow {
  week: number;
  /** The week's days that lie in the month and have begun. */
  start: string;
  end: string;
  fullWeekStart: string;
  fullWeekEnd: string;
  /**
   * True when the month's edge or today cuts days off the week.
   */
  partial: boolean;
  revenue: number;
  previousRevenue: number;
  /**
   * Null where no fair comparison exists, which is different from a change of zero.
   */
  change: number | null;
  followers: number;
  followerTotal: number;
  followerSnapshots: number;
  subscriptions: number;
  media: number;
  tips: number;
  locked: number;
  live: number;
  activeDays: number;
}

/** The weeks of a month up to today. Only whole weeks are compared with each other. */
export function buildMonthWeekRows(
  rows: readonly Partial<DailyRevenueRow>[],
  month: string,
  today: string,
): WeekRow[] {
  const first = `${month}-01`;
  // A malformed month or one that has not begun yields no weeks at all.
  if (!/^\d{4}-\d{2}$/.test(month) || first > today) return [];
  const last = monthEndDay(month);
  const cut = last < today ? last : today;
  // The slice lets a date that carries a time still count on the last day, as the longer string
  // would otherwise sort after cut. A row without a date becomes '' and fails the month test,
  // which is what makes the date! below hold.
  const inMonth = rows.filter(({ date = '' }) => date.startsWith(month) && date.slice(0, 10) <= cut);

  const weeks: WeekRow[] = [];
  // No month touches more than six weeks.
  for (let week = 0; week < 6; week++) {
    // The first Monday may lie in the previous month. For 2024-05 it is 2024-04-29, as 1 May is a
    // Wednesday.
    const monday = addDays(weekStartMonday(first), week * 7);
    if (monday > cut) break;
    const ofWeek = inMonth.filter(({ date }) => weekStartMonday(date!) === monday);
    weeks.push(weekRow(ofWeek, monday, first, cut, weeks.at(-1)));
  }
  return weeks;
}

function weekRow(
  rows: readonly Partial<DailyRevenueRow>[],
  monday: string,
  first: string,
  cut: string,
  before: WeekRow | undefined,
): WeekRow {
  const sunday = addDays(monday, 6);
  const start = monday > first ? monday : first;
  const end = sunday < cut ? sunday : cut;
  // With today at 2024-05-22, the week of 20 May ends at the 22nd and is partial. The week of 29
  // April is partial too, as it starts at 1 May. The week of 6 May is whole but follows a partial
  // one, so the first change appears for the week of 13 May.
  const partial = start !== monday || end !== sunday;
  const revenue = sum(rows, ({ amount_cents }) => amount_cents);
  const previousRevenue = before?.revenue ?? 0;
  // A count of 0 or a missing one means no snapshot that day. followerTotal takes the last of
  // these in the order given, so the rows must arrive by ascending date for it to be the newest.
  const snapshots = rows.filter(({ followers_count = 0 }) => followers_count > 0);
  return {
    week: isoWeekNumber(monday),
    start,
    end,
    fullWeekStart: monday,
    fullWeekEnd: sunday,
    partial,
    revenue,
    previousRevenue,
    change: partial || !before || before.partial ? null : validChange(revenue, previousRevenue),
    followers: sum(rows, ({ new_followers }) => new_followers),
    followerTotal: snapshots.at(-1)?.followers_count ?? 0,
    followerSnapshots: snapshots.length,
    subscriptions: sum(rows, ({ subscription_cents }) => subscription_cents),
    media: sum(rows, ({ media_cents }) => media_cents),
    tips: sum(rows, ({ tip_cents }) => tip_cents),
    locked: sum(rows, ({ locked_text_cents }) => locked_text_cents),
    live: sum(rows, ({ live_cents }) => live_cents),
    activeDays: rows.filter(
      ({ amount_cents = 0, new_followers = 0 }) => amount_cents > 0 || new_followers !== 0,
    ).length,
  };
}

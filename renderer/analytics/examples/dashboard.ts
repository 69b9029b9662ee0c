/*
 * Builds one dashboard payload out of fixed tables. Amounts per creator become breakdown rows,
 * joined by position with previewCreators; a curve of dollars per day becomes the daily rows; and
 * a short list of sales is dated backwards from the current moment. previewDashboard gathers all
 * this once, when the module loads, so its month and sale times stay as they were then. The totals
 * are written out by hand beside the tables, so a changed amount has to be carried into them as
 * well.
 */
import type { CreatorBreakdownRow, DailyRevenueRow, DashboardPayload } from '../../../shared/dashboard.ts';
import { calendarOf, firstTimeZone } from '../../../shared/calendar.ts';
import { monthDays } from '../../shell/calendar.ts';
import { previewCreators } from '../../shell/preview/team.ts';

// One month of a small agency, and all the time before it.

type Buckets = [
  subscription: number,
  media: number,
  mediaSet: number,
  tip: number,
  live: number,
  lockedText: number,
];

/**
 * In cents, one row per creator. A row adds up to the total passed to breakdown, the first to
 * 31,200 + 26,600 + 12,100 + 19,200 + 6,100 + 3,000 = 98,200. A column adds up to its entry in
 * monthlyEventTotals, subscriptions to 31,200 + 28,600 + 24,400 = 84,200.
 */
const monthByCreator: Buckets[] = [
  [31_200, 26_600, 12_100, 19_200, 6_100, 3_000],
  [28_600, 17_400, 6_900, 12_900, 3_600, 1_900],
  [24_400, 17_300, 5_600, 19_700, 9_200, 2_300],
];
const allTimeByCreator: Buckets[] = [
  [121_200, 97_200, 42_100, 59_300, 19_100, 9_300],
  [96_800, 63_400, 26_900, 47_200, 17_100, 5_300],
  [96_200, 67_700, 35_600, 85_300, 32_700, 7_300],
];

const sum = (amounts: readonly number[]) => amounts.reduce((total, amount) => total + amount, 0);

/**
 * Rows, totals and previewCreators are parallel lists: index 1 takes the second of each. The
 * totals are taken as given and not summed from the buckets.
 */
const breakdown = (rows: Buckets[], totals: number[]): (CreatorBreakdownRow & { fan_count: number })[] =>
  rows.map((buckets, index) => {
    // The exclamation mark checks nothing at run time, so a row without a creator at its index
    // would throw here. A missing follower count becomes 0 below, which keeps the follower sum a
    // number.
    const { id, display_name, handle, followers_count, fan_count } = previewCreators[index]!;
    // Unpacked by position, in the order of the Buckets tuple.
    const [subscription_cents, media_cents, media_set_cents, tip_cents, live_cents, locked_text_cents] =
      buckets;
    return {
      creator_id: id,
      creator_name: display_name,
      creator_handle: handle,
      total_cents: totals[index]!,
      subscription_cents,
      media_cents,
      media_set_cents,
      tip_cents,
      live_cents,
      locked_text_cents,
      followers_count: followers_count ?? 0,
      fan_count,
    };
  });

/**
 * Must keep the order of Buckets, because byType pairs names and amounts by index. All the amounts
 * are plain numbers, so the type checker would not notice two swapped names.
 */
const eventTypes = ['subscription', 'media', 'media_set', 'tip', 'live', 'locked_text'] as const;
const byType = (amounts: Buckets) =>
  eventTypes.map((type, index) => ({ type, amount_cents: amounts[index]!, count: 0 }));

/** Dollars, by the day of the month. */
const dailyDollars = [
  440, 520, 610, 580, 690, 760, 720, 810, 920, 880, 970, 1100, 1080, 1160, 1290, 1380, 1320, 1450, 1510, 1490,
  1620, 1710, 1680, 1770, 1850, 1940, 2020, 2110, 2190, 2340, 2480,
];
/**
 * Repeats every seven days: index 7, the eighth of the month, starts again with 7.
 */
const newFollowers = [7, 11, 8, 15, 12, 9, 18];

/**
 * The date serves to choose the month, not to end it: 2028-02-10 gives all 29 days of that
 * February. `day` is the index, 0 for the first of the month.
 */
export const buildPreviewDailyRevenue = (today: string): DailyRevenueRow[] =>
  monthDays(today).map(({ iso }, day) => {
    // There are 31 entries, enough for the longest month.
    const amount = dailyDollars[day]!;
    const cents = amount * 100;
    // The shares move in cycles of 3, 4 and 2 days, so that the rows differ. With the fixed 7
    // percent they reach at most 0.28 + 0.426 + 0.20 + 0.07 = 0.976, and live takes the rest, so
    // the parts add up to the day's cents. Index 11 has 110,000: less 30,800, 46,860, 22,000 and
    // 7,700, that leaves 2,640 for live.
    const subscription_cents = Math.round(cents * (0.26 + 0.01 * (day % 3)));
    const media_cents = Math.round(cents * (0.39 + 0.012 * (day % 4)));
    const tip_cents = Math.round(cents * (0.18 + 0.02 * (day % 2)));
    const locked_text_cents = Math.round(cents * 0.07);
    return {
      date: iso,
      amount,
      amount_cents: cents,
      subscription_cents,
      media_cents,
      tip_cents,
      locked_text_cents,
      live_cents: Math.max(0, cents - subscription_cents - media_cents - tip_cents - locked_text_cents),
      adjusted_cents: 0,
      followers_count: 7800 + 11 * day,
      new_followers: newFollowers[day % 7]!,
      count: 3,
      sales: 9 + (day % 8),
    };
  });

/**
 * Used as a map callback, so `day` is the row's index. Dollars and cents get the same raise: index
 * 10 gains 640 + 120 = 760 dollars, which is 76,000 cents. Fields not named here, such as the
 * date, come unchanged from the spread.
 */
const raised = (row: DailyRevenueRow, day: number): DailyRevenueRow => ({
  ...row,
  amount: row.amount + 640 + 12 * day,
  amount_cents: (row.amount + 640 + 12 * day) * 100,
  subscription_cents: row.subscription_cents + 16_800 + 250 * day,
  media_cents: row.media_cents + 25_200 + 360 * day,
  tip_cents: row.tip_cents + 11_500 + 160 * day,
  locked_text_cents: row.locked_text_cents + 4_200 + 65 * day,
  live_cents: row.live_cents + 6_300 + 90 * day,
});

/**
 * One name per entry of `events`, matched by index. A further event needs a further name, or
 * toLowerCase fails on undefined.
 */
const buyers = ['Max', 'Theo', 'Leo', 'Axel', 'Noah', 'Hugo', 'Vidar', 'Elias', 'Oskar', 'Sam'];
/**
 * Type, cents, creator and age in hours, the newest first.
 */
const events = [
  ['tip', 5000, 1, 0.4],
  ['media', 3900, 1, 1.1],
  ['subscription', 2900, 2, 2.2],
  ['tip', 12_000, 3, 3.7],
  ['media_set', 6500, 1, 5.2],
  ['locked_text', 1900, 2, 6.5],
  ['tip', 7600, 3, 8.4],
  ['subscription', 2900, 1, 10.1],
  ['media', 4200, 2, 13.8],
  ['live', 8400, 3, 16.2],
] as const;

/**
 * An age of 0.4 hours is 1,440,000 ms, so that sale lies 24 minutes before `now`. Creator numbers
 * start at 1 and the list at 0, hence the subtraction in the lookup.
 */
const buildPreviewRevenueEvents = (now = Date.now()) =>
  events.map(([event_type, amount_cents, creator_id, hoursAgo], index) => {
    const fan_id = 800 + creator_id;
    const fan_name = buyers[index]!;
    return {
      id: `evt-${index + 1}`,
      creator_id,
      fan_id,
      amount_cents,
      currency: 'USD',
      event_type,
      created_at: new Date(now - hoursAgo * 3_600_000).toISOString(),
      raw_payload: JSON.stringify({
        fan_id,
        fan_name,
        fan_handle: `@${fan_name.toLowerCase()}`,
        creator_name: previewCreators[creator_id - 1]!.display_name,
      }),
    };
  });

/**
 * Spread first by the two helpers below, so that the fields they set themselves win.
 */
const unnamedFan = {
  creator_id: 1,
  platform_fan_id: '',
  display_name: null,
  handle: null,
  total_spend_cents: 0,
};
const fan = (id: number, creator_id: number, display_name: string, total_spend_cents: number) => ({
  ...unnamedFan,
  id,
  creator_id,
  display_name,
  handle: `@${display_name.toLowerCase()}`,
  total_spend_cents,
  currency: 'USD',
});
/**
 * Consecutive ids: 901 and 4 give 901 to 904. A changed count must also be changed in
 * smartListCounts, which is written out by hand.
 */
const ids = (first: number, count: number) =>
  Array.from({ length: count }, (_, index) => ({ ...unnamedFan, id: first + index }));

/**
 * The zone decides which month is shown when the date differs around the world at a month's end.
 */
const dailyRevenue = buildPreviewDailyRevenue(calendarOf(firstTimeZone).dayOf(Date.now()));
const month = breakdown(monthByCreator, [98_200, 71_300, 78_500]);
/**
 * Both breakdowns take their followers from the same creators, so this sum serves for the month
 * and for all time.
 */
const followers = sum(month.map(({ followers_count }) => followers_count));
const topFans = [fan(801, 1, 'Max', 18_200), fan(802, 2, 'Theo', 11_900), fan(803, 3, 'Leo', 20_500)];
const smartLists = {
  whales: topFans,
  vip: ids(901, 4),
  cold: ids(1001, 2),
  newFans: ids(1101, 5),
  needsFollowUp: ids(1201, 3),
};

/** `_revenueEvents` is what the window itself adds to the service's figures: the month's single sales. */
export const previewDashboard = {
  currency: 'USD',
  totals: { fan_count: 284, total_spend_cents: 0, new_this_week: 0 },
  eventTotals: [],
  monthlyTotal: { amount_cents: 248_000, count: 0 },
  monthlyEventTotals: byType([84_200, 61_300, 24_600, 51_800, 18_900, 7_200]),
  monthlyCreatorRevenue: month.map(({ creator_id, creator_name, total_cents }) => ({
    creator_id,
    creator_name,
    amount_cents: total_cents,
    count: 0,
  })),
  monthlyCreatorBreakdown: month.map((row) => ({ ...row, followers_count_all_time: row.followers_count })),
  monthlyFollowersTotal: followers,
  allTimeTotal: { amount_cents: 942_000, count: 0 },
  allTimeEventTotals: byType([314_200, 228_300, 104_600, 191_800, 68_900, 34_200]),
  allTimeCreatorBreakdown: breakdown(allTimeByCreator, [348_200, 261_300, 332_500]),
  allTimeFollowersTotal: followers,
  allTimeDailyRevenue: dailyRevenue.map(raised),
  dailyRevenue,
  topFans,
  recentEvents: [],
  revenueGoal: null,
  yesterdayHighlights: { day: '', topCreator: null, topFan: null },
  smartLists,
  smartListCounts: { whales: 3, vip: 4, cold: 2, newFans: 5, needsFollowUp: 3 },
  _revenueEvents: buildPreviewRevenueEvents(),
} satisfies DashboardPayload & Record<string, unknown>;

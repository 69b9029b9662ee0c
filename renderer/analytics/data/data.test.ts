/*
 * Checks how daily rows are built, how top spenders are ranked and how the dashboard's figures
 * behave while the scope changes. The first two call pure functions with small handmade rows. The
 * last runs the real data store and service against a fake environment whose routes each test
 * sets, and reads the outcome through one short helper.
 */
import { describe, expect, test } from 'vitest';
import type { DailyRevenueRow, DashboardPayload, RevenueEvent } from '../../../shared/dashboard.ts';
import { createService } from '../../shell/data/service.ts';
import { fakeEnvironment, type Route } from '../../testing/fake-environment.ts';
import { dailySeriesFromEvents, dailySeriesFromStats, fillMonthRevenueDays } from './daily-series.ts';
import { createDashboardData, emptyDashboard, isChosen, withDailySeries } from './dashboard-data.ts';
import { calendarOf } from '../../../shared/calendar.ts';
import { buildTopSpenders } from './top-spenders.ts';

const stockholm = calendarOf('Europe/Stockholm');
/**
 * Noon UTC is the same day in Stockholm, so the current day is 20 March in either zone.
 */
const march = Date.parse('2026-03-20T12:00:00Z');

/**
 * A tip of 100 cents with neither a fan's record nor a payload; tests override just what they are
 * about.
 */
const event = (more: Partial<RevenueEvent>): RevenueEvent => ({
  id: 1,
  creator_id: 1,
  fan_id: null,
  eventType: 'tip',
  amount_cents: 100,
  currency: 'USD',
  raw_payload: null,
  created_at: '2026-03-03T10:00:00.000Z',
  ...more,
});
/**
 * The whole total goes into subscriptions, so one column is enough to check a sum.
 */
const stat = (day: string, total: number, creator_id = 1) => ({
  day,
  creator_id,
  currency: 'USD',
  total_cents: total,
  subscription_cents: total,
  media_cents: 0,
  tip_cents: 0,
  live_cents: 0,
  locked_text_cents: 0,
  adjusted_cents: 0,
});
const history = (more: object) => ({
  monthStart: '',
  monthEnd: '',
  creatorId: 'all' as const,
  dailyStats: [],
  revenueEvents: [],
  ...more,
});

describe('the daily series', () => {
  test('sums the ledger’s days over creators and currencies', () => {
    // Out of order on purpose, with 2 March split over two creators: 5 + 20 = 25. The row with a
    // blank day must vanish, not form a day of its own.
    const stats = [stat('2026-03-02', 5, 2), stat('2026-03-01', 10), stat('2026-03-02', 20), stat(' ', 9)];
    const days = (scope?: string) =>
      dailySeriesFromStats(stats, scope).map(({ date, subscription_cents }) => [date, subscription_cents]);
    expect(days()).toEqual([
      ['2026-03-01', 10],
      ['2026-03-02', 25],
    ]);
    expect(days('2')).toEqual([['2026-03-02', 5]]);
  });

  test('puts each item of income into one bucket and fills the month', () => {
    // Seven types of 100 cents each. "ppv_unlock" and "locked_text_unlock" both land in media,
    // which makes 200 there, and "gift" matches no named bucket and ends up as adjusted.
    const types = ['subscriptions', 'ppv_unlock', 'tip', 'live', 'locked_text', 'locked_text_unlock', 'gift'];
    const series = dailySeriesFromEvents(
      types.map((eventType) => event({ eventType })),
      'all',
      stockholm,
    );
    const amounts = {
      amount_cents: 700,
      subscription_cents: 100,
      media_cents: 200,
      tip_cents: 100,
      live_cents: 100,
      locked_text_cents: 100,
      adjusted_cents: 100,
      count: 7,
    };
    expect(series).toEqual([{ date: '2026-03-03', currency: 'USD', ...amounts }]);
    const month = fillMonthRevenueDays(series, '2026-03-20');
    expect(month).toHaveLength(31);
    // Index 2 is the third day, and its 700 cents become 7 dollars.
    expect(month[2]).toMatchObject({ dateLabel: '3', amount: 7 });
    expect(month[3]).toMatchObject({ amount_cents: 0 });
  });

  test('comes from the dashboard, else from the days, else from single items, and never from another scope', () => {
    const own = {
      ...emptyDashboard,
      dailyRevenue: [{ date: '2026-03-01', amount_cents: 5 } as DailyRevenueRow],
    };
    // Holds both day totals and a single event, so the cases below show which source wins.
    const full = history({ dailyStats: [stat('2026-03-02', 7)], revenueEvents: [event({})] });
    expect(withDailySeries(own, full, 'all', stockholm, march)).toMatchObject({
      dailyRevenue: own.dailyRevenue,
      _revenueEvents: [{}],
    });
    // The history is for "all", so its events must not be attached to the figures of scope 7.
    expect(withDailySeries(own, full, '7', stockholm, march)._revenueEvents).toEqual([]);
    expect(withDailySeries(emptyDashboard, full, 'all', stockholm, march).dailyRevenue).toMatchObject([
      { date: '2026-03-02', count: 0 },
    ]);
    // The very same object comes back, not just an equal one: nothing was derived.
    expect(withDailySeries(emptyDashboard, full, '7', stockholm, march)).toBe(emptyDashboard);
    // With no day totals, the single event is used and its month filled. One event alone would
    // give one row; any full month gives more than 27.
    const items = history({ revenueEvents: [event({})] });
    expect(
      withDailySeries(emptyDashboard, items, 'all', stockholm, march).dailyRevenue.length,
    ).toBeGreaterThan(27);
  });
});

test('the top spenders’ lifetime spend holds the month’s sales; buyers without a record are named by their report', () => {
  const fan = (id: number, total_spend_cents: number) => ({
    id,
    creator_id: 1,
    platform_fan_id: '',
    handle: `@f${id}`,
    display_name: null,
    total_spend_cents,
  });
  // Fan 1 has spent 101 dollars and fan 2 one dollar, against a default threshold of 100 dollars.
  // Of the three events without a fan's record, only the one with a top-level fanId yields an id.
  // The others are skipped, even the one of 90,000 cents.
  const dashboard = {
    topFans: [fan(1, 10_100), fan(2, 100)],
    monthlyCreatorBreakdown: [],
    _revenueEvents: [
      event({ fan_id: 1 }),
      event({ fan_id: 1, created_at: '2026-03-05' }),
      event({ raw_payload: '{"fan":{"platformFanId":"77"}}' }),
      event({ raw_payload: '{"fanId":77,"fan":{"displayName":"Lark"}}', amount_cents: 20_000 }),
      event({ raw_payload: 'no JSON', amount_cents: 90_000 }),
    ],
  };
  // Fan 1 stays at 10,100 cents although two events of 100 are theirs; these only raise the count
  // and move the last activity. Buyer 77 has no record, so the event's own amount is the total.
  expect(buildTopSpenders({ dashboard })).toMatchObject([
    { id: '77', fanName: 'Lark', totalSpentCents: 20_000, eventCount: 1 },
    { id: '1', totalSpentCents: 10_100, eventCount: 2, lastActiveAt: '2026-03-05' },
  ]);
  // NaN becomes a threshold of 0, which lets fan 2 in as well.
  expect(buildTopSpenders({ dashboard, thresholdDollars: NaN })).toHaveLength(3);
  expect(buildTopSpenders({ dashboard, creatorParam: '9' })).toEqual([]);
});

describe('the dashboard’s figures', () => {
  const figures = (amount_cents: number): DashboardPayload => ({
    ...emptyDashboard,
    monthlyTotal: { amount_cents, count: 1 },
  });
  function setUp(routes: Record<string, Route>) {
    // The history is refused unless a test says otherwise, so the figures come from the dashboard
    // route alone. The test's routes are spread last and can replace that default.
    const world = fakeEnvironment({ routes: { 'GET /api/revenue/history': { status: 403 }, ...routes } });
    const data = createDashboardData(
      createService(world, () => 'No answer'),
      new Map(),
      { calendar: () => stockholm, clock: world.clock },
    );
    // Amount, status and whether the figures belong to the chosen scope, read anew at each call.
    const shown = () => {
      const state = data.state.getState();
      return [state.dashboard.monthlyTotal.amount_cents, state.status, isChosen(state)];
    };
    return { world, data, shown };
  }

  test('stay while another scope’s are on their way, and a push meanwhile counts for the new one', async () => {
    // Replaced by the route's own resolver once scope 7 is requested, which lets the test decide
    // when the answer arrives.
    let answer = (_body: object) => {};
    const { data, shown } = setUp({
      'GET /api/dashboard?creatorId=all': { body: figures(1) },
      'GET /api/dashboard?creatorId=7': () => new Promise((resolve) => (answer = resolve)),
    });
    await data.load('all');
    // Not awaited, so that the checks below run while the request is still open.
    const loading = data.load('7');
    expect(shown()).toEqual([1, 'ready', false]);
    // A goal saved on figures that are about to go is not carried over to another scope.
    data.setDashboard((held) => ({ ...held, monthlyTotal: { amount_cents: 99, count: 1 } }));
    // An update given as a function builds on the figures held, which are still those of "all", so
    // it is dropped and 99 never shows.
    expect(shown()).toEqual([1, 'ready', false]);
    answer({ body: figures(7) });
    await loading;
    expect(shown()).toEqual([7, 'ready', true]);
    // Whole figures, unlike a function, replace what is there whatever was held before.
    data.setDashboard(figures(8));
    expect(shown()).toEqual([8, 'ready', true]);
  });

  test('that can’t be had are never replaced by another scope’s', async () => {
    const { world, data, shown } = setUp({ 'GET /api/dashboard?creatorId=all': { body: figures(1) } });
    await data.load('all');
    // No route answers for scope 7 yet. The old amount of 1 stays in the state, but marked as
    // failed and not as the chosen scope's.
    await data.load('7');
    expect(shown()).toEqual([1, 'failed', false]);
    world.routes['GET /api/dashboard?creatorId=7'] = { body: figures(7) };
    // The scope is the same as before, and asking again must still send a new request.
    await data.load('7');
    expect(shown()).toEqual([7, 'ready', true]);
  });
});

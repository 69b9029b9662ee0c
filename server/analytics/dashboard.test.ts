/*
 * Checks the dashboard, revenue goals, yesterday's report and the monthly ledger over HTTP. Rows
 * are mostly inserted straight into the database, and the responses are then compared with sums
 * that can be followed by hand. One service with a fixed clock runs for the whole module, while
 * each test gets a new owner with two creators, so figures don't leak from one test to the next.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import type { DashboardPayload } from '../../shared/dashboard.ts';
import { fakeClock } from '../../testing/fake-clock.ts';
import { type Member, type TestService, startTestService } from '../testing/test-service.ts';

let service: TestService;
let owner: Member;
let ada: number;
let bea: number;

// The clock stands at 13:00 in Stockholm on 10 March 2026. Today, yesterday and this month in the
// expectations all follow from that, so moving it changes most of the figures below.
beforeAll(async () => {
  service = await startTestService({
    clock: fakeClock('2026-03-10T12:00:00.000Z'),
    env: { TZ: 'Europe/Stockholm' },
  });
});
afterAll(() => service.stop());
// The database is shared, so separation comes from the new owner's own agency. A test that used a
// fixed agency would see what earlier ones left.
beforeEach(() => {
  owner = service.owner();
  ada = service.creator(owner.agencyId);
  bea = service.creator(owner.agencyId);
});

/**
 * Writes one creator's day. The buckets needn't add up to the total, and a total without any split
 * is a case of its own in the first test of the figures.
 */
function earned(
  creatorId: number,
  day: string,
  total: number,
  buckets: { tip?: number; media?: number } = {},
  currency = 'USD',
) {
  service.db.run(
    'INSERT INTO daily_stats (creator_id, day, currency, total_cents, tip_cents, media_cents) VALUES (?, ?, ?, ?, ?, ?)',
    [creatorId, day, currency, total, buckets.tip ?? 0, buckets.media ?? 0],
  );
}
/**
 * Returns the new row's id, which events and messages need to refer to the fan. The name also
 * serves as the platform's fan id.
 */
const fan = (creatorId: number, name: string, spent = 0) =>
  service.db.run(
    'INSERT INTO fans (creator_id, platform_fan_id, display_name, total_spend_cents) VALUES (?, ?, ?, ?)',
    [creatorId, name, name, spent],
  ).id;
/**
 * With no creator given, the query parameter is empty and the figures cover all creators that the
 * caller may see.
 */
const dashboardOf = async (caller: Member, creatorId: string | number = ''): Promise<DashboardPayload> =>
  (await caller.get(`/api/dashboard?creatorId=${creatorId}`)).body;

test('an agency without creators has a whole dashboard of zeros', async () => {
  // Another owner is needed here, since the one from `beforeEach` already has two creators.
  const empty = service.owner();
  const { yesterdayHighlights, revenueGoal, smartLists, ...rest } = await dashboardOf(empty);
  // The rest is compared as a whole, so a field added to the payload fails this test until it is
  // listed. The three fields taken out above are checked separately.
  expect(rest).toEqual({
    totals: { fan_count: 0, total_spend_cents: 0, new_this_week: 0 },
    monthlyTotal: { amount_cents: 0, count: 0 },
    allTimeTotal: { amount_cents: 0, count: 0 },
    allTimeFollowersTotal: 0,
    smartListCounts: { whales: 0, vip: 0, cold: 0, newFans: 0, needsFollowUp: 0 },
    ...Object.fromEntries(
      `eventTotals monthlyEventTotals monthlyCreatorRevenue monthlyCreatorBreakdown allTimeCreatorBreakdown
       allTimeEventTotals allTimeDailyRevenue topFans recentEvents dailyRevenue`
        .split(/\s+/)
        .map((list) => [list, []]),
    ),
  });
  expect(yesterdayHighlights).toEqual({ day: '2026-03-09', topCreator: null, topFan: null });
  expect(revenueGoal).toBeNull();
  expect(Object.keys(smartLists)).toHaveLength(5);
});

describe('figures', () => {
  test('the month, all time and each creator add up; a month total superseded by its days counts only in the month', async () => {
    earned(ada, '2026-02-10', 1000, { media: 1000 });
    earned(ada, '2026-03-01', 5000); // the month's total without a split, next to a later day
    earned(ada, '2026-03-09', 700, { tip: 300, media: 400 });
    earned(bea, '2026-03-09', 50, { tip: 50 });
    service.db.run('UPDATE creators SET followers_count = 30 WHERE id = ?', [ada]);
    // February has one count and March two. That shows how a change carries over the month's edge
    // and how it counts within the month.
    for (const [day, count] of [
      ['2026-02-20', 25],
      ['2026-03-02', 20],
      ['2026-03-09', 30],
    ] as const) {
      service.db.run('INSERT INTO creator_metrics (creator_id, day, followers_count) VALUES (?, ?, ?)', [
        ada,
        day,
        count,
      ]);
    }

    const dashboard = await dashboardOf(owner);
    // 5000 + 700 + 50 from three rows. The split below lacks the 5000, which has no buckets: media
    // is 400, and tips are 300 + 50 with a count of 1, as both fall on the same day.
    expect(dashboard.monthlyTotal).toEqual({ amount_cents: 5750, count: 3 });
    expect(dashboard.monthlyEventTotals).toEqual([
      { type: 'media', amount_cents: 400, count: 1 },
      { type: 'tip', amount_cents: 350, count: 1 },
    ]);
    // The unsplit 5000 of 1 March is left out because later days of that month exist, which leaves
    // 1000 + 700 + 50. Both creators' rows of 9 March are one day, hence the count of 2.
    expect(dashboard.allTimeTotal).toEqual({ amount_cents: 1750, count: 2 });
    // New followers are the difference to the count before: the first known count gives 0, then 20
    // - 25 = -5 and 30 - 20 = 10. Days with a follower count but no earnings are still listed, and
    // 1 March is missing here as it is from the total.
    expect(dashboard.allTimeDailyRevenue).toMatchObject([
      { date: '2026-02-10', amount_cents: 1000, amount: 10, count: 1, followers_count: 0, new_followers: 0 },
      { date: '2026-02-20', amount_cents: 0, count: 0, followers_count: 25, new_followers: 0 },
      { date: '2026-03-02', amount_cents: 0, count: 0, followers_count: 20, new_followers: -5 },
      { date: '2026-03-09', amount_cents: 750, count: 2, followers_count: 30, new_followers: 10 },
    ]);
    // Ada's month keeps the unsplit amount: 5000 + 700. Her followers grew by 10 in March; the
    // fall from 25 to 20 since February is not taken off, or it would be 5.
    expect(dashboard.monthlyCreatorBreakdown[0]).toMatchObject({
      creator_id: ada,
      total_cents: 5700,
      followers_count: 10,
      followers_count_all_time: 30,
    });
    // Unlike the all-time list, the month's chart does show 1 March with its 5000.
    expect(
      dashboard.dailyRevenue.map(({ date, amount_cents, count }) => [date, amount_cents, count]),
    ).toEqual([
      ['2026-03-01', 5000, 1],
      ['2026-03-09', 750, 1],
    ]);
  });

  test('a day tells its number of sales only where they explain what every creator earned', async () => {
    // `Date` counts months from 0, so 2 is March. Noon keeps the sale well away from a day
    // boundary.
    const noonOf = (day: number) => new Date(2026, 2, day, 12).toISOString();
    // The source hash joins instant and amount, so sales at the same noon need different amounts
    // to stay distinct.
    const sold = (creatorId: number, amount: number, at: string) =>
      service.db.run(
        "INSERT INTO events (creator_id, type, amount_cents, source_hash, created_at) VALUES (?, 'tip', ?, ?, ?)",
        [creatorId, amount, `${at}${amount}`, at],
      );
    const sales = async () =>
      (await dashboardOf(owner)).allTimeDailyRevenue.map(({ date, sales }) => [date, sales]);
    earned(ada, '2026-03-08', 300);
    earned(ada, '2026-03-09', 300);
    earned(bea, '2026-03-09', 50);
    // These two explain Ada's 300 on 9 March, but nothing explains Bea's 50 yet, so the day has no
    // number. On 8 March there are earnings without any sale.
    sold(ada, 100, noonOf(9));
    sold(ada, 200, noonOf(9));
    sold(ada, 0, noonOf(9));
    expect(await sales()).toEqual([
      ['2026-03-08', null],
      ['2026-03-09', null],
    ]);
    // Now both creators are explained. The number is 3 and not 4, because the sale of 0 cents
    // doesn't count.
    const last = sold(bea, 50, noonOf(9)).id;
    expect((await sales())[1]).toEqual(['2026-03-09', 3]);
    // Moving Bea's sale to the day before leaves her 50 unexplained again, and the number
    // disappears although Ada's sales still match.
    service.db.run('UPDATE events SET created_at = ? WHERE id = ?', [noonOf(8), last]);
    expect((await sales())[1]).toEqual(['2026-03-09', null]);
  });

  test("Fansly's lifetime figure wins, and what the days don't explain counts as other", async () => {
    earned(ada, '2026-03-09', 700, { tip: 700 });
    // The days explain 700 of the 1000, and the remaining 300 appears as 'other', so the types
    // still add up to the total.
    service.db.run('UPDATE creators SET lifetime_revenue_cents = 1000 WHERE id = ?', [ada]);
    const dashboard = await dashboardOf(owner, ada);
    expect(dashboard.allTimeTotal.amount_cents).toBe(1000);
    expect(dashboard.allTimeEventTotals).toEqual([
      { type: 'tip', amount_cents: 700, count: 1 },
      { type: 'other', amount_cents: 300, count: 1 },
    ]);
    expect(dashboard.allTimeCreatorBreakdown[0]!.total_cents).toBe(1000);
  });

  test('top fans and latest events come from all creators of the scope, and a paused creator drops out of it', async () => {
    // Six fans with 100 to 105 cents make 615. With Bea's 900 that gives the expected 1515 over
    // seven fans.
    for (let index = 0; index < 6; index++) fan(ada, `a${index}`, 100 + index);
    const best = fan(bea, 'best', 900);
    service.db.run(
      "INSERT INTO events (creator_id, fan_id, type, amount_cents, source_hash, created_at) VALUES (?, ?, 'tip', 900, 'x', ?)",
      [bea, best, '2026-03-10T10:00:00.000Z'],
    );
    let dashboard = await dashboardOf(owner);
    expect(dashboard.totals).toEqual({ fan_count: 7, total_spend_cents: 1515, new_this_week: 7 });
    expect(dashboard.topFans[0]).toMatchObject({ id: best });
    expect(dashboard.recentEvents).toMatchObject([{ amount_cents: 900, display_name: 'best', fan_id: best }]);
    expect(dashboard.eventTotals).toEqual([{ type: 'tip', amount_cents: 900, count: 1 }]);

    // Bea held the best fan and the only event, so six fans and an empty list of events remain.
    // Her rows are still in the database; it is her status that takes them out of the scope.
    service.db.run("UPDATE creators SET status = 'inactive' WHERE id = ?", [bea]);
    dashboard = await dashboardOf(owner);
    expect(dashboard.totals.fan_count).toBe(6);
    expect(dashboard.recentEvents).toEqual([]);
  });

  test('a manager sees the assigned creator alone', async () => {
    earned(ada, '2026-03-09', 100);
    earned(bea, '2026-03-09', 20);
    // Assigned to Bea alone. Asking for 'all' then means 20 and not 120, while naming Ada outright
    // is refused and not silently narrowed.
    const manager = service.member(owner.agencyId, 'manager', [bea]);
    expect((await dashboardOf(manager, 'all')).monthlyTotal.amount_cents).toBe(20);
    expect(await manager.get(`/api/dashboard?creatorId=${ada}`)).toMatchObject({
      status: 403,
      body: { error: 'No creator is assigned to this account' },
    });
    // Yesterday's report covers the whole agency, so a manager with one creator doesn't get it.
    // The line after it shows that the ledger refuses an owner from another agency.
    expect((await manager.get('/api/dashboard/yesterday-report')).status).toBe(403);
    expect((await service.owner().get(`/api/revenue/history?creatorId=${ada}`)).status).toBe(403);
  });
});

describe('revenue goals', () => {
  // The start is given as an instant on purpose: the goal is expected to store the day alone,
  // 2026-03-01.
  const goal = (more: object = {}) => ({
    targetCents: 300,
    startDay: '2026-03-01T08:00:00Z',
    targetDay: '2026-03-12',
    ...more,
  });

  test('one goal per scope, with the progress of its days', async () => {
    // The day before the goal starts; its 999 would complete the goal at once if it counted.
    earned(ada, '2026-02-28', 999);
    earned(ada, '2026-03-09', 100);
    const first = await owner.post('/api/revenue-goals', goal({ creatorId: ada, currency: 'euro' }));
    // 100 of 300 cents is 33.3 percent with 200 remaining, and from 10 to 12 March there are 2
    // days left. The currency 'euro' is stored as 'EUR'.
    expect(first.body.goal).toMatchObject({
      creator_id: ada,
      current_cents: 100,
      remaining_cents: 200,
      progress_percent: 33.3,
      is_complete: false,
      is_expired: false,
      days_remaining: 2,
      currency: 'EUR',
      start_day: '2026-03-01',
    });
    // A second goal for the same creator replaces the first under the same id. 100 of 80 cents
    // would be 125 percent, but progress stops at 100.
    const second = await owner.post('/api/revenue-goals', goal({ creatorId: ada, targetCents: 80 }));
    expect(second.body.goal).toMatchObject({
      id: first.body.goal.id,
      progress_percent: 100,
      is_complete: true,
    });
    // The goal belongs to Ada's scope alone, so the dashboard of all creators shows none.
    expect((await dashboardOf(owner, ada)).revenueGoal).toEqual(second.body.goal);
    expect((await dashboardOf(owner)).revenueGoal).toBeNull();

    // 'all' names the goal of the whole scope and not all goals, so Ada's survives and the last
    // call still finds one to delete.
    expect((await owner.delete('/api/revenue-goals', { creatorId: 'all' })).body).toEqual({
      ok: true,
      deleted: 0,
    });
    expect((await owner.delete('/api/revenue-goals', { creatorId: 'ada' })).status).toBe(400);
    expect((await owner.delete('/api/revenue-goals', { creatorId: ada })).body).toEqual({
      ok: true,
      deleted: 1,
    });
  });

  // Each row changes one field of a goal that is otherwise valid. The target in the fourth column
  // of cases lies before the start, and an unknown but well-formed creator id gives 404 where a
  // malformed one gives 400.
  test.each([
    [{ targetCents: 0 }, 400, 'A positive target amount is required'],
    [{ targetCents: 'much' }, 400, 'A positive target amount is required'],
    [{ targetDay: '2026-02-01' }, 400, 'Choose a valid start and target date'],
    [{ creatorId: 'everyone' }, 400, 'Invalid creator'],
    [{ creatorId: 999_999 }, 404, 'Creator not found'],
  ])('refuses %j', async (change, status, error) => {
    expect(await owner.post('/api/revenue-goals', goal(change))).toMatchObject({ status, body: { error } });
  });
});

describe('yesterday', () => {
  test('the report covers the agency, is offered once a day and counts who waits for an answer', async () => {
    earned(ada, '2026-03-09', 600, { tip: 200, media: 400 });
    earned(ada, '2026-03-08', 400);
    // Euros are kept apart from dollars: the 9000 neither enters the totals nor makes Bea the top
    // creator.
    earned(bea, '2026-03-09', 9000, {}, 'EUR');
    const [waiting, answered] = [fan(ada, 'waiting'), fan(ada, 'answered')];
    const message = (fanId: number, direction: string, at: string) =>
      service.db.run(
        "INSERT INTO messages (creator_id, fan_id, direction, body, created_at) VALUES (?, ?, ?, 'hi', ?)",
        [ada, fanId, direction, at],
      );
    message(waiting, 'inbound', '2026-03-08T23:30:00.000Z'); // half past midnight in Stockholm
    message(waiting, 'inbound', '2026-03-09T10:00:00.000Z');
    // This fan got an answer on 10 March and so no longer waits. The other wrote twice without an
    // answer and counts once, which makes `needsAttention` 1.
    message(answered, 'inbound', '2026-03-09T10:00:00.000Z');
    message(answered, 'outbound', '2026-03-10T08:00:00.000Z');
    // 23:30 UTC on 8 March is already 9 March in Stockholm. Cut by UTC days, this tip would belong
    // to the day before and yesterday would have no top fan.
    service.db.run(
      "INSERT INTO revenue_events (creator_id, fan_id, event_type, amount_cents, source_hash, created_at) VALUES (?, ?, 'tip', 200, ?, '2026-03-08T23:30:00.000Z')",
      [ada, waiting, `tip-${waiting}`],
    );

    const first = await owner.get('/api/dashboard/yesterday-report');
    // 600 against 400 is a rise of 50 percent. The seven days hold 600 + 400 = 1000, on average
    // 143 a day after rounding. The seven before them hold nothing, so their change is null and
    // not a division by zero.
    expect(first.body).toMatchObject({
      shouldShow: true,
      report: {
        reportDay: '2026-03-09',
        totals: { totalCents: 600, previousCents: 400, changePercent: 50 },
        topCreator: { id: ada, total_cents: 600 },
        topFan: { id: waiting, total_cents: 200 },
        needsAttention: 1,
        rolling7: { totalCents: 1000, previousCents: 0, dailyAverageCents: 143, changePercent: null },
        leadingCategory: { key: 'media', amountCents: 400, previousCents: 0 },
        hasSyncedData: true,
      },
    });
    // The first request already used up the day's offer, so reading the report has a side effect
    // and the order of these two calls matters.
    expect((await owner.get('/api/dashboard/yesterday-report')).body.shouldShow).toBe(false);
    expect((await dashboardOf(owner)).yesterdayHighlights).toMatchObject({
      topCreator: { id: ada },
      topFan: { id: waiting },
    });
  });
});

test('a month of the ledger: the window rolls over the year, and out-of-range values are cut', async () => {
  // A year left out comes from the clock, so month=13 becomes December 2026 with its end in 2027.
  // An unreadable month falls back to March, whereas 0 is a number and is raised to January.
  for (const [query, monthStart, monthEnd] of [
    ['year=2025&month=12', '2025-12-01', '2026-01-01'],
    ['year=1999&month=0', '2000-01-01', '2000-02-01'],
    ['month=13', '2026-12-01', '2027-01-01'],
    ['month=x', '2026-03-01', '2026-04-01'],
    ['year=300000&month=2', '9999-02-01', '9999-03-01'],
  ]) {
    expect((await owner.get(`/api/revenue/history?${query}`)).body).toMatchObject({
      monthStart,
      monthEnd,
      creatorId: 'all',
    });
  }
});

test('a month of the ledger names the buyers, without the pictures of what they bought', async () => {
  const creatorId = service.creator(owner.agencyId);
  // Long enough to lift the first report above the 4000 characters from which pictures are
  // removed. The second stays short and passes through untouched, so both come back the same.
  const picture = `data:image/jpeg;base64,${'A'.repeat(9_000)}`;
  const fan = { platformFanId: '77', displayName: 'Lark' };
  const reports = [{ fan, mediaThumbnailUrl: picture, mediaItems: [{ thumbnailUrl: picture }] }, { fan }];
  for (const [index, report] of reports.entries()) {
    service.db.run(
      "INSERT INTO revenue_events (creator_id, event_type, source_hash, raw_payload, created_at) VALUES (?, 'media', ?, ?, ?)",
      [creatorId, `picture:${index}`, JSON.stringify(report), '2026-02-03T10:00:00.000Z'],
    );
  }
  // The events lie in February while the clock stands in March, so year and month have to be
  // given.
  const { body } = await owner.get(`/api/revenue/history?creatorId=${creatorId}&year=2026&month=2`);
  expect(body.revenueEvents.map((event: { raw_payload: string }) => JSON.parse(event.raw_payload))).toEqual([
    { fan },
    { fan },
  ]);
});

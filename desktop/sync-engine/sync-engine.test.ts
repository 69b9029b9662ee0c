/*
 * Drives the sync engine with fake pages, a fake clock and a recorded list of its posts. Answers
 * reach it either directly, through `ingestNetworkRevenue` and `ingestVisibleSnapshot`, or from
 * the `visit` and `text` hooks while a sync has a page open. Time moves only when a test passes it
 * on the clock, so posts that are delayed or tried again show up in `revenue()` after a
 * `clock.pass`. The long history runs against a test service with a database instead, to compare
 * the stored days with the sales.
 */
import { describe, expect, onTestFinished, test } from 'vitest';
import { fakeClock } from '../../testing/fake-clock.ts';
import { startTestService } from '../../server/testing/test-service.ts';
import { creatorPartitionName } from '../../shared/fansly/partitions.ts';
import { followersIn } from './follower-count.ts';
import { api, earningsPage, here, receives, type Setup, setUp } from './testing/fake-pages.ts';

/**
 * Noon local time keeps each further 24 hours on the next date, even where the clocks change by an
 * hour. Amounts are thousandths of a dollar: `ledger(10_000, 5_000)` is $10 on March 5 and $5 on
 * March 6.
 */
const day = new Date(2026, 2, 5, 12).getTime();
const ledger = (...units: number[]) => ({
  response: units.map((totalNet, index) => ({ timestamp: day + index * 86_400_000, type: 2110, totalNet })),
});
const months = (totalNet: number) => ({ response: [{ year: 2026, month: 3, totalNet }] });

describe('answers of Fansly', () => {
  test('months and earnings go together, 2.5 s after the last, and what comes meanwhile goes next', async () => {
    // Each batch post puts its own resolver here, so a batch stays under way until the test calls
    // `release`, and a call settles only the latest one.
    let release = () => {};
    const { engine, clock, revenue } = await setUp({
      answer: (path) =>
        path.endsWith('/batch') ? new Promise((resolve) => (release = () => resolve({}))) : {},
    });
    expect(engine.ingestNetworkRevenue(1, months(15_000), `${api}/monthlystats`)).toBe(true);
    await clock.pass(2_000);
    expect(engine.ingestNetworkRevenue(1, ledger(10_000, 5_000), `${api}/stats?before=0&after=0`)).toBe(true);
    await clock.pass(2_600);
    // The wait starts anew with the second answer: it came at 2,000 ms, so both posts go out at
    // 4,500 and not at 2,500.
    expect(revenue().map(({ path, at }) => [path, at])).toEqual([
      ['/api/revenue/lifetime', 4_500],
      ['/api/revenue/snapshot/batch', 4_500],
    ]);
    // The list was asked for with `after=0`, so it reaches back to 1970 and may replace the whole
    // month. `until` is the moment when the list came in, 2 s after the start, and not that of the
    // post: sales in between are not in it.
    expect(revenue()[1]!.body).toMatchObject({
      agencyId: 1,
      creatorReference: { id: 1, platformCreatorId: 'handle:c1' },
      lifetimeTotalCents: 1_500,
      rows: [
        { day: '2026-03-05', totals: { total: 10, media: 10 }, mode: 'absolute', replaceMonth: true },
        { day: '2026-03-06', totals: { total: 5 }, replaceMonth: false },
      ],
      told: { fromDay: '1970-01-01', until: '2026-03-10T12:00:02.000Z' },
    });

    // The first batch is still unanswered here. The changed amount has to wait for `release` and
    // then go out by itself, not be lost or overtake the batch.
    engine.ingestNetworkRevenue(1, ledger(10_000, 6_000), `${api}/stats`);
    release();
    await clock.pass(3_000);
    expect(revenue().at(-1)!.body.rows[1].totals.total).toBe(6);

    // Another watcher of the same page is late.
    release();
    engine.ingestNetworkRevenue(1, ledger(10_000, 6_000), `${api}/stats`);
    await clock.pass(3_000);
    // One lifetime post and two batches. The late copy says nothing new, so it adds none.
    expect(revenue()).toHaveLength(3);
  });

  test('months alone stand for the current one, a few days never clear it, and an empty list clears nothing', async () => {
    const { engine, clock, revenue } = await setUp();
    engine.ingestNetworkRevenue(1, months(15_000), `${api}/monthlystats`);
    await clock.pass(3_000);
    expect(revenue().at(-1)!.body).toMatchObject({
      source: 'fansly-api-monthly',
      day: '2026-03-01',
      replaceMonth: true,
      totals: { total: 15 },
    });
    // This list begins on March 5, so it can't vouch for March 1 to 4. Were `replaceMonth` true,
    // the service would be told to clear days that the list says nothing about.
    engine.ingestNetworkRevenue(
      1,
      ledger(10_000, 5_000),
      `${api}/stats?after=${new Date(2026, 2, 5).getTime()}`,
    );
    await clock.pass(3_000);
    expect(revenue().at(-1)!.body).toMatchObject({
      rows: [{ replaceMonth: false }, {}],
      told: { fromDay: '2026-03-05' },
    });
    const before = revenue().length;
    engine.ingestNetworkRevenue(1, { response: [] }, `${api}/stats`);
    await clock.pass(3_000);
    expect(revenue()).toHaveLength(before);
  });

  test('a day or a month from which refunds took more than it had is told with its sign', async () => {
    const { engine, clock, revenue } = await setUp();
    // The first day comes to 20 - 20 = 0 and the second to 5 - 50 = -45. The refunds stand under
    // `adjusted`, so what was sold keeps its own kind.
    const rows = [
      { timestamp: day, type: 2110, totalNet: 20_000 },
      { timestamp: day, type: 2999, totalNet: -20_000 },
      { timestamp: day + 86_400_000, type: 7101, totalNet: 5_000 },
      { timestamp: day + 86_400_000, type: 2999, totalNet: -50_000 },
    ];
    engine.ingestNetworkRevenue(1, { response: rows }, `${api}/stats`);
    await clock.pass(3_000);
    expect(revenue().at(-1)!.body.rows).toMatchObject([
      { totals: { total: 0, media: 20, adjusted: -20 } },
      { totals: { total: -45, tips: 5, adjusted: -50 } },
    ]);
    // A month of 0 has to be posted as well: it takes the place of an amount that stood there
    // before the refunds.
    for (const left of [0, -45_000]) {
      engine.ingestNetworkRevenue(1, months(left), `${api}/monthlystats`);
      await clock.pass(3_000);
      expect(revenue().at(-1)!.body).toMatchObject({ day: '2026-03-01', totals: { total: left / 1000 } });
    }
  });

  test('a page of the list speaks only for the days that it holds whole', async () => {
    const { engine, clock, revenue } = await setUp();
    // A hundred hours back from noon on March 5 end at 09:00 on March 1. That day has only 15 of
    // its sales on the page, so the told days begin with March 2, whose 24 sales of $1 make the
    // total of 24.
    const hours = (count: number) => Array.from({ length: count }, (_, hour) => day - hour * 3_600_000);
    const page = (count: number, query: string) => {
      const response = hours(count).map((timestamp) => ({ timestamp, type: 2110, totalNet: 1_000 }));
      return engine.ingestNetworkRevenue(1, { response }, `${api}/stats?${query}`);
    };
    // With an offset the newest sales are missing, so the page is turned away as a whole.
    expect(page(50, 'limit=50&offset=50')).toBe(false);
    // Also when Fansly sends less than was asked for.
    page(100, 'limit=1000');
    await clock.pass(3_000);
    expect(revenue().at(-1)!.body).toMatchObject({
      told: { fromDay: '2026-03-02' },
      rows: [{ day: '2026-03-02', totals: { total: 24 } }, {}, {}, { day: '2026-03-05' }],
    });
  });

  test('days that were counted in another zone than the workspace’s by now give way to newer ones', async () => {
    let zone = 'Europe/Stockholm';
    const { engine, clock, revenue } = await setUp({
      listed: async () => [{ told_periods: [], time_zone: zone }],
      answer: (_path, { told }: { told?: { timeZone: string } }) =>
        told?.timeZone === 'Europe/Stockholm' ? { ok: false, status: 409 } : {},
    });
    const tell = async (fromDay: string, units: number) => {
      engine.ingestNetworkRevenue(1, ledger(10_000, units), `${api}/stats?after=${Date.parse(fromDay)}`);
      await clock.pass(3_000);
      return revenue().at(-1)!.body.told;
    };
    await tell('2026-03-01', 5_000);
    zone = 'Asia/Manila';
    await engine.refreshCreators();
    // Had the refused days from March 1 on been merged in, `fromDay` would be earlier. Midnight
    // UTC on March 3 is 08:00 in Manila, so March 4 is the first day that the answer holds whole.
    expect(await tell('2026-03-03', 6_000)).toMatchObject({ fromDay: '2026-03-04', timeZone: zone });
  });

  test('only answers about the income of a known creator count', async () => {
    const { engine } = await setUp();
    // In order: an address that has nothing to do with income, statistics about single accounts, a
    // creator who isn't listed, an answer that reports failure, and a plain total from an earnings
    // address, the only one to be taken.
    const answers = [
      engine.ingestNetworkRevenue(1, { amount: 500, tips: 5 }, 'https://apiv3.fansly.com/api/v1/message'),
      engine.ingestNetworkRevenue(1, months(9), `${api}/monthlystats/accounts?correlationAccountId=1`),
      engine.ingestNetworkRevenue(2, months(9), `${api}/monthlystats`),
      engine.ingestNetworkRevenue(1, { success: false }, `${api}/monthlystats`),
      engine.ingestNetworkRevenue(1, { total: 500 }, 'https://api.fansly.com/v1/earnings'),
    ];
    expect(answers).toEqual([false, false, false, false, true]);
  });
});

test.each([100, 1_000])(
  'a history of 5,000 earnings in pages of %i is stored to the cent, a little with each round and never twice',
  async (pageSize) => {
    const clock = fakeClock();
    const service = await startTestService({ clock });
    onTestFinished(() => service.stop());
    const { agencyId } = service.owner();
    const id = service.creator(agencyId);
    // Over 101 days, and one of them with more than any page holds.
    const sales = Array.from({ length: 5_000 }, (_, index) => ({
      timestamp:
        clock.millis() - (index < 1_300 ? 40.2 * 86_400_000 + index : (index % 101) * 86_400_000 + index),
      type: 7101,
      totalNet: (index % 37) * 1_010 + 1_000,
    }));
    // Answers as the list does: newest first, up to `before`, and with no more than `pageSize`
    // rows even where a limit of 1,000 was asked for. A short page therefore doesn't prove that
    // the history ends there. `filter` makes a new array, so sorting leaves `sales` as it is.
    const list = (address: string) => {
      const query = new URL(address).searchParams;
      const [offset, limit] = [Number(query.get('offset')), Number(query.get('limit'))];
      const asked = sales.filter(({ timestamp }) => timestamp <= Number(query.get('before')));
      asked.sort((a, b) => b.timestamp - a.timestamp);
      return { response: asked.slice(offset, offset + Math.min(limit, pageSize)) };
    };
    // Counts the further pages that the engine fetches through a script, not the first one, which
    // the page brings by itself.
    let requests = 0;
    let refusesAfter = Infinity;
    // A new engine on the same clock and service stands for a restart: it has only what the
    // service stored to tell it how far the history has been read.
    const start = () =>
      setUp({
        clock,
        listed: async () => (await service.shell.get('/api/internal/creators')).body.creators,
        answer: async (path, body) => {
          const { status, body: answer } = await service.shell.post(path, {
            ...body,
            agencyId,
            creatorReference: { id },
          });
          return { status, body: answer, ok: status === 200 };
        },
        visit(page, url) {
          if (url !== earningsPage) return;
          const address = `${api}/stats?before=${clock.millis()}&after=0&limit=1000&offset=0`;
          const { expected } = days(monthStart());
          // Back from cents to thousandths, the unit of the monthly statistics. The month's figure
          // thus agrees with the list at each visit.
          const units = Object.values(expected).reduce((sum, cents) => sum + cents * 10, 0);
          receives(page, `${api}/monthlystats`, months(units));
          receives(page, address, list(address));
        },
        text(_page, script) {
          // Scripts that fetch a page of the list carry its address in quotes. One without an
          // address gets an empty text.
          const [address] = /https:[^"]+/.exec(script) ?? [];
          if (!address) return '';
          requests += 1;
          return JSON.stringify(requests > refusesAfter ? { success: false } : list(address));
        },
      });
    const monthStart = () => `${here.dayOf(clock.millis()).slice(0, 8)}01`;
    // Dates of this form sort as text, so `from` can be compared directly, and an empty one takes
    // in the whole history.
    const days = (from: string) => {
      const expected: Record<string, number> = {};
      for (const { timestamp, totalNet } of sales) {
        const day = here.dayOf(timestamp);
        if (day >= from) expected[day] = (expected[day] ?? 0) + totalNet / 10;
      }
      const rows = service.db.all<{ day: string; total_cents: number }>(
        'SELECT * FROM daily_stats WHERE day >= ?',
        [from],
      );
      return { stored: Object.fromEntries(rows.map(({ day, total_cents }) => [day, total_cents])), expected };
    };

    let app = await start();
    const round = async (reason?: string) => {
      requests = 0;
      // The service answers in its own time.
      let isRunning = true;
      // Awaiting the sync at once would hang: its pauses end only when the fake clock moves, while
      // the service answers in real time. So the clock goes on in steps of 500 ms until the sync
      // is over.
      const result = app.engine.syncAllCreators({ reason }).finally(() => (isRunning = false));
      while (isRunning) await clock.pass(500);
      expect(await result).toMatchObject({ ok: true });
      const { stored, expected } = days(monthStart());
      expect(stored).toEqual(expected);
      // Added after the comparison, so the next round has a sale to find that no earlier one could
      // have stored.
      sales.push({ timestamp: clock.millis(), type: 7101, totalNet: 77_000 });
    };
    // Who asks for a sync waits for the month alone.
    await round('manual');
    expect(requests).toBeLessThan(6);
    for (let count = 1; count <= 12; count++) {
      // The third round is refused after two further pages and must still succeed with the month
      // right. Before the rounds 4, 8 and 12 the engine is restarted, so progress through the
      // history must not depend on its memory.
      refusesAfter = count === 3 ? 2 : Infinity;
      if (count % 4 === 0) app = await start();
      await round();
      expect(requests).toBeLessThan(18);
    }
    // Nobody was at work for days, in which more was sold than a page holds.
    for (let sale = 0; sale < 1_200; sale++) {
      // 1,200 steps of five minutes are 100 hours, so the new sales spread over more than four
      // days.
      clock.advance(300_000);
      sales.push({ timestamp: clock.millis(), type: 7101, totalNet: 1_000 + sale * 10 });
    }
    app = await start();
    await round();
    expect(requests).toBeGreaterThan(0);
    await round();
    // More than a page of it is today's.
    expect(requests).toBeLessThan(4);
    // The last round added one more sale after its comparison, which no sync has seen.
    sales.pop();
    const { stored, expected } = days('');
    expect(stored).toEqual(expected);
  },
);

describe('what pages show', () => {
  const visible = (total: number, text = `Total $${total}.00`) => ({ pageUrl: earningsPage, text });

  test('is stored by the fourth attempt, and dropped after it until it is seen again', async () => {
    // Three failures and then a success make four posts of the same reading, just within the
    // limit, so nothing is logged.
    let failures = 3;
    const { engine, clock, revenue, log } = await setUp({
      answer: () => {
        if (failures-- > 0) throw new Error('fetch failed');
        return {};
      },
    });
    expect(engine.ingestVisibleSnapshot(1, visible(5))).toBe(true);
    await clock.pass(60_000);
    expect(revenue()).toHaveLength(4);
    expect(log).not.toHaveBeenCalled();

    failures = 4;
    engine.ingestVisibleSnapshot(1, visible(6));
    await clock.pass(60_000);
    expect(log.mock.calls).toEqual([['Sync queue drop: creator 1 fetch failed']]);
    // The dropped reading was forgotten, so the first of these counts as news and is stored. The
    // second equals what is now the newest and is left out, which makes five posts of 6: four that
    // failed and one that went through.
    engine.ingestVisibleSnapshot(1, visible(6));
    engine.ingestVisibleSnapshot(1, visible(6));
    await clock.pass(60_000);
    expect(revenue().map(({ body }) => body.totals.total)).toEqual([5, 5, 5, 5, 6, 6, 6, 6, 6]);
  });

  test('an attempt that comes late never replaces a newer reading', async () => {
    let failures = 1;
    // Only the first post fails. The 5 then goes to the end of the queue, behind the 7, and by its
    // second attempt it is no longer the newest reading of that month. It is given up without a
    // post, otherwise 5 would stand in place of 7.
    const { engine, clock, revenue } = await setUp({ answer: () => ({ ok: failures-- <= 0, status: 500 }) });
    for (const total of [5, 7]) engine.ingestVisibleSnapshot(1, visible(total));
    await clock.pass(60_000);
    expect(revenue().map(({ body }) => body.totals.total)).toEqual([5, 7]);
  });

  test('whoever knows less than the last one is not heard, nor one without a total or a creator', async () => {
    const { engine, clock, revenue } = await setUp();
    engine.ingestVisibleSnapshot(1, visible(5));
    engine.ingestNetworkRevenue(1, { total: 6.5 }, 'https://api.fansly.com/v1/earnings');
    // What counts is the rank of the source and not the amount or the time: the visible page ranks
    // below the network answer, so the 7 is ignored although it came last.
    engine.ingestVisibleSnapshot(1, visible(7));
    await clock.pass(60_000);
    // The answer's own address names no page of the month, but its day does.
    expect(revenue().map(({ body }) => [body.day, body.totals.total])).toEqual([
      ['2026-03-01', 5],
      ['2026-03-01', 6.5],
    ]);
    expect(engine.ingestVisibleSnapshot(1, visible(0, 'Nothing'))).toBe(false);
    expect(engine.ingestVisibleSnapshot(9, visible(5))).toBe(false);
  });
});

test('the cloud hears of changes at most once in five minutes, at once when asked, and of nothing else', async () => {
  const { engine, clock, posts } = await setUp();
  const saves = () => posts.filter(({ path }) => path === '/api/cloud/sync').length;
  // With nothing stored yet this must not save anything, which the count of 0 below confirms.
  engine.flushCreatorPendingAndQueueSync(1);
  engine.ingestVisibleSnapshot(1, { pageUrl: earningsPage, text: 'Total $5.00' });
  await clock.pass(290_000);
  expect(saves()).toBe(0);
  // Ten seconds before the five minutes are over, these looks ask for the save at once. The three
  // share one, and the timer that was waiting must not bring another later.
  for (let look = 0; look < 3; look++) engine.flushCreatorPendingAndQueueSync(1);
  await clock.pass(600_000);
  expect(saves()).toBe(1);
});

describe('a round', () => {
  test('opens one hidden view at a time, in the creator’s session, and leaves none', async () => {
    const { sync, open, platform, revenue, onCreatorResult } = await setUp({
      creators: 20,
      visit(page, url) {
        if (url !== earningsPage) return;
        // The income depends on the session that the view was opened in, $1 for creator 1 up to
        // $20 for creator 20. A view in the wrong session would give a creator somebody else's
        // total below.
        const id = Number(page.partition!.name.split('-').at(-1));
        expect(page.partition!.name).toBe(creatorPartitionName('a', id));
        receives(page, `${api}/monthlystats`, months(id * 1_000));
        receives(page, `${api}/stats`, ledger(id * 1_000));
      },
    });
    expect(await sync()).toMatchObject({ ok: true, results: { length: 20 } });
    // `open` notes with each new view how many are open: never more than one, twenty in all, and
    // none left at the end.
    expect([Math.max(...open), open.length, platform.pages().length]).toEqual([1, 20, 0]);
    const batches = revenue().filter(({ path }) => path.endsWith('/batch'));
    expect(batches.map(({ body }) => [body.creatorReference.id, body.rows[0].totals.total])).toEqual(
      Array.from({ length: 20 }, (_, index) => [index + 1, index + 1]),
    );
    expect(onCreatorResult).toHaveBeenCalledTimes(20);
  });

  test.each<[string, Partial<Setup>, object]>([
    ['the page’s text', { text: () => 'Total $5.00' }, { ok: true, reason: 'dom_snapshot_saved' }],
    [
      'no income yet',
      {
        visit(page, url) {
          if (url !== earningsPage) return;
          for (const list of ['monthlystats', 'stats']) receives(page, `${api}/${list}`, { response: [] });
        },
      },
      { ok: true, reason: 'api_snapshot_saved' },
    ],
    ['no total', { text: () => 'Statements' }, { ok: true, reason: 'session_checked_no_revenue_summary' }],
    [
      'a sign-in page',
      { visit: (page) => page.navigate('https://fansly.com/login') },
      { ok: false, reason: 'fansly_session_not_logged_in' },
    ],
    [
      'a Wi-Fi’s sign-in in Fansly’s place',
      {
        // The path and the text look like a sign-in, but the host isn't Fansly's. The result must
        // not be that of a signed-out creator, whose session would then be reported as ended.
        visit: (page, url) => page.navigate(`https://wifi.example.com/login?then=${url}`),
        text: () => 'Create account or log in',
      },
      { ok: false, reason: 'earnings_page_not_loaded' },
    ],
    [
      'another page',
      { visit: (page) => page.navigate('https://fansly.com/home') },
      { ok: false, reason: 'earnings_page_not_loaded' },
    ],
    [
      'a service that refuses',
      { answer: () => ({ ok: false, status: 404, body: { error: 'Creator not found' } }) },
      { ok: false, reason: 'Creator not found' },
    ],
    [
      'a page that hangs',
      { text: () => new Promise(() => {}) as unknown as string },
      { ok: false, reason: 'page_not_responding' },
    ],
  ])('that finds %s ends so', async (_name, setup, result) => {
    const { sync, platform } = await setUp(setup);
    expect((await sync()).results).toMatchObject([result]);
    // The hidden view has to be closed after each of these outcomes, also when its page no longer
    // answers.
    expect(platform.pages()).toEqual([]);
  });

  test.each([
    { reason: 'background', list: 'is late', afterMs: 9_000, status: 200, lists: 1, withinMs: 10_000 },
    { reason: 'manual', list: 'is late', afterMs: 6_000, status: 200, lists: 1, withinMs: 7_000 },
    { reason: 'manual', list: 'is refused', afterMs: 0, status: 500, lists: 0, withinMs: 4_000 },
    { reason: 'manual', list: 'hangs', afterMs: 3_600_000, status: 200, lists: 0, withinMs: 15_000 },
  ])(
    'waits after the months no longer than it must for a list that $list ($reason)',
    async ({ reason, afterMs, status, lists, withinMs }) => {
      // Made here and not by `setUp`, because `visit` needs the same clock to deliver the list
      // late.
      const clock = fakeClock();
      const { sync, revenue } = await setUp({
        clock,
        visit(page, url) {
          if (url !== earningsPage) return;
          receives(page, `${api}/monthlystats`, months(100_000));
          clock.after(afterMs, () => receives(page, `${api}/stats`, ledger(80_000, 20_000), status));
        },
      });
      expect(await sync(reason)).toMatchObject({ ok: true });
      const end = revenue().find(({ path }) => path.endsWith('/sync-complete'))!;
      // Only what was posted before the end of the sync counts, so a list that is told after
      // `sync-complete` would not pass for one that was waited for.
      const told = revenue().slice(0, revenue().indexOf(end));
      expect(told.filter(({ path }) => path.endsWith('/batch'))).toHaveLength(lists);
      expect(end.at).toBeLessThan(withinMs);
    },
  );

  test('a stale sign-in is renewed by Fansly’s home page', async () => {
    let isSignedIn = false;
    const { sync } = await setUp({
      visit(page, url) {
        // Until the home page has been opened, each other page ends at the sign-in. The sync
        // succeeds only if it goes there and then tries the earnings again.
        if (url.endsWith('/home')) isSignedIn = true;
        else if (!isSignedIn) page.navigate('https://fansly.com/login');
      },
      text: () => 'Total $5.00',
    });
    expect(await sync()).toMatchObject({ ok: true });
  });

  test('rounds begin five minutes apart, requests share one, and a person’s sync waits for no round', async () => {
    const { engine, clock, log, platform } = await setUp({ text: () => 'Total $5.00' });
    const begun = () => log.mock.calls.filter(([message]) => /^Sync started/.test(message as string)).length;
    engine.start();
    await clock.pass(2_000);
    const reason = 'requested';
    expect(await engine.syncAllCreators({ reason })).toEqual({ ok: false, busy: true, reason, results: [] });
    // The first round begins a second after the start, so at 300 s there has still been only one.
    // The second begins at 301 s, an interval after the first began and not after it ended.
    await clock.pass(298_000);
    expect(begun()).toBe(1);
    await clock.pass(2_000);
    expect(begun()).toBe(2);
    await clock.pass(100_000);
    for (const delay of [4_000, 250, 1_000]) engine.triggerBackgroundSync(delay);
    await clock.pass(100_000);
    expect(begun()).toBe(4);
    expect(await engine.syncCreatorById(9)).toMatchObject({ busy: false, reason: 'creator_not_found' });

    engine.stop();
    await clock.pass(600_000);
    expect([begun(), platform.pages().length, clock.pendingTimers]).toEqual([4, 0, 0]);
  });
});

describe('a person’s sync', () => {
  const begun = (log: { mock: { calls: unknown[][] } }) =>
    log.mock.calls.flatMap(([message]) => /^Sync started creator (.*)/.exec(String(message))?.[1] ?? []);

  test('goes between two creators of a round, and so does one whose sign-in is tried again', async () => {
    const { engine, clock, log, open } = await setUp({ creators: 4, text: () => 'Total $5.00' });
    const round = engine.syncAllCreators();
    await clock.pass(1_000);
    const recoveries = [4, 2].map((id) => engine.syncCreatorById(id, { reason: 'session-recovery' }));
    const mine = engine.syncCreatorById(3);
    // Lets the three requests get in line while creator 1 is still at work.
    await clock.pass(0);
    // A second personal request is turned down while one is under way, even for another creator.
    expect(await engine.syncCreatorById(2)).toMatchObject({ busy: true });
    await clock.pass(120_000);
    expect(await Promise.all(recoveries)).toMatchObject([{ ok: true }, { ok: true }]);
    expect(await mine).toMatchObject({ ok: true, busy: false, results: [{ creatorId: 3 }] });
    // The round reports all four although it fetched only creator 1 itself. The results of 2, 3
    // and 4 are newer than its own start, so it takes them over, and the log below shows no second
    // sync for anyone.
    expect((await round).results?.map(({ creatorId }) => creatorId)).toEqual([1, 2, 3, 4]);
    expect(begun(log)).toEqual([
      '1 (background)',
      '3 (manual)',
      '4 (session-recovery)',
      '2 (session-recovery)',
    ]);
    expect(Math.max(...open)).toBe(1);
  });

  test('of everybody leaves the round nothing to do, and a stop ends both', async () => {
    const { engine, clock, log, platform } = await setUp({ creators: 4, text: () => 'Total $5.00' });
    const round = engine.syncAllCreators();
    await clock.pass(1_000);
    const all = engine.syncAllCreators({ reason: 'manual' });
    await clock.pass(300_000);
    expect([(await round).results?.length, (await all).results?.length]).toEqual([4, 4]);
    // The round had begun creator 1. A personal sync doesn't take over earlier results, so it
    // syncs all four, creator 1 included, and the round adopts the other three: 1 + 4 = 5.
    expect(begun(log)).toHaveLength(5);

    const rounds = [engine.syncAllCreators(), engine.syncAllCreators({ reason: 'manual' })];
    await clock.pass(1_000);
    engine.stop();
    await clock.pass(300_000);
    await Promise.all(rounds);
    // One creator was at work when the engine stopped, hence 6 and not more. Both promises must
    // still settle, or the line before would hang.
    expect([begun(log).length, platform.pages().length]).toEqual([6, 0]);
  });
});

test('whoever is known to be signed out costs one look, until she is signed in again', async () => {
  let isSignedIn = false;
  const visits: string[] = [];
  const { sync, onCreatorResult } = await setUp({
    visit(page, url) {
      visits.push(new URL(url).pathname);
      if (!isSignedIn) page.navigate('https://fansly.com/login');
    },
    text: () => 'Total $5.00',
  });
  await sync();
  // Nothing is known of her yet, so the first sync goes the whole way. The next one has that
  // result and opens the home page alone, which is enough to see whether she has signed in again.
  expect(visits).toEqual(['/creator/earnings/statistics', '/home', '/c1']);
  // Empties the array in place, since `visit` goes on adding to the same one.
  visits.length = 0;
  expect(await sync()).toMatchObject({ results: [{ reason: 'fansly_session_not_logged_in' }] });
  expect(visits).toEqual(['/home']);
  isSignedIn = true;
  expect(await sync()).toMatchObject({ ok: true });
  expect(onCreatorResult).toHaveBeenCalledTimes(3);
});

test.each([
  ['12.5K Followers', 12_500],
  ['Followers: 1,234', 1_234],
  ['Follow me', 0],
])('"%s" tells of %i followers', (text, count) => expect(followersIn(text)).toBe(count));

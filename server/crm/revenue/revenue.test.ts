/*
 * Runs a whole service against a fixed clock and checks how reported income, single sales,
 * lifetime totals and follower counts end up in the database. Requests go in through the HTTP
 * routes, while ledger items and value helpers are called directly; results are read straight from
 * the tables. The service, its clock and one agency are shared by the tests, so those that write
 * create fresh creators to keep their rows apart. The clock moves only where a test advances it,
 * which is why exact days and timestamps can be expected. Within a test the reports build on one
 * another, so their order matters.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type TestService, startTestService } from '../../testing/test-service.ts';
import { calendarOf } from '../../../shared/calendar.ts';
import { applyRevenueDelta } from './revenue-ledger.ts';
import { normalizeMoney, normalizeRevenueType, toIsoDay } from './revenue-values.ts';

let service: TestService;
let agencyId: number;
beforeAll(async () => {
  service = await startTestService({
    // Ahead of UTC, so that an evening lies on the day after its UTC day: it is 2026-03-11 01:00 there.
    env: { TZ: 'Pacific/Auckland' },
  });
  agencyId = service.owner().agencyId;
});
afterAll(() => service.stop());

/**
 * Gives a row as "day currency total subscription media tip adjusted", in cents. Live and
 * locked-text income is left out, so a change there shows only in the total.
 */
const days = (creatorId: number) =>
  service.db
    .all<Record<string, number | string>>(
      'SELECT * FROM daily_stats WHERE creator_id = ? ORDER BY day, currency',
      [creatorId],
    )
    .map((row) =>
      [
        row.day,
        row.currency,
        row.total_cents,
        row.subscription_cents,
        row.media_cents,
        row.tip_cents,
        row.adjusted_cents,
      ].join(' '),
    );
const creatorRow = (id: number) => service.db.get<any>('SELECT * FROM creators WHERE id = ?', [id]);

describe('values', () => {
  // 'constructor' is a name that plain objects inherit: a lookup in a bare object literal would
  // find a function there instead of falling back to 'other'.
  test.each([
    [' TIP ', 'tip'],
    ['tip-received', 'tip'],
    ['ppv', 'media'],
    ['Media_Set', 'media'],
    ['renewal', 'subscription'],
    ['text_unlock', 'locked_text'],
    ['', 'other'],
    [undefined, 'other'],
    ['constructor', 'other'],
  ])('the type %j is %s', (spelling, type) => expect(normalizeRevenueType(spelling)).toBe(type));

  // In March Auckland is 13 hours ahead of UTC, so its midnight is 11:00 UTC: 10:59:59 still
  // belongs to the 10th and 11:00:00 to the 11th. The 11th is also today on the test clock, the
  // answer for what can't be read as a day.
  test.each([
    ['2025-03-10', '2025-03-10'],
    ['2026-03-10T10:59:59.000Z', '2026-03-10'],
    ['2026-03-10T11:00:00.000Z', '2026-03-11'],
    ['2026-03-10 11:00:00', '2026-03-11'],
    ['2025-02-31', '2026-03-11'],
    ['yesterday', '2026-03-11'],
    ['5', '2026-03-11'],
    ['', '2026-03-11'],
  ])('%j falls on %s', (value, day) =>
    expect(toIsoDay(value, calendarOf('Pacific/Auckland'), service.clock.millis())).toBe(day),
  );

  test('money is whole cents and never negative', () => {
    // The -5 becomes 0 only through normalizeMoney's lower bound, since toCents lets negative
    // amounts pass. 12.5 rounds up to 13.
    expect(['abc', -5, 12.5, '7', null].map(normalizeMoney)).toEqual([0, 0, 13, 7, 0]);
  });
});

test('an item is booked once, on its local day and in its own bucket', () => {
  const creatorId = service.creator(agencyId);
  const book = (sourceHash: string, eventType: 'tip' | 'other', amountCents: number, currency = 'USD') =>
    applyRevenueDelta(service.db, {
      creatorId,
      eventType,
      amountCents,
      currency,
      sourceHash,
      createdAt: '2026-03-09T20:00:00.000Z',
    });
  // The second 'a' is refused because its source hash is already booked, and amounts of 0 and -3
  // are refused whatever their hash. True means that the item was booked.
  expect([
    book('a', 'tip', 500),
    book('a', 'tip', 500),
    book('b', 'other', 70),
    book('c', 'tip', 0),
    book('d', 'tip', -3),
    book('e', 'tip', 9, 'EUR'),
  ]).toEqual([true, false, true, false, false, true]);
  // 20:00 UTC on the 9th is 09:00 on the 10th in Auckland. The currency is part of a day's key, so
  // the 9 euro cents get a row of their own, while 500 and 70 add up to 570.
  expect(days(creatorId)).toEqual(['2026-03-10 EUR 9 0 0 9 0', '2026-03-10 USD 570 0 0 500 70']);
});

describe('snapshots', () => {
  // An empty path sends one snapshot, '/batch' sends several rows. The body is spread last, so its
  // fields win over the defaults.
  const report = (creatorId: number, body: object, path = '') =>
    service.shell.post(`/api/revenue/snapshot${path}`, {
      agencyId,
      creatorReference: { id: creatorId },
      ...body,
    });

  test('running figures book what has grown, and the total what the buckets leave open', async () => {
    const creatorId = service.creator(agencyId);
    const totals = { total: 20, subscription: 10, media: 5 };
    const first = await report(creatorId, { day: '2026-03-02', totals });
    // Three items are booked: 1000 for subscriptions, 500 for media, and 500 by which the total of
    // 2000 exceeds them. The answer's total counts the growth of the buckets alone, hence 1500.
    expect(first.body).toMatchObject({
      source: 'desktop-sync-engine',
      snapshot: { day: '2026-03-02', currency: 'USD', appliedCount: 3, total: 1500 },
    });
    expect((await report(creatorId, { day: '2026-03-02', totals })).body.snapshot.appliedCount).toBe(0);
    const fallen = { ...totals, total: 19, media: 4 };
    // Media fell from 500 to 400, which counts as a growth of 0. With no bucket grown, the total
    // isn't compared either, so the stored day keeps its higher figures.
    expect((await report(creatorId, { day: '2026-03-02', totals: fallen })).body.snapshot.total).toBe(0);
    expect(days(creatorId)).toEqual(['2026-03-02 USD 2000 1000 500 0 500']);
    expect(creatorRow(creatorId)).toMatchObject({
      connection_status: 'connected',
      connection_source: 'webview',
    });

    // An equal growth on the same day passes for a repetition; the next one catches up.
    for (const media of [10, 15, 30]) await report(creatorId, { day: '2026-03-02', totals: { media } });
    // Media stood at 500. The report of 10 grows it by 500, the same hash as the first media item,
    // so it is refused. The report of 15 is then measured from 500 and books 1000, and that of 30
    // books 1500, which makes 3000.
    expect(days(creatorId)).toEqual(['2026-03-02 USD 4500 1000 3000 0 500']);
  });

  test('stated figures replace the day; cents outrank units, and the total is never below nothing', async () => {
    const creatorId = service.creator(agencyId);
    const post = (body: object) => report(creatorId, { mode: 'absolute', day: '2026-03-03', ...body });
    // A tipsCents of 0 counts as present, so the tip of 7 is ignored, just as the total of 99
    // gives way to 1234.
    await post({ totals: { totalCents: 1234, total: 99, tipsCents: 0, tip: 7, mediaCents: 1000 } });
    expect(days(creatorId)).toEqual(['2026-03-03 USD 1234 0 1000 0 0']);
    // Without a totals object the figures are read from the body itself. The total is missing and
    // becomes the sum of the kinds, 500 + 400, and 'usd' is raised to upper case, so the same row
    // is replaced.
    await post({ subscription: 5, tips: '4.004', currency: 'usd' });
    expect(days(creatorId)).toEqual(['2026-03-03 USD 900 500 0 400 0']);
    // The absolute mode writes the day's figures only and leaves no items in the ledger.
    expect(service.db.value('SELECT COUNT(*) FROM revenue_events WHERE creator_id = ?', [creatorId])).toBe(0);
  });

  test('a batch clears the current month once and is stored whole or not at all', async () => {
    const creatorId = service.creator(agencyId);
    const rows = [
      { day: '2026-02-27', totals: { total: 1 } },
      { day: '2026-03-01', totals: { total: 2 }, replaceMonth: true },
      { day: '2026-03-02', totals: { total: 3 } },
    ];
    // This day of the current month isn't among the rows that follow, so its disappearance shows
    // that replaceMonth cleared the month. The February row lies outside the cleared range.
    await report(creatorId, { rows: [{ day: '2026-03-09', totals: { total: 50 } }] }, '/batch');
    const answer = await report(creatorId, { rows, lifetimeTotalCents: 900 }, '/batch');
    expect(answer.body).toEqual({ ok: true, creatorId, appliedCount: 3, lifetimeTotalCents: 900 });
    const stored = ['2026-02-27 USD 100 0 0 0 0', '2026-03-01 USD 200 0 0 0 0', '2026-03-02 USD 300 0 0 0 0'];
    expect(days(creatorId)).toEqual(stored);

    // RAISE(ABORT) undoes only the failing statement and leaves an open transaction as it was.
    // That the earlier rows come back therefore depends on the batch rolling back as a whole,
    // including the cleared month and the row of the 3rd.
    service.db.exec(`CREATE TEMP TRIGGER full BEFORE INSERT ON daily_stats WHEN NEW.day = '2026-03-04'
      BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
    const failing = [{ day: '2026-03-03', totals: { total: 9 }, replaceMonth: true }, { day: '2026-03-04' }];
    expect((await report(creatorId, { rows: failing }, '/batch')).status).toBe(500);
    service.db.exec('DROP TRIGGER full');
    expect(days(creatorId)).toEqual(stored);
    expect((await report(creatorId, { rows: [] }, '/batch')).body).toEqual({ error: 'rows are required' });
  });

  test("days that Fansly's history has told never end above it, though each sale still counts for its fan", async () => {
    const creatorId = service.creator(agencyId);
    const history = (rows: object[], told: object) => report(creatorId, { rows, told }, '/batch');
    const buy = (sourceHash: string, createdAt: string) =>
      service.shell.post('/api/internal/purchase', {
        creatorId,
        type: 'purchase',
        amountCents: 1500,
        sourceHash: `fansly-ppv:${sourceHash}`,
        createdAt,
        fan: { platformFanId: '700100', handle: 'lark7' },
      });
    await buy('early', '2026-02-03T01:00:00.000Z');
    expect(days(creatorId)).toEqual(['2026-02-03 USD 1500 0 1500 0 0']);

    const until = service.clock.now(); // the 11th, 01:00
    const told = ['2026-03-01 USD 1000 0 1000 0 0', '2026-03-05 USD 2000 0 2000 0 0'];
    const rows = [
      { day: '2026-03-01', totals: { total: 10, media: 10 }, replaceMonth: true },
      { day: '2026-03-05', totals: { total: 20, media: 20 } },
    ];
    // The history reaches back to 1970 and lists nothing for February 3, so the sale booked on
    // that day leaves the daily figures.
    await history(rows, { fromDay: '1970-01-01', until });
    expect(days(creatorId)).toEqual(told);

    await buy('without income', '2026-03-02T01:00:00.000Z');
    await buy('with income', '2026-03-05T01:00:00.000Z');
    expect(days(creatorId)).toEqual(told);
    // Three sales of 1500 count for the fan, although none of them is left in the days.
    expect(service.db.value('SELECT total_spend_cents FROM fans WHERE creator_id = ?', [creatorId])).toBe(
      4500,
    );

    // What Fansly's month has beyond the days may be another month's. A sale since the history belongs to today.
    const month = { day: '2026-03-01', mode: 'absolute', totals: { total: 37, media: 37 } };
    // The month's 3700 is 700 more than the two days hold. As March 1 has been told,
    // applyRestOfMonth returns before writing, and replaceMonth must not clear the days either.
    await report(creatorId, { ...month, replaceMonth: true });
    expect(days(creatorId)).toEqual(told);
    // Moves the clock past the history's end, so that the next sale lies after what the history
    // covers.
    service.clock.advance(60_000);
    await buy('new', service.clock.now());
    expect(days(creatorId)).toEqual([...told, '2026-03-11 USD 1500 0 1500 0 0']);

    // The answer may be older than the last sale, and than what is known of today.
    const today = { day: '2026-03-11', totals: { total: 7, media: 7 } };
    // The history ends before the last sale, so today is its 700 plus the 1500 sold since.
    await history([...rows, today], { fromDay: '1970-01-01', until });
    expect(days(creatorId)).toEqual([...told, '2026-03-11 USD 2200 0 2200 0 0']);
    await history([today], { fromDay: '2026-03-11', until: service.clock.now() });
    // The previous report covered today up to the present moment and made it 700. This one ends
    // earlier again and must not bring the 1500 back.
    await history([...rows, today], { fromDay: '1970-01-01', until });
    expect(days(creatorId)).toEqual([...told, '2026-03-11 USD 700 0 700 0 0']);

    // A history of some days leaves the others alone.
    await history([], { fromDay: '2026-03-05', until: '2026-03-05T11:00:00.000Z' });
    // 11:00 UTC is the end of March 5 in Auckland, so the empty history covers just that day and
    // removes it.
    expect(days(creatorId)).toEqual([told[0], '2026-03-11 USD 700 0 700 0 0']);
  });

  test('a bare total of the month leaves today alone, and stands for a beginning that nobody has told', async () => {
    const creatorId = service.creator(agencyId);
    const today = '2026-03-11';
    const bare = (total: number) =>
      report(creatorId, { day: '2026-03-01', mode: 'absolute', replaceMonth: true, totals: { total } });
    const told = { fromDay: '1970-01-01', until: service.clock.now() };
    const rows = [
      { day: '2026-03-05', totals: { total: 20, media: 20 } },
      { day: today, totals: { total: 7, media: 5, tips: 2 } },
    ];
    const known = ['2026-03-05 USD 2000 0 2000 0 0', `${today} USD 700 0 500 200 0`];
    await report(creatorId, { rows, told }, '/batch');
    // The known days hold 27. Neither an equal, a higher, a lower nor a zero total may change
    // them, because the history includes the month's first day.
    for (const total of [27, 30, 12, 0]) {
      await bare(total);
      expect(days(creatorId)).toEqual(known);
    }

    const late = service.creator(agencyId, 'late');
    await report(late, { rows, told: { ...told, fromDay: '2026-03-04' } }, '/batch');
    for (const [total, rest] of [
      [30, 300],
      [12, -1500],
    ]) {
      const figures = { day: '2026-03-01', mode: 'absolute', replaceMonth: true, totals: { total } };
      await report(late, figures);
      // The history begins on the 4th, so March 1 takes the rest: 3000 - 2700 = 300, then 1200 -
      // 2700 = -1500. The first day itself isn't subtracted, otherwise the 300 of the first round
      // would distort the second.
      expect(days(late)).toEqual([`2026-03-01 USD ${rest} 0 0 0 0`, ...known]);
    }

    // Before any history: sales alone have filled the days.
    const other = service.creator(agencyId, 'other');
    await service.shell.post('/api/internal/purchase', {
      creatorId: other,
      type: 'purchase',
      amountCents: 1500,
      sourceHash: 'fansly-ppv:other',
      createdAt: service.clock.now(),
      fan: { platformFanId: '700200', handle: 'wren' },
    });
    const month = { day: '2026-03-01', mode: 'absolute', replaceMonth: true };
    await report(other, { ...month, totals: { total: 40 } });
    // 4000 is at least the 1500 that the sale put on today, so that day stays and March 1 gets the
    // remaining 2500.
    expect(days(other)).toEqual(['2026-03-01 USD 2500 0 0 0 0', `${today} USD 1500 0 1500 0 0`]);
    await report(other, { ...month, totals: { total: 9 } });
    // 900 is less than today's 1500, so isMonthAmongKnownDays answers false. The month is replaced
    // and the whole total stands on its first day.
    expect(days(other)).toEqual(['2026-03-01 USD 900 0 0 0 0']);
  });

  test('whoever else the page’s text names, the income is the creator’s and her name stays', async () => {
    const creatorId = service.creator(agencyId, 'hers');
    service.creator(agencyId, 'colleague');
    for (const [day, handle] of [
      ['2026-02-01', '@colleague'],
      ['2026-02-02', '@fansly.com'],
    ]) {
      const figures = { day, mode: 'absolute', totals: { total: 5 } };
      await report(creatorId, { ...figures, profileHandle: handle, rawPayload: { handle } });
    }
    expect(days(creatorId)).toEqual(['2026-02-01 USD 500 0 0 0 0', '2026-02-02 USD 500 0 0 0 0']);
    // The report is assigned by the creator's id. The handles in it neither move the income to the
    // colleague nor rename the creator.
    expect(creatorRow(creatorId)).toMatchObject({ handle: '@hers', platform_creator_id: 'handle:hers' });
  });

  test('a creator is found only in the agency that the report names', async () => {
    const foreign = service.creator(service.owner('Elsewhere').agencyId, 'foreign');
    const own = service.creator(agencyId, 'own');
    const post = (creatorReference: object, body = {}) =>
      service.shell.post('/api/revenue/sync-complete', { agencyId, creatorReference, ...body });
    expect((await post({ id: foreign })).body).toEqual({ error: 'Creator not found' });
    // The foreign id is passed over and the platform id, which matches within the agency, decides.
    expect((await post({ id: foreign, platformCreatorId: 'handle:own' })).body.creatorId).toBe(own);
    expect((await post({ id: own }, { agencyId: 0 })).status).toBe(400);
    expect((await post({ id: own }, { agencyId: 999 })).status).toBe(403);
    // An owner's session isn't enough for this route, which the other calls reach through the
    // shell.
    expect((await service.owner().post('/api/revenue/sync-complete', {})).status).toBe(401);
  });

  test('a lifetime total follows Fansly’s, also down', async () => {
    const creatorId = service.creator(agencyId);
    const post = (lifetimeTotalCents: number) =>
      service.shell.post('/api/revenue/lifetime', {
        agencyId,
        creatorReference: { id: creatorId },
        lifetimeTotalCents,
        lifetimeGrossCents: Math.max(0, lifetimeTotalCents),
      });
    // Chargebacks may take more than there was, and another account's income goes again.
    for (const total of [500, 300, -100, 0]) {
      expect((await post(total)).status).toBe(200);
      // Going from 500 to 300 rules out keeping the highest value, and the final 0 must overwrite
      // -100 instead of passing for a missing figure.
      expect(creatorRow(creatorId)).toMatchObject({
        lifetime_revenue_cents: total,
        lifetime_gross_cents: Math.max(0, total),
        lifetime_synced_at: service.clock.now(),
      });
    }
    // Some days say nothing of the whole.
    await post(700);
    const rows = [{ day: '2026-03-02', totals: { total: 1 } }];
    // Null means that the total is unknown, so the 700 stays, unlike the 0 above, which is a
    // figure.
    await report(creatorId, { rows, lifetimeTotalCents: null }, '/batch');
    expect(creatorRow(creatorId)).toMatchObject({ lifetime_revenue_cents: 700 });
  });
});

test('a day keeps its last follower count, from the window or the sync engine, within reach alone', async () => {
  const creatorId = service.creator(agencyId);
  const other = service.creator(agencyId);
  // The manager may reach the first creator only, which is what makes the request for the other
  // one fail below.
  const manager = service.member(agencyId, 'manager', [creatorId]);
  const post = (body: object) => manager.post('/api/creator-metrics', body);
  const report = (body: object) => service.shell.post('/api/internal/creator-metrics', body);

  expect((await post({ creatorId, followersCount: 1200 })).body.day).toBe('2026-03-11');
  // The second count of the same day replaces the first, so one row remains and the creator's own
  // row follows it.
  await report({ creatorId, agencyId, followersCount: 1250 });
  expect(
    service.db.all('SELECT day, followers_count FROM creator_metrics WHERE creator_id = ?', [creatorId]),
  ).toEqual([{ day: '2026-03-11', followers_count: 1250 }]);
  expect(creatorRow(creatorId).followers_count).toBe(1250);

  const answers = [
    await post({ followersCount: 5 }),
    await post({ creatorId, followersCount: 0 }),
    await post({ creatorId: other, followersCount: 5 }),
    await report({ creatorId, followersCount: 0 }),
    await report({ creatorId, followersCount: -1 }),
    await report({ creatorId, agencyId: agencyId + 1, followersCount: 5 }),
  ];
  // The statuses stand in the order of the requests. A count of 0 gets 404 through the window but
  // 400 on the internal route, where -1 and a wrong agency get 404.
  expect(answers.map(({ status }) => status)).toEqual([400, 404, 404, 400, 404, 404]);
  expect(creatorRow(other).followers_count).toBe(0);
});

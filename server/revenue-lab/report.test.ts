/*
 * Checks the whole report through its HTTP route, against rows written straight into the test
 * service's database. The service and its fixed clock are shared by the file, while a fresh owner,
 * creator and three fans are made before each test. `offer` and `sale` insert rows at a number of
 * minutes before the clock's time, so that the expected pauses, steps and sums can be worked out
 * by hand.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import type { RevenueLabReport } from '../../shared/revenue-lab.ts';
import { fakeClock } from '../../testing/fake-clock.ts';
import { type Member, type TestService, startTestService } from '../testing/test-service.ts';

/**
 * Set by the hooks below, so the helpers work only once a test is running.
 */
let service: TestService;
let owner: Member;
let ada: number;
let fans: number[];

// A standing clock makes the ages exact; limits such as 15 minutes couldn't be hit reliably with a
// running one.
beforeAll(async () => {
  service = await startTestService({ clock: fakeClock('2026-03-10T12:00:00.000Z') });
});
afterAll(() => service.stop());
// Nothing is deleted between tests. A new agency each time keeps the rows of earlier ones out of
// the report, and its id in the names keeps them distinct.
beforeEach(() => {
  owner = service.owner();
  ada = service.creator(owner.agencyId, `ada${owner.agencyId}`);
  fans = ['lark', 'robin', 'wren'].map(
    (name) =>
      service.db.run('INSERT INTO fans (creator_id, platform_fan_id, display_name) VALUES (?, ?, ?)', [
        ada,
        `${name}${owner.agencyId}`,
        name,
      ]).id,
  );
});

const minutesAgo = (minutes: number) => new Date(service.clock.millis() - minutes * 60_000).toISOString();
/**
 * Hands back the body without looking at the status, so the tests of refusals call `get`
 * themselves.
 */
const reportOf = async (caller: Member, query = ''): Promise<RevenueLabReport> =>
  (await caller.get(`/api/revenue-lab?${query}`)).body;

/** A sent offer, bought some minutes later when `boughtAfter` is given. */
function offer(
  fan: number | null,
  sentMinutesAgo: number,
  more: { title?: string; price?: number; boughtAfter?: number; paid?: number; media?: string[] } = {},
) {
  // `paid` falls back to the price, which has to be taken out before it.
  const { title = 'Beach', price = 2000, boughtAfter, paid = price, media = ['beach.mp4'] } = more;
  // Tests for undefined, so a purchase after 0 minutes would count as bought.
  const isBought = boughtAfter !== undefined;
  // No script id is stored, so these offers are grouped by title. Sent 300 minutes ago and bought
  // after 10 means a purchase 290 minutes ago.
  const { id } = service.db.run(
    `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_title, price_cents, status, purchase_amount_cents,
       sent_at, purchased_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    [
      owner.agencyId,
      ada,
      fan,
      title,
      price,
      isBought ? 'purchased' : 'sent',
      isBought ? paid : 0,
      minutesAgo(sentMinutesAgo),
      isBought ? minutesAgo(sentMinutesAgo - boughtAfter) : null,
    ],
  );
  // With just a title and a position, these media are identified by their names.
  media.forEach((name, position) =>
    service.db.run('INSERT INTO ppv_offer_media (offer_id, media_title, position) VALUES (?, ?, ?)', [
      id,
      name,
      position,
    ]),
  );
}

/**
 * Runs on through the whole file, so hashes don't repeat. `bundle` draws on it too.
 */
let sales = 0;
/** A verified purchase with the details that its message gave. */
function sale(fan: number, soldMinutesAgo: number, amount: number, detail: object | string = {}) {
  // Both rows below describe one sale and carry the same hash.
  const hash = `fansly-ppv:${++sales}`;
  service.db.run(
    `INSERT INTO media_sales (creator_id, fan_id, fansly_media_id, amount_cents, source_hash, sold_at)
     VALUES (?, ?, '', ?, ?, ?)`,
    [ada, fan, amount, hash, minutesAgo(soldMinutesAgo)],
  );
  // Text goes in as it is, which lets a test store a payload that isn't JSON.
  service.db.run(
    `INSERT INTO revenue_events (creator_id, fan_id, event_type, amount_cents, source_hash, raw_payload)
     VALUES (?, ?, 'media', ?, ?, ?)`,
    [ada, fan, amount, hash, typeof detail === 'string' ? detail : JSON.stringify(detail)],
  );
}
/**
 * The account media id is new on each call, while `mediaId` follows from the title: two sales of
 * the same file agree in the latter alone. A test can override the count to make a bundle look
 * incomplete.
 */
const bundle = (text: string, ...titles: string[]) => ({
  ppvCaption: text,
  mediaItemCount: titles.length,
  mediaItems: titles.map((title, index) => ({
    title,
    accountMediaId: `${++sales}${index}`,
    mediaId: `m-${title}`,
  })),
});

describe('who may see what', () => {
  test('the period is clamped, and a scope without anything says how to begin', async () => {
    for (const [query, days] of [
      ['', 30],
      ['days=0', 7],
      ['days=1000', 365],
      ['days=soon', 30],
    ] as const) {
      // No value or one that isn't a number gives 30 days; numbers are held between 7 and 365.
      expect((await reportOf(owner, query)).periodDays).toBe(days);
    }
    // The parts with content in an empty report are taken out and checked by themselves; the lists
    // that remain in `report` must be empty.
    const { insights, dataQuality, metrics, ...report } = await reportOf(owner);
    expect(insights.map(({ code }) => code)).toEqual(['start_clean_data']);
    expect(dataQuality).toMatchObject({
      ready: false,
      purchaseAnalysisCoverage: null,
      offerIdentityCoverage: null,
    });
    // Without offers the rate is null, not 0, which would read as offers that nobody bought.
    expect(metrics).toMatchObject({ offers: 0, conversionRate: null, revenuePerOfferCents: 0 });
    expect(Object.values(report).filter((value) => Array.isArray(value) && value.length > 0)).toEqual([]);
  });

  test('a manager gets the assigned creator’s report or none, and no agency another’s', async () => {
    const bea = service.creator(owner.agencyId, `bea${owner.agencyId}`);
    offer(fans[0]!, 60);
    // The agency does have an offer, but it belongs to a creator whom this manager isn't assigned
    // to.
    expect((await reportOf(service.member(owner.agencyId, 'manager', [bea]))).metrics.offers).toBe(0);
    expect((await reportOf(service.member(owner.agencyId, 'manager', [ada]))).metrics.offers).toBe(1);
    expect((await service.member(owner.agencyId).get('/api/revenue-lab')).status).toBe(403);
    // The owner of another agency names the creator's id outright and is refused, rather than
    // given an empty report.
    expect((await service.owner().get(`/api/revenue-lab?creatorId=${ada}`)).status).toBe(403);
  });
});

describe('offers', () => {
  test('count by script, price and medium, and in the order in which each fan got them', async () => {
    const [lark, robin] = fans as [number, number];
    // The four offers to this fan lie 59, 60 and 180 minutes apart, which puts the second pause
    // right on a bucket's limit.
    offer(lark, 300, { boughtAfter: 10, media: ['a.mp4', 'b.mp4'] });
    offer(lark, 241, { boughtAfter: 30, paid: 2500, media: ['a.mp4', 'b.mp4'] });
    offer(lark, 181, { price: 1950, media: ['a.mp4'] });
    offer(lark, 1, { title: 'Pool' });
    offer(robin, 6000, { title: 'Pool' });
    // Counts as an anonymous offer and stays out of the groups below.
    offer(null, 6000);

    const report = await reportOf(owner);
    // The rates go by the five identified offers: 2 / 5 = 0.4, and (2000 + 2500) / 5 = 900 cents.
    expect(report.metrics).toMatchObject({
      offers: 6,
      identifiedOffers: 5,
      anonymousOffers: 1,
      purchases: 2,
      conversionRate: 0.4,
      attributedRevenueCents: 4500,
      revenuePerOfferCents: 900,
      uniqueFans: 2,
    });
    const counts = (groups: { offers: number; purchases: number; revenueCents: number }[]) =>
      groups.map(({ offers, purchases, revenueCents }) => [offers, purchases, revenueCents]);
    // "Beach" has three offers, not four, because the one without a fan is left out.
    expect(counts(report.scripts)).toEqual([
      [3, 2, 4500],
      [2, 0, 0],
    ]);
    // Both files of the sold bundle show the full 4500. The first ranks higher because it sold in
    // two of two offers, the other in two of three.
    expect(report.media.map(({ title, offers, revenueCents }) => [title, offers, revenueCents])).toEqual([
      ['b.mp4', 2, 4500],
      ['a.mp4', 3, 4500],
      ['beach.mp4', 2, 0],
    ]);
    // The labels agree after rounding, yet the prices stay separate.
    expect(report.pricePoints.map(({ label, priceCents }) => [label, priceCents])).toEqual([
      ['20 USD', 1950],
      ['20 USD', 2000],
    ]);
    // The delays were 10 and 30 minutes; of two, the upper one is the median.
    expect(report.ppvs[0]).toMatchObject({ offers: 2, purchases: 2, medianPurchaseMinutes: 30 });
    // Step 1 holds the first offer of both fans, the later steps just one fan's.
    expect(report.funnel.map(({ step, offers, purchases }) => [step, offers, purchases])).toEqual([
      ['1', 2, 1],
      ['2', 1, 1],
      ['3', 1, 0],
      ['4+', 1, 0],
    ]);
    // 59 minutes fall in the first of these buckets, 60 and 180 in the second. Empty buckets are
    // left out.
    expect(report.pacing.map(({ id, offers }) => [id, offers])).toEqual([
      ['15_60m', 1],
      ['1_24h', 2],
    ]);
    // Newest first. The offers from 6000 minutes ago were stored as "sent" but are reported as
    // "expired".
    expect(report.recentOffers.map(({ fanName, status }) => [fanName, status])).toEqual([
      ['lark', 'sent'],
      ['lark', 'sent'],
      ['lark', 'purchased'],
      ['lark', 'purchased'],
      ['Unverified fan', 'expired'],
      ['robin', 'expired'],
    ]);
    // The fan with the latest offer leads. The suggestion rests on the 2500 that was paid, not on
    // the offer's price of 2000.
    expect(report.fanRecommendations).toMatchObject([
      {
        fanName: 'lark',
        highestPurchaseCents: 2500,
        nextPriceCents: 4000,
        reason: 'Highest verified unlock: 25 USD',
      },
      {
        fanName: 'robin',
        nextPriceCents: 1500,
        reason: 'No verified PPV purchase yet — begin with the entry step',
      },
    ]);
    expect(report.insights.map(({ code }) => code)).toEqual(['best_verified_ppv', 'early_signal']);
  });

  test('more of them than a statement has parameters are no trouble', async () => {
    // One recursive statement makes the rows, much faster than 40 000 inserts.
    service.db.run(
      `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 40000)
       INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_title, price_cents, status, sent_at)
       SELECT ?, ?, ?, 'Many', 900, 'sent', ? FROM n`,
      [owner.agencyId, ada, fans[0]!, minutesAgo(5)],
    );
    expect((await reportOf(owner)).metrics.offers).toBe(40_000);
  });
});

describe('verified purchases', () => {
  test('the same bundle and copy are one variant; other copy makes an experiment; half a bundle stays alone', async () => {
    const [lark, robin, wren] = fans as [number, number, number];
    // These two differ in letter case, spacing and the order of the files, and still have to end
    // up as one variant.
    sale(lark, 400, 2000, bundle('Want  more?', 'one.mp4', 'two.mp4'));
    sale(robin, 300, 3000, bundle('want more?', 'two.mp4', 'ONE.mp4'));
    sale(wren, 200, 3000, bundle('Only for you', 'one.mp4', 'two.mp4'));
    // Says two media but lists one. Two such sales look the same, yet stay apart because the rest
    // of the bundle is unknown.
    sale(lark, 100, 900, { ...bundle('Half', 'one.mp4'), mediaItemCount: 2 });
    sale(lark, 50, 900, { ...bundle('Half', 'one.mp4'), mediaItemCount: 2 });
    // A payload that can't be parsed costs the details, not the sale: its 500 cents still count.
    sale(lark, 40, 500, 'no JSON');

    const report = await reportOf(owner);
    // The first row adds up 2000 and 3000, and shows the caption of the later sale.
    expect(
      report.purchasedMedia.map(({ matchLevel, purchases, buyers, revenueCents, caption }) => [
        matchLevel,
        purchases,
        buyers,
        revenueCents,
        caption,
      ]),
    ).toEqual([
      ['likely', 2, 2, 5000, 'want more?'],
      ['likely', 1, 1, 3000, 'Only for you'],
      ['transaction', 1, 1, 900, 'Half'],
      ['transaction', 1, 1, 900, 'Half'],
      ['transaction', 1, 1, 500, ''],
    ]);
    // One sale at each of two prices: both the most common price and the median settle on the
    // higher.
    expect(report.purchasedMedia[0]).toMatchObject({ mostCommonPriceCents: 3000, medianPriceCents: 3000 });
    // Two sales with one caption and one with the other make the three.
    expect(report.captionExperiments).toMatchObject([{ verifiedSales: 3, variants: [{ purchases: 2 }, {}] }]);
    expect(report.verifiedMetrics).toMatchObject({ purchases: 6, revenueCents: 10_300, buyers: 3 });
    expect(report.dataQuality).toMatchObject({ ready: true, purchasesWithCompleteDetails: 3 });
    // No offers were inserted, so there is no price to recommend and the list has one entry.
    expect(report.optimizationRecommendations).toMatchObject([
      {
        title: 'Reuse the structure behind “want more?”',
        body: '2 verified sales at a 30 USD median price. Keep the bundle intact while testing new copy.',
      },
    ]);
  });

  test('the sentence that announced a sale is never recommended as its copy', async () => {
    // Has no details, and the update below gives it the announcing sentence as its raw text.
    sale(fans[0]!, 30, 5000);
    sale(fans[1]!, 20, 1000, bundle('Just for you', 'a.mp4'));
    service.db.run('UPDATE media_sales SET raw_text = ? WHERE amount_cents = 5000 AND creator_id = ?', [
      'Sam has purchased your media for $50',
      ada,
    ]);
    const { purchasedMedia, optimizationRecommendations } = await reportOf(owner);
    expect(purchasedMedia.map(({ title, caption }) => [title, caption])).toEqual([
      ['Fansly PPV', ''],
      ['Fansly PPV', 'Just for you'],
    ]);
    // The dearer sale ranks first but has neither caption nor a name of its own, so the
    // recommendation goes to the second.
    expect(optimizationRecommendations[0]!.title).toContain('Just for you');
  });

  test('steps tell how many buy again and how soon', async () => {
    const [lark, robin] = fans as [number, number];
    // Pauses of exactly 15 minutes and 7 days belong to the longer wait.
    const week = 7 * 24 * 60;
    // The gaps are exactly 7 days, exactly 15 minutes, and three times 1 minute.
    for (const ago of [week + 60, 60, 45, 44, 43, 42]) sale(lark, ago, 1000);
    sale(robin, 10, 1000);
    const { purchaseSteps, repeatTiming, dropoffStages } = await reportOf(owner);
    // The first fan's fifth and sixth purchases share the last step, hence two purchases by one
    // buyer. One of two buyers gets past step 1, a reach of 0.5.
    expect(
      purchaseSteps.map(({ step, purchases, buyers, reachRate }) => [step, purchases, buyers, reachRate]),
    ).toEqual([
      ['1', 2, 2, 1],
      ['2', 1, 1, 0.5],
      ['3', 1, 1, 0.5],
      ['4', 1, 1, 0.5],
      ['5+', 2, 1, 0.5],
    ]);
    expect(repeatTiming.map(({ id, purchases }) => [id, purchases])).toEqual([
      ['under_15m', 3],
      ['15_60m', 1],
      ['over_7d', 1],
    ]);
    // Nobody is lost before the first purchase; one of two buyers is lost before the second.
    expect(dropoffStages.map(({ lostBuyers, dropoffRate }) => [lostBuyers, dropoffRate]).slice(0, 2)).toEqual(
      [
        [0, 0],
        [1, 0.5],
      ],
    );
  });

  test('coverage compares the matched offers with all reported purchases', async () => {
    // Seven offers, two of them bought: just enough to recommend a price and to leave out the hint
    // about an early signal.
    for (let index = 0; index < 7; index++) offer(fans[0]!, 100 + index, index < 2 ? { boughtAfter: 1 } : {});
    for (let index = 0; index < 5; index++) {
      service.db.run(
        "INSERT INTO events (creator_id, type, amount_cents, source_hash, created_at) VALUES (?, 'PPV', 900, ?, ?)",
        [ada, `event-${index}`, minutesAgo(5)],
      );
    }
    const { metrics, insights, optimizationRecommendations } = await reportOf(owner);
    // Two matched purchases out of five reported events give 0.4, below the 0.6 at which the
    // warning stops.
    expect(metrics).toMatchObject({ purchaseEvents: 5, attributionCoverage: 0.4 });
    expect(insights.map(({ code }) => code)).toEqual(['best_verified_ppv', 'attribution_learning']);
    // Two sales at 2000 over seven offers give 571 cents each. Without verified sales there is no
    // content entry beside it.
    expect(optimizationRecommendations.map(({ id, evidence }) => [id, evidence])).toEqual([
      ['price', '2/7 purchases · 5.71 USD per offer'],
    ]);
  });
});

/*
 * Checks what becomes of one fan's ledger rows: purchases, totals, cents, times and a spending
 * tag. Where payments are matched to messages, row builds the ledger and sold the conversation,
 * and context takes both through the purchase finder and then the context builder. The other tests
 * call single helpers directly. Dates count back from one fixed noon.
 */
import { describe, expect, it, test } from 'vitest';
import { fanslyTimestampToIso, fanslyWalletUnitsToCents, isFanslyFanEarningsUrl } from './earnings.ts';
import { buildFanslyFanEarningsContext, type FanEarningsContext } from './fan-earnings.ts';
import { verifiedFanSpendTag } from './fan-spend-tags.ts';
import { fanslyMediaThumbnailCandidates, trustedFanslyMediaUrl } from './paid-media.ts';
import { normalizedFanslyPurchasedPpvs } from './ppv-purchases.ts';

const fan = '700000000000000003';
const creator = '700000000000000006';
/**
 * Months count from 0, so this is 10 March. Noon keeps messages that sold sets some seconds
 * earlier on the same UTC day, which the matching looks at first.
 */
const noon = Date.UTC(2026, 2, 10, 12);
const day = 86_400_000;

/**
 * Wallet units are tenths of a cent, and the net is 80% of the gross: row(1_500) holds 15,000 and
 * 12,000 units, which are read as 1,500 and 1,200 cents.
 */
const row = (grossCents: number, daysAgo = 0, type = 2110) => ({
  correlationAccountId: fan,
  timestamp: noon - daysAgo * day,
  type,
  totalGross: grossCents * 10,
  totalNet: grossCents * 8,
});

/** A conversation in which each medium was sold for so many cents, so many days ago. */
const sold = (...sales: [cents: number, daysAgo: number][]) => ({
  platformFanId: fan,
  messages: sales.map(([, daysAgo], index) => ({
    id: `m${index}`,
    senderId: creator,
    content: `Offer ${index}`,
    createdAt: (noon - daysAgo * day - index * 1_000) / 1_000,
    attachments: [{ contentType: 1, contentId: `a${index}` }],
  })),
  accountMedia: sales.map(([cents], index) => ({
    id: `a${index}`,
    accountId: creator,
    purchased: true,
    whitelist: [{ accountId: fan }],
    permissions: { permissionFlags: [{ price: cents * 10 }] },
  })),
  accountMediaBundles: [],
});

function context(rows: object[], conversation = sold()): FanEarningsContext {
  const mediaPurchases = normalizedFanslyPurchasedPpvs(conversation);
  const fetchedAt = '2026-03-10T13:00:00.000Z';
  const until = fetchedAt;
  const built = buildFanslyFanEarningsContext({ platformFanId: fan, rows, mediaPurchases, until, fetchedAt });
  // Besides failing the test, the throw narrows the union, so that callers get the context without
  // checking ok.
  if (!built.ok) throw new Error(built.reason);
  return built;
}

describe('messages explain the earnings only where they add up exactly', () => {
  // In the second case the 2,000 row takes Offer 0 from its own day and then Offer 1, although
  // that one is from the day before. The 500 left can't make up the 1,000 row, so 1,000 stays as
  // activity. In the last case 1,001 gross has 801 net: Offer 0 gets 267 by its share, and the
  // last offer gets the remaining 534.
  it.each([
    {
      name: 'two messages, one payment',
      rows: [row(1_500)],
      sales: [
        [1_000, 0],
        [500, 0],
      ],
      expected: [
        ['Offer 0', 1_000, 800],
        ['Offer 1', 500, 400],
      ],
    },
    {
      name: 'what is left stays as activity',
      rows: [row(2_000), row(1_000, 1)],
      sales: [
        [1_000, 0],
        [1_000, 1],
        [500, 3],
      ],
      expected: [
        ['Offer 0', 1_000, 800],
        ['Fansly earnings activity', 1_000, 800],
        ['Offer 1', 1_000, 800],
      ],
    },
    {
      name: 'no exact sum',
      rows: [row(1_200)],
      sales: [
        [1_000, 0],
        [500, 0],
      ],
      expected: [['Fansly earnings activity', 1_200, 960]],
    },
    { name: 'no payment at all', rows: [], sales: [[1_000, 0]], expected: [] },
    {
      name: 'an odd cent of the net is not lost',
      rows: [row(1_001)],
      sales: [
        [334, 0],
        [667, 0],
      ],
      expected: [
        ['Offer 0', 334, 267],
        ['Offer 1', 667, 534],
      ],
    },
  ])('$name', ({ rows, sales, expected }) => {
    const { purchases, totals } = context(rows, sold(...(sales as [number, number][])));
    const told = purchases.map(({ description, amountCents, netAmountCents }) => [
      description,
      amountCents,
      netAmountCents,
    ]);
    // Both sides are sorted as text, so the order of the purchases isn't tested here.
    expect(told.sort()).toEqual(expected.toSorted());
    // Matching may rename the income but never change its sum. Adding up the rows works because no
    // case repeats a row, which would count once.
    expect(totals.totalCents).toBe(rows.reduce((sum, { totalGross }) => sum + totalGross / 10, 0));
  });
});

test('a fan who was only sent a medium, or whose friend bought it, has bought nothing', () => {
  const conversation = sold([1_000, 0], [1_000, 0], [1_000, 0], [1_000, 0]);
  // The first three each lose one condition: the purchased flag, the creator as owner, the fan in
  // the whitelist. The fourth lists the creator beside the fan and must still count.
  const [locked, foreign, shared, own] = conversation.accountMedia;
  locked!.purchased = false;
  foreign!.accountId = '700000000000000999';
  shared!.whitelist = [{ accountId: '700000000000000111' }, { accountId: '700000000000000222' }];
  own!.whitelist = [{ accountId: creator }, { accountId: fan }];
  expect(normalizedFanslyPurchasedPpvs(conversation).map(({ id }) => id)).toEqual(['fansly-ppv:m3:a3']);
});

test('totals count every kind of income, and the same row once', () => {
  // The two tips share fan, time and type, hence one id, and the later replaces the earlier. That
  // leaves 500 + 999 + 100 = 1,599; the unknown type 4242 falls under other.
  const { totals } = context([row(500, 0, 7101), row(500, 0, 7101), row(999, 0, 15001), row(100, 0, 4242)]);
  expect(totals).toMatchObject({
    totalCents: 1_599,
    tip: 500,
    subscription: 999,
    other: 100,
    transactionCount: 3,
  });
});

test.each([
  [15, 2],
  [14, 1],
  [5, 1],
  [4, 0],
  [-10, 0],
  ['x', 0],
])('%s wallet units are %s cents', (units, cents) => {
  expect(fanslyWalletUnitsToCents(units)).toBe(cents);
});

test('times in seconds and in milliseconds mean the same', () => {
  // Numbers below 10,000,000,000 are read as seconds. 1e30 is positive but beyond what a Date can
  // hold, so it gives empty like 0 and -1.
  const instants = [1_700_000_000, 1_700_000_000_000, 0, -1, 1e30].map(fanslyTimestampToIso);
  expect(instants).toEqual(['2023-11-14T22:13:20.000Z', '2023-11-14T22:13:20.000Z', '', '', '']);
});

test('a tag needs the whole, proved sum', () => {
  const tag = (cents: number, partial = false) => verifiedFanSpendTag(cents, { verified: true, partial })?.id;
  // The amounts lie on both sides of each border: 1, 3,000 and 10,000 cents.
  expect([0, 1, 2_999, 3_000, 9_999, 10_000].map((cents) => tag(cents))).toEqual([
    'non-buyer',
    'buyer',
    'buyer',
    'high-value',
    'high-value',
    'whale',
  ]);
  // The undefined comes from the helper's ?.id on a missing tag; the direct call without options
  // shows the null itself.
  expect([tag(10_000, true), verifiedFanSpendTag(10_000)]).toEqual([undefined, null]);
});

test("only reads of one fan's earnings are such", () => {
  const path = '/api/v1/account/wallets/earnings/stats/accounts?correlationAccountId=1';
  const addresses = [
    `https://apiv3.fansly.com${path}`,
    `https://evil.example${path}`,
    `https://fansly.com${path}`,
  ];
  expect(addresses.map(isFanslyFanEarningsUrl)).toEqual([true, false, false]);
  // Without the accounts part and the fan's id, the address reads the creator's own earnings.
  expect(isFanslyFanEarningsUrl('https://apiv3.fansly.com/api/v1/account/wallets/earnings/stats')).toBe(
    false,
  );
});

test('thumbnails come from Fansly alone, small pictures first', () => {
  const picture = (type: number, location: string) => ({
    type,
    mimetype: 'image/png',
    locations: [{ location }],
  });
  // The large picture is listed first, so the expected order can't come from the input. The
  // picture from another host drops out, and the medium's own file comes last.
  const media = {
    variants: [picture(4, '/large.png'), picture(1, '/small.png'), picture(1, 'https://evil.example/x.png')],
    mimetype: 'video/mp4',
    location: 'clip.mp4',
  };
  const cdn = trustedFanslyMediaUrl('/');
  expect(fanslyMediaThumbnailCandidates({ media })).toEqual(
    ['small.png', 'large.png', 'clip.mp4'].map((name) => cdn + name),
  );
});

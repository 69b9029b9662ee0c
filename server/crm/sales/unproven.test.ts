/*
 * Checks which text sales are taken back, and how a fan's spend follows Fansly's ledger. Each test
 * makes its own creator through startCreator, books sales by the purchase route, reports payments
 * or withdrawals, and then compares fans, revenue and days. Service and clock are shared, and
 * times are counted back from that clock, so a sale's age decides whether the ledger should have
 * it by now.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Member, type TestService, startTestService } from '../../testing/test-service.ts';

let service: TestService;
let owner: Member;
beforeAll(async () => {
  service = await startTestService();
  owner = service.owner();
});
afterAll(() => service.stop());

const minute = 60_000;
const at = (offset: number) => new Date(service.clock.millis() + offset).toISOString();
const sam = { platformFanId: '700100100', handle: 'sam' };

async function startCreator() {
  const creatorId = service.creator(owner.agencyId);
  // The default of 60 minutes is well past the 15 that the ledger is given. `name` is declared
  // further down, which works because a default is only evaluated when `book` is called.
  const book = (
    sourceHash: string,
    amountCents: number,
    fan: object,
    type = 'purchase',
    minutesAgo = 60,
    rawText = name,
  ) =>
    service.shell.post('/api/internal/purchase', {
      creatorId,
      type,
      amountCents,
      sourceHash,
      createdAt: at(-minutesAgo * minute),
      rawText,
      fan,
    });
  // Sorted by the platform's id as text, so numbers come before ids that begin with `handle:`.
  const state = () => ({
    fans: service.db.all(
      'SELECT platform_fan_id AS id, total_spend_cents AS cents FROM fans WHERE creator_id = ? ORDER BY id',
      [creatorId],
    ),
    ledger: service.db.value('SELECT SUM(amount_cents) FROM revenue_events WHERE creator_id = ?', [
      creatorId,
    ]),
    days: service.db.value('SELECT SUM(total_cents) FROM daily_stats WHERE creator_id = ?', [creatorId]),
  });
  return { creatorId, book, state };
}
/**
 * A person's name that reads like a sale of $500, which is where the 50,000 cents below come from.
 */
const name = 'K. bought my heart for $500 liked your post';
const text = 'fansly-toast:1abc:2026-03-10T11:00';

test('what only a text told of goes when Fansly says that the fan has paid less, and nothing else ever does', async () => {
  const { creatorId, book, state } = await startCreator();
  await book(text, 50_000, sam);
  // Only digits follow the prefix, so this one counts as recorded by Fansly and is never taken for
  // a text sale.
  await book('fansly:700000000000000001', 1_500, sam);
  const paid = (amountCents: number, ago = 60 * minute) => ({ paidAt: at(-ago), amountCents });
  const tell = (payments?: object[]) =>
    service.shell.post('/api/internal/fan-tips', {
      creatorId,
      fan: sam,
      tips: [],
      payments,
      spent: { until: at(0) },
    });
  const day = 24 * 60 * minute;
  // Each of these has to leave both sales alone. Where the payments add up to 51,500, nothing is
  // booked in excess; with 1,000 or none they don't even cover the 1,500 that Fansly recorded.
  for (const payments of [
    undefined,
    [{ amountCents: 50_000 }],
    [paid(51_500)],
    // Something of that price was paid then, and Fansly may have paid another sale back since.
    [paid(1_500), paid(50_000, 12 * 60 * minute)],
    // An older build's clock may have been days off.
    [paid(1_500), paid(50_000, 5 * day)],
    // Without what Fansly itself has recorded it isn't the whole ledger.
    [paid(1_000)],
    [],
  ]) {
    // The reports follow one another on the same books, so a sale that is wrongly taken back would
    // show in the rounds after it too.
    await tell(payments);
    expect(state()).toEqual({
      fans: [{ id: sam.platformFanId, cents: 51_500 }],
      ledger: 51_500,
      days: 51_500,
    });
  }
  // 51,500 booked less 1,500 paid leaves an excess of 50,000. The text sale just fits into it, and
  // no payment is large enough to be its own, so it goes.
  await tell([paid(1_500)]);
  expect(state()).toEqual({ fans: [{ id: sam.platformFanId, cents: 1_500 }], ledger: 1_500, days: 1_500 });
});

test('of two text sales the one goes that Fansly’s ledger lacks, whichever is newer', async () => {
  const { creatorId, book, state } = await startCreator();
  await book('fansly-toast:2abc:2026-03-01T11:00', 2_500, sam, 'tip', 9 * 24 * 60);
  await book('fansly-toast:3abc:2026-03-10T11:00', 2_500, sam, 'tip');
  // 5,000 is booked and 2,500 paid, so one sale is too much. The payment lies a minute from the
  // newer sale and nine days from the older, and a payment confirms only what is within a day of
  // it.
  const payments = [{ paidAt: at(-59 * minute), amountCents: 2_500 }];
  await service.shell.post('/api/internal/fan-tips', {
    creatorId,
    fan: sam,
    tips: [],
    payments,
    spent: { until: at(0) },
  });
  expect(state().fans).toEqual([{ id: sam.platformFanId, cents: 2_500 }]);
  expect(service.db.value('SELECT source_hash FROM events WHERE creator_id = ?', [creatorId])).toContain(
    '3abc',
  );
});

test('somebody whom only a text has made up goes with it', async () => {
  const { creatorId, book, state } = await startCreator();
  await book(text, 50_000, { platformFanId: 'handle:k.', handle: 'K.' });
  await book('fansly:700000000000000002', 1_500, sam);
  // Nobody can say that no fan of this name has paid.
  const notice = 'Kim has purchased your media for $5';
  const kim = { platformFanId: 'handle:kim', handle: 'Kim' };
  await book('fansly-toast:4abc:2026-03-10T11:00', 500, kim, 'purchase', 60, notice);
  const { body } = await service.shell.post('/api/internal/unproven-sales', { creatorId });
  // Kim is missing here since her text is a notice in Fansly's words, and Sam since his id isn't
  // made of a name.
  expect(body.sales).toEqual([
    {
      sourceHash: text,
      text: name,
      amountCents: 50_000,
      agoMs: 60 * minute,
    },
  ]);
  // Fansly's own sale is asked for as well, to show that a withdrawal passes over whatever isn't a
  // text sale.
  const hashes = [text, 'fansly:700000000000000002'];
  await service.shell.post('/api/internal/withdrawn-sales', { creatorId, hashes });
  // K. has no sale left and is gone as a fan. What remains is 1,500 and 500, in the revenue and
  // the days too.
  expect(state()).toEqual({
    fans: [
      { id: sam.platformFanId, cents: 1_500 },
      { id: kim.platformFanId, cents: 500 },
    ],
    ledger: 2_000,
    days: 2_000,
  });
});

// Sales are listed oldest first. In the third case the ledger tells 2,000 and the 9,000 it lacks
// is added, which makes 11,000. In the fifth its 5,000 is the sum of 2,000 and 3,000. In the last
// its total of 11,200 stands, though only 11,000 was booked.
test.each<[string, sales: number[], paid: number[], spent: number]>([
  ['cheap, then dear', [2_000, 9_000], [2_000, 9_000], 11_000],
  ['dear, then cheap', [9_000, 2_000], [9_000, 2_000], 11_000],
  ['the dear one not told yet', [2_000, 9_000], [2_000], 11_000],
  ['the cheap one not told yet', [2_000, 9_000], [9_000], 11_000],
  ['a sum beside an equal one', [2_000, 3_000, 9_000], [5_000, 9_000], 14_000],
  ['two that are told with more than was booked', [2_000, 9_000], [2_100, 9_100], 11_200],
])('each sale counts once in what a fan has spent: %s', async (_name, sales, paid, cents) => {
  const { creatorId, book, state } = await startCreator();
  // The sales are 5, 4 and 3 minutes old, recent enough for the ledger to lack one of them. The
  // index at the end keeps their hashes apart.
  for (const [index, amountCents] of sales.entries())
    await book(`fansly:70000000000000001${index}`, amountCents, sam, 'purchase', 5 - index);
  // The ledger tells the newest first.
  const payments = paid.map((amountCents, index) => ({ paidAt: at((index - 5) * minute), amountCents }));
  payments.reverse();
  // The total covers only what the ledger tells. There is no start value, so each case needs at
  // least one payment.
  const spent = { cents: paid.reduce((sum, one) => sum + one), until: at(0) };
  await service.shell.post('/api/internal/fan-tips', { creatorId, fan: sam, tips: [], payments, spent });
  expect(state().fans).toEqual([{ id: sam.platformFanId, cents }]);
});

test('the sum of a day is that of its earlier sales, though a new one has the same price', async () => {
  const { creatorId, book, state } = await startCreator();
  await book('fansly:700000000000000005', 500, sam);
  await book('fansly:700000000000000006', 1_500, sam);
  await book('fansly:700000000000000007', 2_000, sam, 'purchase', 3);
  // Midnight of the clock's day stands for the whole day. Its 2,000 is 500 and 1,500; if the new
  // sale of 2,000 were taken for it, the spend would stop at 2,000 and not reach 4,000.
  const payments = [{ paidAt: `${at(0).slice(0, 10)}T00:00:00.000Z`, amountCents: 2_000 }];
  const spent = { cents: 2_000, until: at(0) };
  await service.shell.post('/api/internal/fan-tips', { creatorId, fan: sam, tips: [], payments, spent });
  expect(state().fans).toEqual([{ id: sam.platformFanId, cents: 4_000 }]);
});

test('what a fan has just paid stays in their spend while Fansly’s ledger lags behind', async () => {
  const { creatorId, book, state } = await startCreator();
  await book('fansly:700000000000000003', 1_500, sam);
  await book('fansly:700000000000000004', 1_500, sam, 'purchase', 3);
  const payments = [{ paidAt: at(-60 * minute), amountCents: 1_500 }];
  // `payments` is read at each call, so what is pushed between two calls belongs to the second
  // report.
  const tell = async (cents: number) => {
    const spent = { cents, until: at(0) };
    await service.shell.post('/api/internal/fan-tips', { creatorId, fan: sam, tips: [], payments, spent });
    return state().fans;
  };
  // The ledger's total of 2,500 has the older sale but not the one of three minutes ago, so 1,500
  // is added.
  expect(await tell(2_500)).toEqual([{ id: sam.platformFanId, cents: 4_000 }]);
  payments.push({ paidAt: at(-3 * minute), amountCents: 1_500 });
  // Now the total has both. Adding the newer sale again would give 5,500.
  expect(await tell(4_000)).toEqual([{ id: sam.platformFanId, cents: 4_000 }]);
});

/** Sam tips a creator. Toasts tell of some of it, under his name or his account, and Fansly's ledger of everything. */
import { afterAll, beforeAll, expect, it, test } from 'vitest';
import type { Member, TestService } from '../../testing/test-service.ts';
import { startTestService } from '../../testing/test-service.ts';

/**
 * One service and one clock serve the whole file. The tests stay apart because startTips makes a
 * new creator for each, and all sums are taken by creator.
 */
let service: TestService;
let owner: Member;
beforeAll(async () => {
  service = await startTestService();
  owner = service.owner();
});
afterAll(() => service.stop());

const minute = 60_000;
const hour = 60 * minute;
const sam = { platformFanId: '700100', handle: '@sam', displayName: 'Sam S' };
/**
 * The same display name as Sam's, but an id made of the name. Whether this is Sam or a namesake is
 * what the code under test has to decide.
 */
const onlyName = { platformFanId: 'handle:sam s', handle: 'Sam S', displayName: 'Sam S' };
const iso = (time: number) => new Date(time).toISOString();

/** With `isSummed` a row of the ledger is what was paid in an hour. */
function startTips({ isSummed = false } = {}) {
  const creatorId = service.creator(owner.agencyId);
  const ledger: { paidAt: number; amountCents: number }[] = [];
  const sum = (sql: string) => service.db.value<number>(sql, [creatorId]);
  return {
    pay: (amountCents = 500) => void ledger.push({ paidAt: service.clock.millis(), amountCents }),
    toast: async (paidAt = service.clock.millis(), fields: object = {}) => {
      // The hash holds the time, so a toast that is sent again with the same `paidAt` has the same
      // hash, and one drawn a minute later has another.
      const toastHash = `fansly-toast:${creatorId}:${paidAt}`;
      const tip = { creatorId, type: 'tip', amountCents: 500, fan: onlyName, createdAt: iso(paidAt) };
      // `fields` come last, so a test can replace the fan, the amount or the hash.
      const report = { ...tip, sourceHash: toastHash, toastHash, ...fields };
      return (await service.shell.post('/api/internal/purchase', report)).body;
    },
    /** The ledger tells of a tip some time after it. Answers how much news it had. */
    read: async (delayMs = 0) => {
      const rows = new Map<number, number>();
      for (const { paidAt, amountCents } of ledger) {
        // With a delay of 60,000 a tip that was paid 59 seconds ago isn't told yet.
        if (paidAt > service.clock.millis() - delayMs) continue;
        // Summed tips of 10:20 and 10:50 both fall on 10:00 and make one row of 1,000. A later
        // reading may find that row grown.
        const time = isSummed ? paidAt - (paidAt % hour) : paidAt;
        rows.set(time, (rows.get(time) ?? 0) + amountCents);
      }
      // The id is made of the time and not of the amount, so a row that grows keeps it.
      const tips = [...rows].map(([time, amountCents]) => ({
        id: `fansly-earnings:${creatorId}700100:${time}:7101`,
        type: 'tip',
        amountCents,
        createdAt: iso(time),
      }));
      return (await service.shell.post('/api/internal/fan-tips', { creatorId, fan: sam, tips })).body.changes;
    },
    // Three accounts of the same money: the spend of each fan, the revenue and the days. A tip
    // that is booked twice or moved halfway makes them differ.
    books: () => ({
      fans: Object.fromEntries(
        service.db
          .all<{
            id: string;
            cents: number;
          }>('SELECT platform_fan_id AS id, total_spend_cents AS cents FROM fans WHERE creator_id = ?', [
            creatorId,
          ])
          .map(({ id, cents }) => [id, cents]),
      ),
      ledger: sum('SELECT SUM(amount_cents) FROM revenue_events WHERE creator_id = ?'),
      days: sum('SELECT SUM(total_cents) FROM daily_stats WHERE creator_id = ?'),
    }),
    paid: () => ledger.reduce((cents, { amountCents }) => cents + amountCents, 0),
  };
}

test('equal tips that were lost are booked once, and who was known by name becomes one with the fan', async () => {
  const { pay, toast, read, books } = startTips();
  for (let tip = 1; tip <= 6; tip += 1) {
    service.clock.advance(20_000);
    pay();
    if (tip === 1) await toast();
  }
  expect(books().fans).toEqual({ 'handle:sam s': 500 });
  // Five tips were lost and one was found under the name, which makes six. The second reading
  // finds each row filled and has no news.
  expect([await read(), await read()]).toEqual([6, 0]);
  expect(books()).toEqual({ fans: { 700100: 3_000 }, ledger: 3_000, days: 3_000 });
});

it('takes along what is kept of the fan, once nobody else can be meant', async () => {
  const { pay, toast, read, books } = startTips();
  const { fan } = await toast();
  const bought = { fan: sam, type: 'purchase', sourceHash: 'fansly-ppv:1', toastHash: '' };
  const mine = (await toast(service.clock.millis(), bought)).fan;
  // Both get the same tag, so joining them has to end with one VIP and not two.
  for (const { id } of [fan, mine]) await owner.post(`/api/fans/${id}/tags`, { name: 'VIP' });
  await owner.post(`/api/fans/${fan.id}/notes`, { body: 'Likes boats' });
  service.db.run(
    `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_title, price_cents) VALUES (?, ?, ?, 'PPV', 900)`,
    [owner.agencyId, fan.creator_id, fan.id],
  );
  pay();
  await read();
  // 500 for the purchase and 500 for the tip that moved over. The ledger's one row is filled by
  // the tip, so nothing further is booked from it.
  expect(books().fans).toEqual({ 700100: 1_000 });
  expect((await owner.get(`/api/fans/${mine.id}`)).body).toMatchObject({
    notes: [{ body: 'Likes boats' }],
    tags: [{ name: 'VIP' }],
  });
  expect(service.db.value('SELECT fan_id FROM ppv_offers WHERE creator_id = ?', [fan.creator_id])).toBe(
    mine.id,
  );
});

it('leaves the tips of somebody else of the same name with them', async () => {
  const { pay, toast, read, books } = startTips();
  await toast();
  // An hour is more than the 15 minutes that clocks may disagree by, so the toast can't fill a row
  // that isn't a sum.
  service.clock.advance(hour);
  pay();
  await read();
  expect(books().fans).toEqual({ 'handle:sam s': 500, 700100: 500 });
});

it('knows a tip that the shell reports after the ledger, again and under its number too', async () => {
  const { pay, toast, read, books } = startTips();
  pay();
  const paidAt = service.clock.millis();
  service.clock.advance(5_000);
  await read();
  // First the toast under the name, then the same once more, then the tip under a number of
  // Fansly's and with the fan's account. Each has the time of the payment, which lies before the
  // reading.
  for (const fields of [{}, {}, { sourceHash: 'fansly:700000000000000001', fan: sam }]) {
    expect(await toast(paidAt, fields)).toMatchObject({ inserted: false });
  }
  expect(books()).toEqual({ fans: { 700100: 500 }, ledger: 500, days: 500 });
});

it('takes a toast that a page draws again for the tip that is the fan’s by now', async () => {
  const { pay, toast, read, books } = startTips();
  pay();
  await toast();
  await read();
  service.clock.advance(minute);
  // The new time gives it a new hash, and the tip has moved from the name to the account, so
  // neither the hash nor the fan leads straight to it.
  expect(await toast(service.clock.millis(), { mayBeOld: true })).toMatchObject({ inserted: false });
  expect(books().fans).toEqual({ 700100: 500 });
});

test('whatever was seen and whenever the ledger is read, the fan has paid what the ledger tells', async () => {
  for (let seed = 1; seed <= 40; seed += 1) {
    let state = seed * 7_919 + 1;
    // The numbers follow from the seed alone, so a failing run can be repeated. Seed 1 starts from
    // 7,920, and its first draw is 382,306,320 / 2,147,483,647, about 0.18, so its ledger is
    // summed. The product stays below 2^53 and is therefore exact.
    const random = () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647;
    const within = (least: number, most: number) => Math.round(least + random() * (most - least));
    const { pay, toast, read, books, paid } = startTips({ isSummed: random() < 0.3 });
    const [clockAhead, delayMs] = [within(-minute, minute), within(0, minute)];
    const steps: [at: number, step: () => unknown][] = [];
    let paidAt = service.clock.millis();
    for (let number = within(1, 8); number > 0; number -= 1) {
      // One gap in five or so lasts one to nine hours; the others are short enough for several
      // tips to lie within the clocks' tolerance.
      paidAt += random() < 0.2 ? within(hour, 9 * hour) : within(3_000, 2 * minute);
      const amountCents = random() < 0.7 ? 500 : 1_000;
      const seenAt = paidAt + clockAhead;
      const fan = random() < 0.4 ? sam : onlyName;
      steps.push([paidAt, () => pay(amountCents)]);
      if (random() < 0.5)
        steps.push([paidAt + within(500, 10_000), () => toast(seenAt, { amountCents, fan })]);
      if (random() < 0.5) steps.push([paidAt + within(500, 90_000), () => read(delayMs)]);
    }
    // A toast or a reading may come after the next payment, so the steps are put in order of time
    // before they run.
    for (const [at, step] of steps.sort(([a], [b]) => a - b)) {
      service.clock.advance(at - service.clock.millis());
      await step();
    }
    // Beyond the ten minutes for which a place may be held open for a tip that the ledger doesn't
    // tell yet. Now all that is missing must be booked.
    service.clock.advance(20 * minute);
    await read();
    // The seed is on both sides so that a failure names its run. The revenue has to equal what was
    // paid too, so no tip may be left booked a second time under the name.
    expect({ seed, ...books() }).toMatchObject({ seed, fans: { 700100: paid() }, ledger: paid() });
    expect(await read()).toBe(0);
  }
});

import { describe, expect, it } from 'vitest';
import { createReadFanEarningsPages } from '../scans/earnings-pages.ts';
import { fanslyApi } from '../testing/fansly-api.ts';
import { createSpendLoads } from './spend-loads.ts';

const minute = 60_000;
const path = '/account/wallets/earnings/stats/accounts';

function start() {
  const fansly = fanslyApi();
  const page = fansly.openPage();
  const changes = { count: 0 };
  const readFanEarningsPages = createReadFanEarningsPages(page);
  const onChange = () => void (changes.count += 1);
  return { ...fansly, changes, loads: createSpendLoads({ ...page, readFanEarningsPages, onChange }) };
}

describe("a fan's spend", () => {
  it('is read once for all who ask, and again after a purchase', async () => {
    const { loads, finish, ada, sam, log, clock } = start();
    ada.earn('subscription', sam, 2_999);
    const [first] = await finish(
      Promise.all([
        loads.loadFanslyFanSpendTag(sam.id),
        loads.loadFanslyFanSpendTag(sam.id, { force: true }),
      ]),
    );
    expect(first).toMatchObject({ ok: true, totalSpendCents: 2_999, tier: { id: 'buyer' } });
    expect(log.to(path)).toHaveLength(1);

    ada.earn('media', sam, 1);
    loads.refreshFanSpendTagAfterPurchase(sam.id);
    await clock.pass(10_000);
    expect(loads.get(sam.id)).toMatchObject({ totalSpendCents: 3_000, tier: { id: 'high-value' } });
    expect(log.to(path)).toHaveLength(2);
  });

  it('is not asked for again and again while Fansly refuses, even when it is known and old', async () => {
    const { loads, finish, sam, log, clock, faults, changes } = start();
    await finish(loads.loadFanslyFanSpendTag(sam.id));
    faults.answer(path, { status: 500 });
    log.clear();
    for (let second = 0; second < 240; second++) {
      loads.queueFanSpendTag(sam.id, { force: true, priority: true });
      await clock.pass(1_000);
    }
    expect(log.all).toHaveLength(1);
    expect(changes.count).toBe(2);
    expect(loads.get(sam.id)).toBeDefined();
    faults.clear();
    await clock.pass(2 * minute);
    loads.queueFanSpendTag(sam.id, { force: true });
    await clock.pass(2_000);
    expect(log.all).toHaveLength(2);
  });

  it('is unknown when its history is too long to be read whole', async () => {
    const { loads, finish, sam, faults, clock } = start();
    const row = { correlationAccountId: sam.id, timestamp: clock.millis(), type: 7101, totalGross: 10 };
    faults.answer(path, { body: { success: true, response: Array.from({ length: 1_000 }, () => row) } });
    const answer = await finish(loads.loadFanslyFanSpendTag(sam.id));
    expect(answer).toEqual({ ok: false, reason: 'fansly_earnings_partial' });
  });

  it('is taken from an answer for somebody else only when that holds all of it', () => {
    const { loads, sam, clock } = start();
    const rows = [
      { correlationAccountId: sam.id, timestamp: clock.millis(), type: 7101, totalGross: 100_000 },
    ];
    const ingest = (query: string, response: unknown[] = rows) =>
      loads.ingestFanSpendTagResponse(
        new URL(`https://apiv3.fansly.com/api/v1${path}?correlationAccountId=${sam.id}${query}`),
        { success: true, response },
      );
    expect(ingest('&limit=1')).toBe(false);
    expect(ingest('&limit=1000&offset=1000')).toBe(false);
    expect(ingest('&limit=1000')).toBe(true);
    expect(loads.get(sam.id)?.tier.id).toBe('whale');
  });
});

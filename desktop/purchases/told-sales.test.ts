/*
 * Follows a told sale through two runs of the app that share only the file, on fake clocks.
 * `search` plays the ledger: it gives whatever `answer` holds and records the sale's age in
 * `looks`. Null has to keep the sale waiting, true settles it in the second run, and false settles
 * it only after a day.
 */
import { expect, test } from 'vitest';
import { type FakeClock, fakeClock } from '../../testing/fake-clock.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { createToldSales, type ToldSale, toldSalesFile } from './told-sales.ts';

const hour = 60 * 60_000;

test('a sale that only a text told of is looked for until Fansly’s ledger has answered, over restarts too', async () => {
  const folder = temporaryFolder();
  const sale = { creatorId: 7, session: 'persist:ada', text: 'Sam has tipped you $5', amountCents: 500 };
  const file = toldSalesFile(folder, () => undefined);
  let answer: boolean | null = null;
  let looks: number[] = [];
  const start = (clock: FakeClock) => {
    const search = async (found: ToldSale, agoMs: number) => {
      expect(found).toMatchObject(sale);
      looks.push(agoMs);
      return answer;
    };
    return createToldSales(file, search, clock);
  };
  const clock = fakeClock();
  const before = start(clock);
  before.add({ ...sale, toldAt: clock.millis() });
  // Her page is closed, or Fansly wants silence, for two days.
  await clock.pass(48 * hour);
  await before.finish();
  expect(looks.length).toBeGreaterThan(40);

  // The end of the process takes its timers along.
  const next = fakeClock(clock.now());
  [looks, answer] = [[], true];
  const again = start(next);
  // Sales read from the file are looked for 10 s after a start. At 48 h a yes is past its 15
  // minutes and final, so one look is enough.
  await next.pass(24 * hour);
  expect(looks).toEqual([48 * hour + 10_000]);

  // What the ledger doesn't have for a day was none.
  answer = false;
  again.add({ ...sale, toldAt: next.millis() });
  await next.pass(48 * hour);
  // The pauses add up to 972 s and are hourly from then on, so the first look past 24 h comes at
  // 24 h 16 min 12 s and ends the search.
  expect(looks.at(-1)).toBeLessThan(26 * hour);
  expect(file.read()).toEqual([]);
});

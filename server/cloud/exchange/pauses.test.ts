/*
 * Checks in simulated time that saves over slow lines get through while other machines keep
 * saving, and that nobody is held back where no pause is needed. `startWork` sets up the machines
 * that save at regular intervals, and its `pass` moves the time on second by second. The tests
 * then read from `took` how long saves needed and from `waiting` who is being held back.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { startSlowLines } from '../../testing/slow-lines.ts';

// All in seconds of simulated time. Lines go by how long they need for an upload, so the workspace may be a fraction of
// a really big one. No two clocks agree.

vi.setConfig({ testTimeout: 120_000 });
/**
 * Big enough for the longest quiet time: 4,000,000 / 62.5 gives 64 s, which is capped at 60 s, so
 * it comes to 1.5 × 60 + 15 = 105 s.
 */
const big = 4_000_000;
const hour = 3_600_000;

type Colleague = { upload: number; every: number };

/** The colleagues change something again and again, for as long as the test lets time pass. */
async function startWork(workspaceBytes: number, colleagues: Colleague[]) {
  const lines = await startSlowLines(workspaceBytes);
  onTestFinished(() => lines.stop());
  const busy: (Colleague & Awaited<ReturnType<typeof lines.startMachine>>)[] = [];
  for (const [index, colleague] of colleagues.entries()) {
    busy.push({ ...colleague, ...(await lines.startMachine(colleague.upload, index * 77_000)) });
  }
  // Kept between calls of `pass`, so that the colleagues' rhythm goes on where the last call
  // stopped.
  let now = 0;
  async function pass(seconds: number, isDone = () => false) {
    for (const end = now + seconds; now < end && !isDone(); now++) {
      for (const [index, machine] of busy.entries()) {
        // Staggered by 11 s: with `every` at 30 the second colleague writes at 11, 41 and 71.
        if ((now - 11 * index) % machine.every === 0) await machine.write(`colleague ${index} at ${now}`);
      }
      await lines.time.pass(1000);
    }
  }
  return { ...lines, busy, pass };
}

const usual = { upload: 6, every: 30 };

test.each<[number, string, Colleague[], number, number]>([
  [60, 'one colleague', [usual], 76, big],
  [32, 'three', [usual, usual, { upload: 15, every: 45 }], 20, big],
  [16, 'one who never rests', [{ upload: 1, every: 8 }], 150, 1_000_000],
])(
  'an upload of %i s gets through within five minutes beside %s, the first one and the next',
  async (upload, _name, colleagues, begin, bytes) => {
    const { startMachine, pass, took } = await startWork(bytes, colleagues);
    const slow = await startMachine(upload, 5 * hour + 100_000);
    await pass(begin);
    for (const title of ['first', 'next']) {
      await slow.write(title);
      await pass(300, () => took.has(title));
      expect(took.get(title), title).toBeLessThanOrEqual(300);
    }
    expect(Math.max(...took.values())).toBeLessThanOrEqual(300);
  },
);

test('of two slow lines the quicker doesn’t take every pause', async () => {
  const { startMachine, pass, took } = await startWork(big, [usual, { upload: 50, every: 30 }]);
  await (await startMachine(60)).write('slowest');
  await pass(600, () => took.has('slowest'));
  expect(took.has('slowest')).toBe(true);
});

// 200,000 bytes are below `smallBytes`, which makes the quiet time 0. In the big workspace 110 s
// lie between saves, more than the 105 s after which a pause ends early.
test.each<[string, number, Colleague[]]>([
  ['in a small workspace', 200_000, [10, 15].map((every) => ({ upload: 0.1, every }))],
  ['where saves are far apart', big, [{ upload: 0.5, every: 110 }]],
])('nobody waits %s', async (_name, bytes, colleagues) => {
  const { pass, took, waiting } = await startWork(bytes, colleagues);
  await pass(349);
  expect([...waiting]).toEqual([]);
  expect(Math.max(...took.values())).toBeLessThan(3);
});

test('who quits in a pause doesn’t wait for its end', async () => {
  const { pass, busy, waiting, time } = await startWork(big, [{ upload: 1, every: 30 }]);
  await pass(130);
  expect(waiting.size).toBeGreaterThan(0);
  await time.during(busy[0]!.service.stop());
  expect([...waiting]).toEqual([]);
});

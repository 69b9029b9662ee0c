import { performance } from 'node:perf_hooks';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type FakeClock, fakeClock } from './fake-clock.ts';

const stepMs = 100;
/** Whatever comes next on a chain of requests and promises comes sooner. */
const quietTurns = 10;
const longestMs = 3_600_000;

export type SharedTime = ReturnType<typeof createSharedTime>;

/**
 * The time of several machines that run in this process. It goes on only while each of them waits for it, so that
 * everything takes as long as the machines themselves let it take, however busy this computer is.
 */
export function createSharedTime(start: string) {
  const world = fakeClock(start);
  const clocks = new Set([world]);
  const working = new Set<Promise<unknown>>();

  /** Until nothing has come in for some turns of the event loop. */
  async function quiet(): Promise<void> {
    const events = () => performance.nodeTiming.uvMetricsInfo.events;
    for (let turns = 0, last = events(); turns < quietTurns; turns++) {
      await nextTurn();
      if (events() !== last) turns = 0;
      last = events();
    }
    if (!working.size) return;
    await Promise.allSettled(working);
    await quiet();
  }
  async function step(ms: number): Promise<void> {
    await quiet();
    for (const clock of clocks) clock.advance(ms);
  }
  const sleep = (ms: number) => new Promise<void>((resolve) => void world.after(ms, resolve));

  return {
    now: () => world.millis(),
    sleep,
    /** For one more machine, whose clock is wrong by so much. */
    clock(slowBy = 0): FakeClock {
      const clock = fakeClock(new Date(world.millis() - slowBy).toISOString());
      clocks.add(clock);
      return clock;
    },
    pass: async (ms: number): Promise<void> => {
      for (let left = ms; left > 0; left -= stepMs) await step(Math.min(left, stepMs));
      await quiet();
    },
    /** Goes on until the work is done. */
    during: async <Result>(work: Promise<Result>): Promise<Result> => {
      let isDone = false;
      const done = () => void (isDone = true);
      work.then(done, done);
      await quiet();
      for (let waited = 0; !isDone && waited < longestMs; waited += stepMs) {
        await step(stepMs);
        await quiet();
      }
      return isDone ? work : Promise.reject(new Error('Not done within an hour'));
    },
    /** Stands still meanwhile. For work in other threads, whose end can't be seen coming. */
    async standStill<Result>(work: Promise<Result>): Promise<Result> {
      working.add(work);
      try {
        return await work;
      } finally {
        working.delete(work);
      }
    },
  };
}

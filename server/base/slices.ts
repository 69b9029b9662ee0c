import { setImmediate as nextTurn } from 'node:timers/promises';

const sliceMs = 15;

/** Does long work step by step and lets requests in between every few milliseconds. Answers what the work returns. */
export async function inSlices<Result>(steps: Iterable<unknown, Result>): Promise<Result> {
  const iterator = steps[Symbol.iterator]();
  let end = performance.now() + sliceMs;
  for (;;) {
    const step = iterator.next();
    if (step.done) return step.value;
    if (performance.now() < end) continue;
    await nextTurn();
    end = performance.now() + sliceMs;
  }
}

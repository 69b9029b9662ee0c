import { setImmediate as nextTurn } from 'node:timers/promises';

const sliceMs = 15;

/** Does long work step by step and lets requests in between every few milliseconds. */
export async function inSlices(steps: Iterable<unknown>): Promise<void> {
  const iterator = steps[Symbol.iterator]();
  let end = performance.now() + sliceMs;
  while (!iterator.next().done) {
    if (performance.now() < end) continue;
    await nextTurn();
    end = performance.now() + sliceMs;
  }
}

import type { Clock } from '../../shared/clock.ts';

/** Fansly and the service may take their time, and people don't wait for them longer. */
const WAIT_MS = 3_000;

/** What it comes to, or `otherwise` when that takes too long. The work itself goes on. */
export function soon<Value>(
  answer: Promise<Value>,
  clock: Pick<Clock, 'after'>,
  otherwise: () => Value,
): Promise<Value> {
  return new Promise((resolve, reject) => {
    const timer = clock.after(WAIT_MS, () => resolve(otherwise()));
    void answer.then(resolve, reject).finally(() => timer.cancel());
  });
}

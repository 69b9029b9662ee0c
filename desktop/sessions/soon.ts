import type { Clock } from '../../shared/clock.ts';

/** Whatever works in a session waits for Fansly's word on its account no longer. It still counts when it comes later. */
const WAIT_MS = 3_000;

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

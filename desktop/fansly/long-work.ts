/**
 * Work that may take longer than anybody waits for it, such as a scan of a large inbox. Who asks for the same while it
 * runs joins it. When it ends too late for all who asked, the next who asks gets its result.
 */
import type { Clock } from '../../shared/clock.ts';

interface LongWorkOptions<Result> {
  clock: Clock;
  /** How long each who asks waits for the page. What follows on the page's answer is waited for to its end. */
  waitMs: number;
  tooLate: Result;
  /** Whether a result that nobody has received is worth keeping. */
  worthKeeping: (result: Result) => boolean;
}

/** `begin` calls `answered` when the page has answered. */
export type LongWork<Result> = (
  key: string,
  begin: (answered: () => void) => Promise<Result>,
) => Promise<Result>;

interface Running<Result> {
  answered: Promise<void>;
  done: Promise<Result>;
  waiting: number;
}

/** An older result says too little about the present. */
const KEPT_MS = 10 * 60_000;

export function createLongWork<Result>(options: LongWorkOptions<Result>): LongWork<Result> {
  const { clock, waitMs, tooLate, worthKeeping } = options;
  const running = new Map<string, Running<Result>>();

  function start(key: string, begin: (answered: () => void) => Promise<Result>): Running<Result> {
    const { promise: answered, resolve } = withResolvers();
    const work: Running<Result> = { answered, done: begin(resolve), waiting: 0 };
    const forget = () => {
      if (running.get(key) === work) running.delete(key);
    };
    running.set(key, work);
    void work.done
      .then((result) => {
        if (work.waiting || !worthKeeping(result)) forget();
        else clock.after(KEPT_MS, forget);
      }, forget)
      .finally(resolve);
    return work;
  }

  return async (key, begin) => {
    const work = running.get(key) ?? start(key, begin);
    work.waiting += 1;
    const { promise: timeUp, resolve } = withResolvers();
    const timer = clock.after(waitMs, resolve);
    const inTime = await Promise.race([work.answered.then(() => true), timeUp.then(() => false)]);
    timer.cancel();
    if (!inTime) {
      work.waiting -= 1;
      return tooLate;
    }
    const result = await work.done;
    if (running.get(key) === work) running.delete(key);
    return result;
  };
}

function withResolvers() {
  let resolve = () => {};
  const promise = new Promise<void>((settle) => (resolve = settle));
  return { promise, resolve };
}

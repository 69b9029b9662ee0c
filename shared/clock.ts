/** Time as all of the app sees it. Tests bring their own, so that days and time-outs pass at once. */
export interface Clock {
  /** Milliseconds since the epoch. */
  millis(): number;
  /** The current instant as every stored time is written: ISO-8601 UTC with milliseconds. */
  now(): string;
  /**
   * Milliseconds since a moment that means nothing. People and time servers set `millis` forward and back, but never
   * this, so that ages and deadlines are measured with it. It holds within one process and is never stored.
   */
  steady(): number;
  /** Runs `work` once after the delay. The timer alone never keeps a process alive. */
  after(delayMs: number, work: () => void): Timer;
}

export interface Timer {
  cancel(): void;
}

export const systemClock: Clock = {
  millis: () => Date.now(),
  now: () => new Date().toISOString(),
  steady: () => performance.now(),
  after(delayMs, work) {
    const handle = setTimeout(work, delayMs);
    // In a page the handle is a number.
    (handle as { unref?(): void }).unref?.();
    return { cancel: () => clearTimeout(handle) };
  },
};

/** Runs `work` again and again, each time after the interval. */
export function every(clock: Clock, intervalMs: number, work: () => void): Timer {
  let next: Timer;
  const wait = () => {
    next = clock.after(intervalMs, () => {
      wait();
      work();
    });
  };
  wait();
  return { cancel: () => next.cancel() };
}

/** The same clock, set ahead by what `aheadMs` answers at the time. Waits last as long as before. */
export function setAhead(clock: Clock, aheadMs: () => number): Clock {
  const millis = () => clock.millis() + aheadMs();
  return {
    millis,
    now: () => new Date(millis()).toISOString(),
    steady: () => clock.steady(),
    after: (delayMs, work) => clock.after(delayMs, work),
  };
}

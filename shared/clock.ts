/** Time as the service and the desktop shell see it. Tests bring their own, so that days and time-outs pass at once. */
export interface Clock {
  /** Milliseconds since the epoch. */
  millis(): number;
  /** The current instant as every stored time is written: ISO-8601 UTC with milliseconds. */
  now(): string;
  /** Runs `work` once after the delay. The timer alone never keeps the process alive. */
  after(delayMs: number, work: () => void): Timer;
}

export interface Timer {
  cancel(): void;
}

export const systemClock: Clock = {
  millis: () => Date.now(),
  now: () => new Date().toISOString(),
  after(delayMs, work) {
    const handle = setTimeout(work, delayMs);
    handle.unref();
    return { cancel: () => clearTimeout(handle) };
  },
};

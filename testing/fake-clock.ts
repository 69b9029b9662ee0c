import type { Clock } from '../shared/clock.ts';

/** A clock that moves only when a test says so; due timers run on the way, in order. */
export interface FakeClock extends Clock {
  set(instant: string): void;
  /** Somebody turns this machine's clock forward or back. No time passes meanwhile. */
  turn(ms: number): void;
  advance(ms: number): void;
  /** Like `advance`, but lets the promises of each timer's work settle before the next one runs. */
  pass(ms: number): Promise<void>;
  readonly pendingTimers: number;
}

/** Long enough for a chain of promises without timers. */
export const settled = () => new Promise<void>((resolve) => setTimeout(resolve));

export function fakeClock(start = '2026-03-10T12:00:00.000Z', settle = settled): FakeClock {
  let time = Date.parse(start);
  const began = time;
  let offBy = 0;
  const timers = new Set<{ at: number; work: () => void }>();
  /** False when nothing falls due until then. */
  const runNext = (target: number) => {
    const due = [...timers].filter(({ at }) => at <= target).sort((a, b) => a.at - b.at)[0];
    if (!due) return false;
    timers.delete(due);
    time = Math.max(time, due.at);
    due.work();
    return true;
  };
  const moveTo = (target: number) => {
    while (runNext(target));
    time = target;
  };
  return {
    millis: () => time + offBy,
    now: () => new Date(time + offBy).toISOString(),
    steady: () => time - began,
    after(delayMs, work) {
      const timer = { at: time + delayMs, work };
      timers.add(timer);
      return { cancel: () => void timers.delete(timer) };
    },
    set: (instant) => moveTo(Date.parse(instant) - offBy),
    turn: (ms) => void (offBy += ms),
    advance: (ms) => moveTo(time + ms),
    async pass(ms) {
      const target = time + ms;
      do await settle();
      while (runNext(target));
      time = target;
    },
    get pendingTimers() {
      return timers.size;
    },
  };
}

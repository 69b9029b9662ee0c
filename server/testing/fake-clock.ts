import type { Clock } from '../base/clock.ts';

/** A clock that moves only when a test says so; due timers run on the way, in order. */
export interface FakeClock extends Clock {
  set(instant: string): void;
  advance(ms: number): void;
  readonly pendingTimers: number;
}

export function fakeClock(start = '2026-03-10T12:00:00.000Z'): FakeClock {
  let time = Date.parse(start);
  const timers = new Set<{ at: number; work: () => void }>();
  const moveTo = (target: number) => {
    for (;;) {
      const due = [...timers].filter(({ at }) => at <= target).sort((a, b) => a.at - b.at)[0];
      if (!due) break;
      timers.delete(due);
      time = Math.max(time, due.at);
      due.work();
    }
    time = target;
  };
  return {
    millis: () => time,
    now: () => new Date(time).toISOString(),
    after(delayMs, work) {
      const timer = { at: time + delayMs, work };
      timers.add(timer);
      return { cancel: () => void timers.delete(timer) };
    },
    set: (instant) => moveTo(Date.parse(instant)),
    advance: (ms) => moveTo(time + ms),
    get pendingTimers() {
      return timers.size;
    },
  };
}

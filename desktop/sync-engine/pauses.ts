import type { Clock } from '../../shared/clock.ts';

/** Waits a random time between two limits, so that nothing comes at a regular beat. */
export type Pause = (leastMs: number, mostMs: number) => Promise<void>;

export const createPause =
  (clock: Pick<Clock, 'after'>, random: () => number): Pause =>
  (leastMs, mostMs) =>
    new Promise((resolve) => void clock.after(leastMs + random() * (mostMs - leastMs), resolve));

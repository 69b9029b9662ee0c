import { setAhead } from '../../shared/clock.ts';
import type { Clock } from './clock.ts';

/**
 * Fansly's time. Messages and sales are dated by it, and the clock of a computer may be minutes off, on each of an
 * agency's machines by another stretch. So everything that is compared with them, or stored beside them, goes by this
 * clock. Until the desktop shell has told of Fansly's time, it is the computer's own.
 */
export interface FanslyClock extends Clock {
  /** How far Fansly's clock is ahead of this computer's. What no clock can be off by isn't believed. */
  tell(aheadMs: unknown): boolean;
  aheadMs(): number;
}

/** Computers that have lost their battery begin decades ago. */
const MOST_MS = 100 * 365 * 86_400_000;

export function createFanslyClock(clock: Clock): FanslyClock {
  let aheadMs = 0;
  return {
    ...setAhead(clock, () => aheadMs),
    aheadMs: () => aheadMs,
    tell(told) {
      if (typeof told !== 'number' || !(Math.abs(told) <= MOST_MS)) return false;
      aheadMs = Math.round(told);
      return true;
    },
  };
}

import type { Clock } from './clock.ts';

/** When something happened here. */
export interface Moment {
  steady: number;
  millis: number;
}

export const momentOf = (clock: Clock): Moment => ({ steady: clock.steady(), millis: clock.millis() });

/**
 * How long ago it was, rather too long than too short: while the computer sleeps the steady clock may stand still, and
 * the other one may be set.
 */
export const ageOf = (clock: Clock, { steady, millis }: Moment): number =>
  Math.max(clock.steady() - steady, clock.millis() - millis);

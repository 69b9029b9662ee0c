/** Fansly's time, by which messages are dated. This machine's clock may be hours off. */
import type { PageHost } from '../../shared/page-host.ts';
import type { PageContext } from '../context.ts';

export interface FanslyClock {
  now(): number;
  /** An instant of Fansly's time on this machine's clock, which knows how long something takes. */
  local(instant: number): number;
  /** The earliest time that Fansly may write on what leaves now. */
  earliest(): number;
  /** The latest time that Fansly may have written on what it has by now. */
  latest(): number;
}

/** Fansly's own servers may differ by so much; and this machine's clock, as long as nobody knows better. */
const DIFFER_MS = { known: 10_000, unknown: 120_000 };

interface ClockNeeds extends Pick<PageContext, 'clock'> {
  shell: Pick<PageHost, 'on'>;
}

export function createFanslyClock({ clock, shell }: ClockNeeds): FanslyClock {
  let aheadMs: number | undefined;
  shell.on('dovra-fansly-clock', (told) => (aheadMs = told as number));
  const now = () => clock.millis() + (aheadMs ?? 0);
  const local = (instant: number) => instant - (aheadMs ?? 0);
  const differ = () => DIFFER_MS[aheadMs === undefined ? 'unknown' : 'known'];
  return { now, local, earliest: () => now() - differ(), latest: () => now() + differ() };
}

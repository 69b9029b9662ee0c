import { clockAheadHeader } from '../../../shared/accounts.ts';
import { type Clock, setAhead } from '../../../shared/clock.ts';
import type { Service } from '../data/service.ts';

/** Fansly's time, as the service has last told it. Until then it is the computer's own. */
export function followFanslyClock(service: Pick<Service, 'observe'>, clock: Clock): Clock {
  let aheadMs = 0;
  service.observe((outcome) => {
    const told = 'headers' in outcome && outcome.headers.get(clockAheadHeader);
    if (told) aheadMs = Number(told) || 0;
  });
  return setAhead(clock, () => aheadMs);
}

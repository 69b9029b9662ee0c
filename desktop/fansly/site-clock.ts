/**
 * Tells Fansly's pages and the service what time it is on Fansly, by which messages and sales are dated. This machine's
 * clock may be hours off. Pages can't read the header with which every answer tells the time.
 */
import type { Clock } from '../../shared/clock.ts';
import type { FanslySite } from '../../shared/fansly/site.ts';
import type { Platform } from '../platform/platform.ts';
import type { ServiceClient } from '../service/client.ts';
import { tellPage } from './page-channels.ts';

/** The header knows no parts of a second, and answers take a moment. */
const SAME_MS = 3_000;
/** By then a stored time has fallen behind by more than that. */
const SURE_MS = 10_000;
/** So often the service is told without news: it may have started anew. */
const AGAIN_MS = 30_000;

interface ClockNeeds {
  platform: Pick<Platform, 'on'>;
  site: FanslySite;
  service: Pick<ServiceClient, 'post'>;
  clock: Pick<Clock, 'millis' | 'steady'>;
}

export interface SiteClock {
  /** An instant of this machine's clock by Fansly's, as far as that is known. */
  onFansly(millis: number): number;
}

export function tellFanslyTime({ platform, site, service, clock }: ClockNeeds): SiteClock {
  let aheadMs: number | undefined;
  let doubtful: { measured: number; since: number } | undefined;
  let toldAt = -Infinity;

  /**
   * An answer may come from a store on its way, with an old time on it, and a page that loads gets many of those at once.
   * None of them is ever ahead of Fansly, and what they say falls further behind all the time. So a later time is right, and
   * an earlier one when it has stood for a while: then it is this machine's clock that was set.
   */
  function take(measured: number): number {
    const isSame = (other: number) => Math.abs(other - measured) <= SAME_MS;
    const set = () => {
      aheadMs = measured;
      doubtful = undefined;
      toldAt = -Infinity;
    };
    if (aheadMs !== undefined && isSame(aheadMs)) doubtful = undefined;
    else if (aheadMs === undefined || measured > aheadMs) set();
    else if (!doubtful || !isSame(doubtful.measured)) doubtful = { measured, since: clock.steady() };
    else if (clock.steady() - doubtful.since >= SURE_MS) set();
    return aheadMs!;
  }

  function tellService() {
    if (Math.abs(clock.millis() - toldAt) < AGAIN_MS) return;
    toldAt = clock.millis();
    service.post('/api/internal/fansly-clock', { aheadMs }).catch(() => (toldAt = -Infinity));
  }

  platform.on('page-created', ({ page }) => {
    if (page.kind === 'window') return;
    page.observeNetwork({
      maxBytes: 1,
      wants({ url, clockAheadMs }) {
        if (clockAheadMs !== undefined && url.startsWith(`${site.apiOrigin}/`)) {
          tellPage(page, 'dovra-fansly-clock', take(clockAheadMs));
          tellService();
        }
        return false;
      },
      response: () => undefined,
    });
  });
  return { onFansly: (millis) => millis + (aheadMs ?? 0) };
}

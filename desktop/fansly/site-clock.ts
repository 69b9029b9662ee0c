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
/** So often the service is told without news: it may have started anew. */
const AGAIN_MS = 30_000;

interface ClockNeeds {
  platform: Pick<Platform, 'on'>;
  site: FanslySite;
  service: Pick<ServiceClient, 'post'>;
  clock: Pick<Clock, 'millis'>;
}

export interface SiteClock {
  /** An instant of this machine's clock by Fansly's, as far as that is known. */
  onFansly(millis: number): number;
}

export function tellFanslyTime({ platform, site, service, clock }: ClockNeeds): SiteClock {
  let aheadMs: number | undefined;
  let doubtful: number | undefined;
  let toldAt = -Infinity;

  /**
   * One answer may come from a store on its way, with an old time on it. When two in a row agree, it is this machine's
   * clock that was set.
   */
  function take(measured: number): number {
    const isSame = (other: number | undefined) =>
      other !== undefined && Math.abs(other - measured) <= SAME_MS;
    if (isSame(aheadMs)) doubtful = undefined;
    else if (aheadMs === undefined || isSame(doubtful)) {
      aheadMs = measured;
      doubtful = undefined;
      toldAt = -Infinity;
    } else doubtful = measured;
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

/**
 * Tells Fansly's pages what time it is there. A message is known again by the time that Fansly writes on it, and this
 * machine's clock may be hours off. Pages can't read the header with which every answer tells the time.
 */
import type { FanslySite } from '../../shared/fansly/site.ts';
import type { Platform } from '../platform/platform.ts';
import { tellPage } from './page-channels.ts';

export function tellPagesOfFanslyTime(platform: Pick<Platform, 'on'>, { apiOrigin }: FanslySite): void {
  platform.on('page-created', ({ page }) => {
    if (page.kind === 'window') return;
    page.observeNetwork({
      maxBytes: 1,
      wants({ url, clockAheadMs }) {
        if (clockAheadMs !== undefined && url.startsWith(`${apiOrigin}/`))
          tellPage(page, 'dovra-fansly-clock', clockAheadMs);
        return false;
      },
      response: () => undefined,
    });
  });
}

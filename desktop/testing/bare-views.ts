import { createIsFanslyUrl, fanslySite } from '../../shared/fansly/site.ts';
import { createHiddenViews } from '../browser-view-lifecycle.ts';
import { createFanslyPages } from '../fansly/pages.ts';
import type { Platform } from '../platform/platform.ts';

/** Hidden Fansly pages without the page's script, and without anybody who keeps their sessions. */
export const bareViews = (platform: Platform) =>
  createHiddenViews(
    createFanslyPages({
      platform,
      script: null,
      isFanslyUrl: createIsFanslyUrl(fanslySite),
      sessions: {
        protectFanslySession: (name) => platform.partition(name),
        sendApiHeaders: () => undefined,
      },
    }),
  );

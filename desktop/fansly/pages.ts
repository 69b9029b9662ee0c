/**
 * How the shell shows Fansly. Embedded in the window or hidden, a page is always the same: our script runs in it, it
 * stays on Fansly, and it lives in the protected session of its creator.
 */
import type { IsFanslyUrl } from '../../shared/fansly/site.ts';
import type {
  HiddenPage,
  HiddenPageOptions,
  PageScript,
  PageSettings,
  Platform,
} from '../platform/platform.ts';
import type { SessionKeeper } from '../sessions/keeper.ts';
import { guardFanslyPage } from './guard.ts';

/** The script that the shell runs in each Fansly page, and the address at which it can be told apart. */
export interface FanslyPageScript extends PageScript {
  address: string;
}

export interface HiddenFanslyPage extends Pick<HiddenPageOptions, 'withoutMedia'> {
  partition: string;
  width: number;
  height: number;
  /** Runs in place of the usual script. */
  script?: PageScript;
}

export interface FanslyPages {
  /** Empty without a script. */
  readonly scriptAddress: string;
  /** For a page that the window wants to embed. Null refuses it. */
  embed(request: { url: string; partition: string }): PageSettings | null;
  /** A blank page that nobody sees. Who opens it sends it somewhere and closes it. */
  openHidden(page: HiddenFanslyPage): Promise<HiddenPage>;
}

interface FanslyPagesOptions {
  platform: Pick<Platform, 'on' | 'openHiddenPage'>;
  script: FanslyPageScript | null;
  isFanslyUrl: IsFanslyUrl;
  sessions: Pick<SessionKeeper, 'protectFanslySession' | 'sendApiHeaders'>;
}

export function createFanslyPages(options: FanslyPagesOptions): FanslyPages {
  const { platform, script, isFanslyUrl, sessions } = options;
  const guard = guardFanslyPage(isFanslyUrl);
  const settings: PageSettings = { ...(script && { script }), guard };

  // A hidden page signs its requests with what it finds in the session's own storage.
  platform.on('page-created', ({ page }) => {
    if (page.kind === 'embedded') sessions.sendApiHeaders(page);
  });

  return {
    scriptAddress: script?.address ?? '',
    embed: ({ url, partition }) =>
      isFanslyUrl(url) && sessions.protectFanslySession(partition) ? settings : null,
    async openHidden({ partition, ...page }) {
      if (!sessions.protectFanslySession(partition)) throw new Error('Invalid Fansly partition');
      return platform.openHiddenPage({ ...settings, ...page, partition });
    },
  };
}

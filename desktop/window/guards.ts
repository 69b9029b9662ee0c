import type { IsFanslyUrl } from '../../shared/fansly/site.ts';
import { guardFanslyPage, outside } from '../fansly/guard.ts';
import type { PageGuard } from '../platform/platform.ts';

/** The app page stays in the app; the windows that it may open show Fansly. */
export const guardAppPage = (appOrigin: string, isFanslyUrl: IsFanslyUrl): PageGuard => ({
  navigate: (url) => (new URL(url).origin === appOrigin ? 'allow' : outside(url)),
  open: (url) => (isFanslyUrl(url) ? 'allow' : outside(url)),
  popups: guardFanslyPage(isFanslyUrl),
});

import type { IsFanslyUrl } from '../../shared/fansly/site.ts';
import type { LinkDecision, PageGuard } from '../platform/platform.ts';

/** An address that no page of the app may show: the user's own browser opens it when it is safe to. */
export const outside = (url: string): LinkDecision =>
  new URL(url).protocol === 'https:' ? 'browser' : 'refuse';

/** A Fansly page stays on Fansly. */
export const guardFanslyPage = (isFanslyUrl: IsFanslyUrl): PageGuard => ({
  navigate: (url) => (isFanslyUrl(url) ? 'allow' : 'refuse'),
  open: (url) => (isFanslyUrl(url) ? 'allow' : outside(url)),
});

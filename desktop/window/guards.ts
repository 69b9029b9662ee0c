/** Where the app page, the Fansly pages in it and their pop-ups may go. Every other https address is the browser's. */
import type { LinkDecision, PageGuard } from '../platform/platform.ts';
import type { IsFanslyUrl } from '../sessions/names.ts';

const outside = (url: string): LinkDecision => (new URL(url).protocol === 'https:' ? 'browser' : 'refuse');

/** A Fansly page stays on Fansly. */
export const guardFanslyPage = (isFanslyUrl: IsFanslyUrl): PageGuard => ({
  navigate: (url) => (isFanslyUrl(url) ? 'allow' : 'refuse'),
  open: (url) => (isFanslyUrl(url) ? 'allow' : outside(url)),
});

/** The app page stays in the app; the windows that it may open show Fansly. */
export const guardAppPage = (appOrigin: string, isFanslyUrl: IsFanslyUrl): PageGuard => ({
  navigate: (url) => (new URL(url).origin === appOrigin ? 'allow' : outside(url)),
  open: (url) => (isFanslyUrl(url) ? 'allow' : outside(url)),
  popups: guardFanslyPage(isFanslyUrl),
});

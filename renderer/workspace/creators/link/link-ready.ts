import type { DesktopBridge } from '../../../../shared/desktop-bridge.ts';
import type { TextKey } from '../../../shell/texts/dictionary/index.ts';

/** What is known of the page in which a creator signs in. */
export interface LinkPage {
  /** Its session is ready to be used. */
  prepared: boolean;
  url: string;
  /** What the page itself shows. */
  signedIn: boolean;
  /** Whether the session holds a sign-in. */
  hasAuthSession: boolean;
}

export function isFanslyLoginPath(url: string): boolean {
  const path = URL.parse(url)?.pathname ?? '';
  return /^\/(login|signup|register|auth)(\/|$)/i.test(path);
}

type Bridge = Pick<DesktopBridge, 'webviewPreloadPath'>;

/** An old cookie alone is no sign-in while Fansly asks for one. */
export const isLinkReady = (page: LinkPage, { webviewPreloadPath }: Bridge): boolean =>
  Boolean(webviewPreloadPath) &&
  page.prepared &&
  (page.signedIn || page.hasAuthSession) &&
  !isFanslyLoginPath(page.url);

export function linkStatus(page: LinkPage, bridge: Bridge): TextKey {
  if (isLinkReady(page, bridge)) return 'linkReady';
  if (!page.prepared) return 'linkPreparingSession';
  if (!bridge.webviewPreloadPath) return 'linkRequiresDesktop';
  return isFanslyLoginPath(page.url) ? 'linkWaitingLogin' : 'linkWaitingDesktop';
}

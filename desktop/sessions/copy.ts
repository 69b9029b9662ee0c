/** Carries a creator's Fansly sign-in from one partition to another. */
import type { SessionCopy } from '../../shared/desktop-bridge.ts';
import type { FanslySite } from '../../shared/fansly/site.ts';
import type { Cookie, Partition, Platform } from '../platform/platform.ts';
import { signInStores } from './stores.ts';

export type CopyFanslySession = (fromName: string, toName: string) => Promise<SessionCopy>;

export function createFanslySessionCopy(
  platform: Pick<Platform, 'partition'>,
  site: FanslySite,
): CopyFanslySession {
  return async (fromName, toName) => {
    const from = platform.partition(fromName);
    const to = platform.partition(toName);
    const cookies = await getFanslyCookies(from, site);
    const sourceHasAuthSession = hasFanslyAuthCookie(cookies);

    // A stale temporary partition never replaces a working sign-in.
    if (from === to || !sourceHasAuthSession) {
      const ok = from === to ? sourceHasAuthSession : hasFanslyAuthCookie(await getFanslyCookies(to, site));
      return { ok, copied: 0, hasAuthSession: ok, sourceHasAuthSession };
    }

    // Fansly keeps one half of a sign-in in cookies and the other in its pages' local storage.
    const items = await from.readLocalStorage(site.webOrigin);
    await to.clear(signInStores);
    let copied = 0;
    for (const cookie of cookies) {
      if (await to.setCookie(cookie)) copied += 1;
    }
    await to.writeLocalStorage(site.webOrigin, items);
    await to.flush();

    const ok = hasFanslyAuthCookie(await getFanslyCookies(to, site));
    return { ok, copied, hasAuthSession: ok, sourceHasAuthSession };
  };
}

export async function getFanslyCookies(session: Partition, { webOrigin }: FanslySite): Promise<Cookie[]> {
  return session.cookies(new URL(webOrigin).hostname);
}

export const isFanslyAuthCookie = ({ name, value }: Cookie): boolean =>
  value.length >= 12 && /session|auth|token|jwt|refresh|sess|login|user|sid/i.test(name);

const hasFanslyAuthCookie = (cookies: readonly Cookie[]): boolean => cookies.some(isFanslyAuthCookie);

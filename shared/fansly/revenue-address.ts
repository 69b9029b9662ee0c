import { fanslyTimestampToIso, isFanslyFanEarningsUrl } from './earnings.ts';
import { fanslySite } from './site.ts';

/** Clocks differ, and an answer takes its time. */
const RECENT_MS = 10 * 60_000;
const domain = new URL(fanslySite.webOrigin).hostname;
const unversionedApi = `api.${domain}`;
const isVersionedApi = (host: string) =>
  host.endsWith(`.${domain}`) && /^api-?v?\d+$/.test(host.slice(0, -domain.length - 1));

/** Whether an answer from there tells of a creator's own income, and not of what one fan has paid. */
export function isFanslyRevenueUrl(address: string): boolean {
  const url = URL.parse(address);
  if (url?.protocol !== 'https:' || isFanslyFanEarningsUrl(address)) return false;
  if (isVersionedApi(url.hostname)) return /^\/api\/v1\/account\/wallets\/earnings\//i.test(url.pathname);
  return (
    url.hostname === unversionedApi &&
    /^\/[^/]+\/(.*\/)?(earnings|statistics|revenue|statements)/i.test(url.pathname)
  );
}

/** Whether what was asked for goes up to now, as far as the address says. */
export function isUpToNow(url: string, now: number): boolean {
  const before = URL.parse(url)?.searchParams.get('before');
  return !(Date.parse(fanslyTimestampToIso(before)) < now - RECENT_MS);
}

/** Whether a list that was asked for there begins with what was sold last. */
export function beginsWithNewest(url: string, now: number): boolean {
  return isUpToNow(url, now) && !(Number(URL.parse(url)?.searchParams.get('offset')) > 0);
}

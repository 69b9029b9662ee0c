import { isFanslyFanEarningsUrl } from './earnings.ts';
import { fanslySite } from './site.ts';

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

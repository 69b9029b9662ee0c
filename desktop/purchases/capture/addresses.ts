/** Which of the site's addresses tell of income and sales. Nothing else of what its pages exchange is ever read. */
import { isFanslyFanEarningsUrl } from '../../../shared/fansly/earnings.ts';
import { createIsFanslyUrl, type FanslySite, type IsFanslyUrl } from '../../../shared/fansly/site.ts';

export interface CaptureAddresses {
  /** The creator's own income. What a single fan has paid never counts as that. */
  isRevenue: IsFanslyUrl;
  isPurchases: IsFanslyUrl;
  /** The site's socket. */
  isSocket: IsFanslyUrl;
}

const WALLET_PATH = /^\/api\/v1\/account\/wallets\/earnings\//i;
const INCOME_PATH = /^\/[^/]+\/(.*\/)?(earnings|statistics|revenue|statements)/i;
const SALES_PATH = /^\/.+\/(notifications?|transactions?|purchases?|tips?)(\/|$)/i;

export function createCaptureAddresses(site: FanslySite): CaptureAddresses {
  const isFanslyUrl = createIsFanslyUrl(site);
  const web = new URL(site.webOrigin);

  /** "v3" on "apiv3.…", empty on "api.…", null on hosts that are no API. */
  function apiVersion({ hostname }: URL): string | null {
    const name = hostname.slice(0, -web.hostname.length - 1);
    return /^api(v\d+)?$/i.exec(name)?.map((part) => part ?? '')[1] ?? null;
  }

  return {
    isRevenue(address) {
      if (!isFanslyUrl(address) || isFanslyFanEarningsUrl(address)) return false;
      const url = new URL(address);
      const version = apiVersion(url);
      return version !== null && (version ? WALLET_PATH : INCOME_PATH).test(url.pathname);
    },
    isPurchases(address) {
      if (!isFanslyUrl(address)) return false;
      const url = new URL(address);
      return (apiVersion(url) !== null || /^\/api\//i.test(url.pathname)) && SALES_PATH.test(url.pathname);
    },
    isSocket(address) {
      const isSecure = /^wss:/i.test(address);
      return isFanslyUrl(address) || (isSecure && isFanslyUrl(address.replace(/^wss:/i, 'https:')));
    },
  };
}

/** Which of the site's addresses tell of sales. Nothing else of what its pages exchange is ever read, but its income. */
import { createIsFanslyUrl, type FanslySite, type IsFanslyUrl } from '../../../shared/fansly/site.ts';

const SALES_PATH = /^\/.+\/(notifications?|transactions?|purchases?|tips?)(\/|$)/i;

export interface SalesAddresses {
  isPurchases: IsFanslyUrl;
  isSocket: IsFanslyUrl;
}

export function createSalesAddresses(site: FanslySite): SalesAddresses {
  const isFanslyUrl = createIsFanslyUrl(site);
  return {
    isPurchases(address) {
      if (!isFanslyUrl(address)) return false;
      const { hostname, pathname } = new URL(address);
      const isApi = /^api(-?v?\d+)?\./i.test(hostname) || /^\/api\//i.test(pathname);
      return isApi && SALES_PATH.test(pathname);
    },
    isSocket: (address) => isFanslyUrl(address.replace(/^wss:/i, 'https:')),
  };
}

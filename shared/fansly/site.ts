/** The site that the creators sell on, as far as the system needs to tell its addresses from others. */
export interface FanslySite {
  /** Where its pages live; subdomains of this host belong to it. */
  webOrigin: string;
  /** Where its pages send their API requests. */
  apiOrigin: string;
}

export const fanslySite: FanslySite = {
  webOrigin: 'https://fansly.com',
  apiOrigin: 'https://apiv3.fansly.com',
};

export type IsFanslyUrl = (url: string) => boolean;

/** Everything that the shell lets a page do hangs on this. */
export function createIsFanslyUrl({ webOrigin }: FanslySite): IsFanslyUrl {
  const web = new URL(webOrigin);
  return (url) => {
    if (!URL.canParse(url)) return false;
    const { protocol, hostname } = new URL(url);
    return protocol === web.protocol && (hostname === web.hostname || hostname.endsWith(`.${web.hostname}`));
  };
}

/** Where the site keeps pictures and clips. */
export const fanslyMediaOrigin = 'https://cdn3.fansly.com';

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

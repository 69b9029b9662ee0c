/**
 * The domain of the product's own pages, addresses and services. It is a reserved name that can't exist, so that
 * nothing leaves the machine before a real address is set.
 */
export const productDomain = 'dovra.invalid';

export const productLinks = {
  terms: `https://${productDomain}/terms`,
  privacy: `https://${productDomain}/privacy`,
  downloads: `https://${productDomain}/download`,
  support: `support@${productDomain}`,
};

/** The domain of the product's own pages and addresses. */
export const productDomain = 'dovra.invalid';

export const productLinks = {
  terms: `https://${productDomain}/terms`,
  privacy: `https://${productDomain}/privacy`,
  downloads: `https://${productDomain}/download`,
  support: `support@${productDomain}`,
};

import { productDomain } from '../../shared/product.ts';

/** Where releases are published; the channel follows as one more part of the path. */
export const updateFeed = `https://${productDomain}/updates`;

/**
 * The Ed25519 key that every release is signed against. It is part of the app and no setting: who could change it could
 * have anything installed.
 */
export const releaseKey = `-----BEGIN PUBLIC KEY-----
MCowBQYDK2VwAyEA/ckJA/PtLMzhA9ctT+Dw5Wv8SEwFuG0Lsj+sA5LfAjk=
-----END PUBLIC KEY-----`;

import type { Store } from '../platform/platform.ts';

/** Everywhere that a sign-in may live; the other stores are caches. */
export const signInStores: readonly Store[] = [
  'cookies',
  'file-systems',
  'indexed-db',
  'local-storage',
  'service-workers',
  'cache-storage',
];

/**
 * The headers that sign a request as the creator's. They are worth as much as a password, so they stay in memory:
 * after a reload the shell sends them anew.
 */
import { findFanslyAuthToken } from '../../shared/fansly/account.ts';

export interface ApiHeaders {
  readFanslyApiHeaders(): Record<string, string>;
  hasAuthorization(): boolean;
  /** Whether the page's own headers are known, and not its token alone. */
  hasCaughtHeaders(): boolean;
  /** Takes a whole set in place of the last one, unless nobody is signed in by it. */
  rememberFanslyApiHeaders(headers: unknown): void;
}

const ACCEPT = 'application/json, text/plain, */*';

export function createApiHeaders(storage: Storage): ApiHeaders {
  let remembered: Record<string, string> = {};

  function readFanslyApiHeaders() {
    const { accept = ACCEPT, authorization = storedToken(storage), ...others } = remembered;
    return { Accept: accept, ...others, ...(authorization && { authorization }) };
  }

  return {
    readFanslyApiHeaders,
    hasAuthorization: () => 'authorization' in readFanslyApiHeaders(),
    hasCaughtHeaders: () => 'authorization' in remembered,
    rememberFanslyApiHeaders(headers) {
      try {
        const set = Object.fromEntries(new Headers(headers as HeadersInit));
        if (set.authorization) remembered = set;
      } catch {
        // No headers at all.
      }
    },
  };
}

/** The token with which the page itself signs its requests. */
export function storedToken(storage: Storage): string {
  try {
    const names = Array.from({ length: storage.length }, (_, index) => storage.key(index) ?? '');
    return findFanslyAuthToken(names.map((name) => storage.getItem(name) ?? ''));
  } catch {
    // A page without storage has no token.
    return '';
  }
}

/**
 * The headers that sign a request as the creator's. They are worth as much as a password, so they stay in memory:
 * after a reload the shell sends them anew.
 */
export interface ApiHeaders {
  readFanslyApiHeaders(): Record<string, string>;
  hasAuthorization(): boolean;
  /** Whether the page's own headers are known, and not its token alone. */
  hasCaughtHeaders(): boolean;
  /** Takes a whole set in place of the last one, unless nobody is signed in by it. */
  rememberFanslyApiHeaders(headers: unknown): void;
}

const ACCEPT = 'application/json, text/plain, */*';
const TOKEN = /^eyJ[\w-]*\.[\w-]+\./;

export function createApiHeaders(storage: Storage): ApiHeaders {
  let remembered: Record<string, string> = {};

  function readFanslyApiHeaders() {
    const { accept = ACCEPT, authorization = findFanslyAuthToken(storage), ...others } = remembered;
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

/** The token with which the page itself signs its requests: the first value of its storage that looks like one. */
function findFanslyAuthToken(storage: Storage): string {
  try {
    for (let index = 0; index < storage.length; index += 1) {
      const value = storage.getItem(storage.key(index) ?? '')?.trim() ?? '';
      const token = TOKEN.test(value) ? value : tokenWithin(value);
      if (token) return token;
    }
  } catch {
    // A page without storage has no token.
  }
  return '';
}

function tokenWithin(value: string): string {
  if (!value.startsWith('{')) return '';
  try {
    const record = JSON.parse(value) as { token?: unknown; authToken?: unknown; auth?: { token?: unknown } };
    const token = record.token || record.authToken || record.auth?.token;
    return typeof token === 'string' && TOKEN.test(token.trim()) ? token.trim() : '';
  } catch {
    return '';
  }
}

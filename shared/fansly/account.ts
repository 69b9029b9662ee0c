/** The token with which the site's pages sign their requests, and whose account it is for. */
import { recordOf } from './records.ts';

/** One of Fansly's accounts, as Fansly itself tells of it. */
export interface FanslyAccount {
  id: string;
  /** Without its "@". */
  username: string;
}

const TOKEN = /^eyJ[\w-]*\.[\w-]+\./;
const ID_FIELDS = ['sub', 'accountId', 'account_id', 'userId', 'user_id', 'id'];

export const isAccountId = (value: unknown): value is string =>
  typeof value === 'string' && /^\d{8,30}$/.test(value);

/** The first value of a page's storage that is or holds a token; empty when nobody is signed in. */
export function findFanslyAuthToken(values: Iterable<string>): string {
  for (const value of values) {
    const text = value.trim();
    const token = TOKEN.test(text) ? text : tokenWithin(text);
    if (token) return token;
  }
  return '';
}

function tokenWithin(value: string): string {
  if (!value.startsWith('{')) return '';
  const { token, authToken, auth } = recordOf(parsed(value));
  const found = token || authToken || recordOf(auth).token;
  return typeof found === 'string' && TOKEN.test(found.trim()) ? found.trim() : '';
}

/** Empty when the token doesn't tell. */
export function accountIdInToken(token: string): string {
  if (!TOKEN.test(token)) return '';
  try {
    const claims = atob(token.split('.')[1]!.replaceAll('-', '+').replaceAll('_', '/'));
    const told = recordOf(parsed(claims));
    return ID_FIELDS.map((name) => told[name]).find(isAccountId) ?? '';
  } catch {
    return '';
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

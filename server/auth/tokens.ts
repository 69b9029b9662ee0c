import { createHash, randomBytes } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';

/** Tokens are stored and looked up by this hash only. */
export const hashToken = (token: string): string => createHash('sha256').update(token).digest('hex');

export const newToken = (): string => randomBytes(32).toString('hex');

/** The session token that a request carries, empty when none. A bearer header, even an empty one, beats the cookie. */
export function readSessionToken(request: { headers: IncomingHttpHeaders }): string {
  const { authorization = '', cookie = '' } = request.headers;
  // Blanks after the word alone are gone by the time the header arrives here.
  if (/^bearer(?: |$)/i.test(authorization)) return authorization.slice(7).trim();
  const value = /(?:^|;\s*)crm_session=([^;]*)/.exec(cookie)?.[1] ?? '';
  try {
    return decodeURIComponent(value);
  } catch {
    return ''; // A cookie that no writer of ours made is no session.
  }
}

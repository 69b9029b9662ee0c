/**
 * Puts a session's newest cookies on disk. The engine writes them every 30 seconds, or as soon as 512 changes wait,
 * and has no command for it. So 512 cookies of names that can't exist are set, which takes the real ones along, and
 * are removed again. That costs about 70 ms, and only when the cookies have changed.
 */
import type { ProtocolSession } from './connection.ts';

const CHANGES = 512;
// The engine keeps at most 180 cookies of one domain.
const PER_DOMAIN = 171;
const DOMAIN = 'dovra-flush.invalid';
const LIFETIME_S = 60;

export const isFlushCookie = ({ domain }: { domain: string }) => domain.endsWith(DOMAIN);

export async function flushCookies(session: ProtocolSession): Promise<void> {
  const expires = Date.now() / 1000 + LIFETIME_S;
  const cookies = Array.from({ length: CHANGES }, (_, index) => ({
    name: `flush-${index % PER_DOMAIN}`,
    value: '1',
    domain: domainOf(index),
    path: '/',
    expires,
  }));
  await session.send('Network.setCookies', { cookies });
  const domains = new Set(cookies.map(({ domain }) => domain));
  for (const domain of domains) {
    const origin = `http://${domain}`;
    await session.send('Storage.clearDataForOrigin', { origin, storageTypes: 'cookies' });
  }
}

const domainOf = (index: number) => `${String.fromCharCode(97 + Math.floor(index / PER_DOMAIN))}.${DOMAIN}`;

import { createHash, randomBytes, scryptSync, timingSafeEqual } from 'node:crypto';
import { passwordLimits } from '../../shared/accounts.ts';

const keyBytes = 64;
const cost = { N: 16384, r: 8, p: 1 };
const cachedPrefixes = 1000;

/** `scrypt:<salt>:<key>`. The salt's hex text itself, not its bytes, goes into the key: stored hashes depend on it. */
export function hashPassword(password: string): string {
  const salt = randomBytes(16).toString('hex');
  return `scrypt:${salt}:${scryptSync(password, salt, keyBytes, cost).toString('hex')}`;
}

export function verifyPassword(password: string, storedHash: string | null | undefined): boolean {
  const [method, salt, key] = (storedHash ?? '').split(':');
  if (method !== 'scrypt' || !salt || !key) return false;
  const expected = Buffer.from(key, 'hex');
  return (
    expected.length === keyBytes && timingSafeEqual(scryptSync(password, salt, keyBytes, cost), expected)
  );
}

/** One sentence for the user when a new password is refused, else the empty text. */
export function passwordPolicyError(password: string): string {
  const { minLength, maxLength } = passwordLimits;
  if (password.length < minLength) return `Use at least ${minLength} characters`;
  if (password.length > maxLength) return `Use no more than ${maxLength} characters`;
  return '';
}

export type CompromisedPassword = (password: string) => Promise<boolean>;

/**
 * Asks the breached-password service, which sees only the first five digits of the password's hash. Any failure
 * counts as "not breached": the service being away must not keep people from signing up.
 */
export function createCompromisedPassword(deps: {
  http: typeof fetch;
  serviceUrl: string;
}): CompromisedPassword {
  const compromisedPasswordCache = new Map<string, Set<string>>();
  return async (password) => {
    const hash = createHash('sha1').update(password).digest('hex').toUpperCase();
    const prefix = hash.slice(0, 5);
    const suffix = hash.slice(5);
    const cached = compromisedPasswordCache.get(prefix);
    if (cached) return cached.has(suffix);
    try {
      const answer = await deps.http(`${deps.serviceUrl}/range/${prefix}`, {
        headers: { 'Add-Padding': 'true', 'User-Agent': 'Dovra-Password-Safety' },
        signal: AbortSignal.timeout(2500),
      });
      if (!answer.ok) return false;
      const listed = (await answer.text()).split('\n').map((line) => line.split(':', 1)[0]!.trim());
      const suffixes = new Set(listed.filter(Boolean));
      if (compromisedPasswordCache.size >= cachedPrefixes) {
        compromisedPasswordCache.delete(compromisedPasswordCache.keys().next().value!);
      }
      compromisedPasswordCache.set(prefix, suffixes);
      return suffixes.has(suffix);
    } catch {
      return false;
    }
  };
}

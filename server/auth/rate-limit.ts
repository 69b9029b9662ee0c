import { createHash } from 'node:crypto';
import type { RequestHandler } from 'express';
import type { Clock } from '../base/clock.ts';
import { isRecord, toText } from '../base/values.ts';

const bucketsBeforeSweep = 10_000;
const minute = 60_000;

interface Limit {
  limit: number;
  windowMs: number;
  /** Whoever gets in isn't guessing, and an outage says nothing about a password. */
  refusedOnly?: boolean;
}

const identityOf = (email: string) =>
  createHash('sha256')
    .update(email || 'anonymous')
    .digest('hex')
    .slice(0, 20);

/** The guards that hold back guessing. Each counts attempts by address and e-mail in a fixed window. */
export function createRateLimits(clock: Clock) {
  const buckets = new Map<string, { count: number; resetAt: number }>();

  const authRateLimit =
    (scope: string, { limit, windowMs, refusedOnly }: Limit): RequestHandler =>
    (request, response, next) => {
      const body: unknown = request.body;
      const identity = identityOf(isRecord(body) ? toText(body.email).trim().toLowerCase() : '');
      const address = (request.ip ?? request.socket.remoteAddress ?? 'local').slice(0, 80);
      const key = `${scope}:${address}:${identity}`;

      const now = clock.millis();
      let bucket = buckets.get(key);
      if (!bucket || now >= bucket.resetAt)
        buckets.set(key, (bucket = { count: 0, resetAt: now + windowMs }));
      bucket.count += 1;
      if (bucket.count > limit) {
        const retryAfter = Math.max(1, Math.ceil((bucket.resetAt - now) / 1000));
        response.status(429).set('Retry-After', String(retryAfter)).json({
          error: 'Too many attempts. Please wait and try again.',
          code: 'rate_limited',
          retryAfter,
        });
        return;
      }
      if (buckets.size > bucketsBeforeSweep) {
        for (const [old, { resetAt }] of buckets) if (now >= resetAt) buckets.delete(old);
      }
      if (refusedOnly) {
        // Counted until it is answered, or many guesses at once would all pass.
        const attempts = bucket;
        response.once('finish', () => {
          if (response.statusCode < 300) buckets.delete(key);
          else if (response.statusCode !== 401) attempts.count -= 1;
        });
      }
      next();
    };

  return {
    loginRateLimit: authRateLimit('login', { limit: 10, windowMs: 15 * minute, refusedOnly: true }),
    /**
     * A new password is proof enough that nobody was guessing this person's. Where it isn't known whose it was, it counts
     * for everybody.
     */
    forgetLogins: (email?: string): void => {
      const end = email === undefined ? '' : `:${identityOf(email)}`;
      for (const key of buckets.keys())
        if (key.startsWith('login:') && key.endsWith(end)) buckets.delete(key);
    },
    registrationRateLimit: authRateLimit('register', { limit: 5, windowMs: 60 * minute }),
    resetRequestRateLimit: authRateLimit('reset-request', { limit: 5, windowMs: 60 * minute }),
    tokenAttemptRateLimit: authRateLimit('token-attempt', { limit: 8, windowMs: 30 * minute }),
  };
}

/*
 * Checks password hashing, the length policy and the breach lookup without a network. For the
 * lookup, a fake `http` records each URL and gives whatever `answer` holds at that moment, so one
 * checker can be led from failure to success.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { createCompromisedPassword, hashPassword, passwordPolicyError, verifyPassword } from './passwords.ts';

test('a stored hash verifies its password alone, and anything malformed verifies nothing', () => {
  const [first, second] = [hashPassword('correct horse battery'), hashPassword('correct horse battery')];
  expect(first).toMatch(/^scrypt:[0-9a-f]{32}:[0-9a-f]{128}$/);
  expect(first).not.toBe(second);
  expect(verifyPassword('correct horse battery', first)).toBe(true);
  expect(verifyPassword('correct horse', first)).toBe(false);
  // Cutting two hex digits leaves a 63-byte key. The last case keeps the 40 characters before the
  // key and adds `zz`, which is not hex and decodes to no bytes.
  for (const stored of [
    '',
    null,
    'scrypt:aa',
    first.replace('scrypt', 'bcrypt'),
    first.slice(0, -2),
    `${first.slice(0, 40)}zz`,
  ]) {
    expect(verifyPassword('correct horse battery', stored)).toBe(false);
  }
});

test('passwords have 12 to 128 characters, blanks included', () => {
  expect(['x'.repeat(11), ' '.repeat(12), 'x'.repeat(128), 'x'.repeat(129)].map(passwordPolicyError)).toEqual(
    ['Use at least 12 characters', '', '', 'Use no more than 128 characters'],
  );
});

test('the breached-password service sees five digits of the hash, is asked once a prefix, and may be away', async () => {
  const hash = createHash('sha1').update('password1234').digest('hex').toUpperCase();
  const asked: string[] = [];
  let answer: () => Response = () => new Response('busy', { status: 503 });
  const compromised = createCompromisedPassword({
    serviceUrl: 'https://range.example',
    http: async (url) => {
      asked.push(url as string);
      return answer();
    },
  });
  expect(await compromised('password1234')).toBe(false);
  answer = () => {
    throw new TypeError('offline');
  };
  expect(await compromised('password1234')).toBe(false);
  answer = () => new Response(`${'0'.repeat(35)}:2\r\n${hash.slice(5)}:0\r\n`);
  expect(await compromised('password1234')).toBe(true);
  expect(await compromised('password1234')).toBe(true);
  // Four calls make three requests: neither the 503 nor the thrown error is cached, while the
  // first good answer also serves the fourth call.
  expect(asked).toEqual(Array(3).fill(`https://range.example/range/${hash.slice(0, 5)}`));
});

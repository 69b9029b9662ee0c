/*
 * Runs `readConfiguration` on small made-up environments: one table of settings that it takes, one
 * of settings that it refuses, and a last test that compares the tokens of separate runs. Each
 * case passes its own object, so the variables of the machine don't count.
 */
import { expect, test } from 'vitest';
import { readConfiguration } from './configuration.ts';

// An empty PORT counts as unset and gives 3000; `Number('')` would be 0 and be refused. An address
// without a port takes that of its protocol, 443 or 80.
test.each([
  [{}, 'http://127.0.0.1:3000', 3000],
  [{ PORT: '' }, 'http://127.0.0.1:3000', 3000],
  [{ PORT: '1024' }, 'http://127.0.0.1:1024', 1024],
  [{ CRM_APP_URL: 'http://127.0.0.1:4000' }, 'http://127.0.0.1:4000', 4000],
  [{ CRM_APP_URL: 'http://127.0.0.1:4000', PORT: '4000' }, 'http://127.0.0.1:4000', 4000],
  [{ CRM_APP_URL: 'http://localhost:4000' }, 'http://127.0.0.1:4000', 4000],
  [{ CRM_APP_URL: 'https://crm.example' }, 'https://crm.example', 443],
  [{ CRM_APP_URL: 'http://crm.example' }, 'http://crm.example', 80],
])('%o puts the app at %s', (env, appUrl, appPort) => {
  expect(readConfiguration(env)).toMatchObject({ appUrl, appPort });
});

// 1023 and 65536 lie one step outside the range. The mismatch needs both variables, each valid by
// itself.
test.each([
  [{ PORT: '1023' }, /^DOVRA_PORT_INVALID: .*\(received 1023\)$/],
  [{ PORT: '65536' }, /^DOVRA_PORT_INVALID/],
  [{ PORT: '3000.5' }, /^DOVRA_PORT_INVALID/],
  [{ PORT: 'main' }, /^DOVRA_PORT_INVALID: .*\(received main\)$/],
  [
    { PORT: '3000', CRM_APP_URL: 'http://127.0.0.1:4000' },
    /^DOVRA_PORT_MISMATCH: CRM_APP_URL uses port 4000 but PORT is 3000$/,
  ],
  [{ CRM_APP_URL: 'no address' }, /Invalid URL/],
])('%o stops the start', (env, message) => {
  expect(() => readConfiguration(env)).toThrow(message);
});

test('every run has a token of its own unless one is given', () => {
  const tokens = [readConfiguration({}), readConfiguration({})].map((run) => run.internalApiToken);
  // 32 random bytes written in hex make 64 digits.
  expect(tokens[0]).toMatch(/^[0-9a-f]{64}$/);
  expect(tokens[0]).not.toBe(tokens[1]);
  expect(readConfiguration({ DOVRA_INTERNAL_API_TOKEN: 'given' }).internalApiToken).toBe('given');
});

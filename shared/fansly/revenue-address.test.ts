/*
 * Runs `isFanslyRevenueUrl` over a table of addresses, each with the answer it must give. Refused
 * addresses can be close to accepted ones: a missing path segment, plain http, or a foreign host
 * that merely begins with Fansly's.
 */
import { expect, test } from 'vitest';
import { isFanslyRevenueUrl } from './revenue-address.ts';

/**
 * Ends without a slash, since the rows add the rest of the path themselves.
 */
const earnings = 'https://apiv3.fansly.com/api/v1/account/wallets/earnings';

test.each([
  [`${earnings}/monthlystats?ngsw-bypass=true`, true],
  [`${earnings}/stats?before=0&after=0`, true],
  ['https://api.fansly.com/v1/creator/Statements', true],
  ['https://api.fansly.com/earnings', false],
  [`${earnings}/stats/accounts?correlationAccountId=700000000000000003`, false],
  ['https://apiv3.fansly.com/api/v1/notifications?before=0', false],
  [earnings.replace('https', 'http') + '/stats', false],
  ['https://apiv3.fansly.com.example.com/api/v1/account/wallets/earnings/stats', false],
  ['https://fansly.com/creator/earnings/statistics', false],
  ['not an address', false],
])("%s tells of the creator's income: %s", (address, expected) => {
  expect(isFanslyRevenueUrl(address)).toBe(expected);
});

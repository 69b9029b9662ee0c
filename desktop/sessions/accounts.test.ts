import { expect, test } from 'vitest';
import { fakeClock, settled } from '../../testing/fake-clock.ts';
import { fanslySite } from '../../shared/fansly/site.ts';
import type { PublicAccount } from '../fansly/account-lookup.ts';
import { createFakePlatform } from '../platform/testing/fake-platform.ts';
import type { SyncCreatorEntry } from '../service/creators.ts';
import { createSessionAccounts } from './accounts.ts';

const [bea, stranger] = ['100000000000000001', '100000000000000002'] as const;
const session = 'persist:fansly-crm-north-creator-1';
const tokenOf = (accountId: string) =>
  `eyJ9.${btoa(JSON.stringify({ sub: accountId })).replaceAll('=', '')}.c2ln`;

function setUp() {
  const clock = fakeClock();
  const asked: ((account: PublicAccount | null | Error) => void)[] = [];
  const creator = {
    id: 1,
    agency_id: 1,
    handle: '@Bea',
    agency_session_namespace: 'north',
  } as SyncCreatorEntry;
  const judged: boolean[] = [];
  const accounts = createSessionAccounts({
    platform: createFakePlatform(),
    site: fanslySite,
    creators: { getCreators: () => [creator], refreshCreators: async () => [creator] },
    lookUpAccount: (by) =>
      'id' in by
        ? Promise.reject(new Error('unknown question'))
        : new Promise((resolve, reject) =>
            asked.push((answer) => (answer instanceof Error ? reject(answer) : resolve(answer))),
          ),
    service: { post: async () => ({ ok: false, status: 409, body: {} }) },
    apiHeaders: () => undefined,
    onJudged: (_creator, account) => judged.push(account === null),
    clock,
    log: () => undefined,
  });
  return { clock, accounts, asked, judged };
}

test('nobody waits long for a name that Fansly doesn’t tell, and a late answer still counts', async () => {
  const { clock, accounts, asked, judged } = setUp();
  accounts.heardToken(session, tokenOf(stranger));
  const first = accounts.isOthers(session);
  clock.advance(3_000);
  expect(await first).toBe(false);
  asked[0]!(new Error('no answer'));
  await settled();

  clock.advance(60_000);
  expect(accounts.isOthers(session)).toBe(false);
  asked[1]!({ id: bea, username: 'bea', followCount: 0 });
  await settled();
  expect([accounts.isOthers(session), judged]).toEqual([true, [false]]);
});

test('an account of hers passes, however her name is written', async () => {
  const { accounts, asked, judged } = setUp();
  accounts.heardToken(session, tokenOf(bea));
  asked[0]!({ id: bea, username: 'bEA', followCount: 0 });
  expect([await accounts.isOthers(session), judged]).toEqual([false, []]);
});

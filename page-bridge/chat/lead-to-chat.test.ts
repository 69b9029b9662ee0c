// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import type { FanIdentity } from './messaging-groups.ts';
import { createLeadToChat } from './lead-to-chat.ts';

const anna = { accountId: '100000001', groupId: '501' } as FanIdentity;

// Each row has what is known beforehand, what the newest groups bring, and the path that must
// follow.
test.each<[string, object, FanIdentity[], string]>([
  ['that the service knows', { groupId: '700' }, [], '/messages/700'],
  ['that Fansly has named', {}, [anna], '/messages/501'],
  ['that a link alone names', {}, [{ ...anna, source: 'visible-fansly-profile-link' }], '/messages'],
  ['that is nowhere', {}, [], '/messages'],
])('leads to the chat %s', async (_name, known, newest, path) => {
  // Empty at first, so the fan is found only after `readNewest` has filled this same list, which
  // is then searched again.
  const identities: FanIdentity[] = [];
  // Only chat 501 has a link, so the other paths must be loaded by address.
  document.body.innerHTML = '<a href="/messages/501"></a>';
  const clicked = vi.fn();
  document.querySelector('a')!.onclick = clicked;
  // Keeps the test's page from really navigating.
  const assign = vi.spyOn(document.location, 'assign').mockReturnValue(undefined);
  await createLeadToChat({
    document,
    identities: { all: () => identities, readNewest: async () => (identities.push(...newest), newest) },
  })({ accountId: anna.accountId, groupId: '', ...known });
  // Where the page has a link, nothing loads anew.
  const isLinked = path === '/messages/501';
  expect(clicked).toHaveBeenCalledTimes(Number(isLinked));
  expect(assign.mock.calls).toEqual(isLinked ? [] : [[path]]);
  assign.mockRestore();
});

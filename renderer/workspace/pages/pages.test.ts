// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { CHAT_REQUEST } from '../../../shared/fansly/host-messages.ts';
import { openDesk } from '../testing/fake-page.ts';

const fan = { creator_id: 7, platform_fan_id: '123456789', platform_group_id: null };

test('a creator’s page is led to the chat that was asked for, once she is signed in, and not later', async () => {
  const { app, desk, page } = await openDesk();
  // Snapshot requests go out through the same send, so only the chat requests are picked out.
  const asked = () => page.send.mock.calls.filter(([channel]) => channel === CHAT_REQUEST);
  const looks = (creatorId: number, loggedInHint: boolean) =>
    desk.pages.handleWebviewMessage(creatorId, { type: 'snapshot', payload: { loggedInHint } as never });
  app.navigation.openChat(fan);
  expect(app.navigation.state.getState()).toMatchObject({ view: 'fansly', activeCreatorId: '7' });
  // Neither look may send: creator 8 isn't the active one, and 7 isn't signed in yet.
  looks(8, true);
  looks(7, false);
  expect(asked()).toEqual([]);
  // The first look takes the wanted chat and sends it, so the second finds none left.
  for (let look = 0; look < 2; look++) looks(7, true);
  expect(asked()).toEqual([[CHAT_REQUEST, { accountId: fan.platform_fan_id, groupId: '' }]]);

  app.navigation.openChat(fan);
  // Leaving the view before the next look drops the request, so the count stays at the earlier
  // one.
  app.navigation.show('overview');
  looks(7, true);
  expect(asked()).toHaveLength(1);
});

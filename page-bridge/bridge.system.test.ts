import { expect, test, vi } from 'vitest';
import type { WebviewSnapshot } from '../shared/fansly/host-messages.ts';
import { startAppOnFansly, type AppCreator, type AppOnFansly } from '../testing/fansly-site/app.ts';
import source from './main.ts?script';

const script = { source, address: 'file:///page-bridge' };

/** What the app window is told of a creator's page. */
const snapshotOf = ({ window }: AppOnFansly, { partition }: AppCreator) =>
  window.run<WebviewSnapshot>(`new Promise((resolve) => {
    const page = document.querySelector('[partition="${partition}"]');
    page.addEventListener('page-message', ({ detail: { channel, payload } }) => {
      if (channel === 'fansly:webview' && payload.type === 'snapshot') resolve(payload.payload);
    });
    page.send('dovra-snapshot-request');
  })`);

test('the window learns whose page it is, what is unread and whose chat is open', async () => {
  const app = await startAppOnFansly({ creators: [{}, { composer: 'shadow' }], script });
  const { site } = app;
  const fans = ['sam', 'ada'].map((username) =>
    site.world.addFan({ username, displayName: `${username} B` }),
  );
  for (const creator of app.creators) {
    for (const fan of fans) site.world.openChat(creator.fansly, fan, { unread: 2 });
    const chat = site.world.chats.at(-1)!;
    await app.embed(creator, `/messages/${chat.groupId}`);
    await vi.waitFor(
      async () =>
        expect(await snapshotOf(app, creator)).toMatchObject({
          profileHandle: `@${creator.fansly.username}`,
          verifiedLoggedIn: true,
          requiresLogin: false,
          unreadCount: 2,
          isChatOpen: true,
          activeChatGroupId: chat.groupId,
          activeChatAccountId: chat.fan.id,
          activeChatHandle: '@ada',
          activeChatName: 'ada B',
          activeChatIdentityVerified: true,
        }),
      15_000,
    );
    await app.embed(creator, '/messages');
    await vi.waitFor(
      async () =>
        expect(await snapshotOf(app, creator)).toMatchObject({ isChatOpen: false, activeChatGroupId: '' }),
      5_000,
    );
  }
});

test('requests start 1.5 s apart, and a pause that Fansly asks for outlasts a reload', async () => {
  const app = await startAppOnFansly({ script });
  const { site, creators } = app;
  const [creator] = creators;
  const asked = () => site.log.fromApp().filter(({ method }) => method === 'GET');
  await app.embed(creator!, '/messages');
  await vi.waitFor(() => expect(asked().length).toBeGreaterThanOrEqual(2), 10_000);
  const [first, second] = asked();
  // The first one may have been longer on its way.
  expect(second!.time - first!.time).toBeGreaterThan(1_200);
  expect(first!.headers).toMatchObject({ authorization: creator!.fansly.token });

  site.faults.answer('/messaging/groups', {
    status: 429,
    retryAfter: 90,
    when: ({ query }) => query['ngsw-bypass'] === 'true',
  });
  site.log.clear();
  await app.embed(creator!, '/messages');
  await vi.waitFor(
    () => expect(site.log.to('/messaging/groups', { method: 'GET', fromApp: true })).toHaveLength(1),
    10_000,
  );
  site.faults.clear();
  const before = asked().length;
  await app.embed(creator!, '/messages');
  await new Promise((resolve) => setTimeout(resolve, 4_000));
  expect(asked()).toHaveLength(before);
});

import { expect, test, vi } from 'vitest';
import type { ChromiumPage } from '../desktop/platform/chromium/page.ts';
import type { WebviewSnapshot } from '../shared/fansly/host-messages.ts';
import type { PagePurchaseSignal } from '../shared/fansly/purchase-text.ts';
import { startAppOnFansly, type AppCreator, type AppOnFansly } from '../testing/fansly-site/app.ts';
import { patient } from '../testing/patient.ts';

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
  const app = await startAppOnFansly({ creators: [{}, { composer: 'shadow' }] });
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
      patient,
    );
    await app.embed(creator, '/messages');
    await vi.waitFor(
      async () =>
        expect(await snapshotOf(app, creator)).toMatchObject({ isChatOpen: false, activeChatGroupId: '' }),
      patient,
    );
  }
});

test('requests start 1.5 s apart, and a pause that Fansly asks for outlasts a reload', async () => {
  const app = await startAppOnFansly();
  const { site, creators } = app;
  const [creator] = creators;
  const asked = () => site.log.fromApp().filter(({ method }) => method === 'GET');
  // The browser knows when each began; at the site some may arrive late.
  const begun: number[] = [];
  app.platform.on('page-created', ({ page }) =>
    (page as ChromiumPage).session.on('Network.requestWillBeSent', ({ request, timestamp }) => {
      if (request.method === 'GET' && request.url.includes('ngsw-bypass')) begun.push(timestamp * 1_000);
    }),
  );
  await app.embed(creator!, '/messages');
  await vi.waitFor(() => expect(begun.length).toBeGreaterThanOrEqual(3), patient);
  begun.reduce((previous, next) => {
    expect(next - previous).toBeGreaterThan(1_400);
    return next;
  });
  expect(asked()[0]!.headers).toMatchObject({ authorization: creator!.fansly.token });

  site.faults.answer('/messaging/groups', {
    status: 429,
    retryAfter: 90,
    when: ({ query }) => query['ngsw-bypass'] === 'true',
  });
  site.log.clear();
  await app.embed(creator!, '/messages');
  await vi.waitFor(
    () => expect(site.log.to('/messaging/groups', { method: 'GET', fromApp: true })).toHaveLength(1),
    patient,
  );
  site.faults.clear();
  const before = asked().length;
  await app.embed(creator!, '/messages');
  await new Promise((resolve) => setTimeout(resolve, 4_000));
  expect(asked()).toHaveLength(before);
});

test("a creator's work is done in their own page, or not at all", async () => {
  const app = await startAppOnFansly({ creators: 2 });
  const { site, window, creators } = app;
  const [first, second] = creators as [AppCreator, AppCreator];
  const sam = site.world.addFan({ username: 'sam' });
  first.fansly.earn('tip', sam, 2_000);
  second.fansly.earn('tip', sam, 9_000);
  await Promise.all(creators.map((creator) => app.embed(creator, '/messages')));

  const earnings = (partition: string, creatorId: number) =>
    window.run(
      `crmDesktop.getFanEarnings(${JSON.stringify({ partition, creatorId, platformFanId: sam.id, force: true })})`,
    );
  const unavailable = { ok: false, reason: 'fansly_session_unavailable' };
  expect(await earnings(first.partition, first.id)).toMatchObject({
    ok: true,
    totals: { totalCents: 2_000 },
  });
  expect(await earnings(first.partition, second.id)).toEqual(unavailable);

  site.faults.answer('/account/wallets/earnings/stats/accounts', { hang: 'headers' });
  const lost = earnings(first.partition, first.id);
  await window.run(`document.querySelector('[partition="${first.partition}"]').remove()`);
  expect(await lost).toMatchObject({ ok: false });
  site.faults.clear();
  expect(await earnings(first.partition, first.id)).toEqual(unavailable);
  expect(await earnings(second.partition, second.id)).toMatchObject({ totals: { totalCents: 9_000 } });
});

test('a toast and a rise of the balance are reported once each, and what a fan writes is neither', async () => {
  const { site, creators, platform, embed } = await startAppOnFansly();
  const [creator] = creators as [AppCreator];
  const reports: Partial<PagePurchaseSignal>[] = [];
  platform.messages.listen('dovra:purchase-detected', (signal, { page }) => {
    // The window hands on what the service has booked.
    if (page.kind === 'embedded') reports.push(signal as PagePurchaseSignal);
  });
  const sam = site.world.addFan({ username: 'sam', displayName: 'Sam' });
  const chat = site.world.openChat(creator.fansly, sam);
  const page = await embed(creator, `/messages/${chat.groupId}`);
  await vi.waitFor(
    async () => expect(await page.run('document.body.innerText')).toContain('$100.00'),
    patient,
  );
  // The first balance that is seen only counts as known.
  await new Promise((resolve) => setTimeout(resolve, 1_500));

  for (const text of ['Sam has purchased your media for $500', '$900']) site.world.write(chat, sam, text);
  await vi.waitFor(async () => expect(await page.run('document.body.innerText')).toContain('$900'), patient);
  const sale = site.sell({ creator: creator.fansly, fan: sam, cents: 1_234_56 });
  sale.toast();
  sale.balance();
  await vi.waitFor(() => expect(reports).toHaveLength(2), patient);
  await new Promise((resolve) => setTimeout(resolve, 1_500));
  expect(reports).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ amountCents: 123_456, buyer: 'Sam', chatAccountId: sam.id }),
      expect.objectContaining({ amountCents: 123_456, transport: 'header-revenue', chatAccountId: '' }),
    ]),
  );
  expect(reports).toHaveLength(2);
});

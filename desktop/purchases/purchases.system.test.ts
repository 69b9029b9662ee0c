/*
 * Runs the whole app against a made-up Fansly site, sells there through chosen channels, and
 * compares the alerts in the window with what the service has stored. Each test begins with
 * `startWatched`, which returns once every creator's page is connected and has a socket. Tests
 * that need a single listener then wait for `onlyEmbedded`, since hidden pages would hear the same
 * sale as well. Time is real here, so fixed pauses give late duplicates the chance to show up.
 */
import { expect, test, vi } from 'vitest';
import type { PurchaseAlert, PurchaseNotificationHealth } from '../../shared/desktop-bridge.ts';
import type { Page } from '../platform/platform.ts';
import { type AppCreator, startAppOnFansly } from '../../testing/fansly-site/app.ts';
import { priced } from '../../testing/fansly-site/creator.ts';
import type { Message } from '../../testing/fansly-site/records.ts';
import { patient } from '../../testing/patient.ts';

/**
 * The list lives in the window's page, so a reload loses it along with the listener. Whoever
 * reloads the window must run this again before reading alerts. `void` keeps the expression from
 * handing back a result.
 */
const noteAlerts = 'void (window.alerts = [], crmDesktop.onPurchaseAlert((alert) => alerts.push(alert)))';

/** The app with its watch at work, in a window that notes each alert. */
async function startWatched(options: Parameters<typeof startAppOnFansly>[0]) {
  const app = await startAppOnFansly({ ...options, screens: true, worksInBackground: true });
  const { window, site, service, creators, platform } = app;
  // Without it the first round would look for it in their profiles, and take long.
  for (const { fansly } of creators) fansly.account.followCount = 1_200;
  // Comes before the wait for the pages, so that an alert during the start is noted too.
  await window.run(noteAlerts);
  const monitors = async () =>
    (await window.run<PurchaseNotificationHealth>('crmDesktop.getPurchaseNotificationHealth()')).liveMonitors;
  // A page counts as connected once it has loaded, which doesn't yet mean that its socket is open.
  // A sale sent before that would go unheard, so both are awaited.
  const watched = () =>
    vi.waitFor(async () => {
      expect((await monitors()).filter(({ connected }) => connected)).toHaveLength(creators.length);
      for (const { fansly } of creators) expect(site.sockets.count(fansly)).toBeGreaterThan(0);
    }, patient);
  await watched();
  // The hidden pages of a sync round are left out by address: the monitor keeps its own on the
  // notifications.
  const monitorPages = () =>
    platform.pages().filter(({ kind, url }) => kind === 'hidden' && url.endsWith('/notifications'));
  return {
    ...app,
    monitors,
    watched,
    monitorPages,
    /** The first round and the hidden pages that stood in for the window's have ended: nothing else hears of sales. */
    onlyEmbedded: () =>
      vi.waitFor(async () => {
        // One socket per creator and no hidden page: then the embedded page is the sole listener.
        const expectAlone = () => {
          const hidden = platform.pages().filter(({ kind }) => kind === 'hidden');
          expect(hidden.map(({ url }) => url)).toEqual([]);
          for (const { fansly } of creators) expect(site.sockets.count(fansly)).toBe(1);
        };
        expectAlone();
        // Hidden pages may be gone for just a moment, between two steps of a round. The state
        // counts only if it holds five seconds later as well.
        await settle();
        expectAlone();
      }, patient),
    // Looked up at each call by the creator's partition, so call it again after a page has been
    // replaced.
    embedded: ({ partition }: AppCreator) =>
      platform.pages().find(({ kind, partition: own }) => kind === 'embedded' && own?.name === partition)!,
    alerts: () => window.run<PurchaseAlert[]>('alerts'),
    bookings: () => service.db.all<{ amount_cents: number }>('SELECT amount_cents FROM events'),
  };
}

/** Long enough for what comes late: the page's toasts and balances, the booking and its way back to the window. */
const settle = () => new Promise((resolve) => setTimeout(resolve, 5_000));

test('a sale that is told in every way is announced and booked once, an equal one is another, and buyers get their names', async () => {
  const app = await startWatched({ creators: 1 });
  const { site, creators, onlyEmbedded, alerts, bookings, service, window } = app;
  const [ada] = creators as [AppCreator];
  const sam = site.world.addFan({ username: 'sam' });
  const chat = site.world.openChat(ada.fansly, sam);
  // Two offers of the same price in the same chat. Only their numbers tell the two sales apart
  // later. Prices on the site are in thousandths, so 15,000 is the 1,500 cents of the sale.
  const [offer, other] = [1, 2].map(() => {
    const { id } = ada.fansly.offer(ada.fansly.addMedium().media, { permissions: priced(15_000) });
    const attachments = [{ contentType: 1, contentId: id, pos: 0 }];
    return site.world.write(chat, ada.fansly, 'For you', { attachments });
  });
  await onlyEmbedded();
  await settle();

  const sell = (message?: Message) =>
    site.sell({ creator: ada.fansly, fan: sam, cents: 1_500, message }).everywhere();
  sell(offer);
  await settle();
  // The sale came through every channel, yet one alert and one booking may come of it.
  expect(await alerts()).toMatchObject([{ creatorId: ada.id, amountCents: 1_500 }]);
  expect(bookings()).toEqual([{ amount_cents: 1_500 }]);

  // The scan finds the sale in Fansly's records again. `imported: 0` shows that it recognises the
  // one already booked, and the fan's total below must not double either.
  const scan = `crmDesktop.scanRevenueLab({ creatorId: ${ada.id}, groupLimit: 25 })`;
  expect(await window.run(scan)).toMatchObject({ ok: true, purchasesFound: 1, imported: 0 });
  expect(bookings()).toEqual([{ amount_cents: 1_500 }]);
  expect(service.db.all('SELECT total_spend_cents FROM fans WHERE total_spend_cents > 0')).toEqual([
    { total_spend_cents: 1_500 },
  ]);

  // Same fan, chat and amount as before, but another message, so this must not be taken for a
  // repeat.
  sell(other);
  await settle();
  expect(await alerts()).toHaveLength(2);

  // The medium names its buyer's account alone, and no chat is open. Somebody else is stored so from before.
  const eve = site.world.addFan({ username: 'eve7', displayName: 'Eve Berg' });
  const kim = site.world.addFan({ username: 'kim3' });
  // Booked straight with the service and with nothing but an account number, so this fan is stored
  // without a name.
  const earlier = { creatorId: ada.id, type: 'tip', amountCents: 500, fan: { platformFanId: kim.id } };
  await service.shell.post('/api/internal/purchase', earlier);
  const { id } = ada.fansly.offer(ada.fansly.addMedium().media, { permissions: priced(20_000) });
  const attachments = [{ contentType: 1, contentId: id, pos: 0 }];
  const message = site.world.write(site.world.openChat(ada.fansly, eve), ada.fansly, 'For you', {
    attachments,
  });
  site.sell({ creator: ada.fansly, fan: eve, cents: 2_000, message }).everywhere();
  // In the order in which they were stored: Sam by his purchase, Kim by the earlier tip, Eve last.
  // Eve's display name wins over `eve7`, while Kim has only a username.
  const names = () => service.db.all('SELECT display_name AS name FROM fans ORDER BY id');
  await vi.waitFor(
    () => expect(names()).toEqual(['sam', 'kim3', 'Eve Berg'].map((name) => ({ name }))),
    patient,
  );
}, 240_000);

test('equal tips a minute apart are two, also when only toasts and the ledger tell of them', async () => {
  const { site, creators, onlyEmbedded, alerts, bookings } = await startWatched({ creators: 1 });
  const [ada] = creators as [AppCreator];
  const sam = site.world.addFan({ username: 'sam' });
  await onlyEmbedded();
  // The count of bookings and alerts must follow the count of tips. If the second tip were taken
  // for a repeat of the first, both would stay at one.
  for (const sales of [1, 2]) {
    const tip = site.sell({ creator: ada.fansly, fan: sam, cents: 1_500, kind: 'tip' });
    tip.ledger();
    tip.toast();
    await vi.waitFor(() => expect(bookings()).toHaveLength(sales), patient);
    expect(await alerts()).toHaveLength(sales);
    // Together with the time that booking takes, this puts about a minute between the tips. After
    // the last one there is nothing to wait for.
    if (sales === 1) await new Promise((resolve) => setTimeout(resolve, 55_000));
  }
}, 240_000);

test('a sale that happens while the only page reloads reaches its buyer too, and an equal one after it', async () => {
  const { site, creators, onlyEmbedded, embedded, alerts, service } = await startWatched({ creators: 1 });
  const [ada] = creators as [AppCreator];
  const sam = site.world.addFan({ username: 'sam' });
  // The buyer must have a chat with the creator, as the sale is expected to end up with this very
  // fan.
  site.world.openChat(ada.fansly, sam);
  await onlyEmbedded();
  const spent = () =>
    service.db.all(
      'SELECT platform_fan_id AS id, total_spend_cents AS cents FROM fans WHERE total_spend_cents > 0',
    );
  const sell = () => site.sell({ creator: ada.fansly, fan: sam, cents: 1_500 });

  const page = embedded(ada);
  // Leaves Fansly, so at the moment of the sale no page has a socket or script that could hear of
  // it.
  await page.load('about:blank').catch(() => undefined);
  sell().everywhere();
  await page.load('https://fansly.com/home');
  // The page was away when the sale was told, so it has to be learnt from what Fansly still shows
  // after the reload.
  await vi.waitFor(() => expect(spent()).toEqual([{ id: sam.id, cents: 1_500 }]), patient);
  // Lets the traces of the first sale die down, so that what follows can only stem from the next.
  await new Promise((resolve) => setTimeout(resolve, 10_000));
  // Equal to the missed sale in fan and amount. It must add up to 3,000 cents and not be dropped
  // as the same one.
  const next = sell();
  next.notification();
  next.toast();
  await vi.waitFor(() => expect(spent()).toEqual([{ id: sam.id, cents: 3_000 }]), {
    ...patient,
    timeout: 90_000,
  });
  expect(await alerts()).toHaveLength(2);
}, 240_000);

test('equal tips are all booked with their fan, whatever is opened or reloaded meanwhile', async () => {
  const { site, creators, onlyEmbedded, embedded, alerts, service } = await startWatched({ creators: 1 });
  const [ada] = creators as [AppCreator];
  const fans = ['sam', 'eve', 'ivy'].map((username) => site.world.addFan({ username }));
  const chats = fans.map((fan) => site.world.openChat(ada.fansly, fan));
  const sam = fans[0]!;
  const page = embedded(ada);
  // Clicks the link within the page, so that no reload happens. The address is read right after
  // the click and may still be the old one, in which case the next attempt clicks again.
  const openChat = async (index: number) => {
    const link = `a[href$="/messages/${chats[index]!.groupId}"]`;
    await vi.waitFor(async () => {
      expect(await page.run(`document.querySelector('${link}')?.click(), location.pathname`)).toContain(
        chats[index]!.groupId,
      );
    }, patient);
  };
  // Eight seconds apart and equal in all that a toast tells, so only counting them properly keeps
  // them separate.
  const tip = async () => {
    const sale = site.sell({ creator: ada.fansly, fan: sam, cents: 500, kind: 'tip' });
    sale.ledger();
    sale.toast();
    await new Promise((resolve) => setTimeout(resolve, 8_000));
  };
  const spent = () =>
    service.db.all(
      'SELECT platform_fan_id AS id, total_spend_cents AS cents FROM fans WHERE total_spend_cents > 0',
    );

  await page.load('https://fansly.com/messages');
  // Opens Eve's chat and not Sam's. The tips must go to Sam although somebody else's conversation
  // is on the screen.
  await openChat(1);
  await onlyEmbedded();
  await settle();
  for (let count = 1; count <= 3; count += 1) {
    await tip();
    expect(await alerts()).toHaveLength(count);
  }
  // Now Ivy's chat: the switch must neither repeat the three earlier alerts nor swallow the fourth
  // tip.
  await openChat(2);
  await tip();
  expect(await alerts()).toHaveLength(4);
  // A page that has just loaded can't tell a new toast from an old one, but the ledger can.
  await page.load(`https://fansly.com/messages/${chats[1]!.groupId}`);
  await tip();
  // Three tips, one after the switch and one after the reload make five times 500 cents, all with
  // Sam.
  await vi.waitFor(() => expect(spent()).toEqual([{ id: sam.id, cents: 2_500 }]), patient);
}, 240_000);

test('a sale goes to the fan of its chat, whoever has the same name, and what people are called books nothing', async () => {
  const { site, creators, onlyEmbedded, embedded, alerts, service } = await startWatched({ creators: 1 });
  const [ada] = creators as [AppCreator];
  // Both are called Lark. The chat of the first stands open while the second one buys, so neither
  // the name nor the open chat may decide.
  const [open, other] = ['lark1', 'lark2'].map((username) =>
    site.world.openChat(ada.fansly, site.world.addFan({ username, displayName: 'Lark' })),
  );
  // A display name that reads like a sentence about a sale. Its 500 dollars would stand out in the
  // totals if it were ever booked.
  const name = 'K. bought my heart for $500';
  const kay = site.world.addFan({ username: 'kay', displayName: name });
  site.world.openChat(ada.fansly, kay);
  await onlyEmbedded();
  const page = embedded(ada);
  await page.load(`https://fansly.com/messages/${open!.groupId}`);
  await settle();
  const spent = () =>
    service.db.all(
      'SELECT platform_fan_id AS id, total_spend_cents AS cents FROM fans WHERE total_spend_cents > 0',
    );

  // Never told as a sale: only its toast is sent, with the text of a like.
  const like = site.sell({ creator: ada.fansly, fan: kay, cents: 50_000 });
  like.toast(`${name} liked your post`);
  // Here the name is a field of an account, and in the next message it is the whole text.
  site.sockets.send(ada.fansly, { type: 'online', account: { id: kay.id, displayName: name } });
  site.sockets.send(ada.fansly, name);
  site.sell({ creator: ada.fansly, fan: other!.fan, cents: 1_500 }).everywhere();
  await vi.waitFor(() => expect(spent()).toEqual([{ id: other!.fan.id, cents: 1_500 }]), patient);
  // The right total could be reached first and spoilt afterwards, so it is checked again once late
  // messages are in.
  await settle();
  expect(spent()).toEqual([{ id: other!.fan.id, cents: 1_500 }]);
  // The buyer must be stored under the account number, not under a substitute made from a handle.
  expect(service.db.value("SELECT COUNT(*) FROM fans WHERE platform_fan_id LIKE 'handle:%'")).toBe(0);
  expect((await alerts()).filter(({ amountCents }) => amountCents === 1_500)).toHaveLength(1);
}, 240_000);

test('agencies that take turns on one machine, in the middle of a round, hear nothing of each other', async () => {
  const { site, service, creators, owner, window, platform, alerts } = await startWatched({ creators: 1 });
  const [ada] = creators as [AppCreator];
  const sam = site.world.addFan({ username: 'sam' });
  const sell = () => site.sell({ creator: ada.fansly, fan: sam, cents: 7_700 }).everywhere();
  const hidden = () => platform.pages().filter(({ kind }) => kind === 'hidden');
  // Swaps the session cookie and reloads the window. An empty session signs out.
  const reload = (session: string) =>
    window.run(`void (document.cookie = 'crm_session=${session}; path=/', location.reload())`);
  const signIn = async (token: string) => {
    await reload(token);
    // Two things have to be true before a sale makes sense: the service knows the session, and a
    // hidden page is open again.
    await vi.waitFor(async () => {
      expect(
        await window.run(`fetch('/api/auth/me').then((a) => a.json()).then((b) => b.authenticated)`),
      ).toBe(true);
      expect(hidden().length).toBeGreaterThan(0);
    }, patient);
    // The reload has thrown away the earlier list of alerts.
    await window.run(noteAlerts);
  };

  // Not awaited on purpose: the sign-out below has to fall into the running round.
  void window.run('void crmDesktop.requestCreatorSync(' + ada.id + ')');
  await vi.waitFor(() => expect(hidden().length).toBeGreaterThan(0), patient);
  await reload('');
  await vi.waitFor(
    () => expect(platform.pages().filter(({ kind }) => kind !== 'window')).toEqual([]),
    patient,
  );
  // A step of the broken-off round could still open a page after all were closed. None may turn
  // up.
  await settle();
  expect(hidden()).toEqual([]);

  await signIn(service.owner().token);
  sell();
  await settle();
  // The sale belongs to a creator of the first agency, so the second must see neither an alert nor
  // a session of hers.
  expect(await alerts()).toEqual([]);
  expect(await window.run('crmDesktop.getFanslySessionHealth()')).toMatchObject({ sessions: [] });

  await signIn(owner.token);
  await settle();
  sell();
  // Exactly one alert: the sale made now. The equal one from the other agency's turn must not be
  // made up for.
  await vi.waitFor(async () => expect(await alerts()).toMatchObject([{ creatorId: ada.id }]), patient);
}, 300_000);

test('what the watch notices sets the sync going, and income that nobody announced is announced', async () => {
  const { site, service, creators, window, alerts } = await startWatched({ creators: 1 });
  const [{ id, fansly }] = creators as [AppCreator];
  fansly.account.followCount = 1_200;
  const sam = site.world.addFan({ username: 'sam' });
  // The income by day as the sync has stored it, apart from the bookings of single sales.
  const income = () =>
    service.db.value<number>('SELECT SUM(total_cents) FROM daily_stats WHERE creator_id = ?', [id]);
  // A request while another round runs answers `busy`, so it is repeated until a round of its own
  // has gone through.
  const syncNow = () =>
    vi.waitFor(async () => {
      const round = await window.run(`crmDesktop.requestCreatorSync(${id})`);
      expect(round).toMatchObject({ busy: false, ok: true });
    }, patient);
  // The first round sets the starting point. What was earned before is no news, hence no alerts.
  await syncNow();
  await settle();
  expect(await alerts()).toEqual([]);

  // Nothing but the ledger knows of this sale, so only a risen total can reveal it. The income is
  // what the creator keeps, 80 percent: 1,600 of 2,000 cents.
  site.sell({ creator: fansly, fan: sam, cents: 2_000 }).ledger();
  await syncNow();
  await vi.waitFor(
    async () => expect(await alerts()).toMatchObject([{ transport: 'revenue-delta', amountCents: 1_600 }]),
    patient,
  );

  const sale = site.sell({ creator: fansly, fan: sam, cents: 5_000 });
  sale.ledger();
  sale.socket();
  // No round is requested here, the socket message has to set it going. 80 percent of 5,000 is
  // 4,000, and with the 1,600 from before that makes 5,600.
  await vi.waitFor(() => expect(income()).toBe(5_600), patient);
  // The second sale was announced by its message. The rise in income that it causes must not be
  // announced on top.
  expect(await alerts()).toHaveLength(2);

  fansly.endSession({ revivedByHome: true });
  // The test does nothing to help: the app has to bring the session back by itself, for which it
  // gets 90 seconds.
  await vi.waitFor(() => expect(fansly.session.alive).toBe(true), { ...patient, timeout: 90_000 });
  await vi.waitFor(() => expect(site.sockets.count(fansly)).toBeGreaterThan(0), patient);
  expect(await window.run('crmDesktop.getFanslySessionHealth()')).toMatchObject({ sessions: [] });
}, 300_000);

test('a creator whose page ends is watched at once in another, and each new start is silent about what was', async () => {
  const { site, creators, owner, window, alerts, watched, embedded, monitors, monitorPages } =
    await startWatched({ creators: 2 });
  const [ada, eve] = creators as [AppCreator, AppCreator];
  const kindOf = async (creator: AppCreator) =>
    (await monitors()).find(({ creatorId }) => creatorId === creator.id)?.rendererType;
  // Where the window was slow to open its pages, hidden ones have stood in for them.
  await vi.waitFor(() => expect(monitorPages()).toHaveLength(0), patient);
  expect([await kindOf(ada), await kindOf(eve)]).toEqual(['embedded', 'embedded']);

  // Loading this address ends the page's renderer, so the load itself fails and its error is
  // dropped.
  const kill = (page: Page) => page.load('chrome://crash').catch(() => undefined);
  void kill(embedded(ada));
  // With the embedded page gone, the monitor has to open a hidden one on the notifications.
  await vi.waitFor(() => expect(monitorPages()).toHaveLength(1), patient);
  const first = monitorPages()[0]!;
  await watched();
  void kill(first);
  // One page with another id: the dead one has to be gone, not merely joined by a new one.
  await vi.waitFor(
    () => expect(monitorPages().map(({ id }) => id)).toEqual([expect.not.stringMatching(first.id)]),
    patient,
  );
  await watched();
  // Eve's page was never touched and must still be the embedded one.
  expect([await kindOf(ada), await kindOf(eve)]).toEqual(['hidden', 'embedded']);
  const sam = site.world.addFan({ username: 'sam' });
  site.sell({ creator: ada.fansly, fan: sam, cents: 700 }).notification();
  site.sell({ creator: ada.fansly, fan: sam, cents: 700 }).socket();
  await vi.waitFor(async () => expect(await alerts()).toMatchObject([{ creatorId: ada.id }]), patient);

  const reload = (session: string) =>
    window.run(`void (document.cookie = 'crm_session=${session}; path=/', location.reload())`);
  // Signing out must close the monitor's pages, or they would go on listening for nobody.
  await reload('');
  await vi.waitFor(() => expect(monitorPages()).toHaveLength(0), patient);

  await reload(owner.token);
  await watched();
  await window.run(noteAlerts);
  await settle();
  // Ada's sales from before the sign-out are still on the site, but a fresh start must not
  // announce them again.
  expect(await alerts()).toEqual([]);
  // Shows that the silence above wasn't deafness: a new sale gets through.
  site.sell({ creator: eve.fansly, fan: sam, cents: 900 }).socket();
  await vi.waitFor(async () => expect(await alerts()).toMatchObject([{ creatorId: eve.id }]), patient);
}, 240_000);

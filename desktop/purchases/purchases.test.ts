/*
 * Drives the desktop app against a fake platform and a fake service, and checks which reports of a
 * sale become an alert, a booking, both or neither. A test starts with startWatch, then lets a
 * page speak with sends or lets its network observers hear Fansly through fanslyTells. Nothing is
 * looked at until the fake clock has been moved on or the pending promises have settled, so the
 * spans given to clock.pass are part of what is checked. Results are read from what the shell sent
 * to the window's page and from the arrays that the fake service fills. The later tests turn to
 * the hidden pages that watch a creator while the window's own page can't.
 */
import { describe, expect, it, vi } from 'vitest';
import { settled } from '../../testing/fake-clock.ts';
import type { PurchaseAlert, PurchaseNotificationHealth } from '../../shared/desktop-bridge.ts';
import { SESSION_HEADER } from '../../shared/fansly/partitions.ts';
import type { Page } from '../platform/platform.ts';
import type { FakePage } from '../platform/testing/fake-platform.ts';
import { doesJob, type JobFields } from '../testing/page-jobs.ts';
import { createTestApp } from '../testing/test-app.ts';

const minute = 60_000;
const home = 'https://fansly.com/home';
/**
 * The namespace and the id together give the partition below: 'a' and 7 make
 * persist:fansly-crm-a-creator-7. Tests that add a creator or change the workspace rely on this
 * pattern to reach the right page.
 */
const ada = {
  id: 7,
  agency_id: 1,
  platform_creator_id: null,
  handle: 'ada',
  display_name: 'Ada',
  agency_session_namespace: 'a',
};
const partition = 'persist:fansly-crm-a-creator-7';
/**
 * The top of the unfiltered list, as before=0 and the empty type show. Tests make the other
 * requests from it: they replace before=0 to get an older page, and append a type to get a
 * filtered one, so both parts have to stay as they are.
 */
const notifications = 'https://apiv3.fansly.com/api/v1/notifications?before=0&after=0&type=';
const socket = { url: 'wss://wsv3.fansly.com/' };
/**
 * Makes a notification with a price in thousandths of a dollar: sale(1) holds 15 * 1_000 = 15_000,
 * which comes out as 1_500 cents, and sale(1, 40) comes out as 4_000. The id is counted in BigInt
 * because numbers of that size are beyond what a Number holds exactly; sale(1) and sale(2) could
 * otherwise get the same id. A higher number means a newer sale. There is no createdAt unless a
 * test adds one.
 */
const sale = (number: number, dollars = 15) => ({
  id: String(700_000_000_000_000_000n + BigInt(number)),
  type: 1,
  correlationId: '8',
  correlationGroupId: '9',
  metadata: JSON.stringify({ accountMediaPrice: dollars * 1_000 }),
});

/**
 * Opens the app with one window and the page of Ada in it, and hands back the app together with
 * records of what reached the service. The arrays are live: a test may keep a reference to them
 * and see later bookings appear. The creators and nameless arrays are read by reference too, so
 * pushing to them changes what is answered from then on.
 */
async function startWatch({
  creators = [ada],
  status = 200,
  isShown = true,
  known = [],
  knowsFans = true,
  offeredTo = null,
  nameless = [],
}: {
  creators?: object[];
  status?: number | number[];
  isShown?: boolean;
  known?: string[];
  knowsFans?: boolean;
  offeredTo?: object | null;
  /** The accounts of which the service has no name. */
  nameless?: string[];
} = {}) {
  const bookings: Record<string, unknown>[] = [];
  const tips: unknown[] = [];
  const names: unknown[] = [];
  const sessions: (string | null)[] = [];
  // One status or a list of them, made into a list. Bookings use them up in order and the last one
  // stays: [503, 200] refuses the first booking and accepts the second and those after it.
  const answers = [status].flat();
  const app = createTestApp({
    creators,
    service(url, { body, headers }) {
      if (url.pathname === '/api/internal/known-sales') return Response.json({ known });
      if (url.pathname === '/api/internal/offered-fan') return Response.json({ fan: offeredTo });
      if (url.pathname === '/api/internal/nameless-buyers') return Response.json({ accountIds: nameless });
      // push returns the new length, so this records the names and answers with a count in one go.
      if (url.pathname === '/api/internal/buyer-names')
        return Response.json(names.push(JSON.parse(body as string)));
      // Tips are recorded here but not answered: the request goes on to the next check, which
      // gives it a 404, as the path isn't that of a purchase.
      if (url.pathname === '/api/internal/fan-tips') tips.push(JSON.parse(body as string));
      if (url.pathname !== '/api/internal/purchase') return new Response(null, { status: 404 });
      // Recorded before the status is chosen, so refused attempts count as well. A length of 3 can
      // therefore mean one sale that was sent three times.
      bookings.push(JSON.parse(body as string) as Record<string, unknown>);
      // Kept at the same index as its booking, which lets a test tell in whose session a sale was
      // booked.
      sessions.push(new Headers(headers).get(SESSION_HEADER));
      return Response.json({}, { status: answers.length > 1 ? answers.shift() : answers[0] });
    },
  });
  const window = await app.open();
  const { page } = window;
  // The shell learns who the creators are while the window opens.
  await app.clock.pass(0);
  // Needs the creators to be known already, which is why the clock is passed first. Ada's
  // partition is fixed here; tests with several creators embed the other pages themselves.
  const embedded = window.embeds(home, partition)!;
  if (knowsFans) knowsBuyer(embedded);
  // The page is opened and closed again rather than left out, so these tests start from a window
  // that has lost it. The three seconds let the shell take note before the test begins.
  if (!isShown) {
    await embedded.close();
    await app.clock.pass(3_000);
  }
  return {
    ...app,
    windows: app.platform.windows,
    window: page,
    embedded,
    bookings,
    tips,
    names,
    sessions,
    // Counts what the window's page was told, not the notices of the desktop, which are in
    // platform.desktop.notices. The list is made anew at each call, so it has to be called again
    // after the clock has moved.
    alerts: () =>
      page.sent
        .filter(({ channel }) => channel === 'dovra:purchase-alert')
        .map(({ payload }) => payload as PurchaseAlert),
    health: () => page.asks('notifications:purchase-health') as Promise<PurchaseNotificationHealth>,
    monitors: () => app.platform.pages().filter(isMonitor),
  };
}

const sam = { chatAccountId: '123456789', chatHandle: '@sam', chatDisplayName: 'Sam' };

/** The page's script, which has Fansly say who the fan of a chat is. */
function knowsBuyer(page: FakePage) {
  // Bound before the method is replaced, since the replacement calls it. Looking it up later would
  // find the replacement and recurse without end.
  const send = page.send.bind(page);
  page.send = (channel, payload) => {
    const release = send(channel, payload);
    if (channel === 'dovra:purchase-buyer') {
      // The question is sent back with Sam's identity added. Whatever the shell put in to
      // recognise the sale thus returns unchanged, and the answer can be matched to it.
      const told = { ...(payload as object), ...sam, chatIdentityVerified: true };
      // Answers after pending promises have settled, not within send, as a real page couldn't
      // reply before the shell's call has returned.
      void settled().then(() => page.sends('dovra:purchase-detected', told));
    }
    return release;
  };
}

/** The sync's hidden pages run a script in place of the usual one. */
const isMonitor = (page: Page) => page.kind === 'hidden' && !(page as FakePage).settings.script;

/**
 * What a page's script reports when a message pops up. The amount stays 1_500 cents whatever the
 * text says, so a test with another amount has to override it. The creatorId of 99 is wrong on
 * purpose of the checks: Ada's page sends it, and the alert is still expected to carry 7.
 */
const toast = (text = 'Sam has purchased your media for $15') => ({
  amountCents: 1_500,
  buyer: 'Sam',
  kind: 'purchase',
  rawText: text,
  fingerprint: 'fansly:1abc',
  creatorId: 99,
});

/** What the page exchanges with Fansly, as the network capture sees it. */
function fanslyTells(
  page: FakePage,
  what: { answer?: [url: string, body: unknown, status?: number]; message?: unknown },
) {
  // Each observer of the page hears the message or the answer, as several may listen at once. An
  // answer is offered through wants first, and its body is handed over only to those that accept
  // it; a message needs no such question, but an observer may lack the method.
  for (const observer of page.observers) {
    if (what.message) observer.socketMessage?.(socket, JSON.stringify(what.message));
    if (!what.answer) continue;
    const [url, body, status = 200] = what.answer;
    const response = { url, status, mimeType: 'application/json', contentType: '', resourceType: 'XHR' };
    if (observer.wants(response)) observer.response(response, JSON.stringify(body));
  }
}

it('announces a sale once, and books it with all that was told of it', async () => {
  // Three reports of the same 15 dollars follow: a numbered one from the socket, a toast that
  // names the buyer, and a rise of the revenue without either. They have to end as one alert and
  // one booking.
  const { embedded, alerts, bookings, clock, platform, window, health } = await startWatch();
  fanslyTells(embedded, { message: sale(1) });
  embedded.sends('dovra:purchase-detected', toast());
  embedded.sends('dovra:purchase-detected', {
    ...toast(),
    fingerprint: 'balance',
    transport: 'header-revenue',
  });
  await clock.pass(3_000);
  // The alert goes out on the socket's word, before the name is known, so it has the placeholder
  // for a customer. The desktop notice below already says Sam, and the booking holds his account.
  expect(alerts()).toMatchObject([
    { creatorId: 7, amountCents: 1_500, buyer: 'En kund', transport: 'websocket' },
  ]);
  expect(platform.desktop.notices).toMatchObject([
    { title: 'Nytt köp · 15,00\u00a0US$', body: 'Ada\nSam har köpt innehåll.' },
  ]);
  const [booking] = bookings;
  expect(bookings).toHaveLength(1);
  expect(booking).toMatchObject({
    creatorId: 7,
    sourceHash: `fansly:${sale(1).id}`,
    fanslyMediaId: '8',
    fan: { platformFanId: '123456789', handle: 'sam' },
  });

  // The service tells the window of the sale, and the window tells the shell.
  window.sends('dovra:purchase-detected', { ...toast(), creatorId: 7, fingerprint: booking!.sourceHash });
  await clock.pass(60_000);
  expect([alerts().length, bookings.length]).toEqual([1, 1]);

  platform.desktop.notices[0]!.onClick!();
  await settled();
  expect(window.sent.at(-1)).toMatchObject({ channel: 'dovra:purchase-open', payload: { creatorId: 7 } });
  expect(await health()).toMatchObject({ supported: true, lastAmountCents: 1_500, monitoredCreators: 1 });
});

it('books nothing that only a text tells of, but looks into Fansly’s ledger until that has it', async () => {
  const { embedded, alerts, bookings, tips, clock } = await startWatch();
  // Filled by the job below, which says the sale is not there twice and finds it from the third
  // search on. Counting happens after the push, so searches 1 and 2 get false, and 3 and 4 get
  // true.
  const searches: JobFields[] = [];
  const fan = { platformFanId: '123456789', handle: '@sam' };
  const tip = {
    id: 'fansly-earnings:123456789:1:7101',
    type: 'tip',
    aggregated: true,
    amountCents: 1_500,
    createdAt: clock.now(),
  };
  doesJob(embedded, 'sale-search', (fields) => {
    searches.push(fields);
    const isTold = searches.length > 2;
    return { ok: true, isTold, isName: false, books: [{ ok: true, fan, purchases: isTold ? [tip] : [] }] };
  });
  // The chat that happens to be open has a fan of that name.
  const text = 'Sam has tipped you $15';
  // Even a verified chat is no proof here: it says who the open chat belongs to, not who paid.
  // That is why the bookings are expected to stay empty.
  embedded.sends('dovra:purchase-detected', { ...toast(text), ...sam, chatIdentityVerified: true });
  // An hour is far longer than the last expected search at 15 minutes, which also shows that no
  // fifth one follows.
  await clock.pass(60 * minute);
  expect(searches).toMatchObject([
    { text, amountCents: 1_500, agoMs: 1_000 },
    { agoMs: 3_000 },
    { agoMs: 13_000 },
    // It may have been an equal one that was there so soon.
    { agoMs: 15 * minute },
  ]);
  // One alert, no booking, and two reports of tips: the third and the fourth search both return
  // the tip, and both are passed on to the service.
  expect([alerts().length, bookings, tips.length]).toEqual([1, [], 2]);
});

it('books what a vaguer report has announced already', async () => {
  const { embedded, alerts, bookings, clock } = await startWatch();
  // Neither a buyer nor a number comes with this report, only the amount. It is enough for an
  // alert, and the numbered sale five seconds later has to be joined to it: booked, but not
  // announced again.
  embedded.sends('dovra:purchase-detected', {
    amountCents: 1_500,
    fingerprint: 'b',
    transport: 'header-revenue',
  });
  await clock.pass(5_000);
  fanslyTells(embedded, { message: sale(1) });
  await clock.pass(3_000);
  expect([alerts().length, bookings.length]).toEqual([1, 1]);
});

it('tells equal sales at several creators apart, which make equal texts', async () => {
  const creators = [7, 8, 9].map((id) => ({ ...ada, id }));
  const { windows, alerts, bookings, clock } = await startWatch({ creators });
  for (const { id } of creators) {
    const page = windows[0]!.embeds(home, `persist:fansly-crm-a-creator-${id}`)!;
    // Ada's page got its answering script from startWatch. Wrapping it twice would answer one
    // question two times.
    if (id !== ada.id) knowsBuyer(page);
    // The same text and fingerprint come from three pages. Whoever compares reports must therefore
    // keep the creators apart, or two of the three sales would be swallowed as repeats.
    page.sends('dovra:purchase-detected', toast());
    fanslyTells(page, { message: sale(id) });
  }
  await clock.pass(3_000);
  expect(alerts().map(({ creatorId }) => creatorId)).toEqual([7, 8, 9]);
  expect(new Set(bookings.map(({ sourceHash }) => sourceHash)).size).toBe(3);
});

it('books again what the service has missed, as the same sale', async () => {
  // A 404 is tried again just like a 503. After the 200 the tries end, which the exact count of
  // three within ten minutes checks.
  const { embedded, bookings, clock } = await startWatch({ status: [503, 404, 200] });
  fanslyTells(embedded, { message: sale(1) });
  await clock.pass(10 * 60_000);
  expect(bookings).toHaveLength(3);
  // The tries have equal bodies, sourceHash and time included, so a repeat can be recognised as
  // the sale it was before.
  expect(bookings).toEqual([bookings[0], bookings[0], bookings[0]]);
});

it('takes no income that is read back for new sales', async () => {
  const { embedded, alerts, clock } = await startWatch();
  const now = clock.millis();
  const day = 86_400_000;
  // Lets the page read one entry of income, where query tells which part of the earnings was asked
  // for. The 20_000 is in thousandths, so it is announced as 2_000 cents. Each call moves the
  // clock by three seconds, while now stays at the value from the start.
  const reads = async (query: string, timestamp: number) => {
    const response = [{ timestamp, type: 7101, totalNet: 20_000 }];
    const url = `https://apiv3.fansly.com/api/v1/account/wallets/earnings/stats?${query}`;
    fanslyTells(embedded, { answer: [url, { success: true, response }] });
    await clock.pass(3_000);
  };
  // Two reads that end in the past and one that starts at offset 100 show older income. The fourth
  // reaches the present from offset 0, but is the first to do so and its entry is from before it.
  // None of the four may be announced.
  await reads(`before=${now - 3 * day}&offset=0`, now - 4 * day);
  await reads(`before=${now - day}&offset=0`, now - 2 * day);
  await reads(`before=${now}&offset=100`, now - day);
  await reads(`before=${now}&offset=0`, now - 1_000);
  expect(alerts()).toEqual([]);
  // The clock is 12 seconds past now here, and the entry is from second 10. It is newer than what
  // the earlier read to the present could have shown, and so is the one that counts.
  await reads(`before=${now + 20_000}&offset=0`, now + 10_000);
  expect(alerts()).toMatchObject([{ amountCents: 2_000, transport: 'revenue-delta' }]);
});

it('tells with the next try what was learned of a sale since the last one', async () => {
  const { embedded, bookings, clock } = await startWatch({ status: [503, 200] });
  fanslyTells(embedded, { message: sale(1) });
  // Long enough for the first try to have been refused, and short enough to come before the
  // second. A toast that arrived earlier would already change the first booking.
  await clock.pass(2_500);
  embedded.sends('dovra:purchase-detected', { ...toast('Sam has tipped you $15'), kind: 'tip' });
  await clock.pass(60_000);
  // The second try is made from what is known by then, not repeated from the first: the kind has
  // changed from purchase to tip, although the sale is the same one.
  expect(bookings).toMatchObject([{ type: 'purchase' }, { type: 'tip' }]);
});

it('tells how creators are watched only of those whom the window’s user may see, who can test the alerts', async () => {
  const { window, alerts, health, clock } = await startWatch({
    creators: [ada, { ...ada, id: 8, handle: 'bea' }],
  });
  window.sends('sync:authenticated');
  // Bea has no page in the window, so she is watched by a hidden one, which needs time to open and
  // to report as live.
  await clock.pass(40_000);
  expect((await health()).liveMonitors.map(({ creatorId }) => creatorId)).toEqual([7, 8]);
  // The window's page is asked per creator whether its user may see them. A 204 means yes and a
  // 403 no, so Ada stays in the health report and Bea drops out of both the list and the count.
  window.onRun = (script) => (script.includes('/7/shown') ? 204 : 403);
  expect(await health()).toMatchObject({ monitoredCreators: 1, liveMonitors: [{ creatorId: 7 }] });
  // The window itself sends this, without a creator. It is announced all the same, which is how a
  // user can try out the alerts.
  const test = { ...toast(), creatorId: undefined };
  window.sends('dovra:purchase-detected', test);
  await clock.pass(1_000);
  expect(alerts()).toHaveLength(1);
});

it('books a sale that only a toast told of once Fansly’s number comes', async () => {
  const { embedded, alerts, bookings, clock } = await startWatch();
  const list = (...response: object[]) => ({ success: true, response });
  // An empty first list sets the starting point. Sales in a later list can then be compared with
  // the toast instead of being taken for old stock.
  fanslyTells(embedded, { answer: [notifications, list()] });
  embedded.sends('dovra:purchase-detected', toast());
  await clock.pass(50_000);
  // The toast came 50 seconds ago and this sale is dated 80 seconds back, so 30 seconds before the
  // toast. They still have to be joined as one sale, and the booking takes Fansly's time, not that
  // of the toast.
  const late = { ...sale(1), createdAt: clock.millis() - 80_000 };
  fanslyTells(embedded, { answer: [notifications, list(late)] });
  await clock.pass(3_000);
  expect(alerts()).toHaveLength(1);
  expect(bookings).toMatchObject([
    {
      fanslyMediaId: '8',
      sourceHash: `fansly:${late.id}`,
      createdAt: new Date(late.createdAt).toISOString(),
    },
  ]);
});

it('announces a tip in a chat that was just opened as a new one, once its toast has gone', async () => {
  const { embedded, alerts, clock } = await startWatch();
  // With mayBeListed the page says that the text may be part of an older chat and not a fresh
  // message. Six seconds later the same tip is sent without that doubt, and seenAt gives the
  // moment it was first shown, so the two reports make one alert.
  const tip = { ...toast('Sam tipped you $15'), kind: 'tip', mayBeListed: true };
  const shownAt = clock.now();
  embedded.sends('dovra:purchase-detected', tip);
  await clock.pass(6_000);
  embedded.sends('dovra:purchase-detected', { ...tip, mayBeListed: false, seenAt: shownAt });
  await clock.pass(60_000);
  expect(alerts()).toHaveLength(1);

  // The next one is known to the shell as an equal sale, until it goes.
  const next = { ...tip, fingerprint: 'fansly:2abc' };
  // A different fingerprint but the same amount, text and buyer as the tip before. While it may be
  // listed it is taken for that one, hence still one alert; the report that clears the doubt makes
  // it a second tip.
  embedded.sends('dovra:purchase-detected', next);
  await clock.pass(6_000);
  expect(alerts()).toHaveLength(1);
  embedded.sends('dovra:purchase-detected', { ...next, mayBeListed: false });
  await clock.pass(1_000);
  expect(alerts()).toHaveLength(2);
});

it('asks for the buyer of a sale until a page knows, and never takes one by the name', async () => {
  const { embedded, alerts, bookings, clock } = await startWatch({ knowsFans: false });
  fanslyTells(embedded, { message: sale(1) });
  // Another fan of that name has the chat that is open.
  const namesake = { chatGroupId: '5', chatAccountId: '987654321', chatIdentityVerified: true };
  embedded.sends('dovra:purchase-detected', { ...toast(), kind: 'tip', ...namesake });
  // Three questions are sent in these 14 seconds and the sale is held back unbooked. The
  // namesake's account is verified, yet it didn't come in answer to a question about this sale.
  await clock.pass(14_000);
  const asked = embedded.sent.filter(({ channel }) => channel === 'dovra:purchase-buyer');
  expect([asked.length, bookings.length]).toEqual([3, 0]);
  const buyer = { ...sam, chatIdentityVerified: true };
  // Spreading the payload of the first question is what ties Sam to the sale. The booking then
  // joins three sources: the number from the socket, the kind from the toast and the account from
  // this answer.
  embedded.sends('dovra:purchase-detected', { ...(asked[0]!.payload as object), ...buyer });
  await clock.pass(60 * minute);
  expect(alerts()).toHaveLength(1);
  expect(bookings).toMatchObject([
    {
      type: 'tip',
      sourceHash: `fansly:${sale(1).id}`,
      fanslyMediaId: '8',
      fan: { platformFanId: '123456789' },
    },
  ]);
});

it.each([
  ['the fan of its offer when no page knows the chat', false, '555000111'],
  ['the fan whom Fansly names, whatever an offer says', true, sam.chatAccountId],
])('books a sale once, to %s', async (_name, knowsFans, platformFanId) => {
  // The service says that the content was offered to Kim. The first case has no page that answers,
  // so Kim is booked; in the second the page answers with Sam, who goes first.
  const offeredTo = { platformFanId: '555000111', handle: '@kim', displayName: 'Kim' };
  const { embedded, bookings, clock } = await startWatch({ knowsFans, offeredTo });
  fanslyTells(embedded, { message: sale(1) });
  await clock.pass(4_000);
  const booked = [{ sourceHash: `fansly:${sale(1).id}`, fanslyMediaId: '8', fan: { platformFanId } }];
  expect(bookings).toMatchObject(booked);
  // A page that was slow knows by now.
  const asked = embedded.sent.find(({ channel }) => channel === 'dovra:purchase-buyer')!;
  embedded.sends('dovra:purchase-detected', {
    ...(asked.payload as object),
    ...sam,
    chatIdentityVerified: true,
  });
  await clock.pass(60 * minute);
  // toMatchObject also compares the length of an array, so this checks that the late answer
  // neither adds a booking nor moves the sale to Sam in the first case.
  expect(bookings).toMatchObject(booked);
});

it('looks into the ledger for a numbered sale whose chat no page finds, by the name in its toast', async () => {
  const { embedded, clock } = await startWatch({ knowsFans: false });
  const searches: JobFields[] = [];
  doesJob(embedded, 'sale-search', (fields) => {
    searches.push(fields);
    return { ok: true, isTold: true, isName: false, books: [] };
  });
  const text = 'Sam has tipped you $15';
  fanslyTells(embedded, { message: sale(1) });
  embedded.sends('dovra:purchase-detected', { ...toast(text), kind: 'tip' });
  // Pages get time to answer before the ledger is searched, so there must be no search yet. It
  // follows within the next ten minutes, once, as the job says at once that the sale is there.
  await clock.pass(10_000);
  expect(searches).toEqual([]);
  await clock.pass(10 * minute);
  expect(searches).toMatchObject([{ text, amountCents: 1_500 }]);
});

it('books a sale without its buyer’s name, which follows, as that of those who were stored without one', async () => {
  const nameless: string[] = [];
  const { embedded, alerts, bookings, names, clock, platform, window } = await startWatch({
    knowsFans: false,
    nameless,
  });
  const asked: unknown[] = [];
  // push returns the number of requests so far, so the second one is refused and the others
  // succeed. The account ids are returned as the fans, which makes them easy to recognise in
  // names.
  doesJob(embedded, 'fan-names', ({ accountIds }) => ({
    ok: asked.push(accountIds) !== 2,
    fans: accountIds,
  }));
  fanslyTells(embedded, { message: sale(1) });
  await clock.pass(1_000);
  const { payload } = embedded.sent.findLast(({ channel }) => channel === 'dovra:purchase-buyer')!;
  // An account without a handle or a name: enough to book the sale, but not to name the buyer in
  // an alert.
  const buyer = { ...(payload as object), chatAccountId: sam.chatAccountId, chatIdentityVerified: true };
  embedded.sends('dovra:purchase-detected', buyer);
  // The service now lists this buyer as stored without a name. The array is the one startWatch was
  // given, so the push takes effect at the next request.
  nameless.push(sam.chatAccountId);
  await clock.pass(3_500);
  expect(names).toEqual([{ creatorId: 7, fans: [sam.chatAccountId] }]);
  embedded.sends('dovra:purchase-detected', { ...buyer, ...sam });
  await clock.pass(10_000);
  expect([alerts().length, bookings.length]).toEqual([1, 1]);
  expect(platform.desktop.notices).toMatchObject([{ body: 'Ada\nSam har köpt innehåll.' }]);
  expect(window.sent.filter(({ channel }) => channel === 'dovra:purchase-named')).toMatchObject([
    { payload: { fingerprint: alerts()[0]!.fingerprint, buyer: 'Sam', rawText: '' } },
  ]);

  // Fansly refuses once. Whom it has answered for isn't asked for again, with a name or without.
  nameless.push('555555555');
  // Sam is still in the service's list but was answered for, so he isn't asked for again. The
  // other account is refused at the first list, answered at the second and left alone at the
  // third: two equal requests, and one more entry in names.
  for (let lists = 0; lists < 3; lists += 1) {
    fanslyTells(embedded, { answer: [notifications, { success: true, response: [] }] });
    await clock.pass(minute);
  }
  expect(asked).toEqual([[sam.chatAccountId], ['555555555'], ['555555555']]);
  expect(names).toHaveLength(2);
});

it('names the buyer in the window’s alert also where a toast comes together with the number', async () => {
  const { embedded, alerts, clock, window } = await startWatch({ knowsFans: false });
  fanslyTells(embedded, { message: sale(1) });
  embedded.sends('dovra:purchase-detected', toast());
  await clock.pass(10_000);
  expect(alerts()).toHaveLength(1);
  // The alert went out with the socket's number, before the toast could name anyone. The name
  // follows in a message of its own that points to the alert by its fingerprint.
  expect(window.sent.filter(({ channel }) => channel === 'dovra:purchase-named')).toMatchObject([
    { payload: { fingerprint: alerts()[0]!.fingerprint, buyer: 'Sam' } },
  ]);
});

describe('what the first list of notifications tells', () => {
  const list = (...response: object[]) => ({ success: true, response });
  const soldAt = (number: number, createdAt: number) => ({ ...sale(number), createdAt });

  it('is booked silently from before the start, the oldest first, however often the reading is cut short', async () => {
    // The service has booked 4 and 3 already, so of the four sales on the pages below only 5 and 9
    // are left to book.
    const known = [4, 3].map((number) => `fansly:${sale(number).id}`);
    const { embedded, alerts, bookings, clock } = await startWatch({ known });
    // The shell asks for an older page by the id of the last sale it has read, so this list shows
    // how far down each reading got.
    const probes = () =>
      embedded.sent
        .filter(({ channel }) => channel === 'dovra:purchase-probe')
        .map(({ payload }) => (payload as { before?: string }).before);
    const hour = 60 * minute;
    const start = clock.millis();
    const pages = [
      list(soldAt(9, start - hour)),
      // Another machine has booked one of these.
      list(soldAt(5, start - 30 * hour), soldAt(4, start - 40 * hour)),
      list(soldAt(3, start - 50 * hour)),
    ];
    const tells = (page: number, before: string) =>
      fanslyTells(embedded, { answer: [notifications.replace('before=0', `before=${before}`), pages[page]] });
    tells(0, '0');
    await clock.pass(0);
    // Somebody scrolls down their list meanwhile, and then Fansly doesn't answer.
    tells(2, sale(4).id);
    await clock.pass(2 * minute);
    expect([probes(), bookings]).toEqual([[sale(9).id], []]);
    tells(0, '0');
    await clock.pass(0);
    // Page 1 is the answer to before sale 9, and page 2 to before sale 4. Page 1 contains sale 4,
    // which is known, and the reading still goes on to the page after it.
    for (const [page, number] of [9, 4].entries()) {
      tells(page + 1, sale(number).id);
      await clock.pass(0);
    }
    expect(probes()).toEqual([9, 9, 4].map((number) => sale(number).id));
    await clock.pass(5_000);
    expect(bookings.map(({ sourceHash }) => sourceHash)).toEqual([5, 9].map((id) => `fansly:${sale(id).id}`));
    expect(alerts()).toHaveLength(0);
  });

  it('goes back a month at most, and books nothing of which nobody knows when it was', async () => {
    const { embedded, bookings, clock } = await startWatch();
    // 31 days, just past the limit. The sale is booked nevertheless, since it stands on a page
    // that was read anyway, but no older page is asked for. Sale 9 has no createdAt and is left
    // out.
    const old = clock.millis() - 31 * 24 * 60 * minute;
    fanslyTells(embedded, { answer: [notifications, list(sale(9), soldAt(8, old))] });
    await clock.pass(5_000);
    expect(embedded.sent.filter(({ channel }) => channel === 'dovra:purchase-probe')).toEqual([]);
    expect(bookings).toMatchObject([{ createdAt: new Date(old).toISOString() }]);
  });

  it('is news when it happened since the start, however long the computer slept', async () => {
    const { embedded, alerts, bookings, clock } = await startWatch();
    // Sale 2 falls 15 seconds after the start and sale 1 almost an hour before it. When the list
    // is read, both are hours old, so it is the start that separates news from history and not the
    // age: one alert, two bookings.
    const slept = clock.millis() + 15_000;
    clock.advance(3 * 60 * minute);
    fanslyTells(embedded, {
      answer: [notifications, list(soldAt(2, slept), soldAt(1, slept - 60 * minute))],
    });
    await clock.pass(0);
    const older = notifications.replace('before=0', `before=${sale(1).id}`);
    // An empty older page ends the reading, and only then can what was collected be booked.
    fanslyTells(embedded, { answer: [older, list()] });
    await clock.pass(5_000);
    expect([alerts().length, bookings.length]).toEqual([1, 2]);
  });
});

it('takes what a creator has sold before she was added for no news', async () => {
  const creators = [ada];
  const { platform, alerts, clock } = await startWatch({ creators });
  await clock.pass(3 * 60 * minute);
  creators.push({ ...ada, id: 8, handle: 'beth', display_name: 'Beth' });
  const page = platform.windows[0]!.embeds(home, 'persist:fansly-crm-a-creator-8')!;
  await clock.pass(minute);
  const sold = (number: number, ago: number) => ({ ...sale(number), createdAt: clock.millis() - ago });
  // Beth was added a minute ago. Sale 2 is ten seconds old and is news; sale 1 is an hour old,
  // which is after the app started but before she was added, so it must stay silent.
  const response = [sold(2, 10_000), sold(1, 60 * minute)];
  fanslyTells(page, { answer: [notifications, { success: true, response }] });
  await clock.pass(5_000);
  expect(alerts()).toMatchObject([{ creatorId: 8, fingerprint: `fansly:${sale(2).id}` }]);
});

it('leaves nothing of one workspace to the next, whose creators go by the same ids', async () => {
  const creators = [ada];
  const { window, windows, embedded, alerts, bookings, sessions, clock, platform } = await startWatch({
    creators,
  });
  window.sends('sync:authenticated');
  await clock.pass(10_000);
  fanslyTells(embedded, { message: sale(1) });
  await clock.pass(3_000);
  window.sends('sync:signed-out');
  await clock.pass(10);
  expect(platform.pages().filter(({ kind }) => kind === 'hidden')).toEqual([]);
  expect(sessions).toEqual([partition]);

  // Speaks from the page of the workspace that was left, with 77 dollars, an amount used nowhere
  // else. If it got through, 7_700 would show up among the alerts. It is tried while signed out,
  // right after the next sign-in and once more a second later.
  const tellOld = () => {
    embedded.sends('dovra:purchase-detected', { ...toast(), amountCents: 7_700, fingerprint: 'late' });
    fanslyTells(embedded, { message: sale(3, 77) });
  };
  tellOld();
  await clock.pass(10 * 60_000);
  expect(platform.pages().filter(({ kind }) => kind === 'hidden')).toEqual([]);

  // Replaced within the same array, which the fake service goes on reading. The id stays 7, so the
  // creator alone can't tell the workspaces apart; the session can.
  creators.splice(0, 1, { ...ada, agency_id: 2, agency_session_namespace: 'b' });
  window.sends('sync:authenticated');
  tellOld();
  await clock.pass(1_000);
  tellOld();
  const next = windows[0]!.embeds(home, 'persist:fansly-crm-b-creator-7')!;
  knowsBuyer(next);
  fanslyTells(next, { message: sale(4) });
  await clock.pass(3_000);
  expect(alerts().map(({ amountCents }) => amountCents)).toEqual([1_500, 1_500]);
  expect(bookings).toHaveLength(2);
  expect(sessions[1]).toBe('persist:fansly-crm-b-creator-7');
});

it('takes what a list holds at first for old, even nothing', async () => {
  const { embedded, alerts } = await startWatch();
  const list = (...response: object[]) => ({ success: true, response });
  // A refusal and a failed request come before the empty list. Neither may lead to an alert, and
  // the empty one then counts as a first list, which makes sale 5 new although it has no date.
  fanslyTells(embedded, { answer: [notifications, { success: false }] });
  fanslyTells(embedded, { answer: [notifications, {}, 500] });
  fanslyTells(embedded, { answer: [notifications, list()] });
  expect(alerts()).toHaveLength(0);
  fanslyTells(embedded, { answer: [notifications, list(sale(5))] });
  await settled();
  expect(alerts()).toHaveLength(1);
  // Further down the list, and among the entries of one kind, it is all long ago.
  fanslyTells(embedded, { answer: [notifications.replace('before=0', 'before=5'), list(sale(1, 20))] });
  fanslyTells(embedded, { answer: [`${notifications}7`, list(sale(2, 30))] });
  // Sale 6 is the one new entry. Sale 5 was announced before, and sale 1 was already seen further
  // down, so 4_000 is the single amount that is added.
  fanslyTells(embedded, { answer: [notifications, list(sale(6, 40), sale(5), sale(1, 20))] });
  await settled();
  expect(alerts().map(({ amountCents }) => amountCents)).toEqual([1_500, 4_000]);
});

it('books the sales of a creator whom the window’s user may not see, and tells nobody', async () => {
  const { embedded, window, alerts, bookings, clock, platform } = await startWatch();
  // The 404 stops the alert and the desktop notice but not the booking, which doesn't depend on
  // who sits at the window.
  window.onRun = () => 404;
  fanslyTells(embedded, { message: sale(1) });
  await clock.pass(60_000);
  expect([alerts().length, platform.desktop.notices.length, bookings.length]).toEqual([0, 0, 1]);

  // One that comes while the page loads anew is told when it can answer.
  window.onRun = () => Promise.reject(new Error('The page has gone'));
  embedded.sends('dovra:purchase-detected', { ...toast(), amountCents: 2_000, fingerprint: 'other' });
  await clock.pass(1_500);
  window.onRun = () => 204;
  await clock.pass(1_000);
  expect(alerts()).toMatchObject([{ amountCents: 2_000 }]);
});

it('has the page read the price that a message on the socket lacks', async () => {
  const { embedded, alerts } = await startWatch();
  // The sale's id is there but no metadata, so there is no amount to announce. The shell asks the
  // page to look instead of alerting without a price.
  fanslyTells(embedded, { message: { serviceId: 9, event: { type: 1, notification: { id: '5' } } } });
  expect(alerts()).toHaveLength(0);
  expect(embedded.sent.at(-1)?.channel).toBe('dovra:purchase-probe');
});

it('watches a creator in the window’s page, and in a hidden one while that is out of order', async () => {
  const { window, embedded, monitors, clock, health } = await startWatch();
  window.sends('sync:authenticated');
  await embedded.load(home);
  await clock.pass(60_000);
  expect(monitors()).toHaveLength(0);
  expect((await health()).liveMonitors).toMatchObject([
    { creatorId: 7, connected: true, rendererType: 'embedded' },
  ]);

  // The order matters: after the first two the page is brought back and has to take over from the
  // hidden one, while a closed page can't be loaded again, so end comes last and leaves the loop.
  const troubles = {
    crash: () => embedded.emit('crashed', { reason: 'killed' }),
    'sign-in': () => (embedded.onRun = () => true),
    end: () => embedded.close(),
  };
  for (const [name, trouble] of Object.entries(troubles)) {
    await trouble();
    await clock.pass(40_000);
    expect(monitors(), name).toHaveLength(1);
    expect((await health()).liveMonitors, name).toMatchObject([{ connected: true, rendererType: 'hidden' }]);
    if (name === 'end') break;
    embedded.onRun = () => false;
    await embedded.load(home);
    await clock.pass(5_000);
    expect(monitors(), name).toHaveLength(0);
  }
});

it('watches a creator in a hidden page while the window’s doesn’t load or answer', async () => {
  const { window, embedded, monitors, clock } = await startWatch();
  window.sends('sync:authenticated');
  await embedded.load(home);
  await clock.pass(10_000);
  expect(monitors()).toHaveLength(0);

  // A load that began and doesn't end.
  embedded.navigate(home);
  // Nothing after 19 seconds and a hidden page after 21, so the patience with a load ends in
  // between.
  await clock.pass(19_000);
  expect(monitors()).toHaveLength(0);
  await clock.pass(2_000);
  expect(monitors()).toHaveLength(1);
  await embedded.load(home);
  await clock.pass(5_000);
  expect(monitors()).toHaveLength(0);

  // Holds the resolver of the question that is left hanging, so that the test can answer it later.
  // It starts as a function that does nothing, since no question has been put yet.
  let answer = (_asksForSignIn: boolean) => {};
  embedded.onRun = () => new Promise((resolve) => (answer = resolve));
  await clock.pass(45_000);
  expect(monitors()).toHaveLength(1);
  // Set before the hanging question is answered, so that the next one gets its reply at once
  // instead of hanging as well.
  embedded.onRun = () => false;
  answer(false);
  await clock.pass(5_000);
  expect(monitors()).toHaveLength(0);
});

it.each<[string, (page: FakePage) => unknown]>([
  ['hangs', (page) => (page.onRun = () => new Promise(() => {}))],
  ['never loads', (page) => page.navigate(home)],
])('has the hidden page look into what it has heard while the window’s %s', async (_, trouble) => {
  const { window, embedded, monitors, bookings, clock } = await startWatch({ knowsFans: false });
  window.sends('sync:authenticated');
  await embedded.load(home);
  trouble(embedded);
  await clock.pass(50_000);
  const hidden = monitors()[0] as FakePage;
  const search = vi.fn(() => ({ ok: true, isTold: true, isName: false, books: [] }));
  knowsBuyer(hidden);
  doesJob(hidden, 'sale-search', search);
  // 40 dollars here and 15 in the toast make two separate sales. The first is booked with the
  // buyer whom the hidden page knows; the second has no number and leads to the one search.
  fanslyTells(hidden, { message: sale(1, 40) });
  hidden.sends('dovra:purchase-detected', toast('Sam has tipped you $15'));
  await clock.pass(3_000);
  expect(bookings).toMatchObject([{ amountCents: 4_000, fan: { platformFanId: sam.chatAccountId } }]);
  expect(search).toHaveBeenCalledOnce();

  // The window's page comes to itself, and answers what it was asked.
  for (const { channel, payload } of embedded.sent) {
    if (channel === 'dovra:purchase-buyer')
      embedded.sends('dovra:purchase-detected', {
        ...(payload as object),
        ...sam,
        chatIdentityVerified: true,
      });
  }
  await clock.pass(minute);
  expect(bookings).toHaveLength(1);
});

it('watches each creator without a page in the window while somebody is signed in', async () => {
  const { window, monitors, clock, health, platform } = await startWatch({ isShown: false });
  expect(monitors()).toHaveLength(0);
  window.sends('sync:authenticated');
  await clock.pass(3_000);
  const [monitor] = monitors();
  expect(monitor).toMatchObject({ url: 'https://fansly.com/notifications', partition: { name: partition } });
  expect((await health()).liveMonitors).toMatchObject([{ creatorId: 7, connected: true }]);

  await clock.pass(60_000);
  expect(monitors()).toEqual([monitor]);
  monitor!.emit('crashed', { reason: 'killed' });
  // A crash is replaced without any wait. A page that merely stops answering, as the second one
  // does below, takes up to 45 seconds, since its silence has to last before it counts.
  await clock.pass(0);
  const [second] = monitors();
  expect(monitors()).toHaveLength(1);
  expect(second).not.toBe(monitor);
  second!.onRun = () => new Promise(() => {});
  await clock.pass(45_000);
  expect(monitors()).toHaveLength(1);
  expect(monitors()).not.toEqual([second]);

  window.sends('sync:signed-out');
  await clock.pass(60_000);
  expect(monitors()).toHaveLength(0);
  // After pages were opened, replaced and closed, no page may have gathered more than one
  // observer, or a single message would be heard several times.
  expect(platform.pages().every(({ observers }) => observers.size <= 1)).toBe(true);
});

it('watches the others when one creator’s page can’t be opened, and that one half a minute later', async () => {
  const { window, monitors, clock, platform } = await startWatch({
    creators: [ada, { ...ada, id: 8 }],
    isShown: false,
  });
  // Fails just the first call, which is for Ada, as the page that does open is that of creator 8.
  // Her next try comes within the following 30 seconds.
  vi.spyOn(platform, 'openHiddenPage').mockRejectedValueOnce(new Error('No page'));
  window.sends('sync:authenticated');
  await clock.pass(3_000);
  expect(monitors().map(({ partition: own }) => own?.name)).toEqual(['persist:fansly-crm-a-creator-8']);
  await clock.pass(30_000);
  expect(monitors()).toHaveLength(2);
});

it('leads a page that stands on a sign-in back to the notifications', async () => {
  const { window, monitors, clock } = await startWatch({ isShown: false });
  window.sends('sync:authenticated');
  await clock.pass(3_000);
  const [monitor] = monitors();
  const load = vi.spyOn(monitor!, 'load');
  // True says that the page shows a sign-in. It is left alone for that time, so that a load
  // doesn't interrupt it; once the reply is false, the notifications are loaded, and just once in
  // a minute.
  const run = vi.spyOn(monitor!, 'run').mockResolvedValue(true);
  await clock.pass(30_000);
  expect(load).not.toHaveBeenCalled();
  run.mockResolvedValue(false);
  await clock.pass(60_000);
  expect(load.mock.calls.map(([url]) => url)).toEqual(['https://fansly.com/notifications']);
});

it('loads a page again until it is there, one load at a time', async () => {
  const { window, monitors, clock, platform, health } = await startWatch({ isShown: false });
  let loads = 0;
  // Has to be registered before the sign-in, which is what opens the hidden page; otherwise its
  // first load would be missed. The first two loads fail and the third succeeds.
  platform.on('page-created', ({ page }) => {
    if (!isMonitor(page)) return;
    (page as FakePage).onLoad = () =>
      ++loads < 3 ? { code: -105, description: 'ERR_NAME_NOT_RESOLVED' } : undefined;
  });
  window.sends('sync:authenticated');
  // One millisecond short of eight seconds, and still a single load. The next ten seconds bring
  // the second and the third, after which the error is cleared and the page counts as connected.
  await clock.pass(7_999);
  expect(loads).toBe(1);
  expect((await health()).liveMonitors[0]).toMatchObject({
    connected: false,
    lastError: 'ERR_NAME_NOT_RESOLVED (-105) https://fansly.com/notifications',
  });
  await clock.pass(10_000);
  expect(loads).toBe(3);
  expect((await health()).liveMonitors[0]).toMatchObject({ connected: true, lastError: '' });
  expect(monitors()).toHaveLength(1);
});

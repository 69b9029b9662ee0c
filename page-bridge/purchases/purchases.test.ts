// @vitest-environment happy-dom
import { FanslyRefusal } from '../gateway/envelope.ts';
import { beforeEach, describe, expect, it, test } from 'vitest';
import { fakeClock, type FakeClock } from '../../testing/fake-clock.ts';
import { fanslySite } from '../../shared/fansly/site.ts';
import type { PagePurchaseSignal } from '../../shared/fansly/purchase-text.ts';
import type { PageHost } from '../../shared/page-host.ts';
import { layOutPage } from '../testing/laid-out-page.ts';
import { createPurchaseAlerts, type DetectedPurchase } from './alerts.ts';
import { createTellBuyer } from './buyer.ts';
import { createHeaderBalance } from './header-balance.ts';
import { createNotificationsRead } from './notifications-read.ts';
import { createToastReader } from './toasts.ts';

let clock: FakeClock;
// A new clock for each test keeps timers left over from one test from firing in the next. `void`
// drops the assigned value, since Vitest takes a function returned from `beforeEach` for a
// cleanup.
beforeEach(() => void (clock = fakeClock()));

describe('the balance in the header', () => {
  const shown = (amount: string, at = '1000 20 80 20') =>
    `<header><span at="${at}">$${amount}</span></header>`;

  /** Shows one balance after the other, each for so long, and answers the rises in cents. */
  function watch(...balances: [html: string, ms: number][]) {
    // The page is swapped before the watcher looks, and the clock moves only after that, so the
    // milliseconds beside each page are how long that balance stands there before the next one
    // replaces it.
    const document = layOutPage('');
    const rises: number[] = [];
    const balance = createHeaderBalance({
      document,
      clock,
      report: ({ amountCents }) => void rises.push(amountCents),
    });
    for (const [html, ms] of balances) {
      document.body.innerHTML = html;
      balance.observeHeaderRevenueIncrease();
      clock.advance(ms);
    }
    return rises;
  }

  // Rises are in cents: 1,115.00 after 100.00 is 1,015.00, so 101_500, which also needs the
  // thousands comma read rightly. A rise that stands for 200 ms is dropped, one that stands for
  // 350 ms counts. After a fall the lower balance is the new base, so 60.00 after 50.00 gives
  // 1_000. The jump of 200,000 dollars isn't reported but still becomes the base, which is why the
  // next dollar gives 100.
  test.each<[string, [string, number][], number[]]>([
    [
      'a rise that stays',
      [
        [shown('100.00'), 350],
        [shown('1,115.00'), 350],
      ],
      [101_500],
    ],
    [
      'a rise that goes at once',
      [
        [shown('100.00'), 350],
        [shown('115.00'), 200],
        [shown('100.00'), 350],
      ],
      [],
    ],
    [
      'a fall, and a rise from there',
      [
        [shown('100.00'), 350],
        [shown('50.00'), 350],
        [shown('60.00'), 350],
      ],
      [1_000],
    ],
    [
      'a rise beyond belief',
      [
        [shown('100.00'), 350],
        [shown('200,100.00'), 350],
        [shown('200,101.00'), 350],
      ],
      [100],
    ],
    [
      'a price further down',
      [
        [shown('100.00'), 350],
        [shown('115.00', '1000 300 80 20'), 350],
      ],
      [],
    ],
    [
      'what a fan writes',
      [
        [shown('100.00', '900 20 90 20'), 350],
        [
          `${shown('100.00', '900 20 90 20')}<div><div style="overflow-y: auto"><span at="600 90 40 20">$900</span></div></div>`,
          350,
        ],
      ],
      [],
    ],
  ])('%s', (_case, balances, rises) => expect(watch(...balances)).toEqual(rises));
});

describe('toasts', () => {
  const text = 'Sam has purchased your media for $15';
  const toast = (words = text) =>
    `<div role="alert" at="900 20 300 60"><p at="900 20 260 40">${words}</p><button>Close</button></div>`;

  /** Adds each piece to the page by itself, and answers what is reported. */
  function read(pieces: string[]) {
    // The clock stands still in these cases, so what is reported comes from the moment the toast
    // is seen, and the third value tells history (false) from a sale to announce (true).
    const document = layOutPage('');
    const reports: [string, number, boolean][] = [];
    const reader = createToastReader({
      window,
      clock,
      report: ({ buyer, amountCents }, notify) => void reports.push([buyer, amountCents, notify]),
    });
    for (const html of pieces) {
      document.body.innerHTML = html;
      // The reader takes nothing from a record but `addedNodes`, and spreads it, so any iterable
      // of nodes will do behind the cast.
      reader.inspectPurchaseMutations([
        { addedNodes: document.body.childNodes } as unknown as MutationRecord,
      ]);
    }
    return reports;
  }

  // The chat line sits in an element whose class passes for a toast's, so only the scrolling
  // container rules it out; the page's own text has neither such a class nor green. The two cases
  // of history cross different limits: one toast of 3 elements and 60 empty ones make 63, beyond
  // 40, while four toasts make just 12 elements but 4 sales, beyond 3.
  test.each<[string, string, [string, number, boolean][]]>([
    ['is read once, whatever surrounds its text', toast(), [['Sam', 1_500, true]]],
    [
      'names the buyer beside the sale',
      `<div class="toast" at="900 20 300 60">Sam <span at="930 20 200 20">has purchased it for $15</span></div>`,
      [['Sam', 1_500, true]],
    ],
    [
      'is green',
      `<div style="color: rgb(40, 200, 90)" at="900 20 300 60">@Ada tipped €5,50</div>`,
      [['Ada', 550, true]],
    ],
    [
      'is no line of a chat',
      `<div class="notification-colour" style="overflow-y: scroll"><p at="600 300 300 20">${text}</p></div>`,
      [],
    ],
    ["is no text of the page's own", `<p at="600 300 300 20">${text}</p>`, []],
    ['among many elements is history', toast() + '<i></i>'.repeat(60), [['Sam', 1_500, false]]],
    [
      'among many is history',
      ['A', 'B', 'C', 'D'].map((name) => toast(`${name} bought it for $5`)).join(''),
      ['A', 'B', 'C', 'D'].map((name) => [name, 500, false]),
    ],
  ])('a toast %s', (_case, html, reports) => expect(read([html])).toEqual(reports));

  /** A page on which toasts come and go, and which tells how many sales were reported as sure or old. */
  function watchToasts() {
    // Sets of fingerprints, because a doubtful sale is reported twice under one fingerprint: first
    // as perhaps old, then without that mark once it has gone as a toast does.
    const page = layOutPage('');
    const sure = new Set<string>();
    const maybe = new Set<string>();
    const reader = createToastReader({
      window,
      clock,
      report: ({ fingerprint, mayBeOld, mayBeListed }, notify) =>
        void (notify && (mayBeOld || mayBeListed ? maybe : sure).add(fingerprint)),
    });
    // Even without added nodes the call matters: the reader then notices a new address and the
    // toasts that have left the page.
    const changed = (addedNodes: ArrayLike<Node> = []) =>
      reader.inspectPurchaseMutations([{ addedNodes } as unknown as MutationRecord]);
    const draw = () => {
      page.body.insertAdjacentHTML('beforeend', toast());
      const drawn = page.body.lastElementChild!;
      changed([drawn]);
      return drawn;
    };
    return {
      draw,
      wait: (seconds: number) => clock.advance(seconds * 1_000),
      // The reader must hear of the removal before the clock moves, as the second it waits for a
      // redrawn toast starts there. The full second lets that wait run out, so a sale held back
      // until then is reported.
      go: (drawn: Element) => {
        drawn.remove();
        changed();
        clock.advance(1_000);
      },
      // Just the path changes and the toasts stay, so a test decides itself whether they go with
      // the old address or outlast it.
      openChat: (id: number) => {
        window.history.pushState({}, '', `/messages/${id}`);
        changed();
      },
      // A fingerprint that became sure no longer counts as old, though it was reported as doubtful
      // before.
      sales: () => ({ sure: sure.size, old: [...maybe].filter((name) => !sure.has(name)).length }),
    };
  }

  test('count equal tips, also seconds apart, side by side, and after another chat was opened', () => {
    const { draw, go, wait, openChat, sales } = watchToasts();
    // Past the first ten seconds, in which whatever is drawn may be old.
    wait(20);
    // Each tip goes after 5 s and the next comes 15 s later, long after the second in which it
    // would pass for the same toast drawn anew. No equal one is left by then, so each is reported
    // at once.
    for (let tip = 1; tip <= 6; tip += 1) {
      const drawn = draw();
      wait(5);
      go(drawn);
      wait(14);
    }
    expect(sales()).toEqual({ sure: 6, old: 0 });
    const first = draw();
    wait(3);
    // Three seconds after its equal, which still shows, this one is held back as doubtful. It
    // becomes the eighth sale only when it goes by itself, 5 s after it came.
    const second = draw();
    wait(2);
    go(first);
    wait(2);
    go(second);
    expect(sales()).toEqual({ sure: 8, old: 0 });
    // Drawn 4 s after the address changed, a toast is first reported as perhaps listed. It goes 9
    // s after the change, too late to have left with the old address, and so turns sure.
    for (let chat = 1; chat <= 4; chat += 1) {
      wait(50);
      openChat(chat);
      wait(4);
      const drawn = draw();
      wait(5);
      go(drawn);
    }
    expect(sales()).toEqual({ sure: 12, old: 0 });
  });

  test('may be old as the page loads, and are when a page lists them until it is left', () => {
    const { draw, go, wait, openChat, sales } = watchToasts();
    // Drawn at 0 s, as the page loads, it is reported as perhaps old and stays so: its going
    // proves nothing, since it was never held as doubtful.
    const drawn = draw();
    wait(5);
    go(drawn);
    expect(sales()).toEqual({ sure: 0, old: 1 });
    wait(60);
    // Another chat is opened while a toast shows, and the page draws it anew.
    const shown = draw();
    wait(3);
    // A toast that goes within 2 s of a new address may return for 10 s instead of one. The one
    // drawn a second later therefore takes over the first sighting and adds no sale.
    openChat(7);
    go(shown);
    const redrawn = draw();
    wait(3);
    go(redrawn);
    expect(sales()).toEqual({ sure: 1, old: 1 });
    wait(60);
    openChat(1);
    // Drawn right after the chat opened and gone only with the next change of address, this is how
    // a listed sale behaves, so it remains old.
    const listed = draw();
    wait(20);
    openChat(2);
    go(listed);
    expect(sales()).toEqual({ sure: 1, old: 2 });
  });

  // In the second and third case an equal toast still stands when the last one is drawn at 60 s.
  // That one is held back as doubtful and not reported, which leaves one fingerprint.
  test.each<[string, (toast: Element) => void, number]>([
    ['after the first has gone is another sale', (toast) => toast.remove(), 2],
    ['beside the first is the same', () => undefined, 1],
    ['drawn in its place is the same', (toast) => toast.replaceWith(toast.cloneNode(true)), 1],
  ])('an equal toast %s', (_case, meanwhile, sales) => {
    const document = layOutPage('');
    const fingerprints = new Set<string>();
    const reader = createToastReader({
      window,
      clock,
      report: ({ fingerprint }) => void fingerprints.add(fingerprint),
    });
    const inspect = (addedNodes: ArrayLike<Node>) =>
      reader.inspectPurchaseMutations([{ addedNodes } as unknown as MutationRecord]);
    const show = () => {
      document.body.insertAdjacentHTML('beforeend', toast());
      inspect([document.body.lastElementChild!]);
    };
    show();
    clock.advance(5_000);
    meanwhile(document.body.lastElementChild!);
    // With the first toast removed this list is empty, yet the call is needed, for it is what
    // tells the reader that the toast has gone.
    inspect(document.body.children);
    clock.advance(55_000);
    show();
    expect(fingerprints.size).toBe(sales);
  });
});

describe('a report', () => {
  const sale: DetectedPurchase = {
    amountCents: 1_500,
    amount: 15,
    currency: 'USD',
    buyer: 'Sam',
    kind: 'purchase',
    rawText: '',
    detectedAt: '',
    fanslyMediaId: '',
    fingerprint: 'fansly:1',
  };
  // The handle differs from the buyer "Sam" by its sign and its capitals, and the display name
  // doesn't fit at all, so the match has to come from the handle, whatever its case.
  const sam = {
    groupId: '501',
    accountId: '100000001',
    handle: '@SAM',
    displayName: 'S',
    avatarUrl: '',
    verified: true,
  };
  let sent: PagePurchaseSignal[];
  let refreshed: string[];
  const alerts = () => {
    sent = [];
    refreshed = [];
    return createPurchaseAlerts({
      window,
      document,
      clock,
      shell: { send: (_channel, signal) => void sent.push(signal as PagePurchaseSignal) } as PageHost,
      readOpenFan: () => sam,
      refreshFanSpend: (accountId) => void refreshed.push(accountId),
    });
  };

  it('carries the open chat only when its fan is the buyer', () => {
    const { rememberPurchaseAlert } = alerts();
    rememberPurchaseAlert(sale);
    // Another fingerprint, or this report would be dropped as a repeat of the first. It is still
    // sent, but with empty chat fields, and no spending is refreshed for it.
    rememberPurchaseAlert({ ...sale, buyer: 'Ada', fingerprint: 'fansly:2' });
    expect(sent).toMatchObject([
      { chatGroupId: '501', chatAccountId: sam.accountId, chatHandle: '@SAM', chatIdentityVerified: true },
      { chatGroupId: '', chatAccountId: '', chatHandle: '', chatIdentityVerified: false },
    ]);
    expect(refreshed).toEqual([sam.accountId]);
  });

  it('is made once in ten minutes, and not for what was there before', () => {
    const { rememberPurchaseAlert } = alerts();
    // With `false` the sale is only remembered. The try at 5 minutes is therefore silent, and
    // mustn't start the ten minutes anew: the one at 11 minutes comes just 6 after it and is sent.
    rememberPurchaseAlert(sale, false);
    clock.advance(5 * 60_000);
    rememberPurchaseAlert(sale);
    expect(sent).toHaveLength(0);
    clock.advance(6 * 60_000);
    rememberPurchaseAlert(sale);
    expect(sent).toHaveLength(1);
  });
});

it('tells the buyer of a purchase by its chat, and nobody where Fansly names none', async () => {
  const sent: unknown[] = [];
  const fan = { groupId: '501', accountId: '100000001', handle: '@sam', displayName: 'Sam', avatarUrl: '' };
  let isBusy = true;
  // One chat is known, older ones yield nothing and the search by name finds nobody. So 501 is
  // told by its chat, 503 can be told only by its medium, and 502 by nothing.
  const tellBuyer = createTellBuyer({
    window,
    document,
    clock,
    shell: { send: (_channel, signal) => void sent.push(signal) } as PageHost,
    identities: {
      get: (groupId) => (groupId === '501' ? { ...fan, verified: true } : undefined),
      fetchMessagingPartnerAccountId: async (groupId) => (groupId === '501' ? fan.accountId : ''),
      readOlder: async () => false,
    },
    findFanNames: async () => [],
    site: fanslySite,
    gateway: {
      readFanslyApiHeaders: () => ({}),
      // A copy that was made for one fan, who hasn't written for long.
      fetchFanslyResponse: async (address) => {
        if (isBusy) throw new FanslyRefusal('Too many requests', 429);
        // The account that owns the medium, "1", is on its own list of allowed accounts too. It
        // must be passed over, which leaves 100000002 as the buyer.
        return address.includes('800000009')
          ? [{ mediaId: 'file', accountId: '1', whitelist: [{ accountId: '100000002' }, { accountId: '1' }] }]
          : [];
      },
    },
  });
  // A purchase without its medium may pass for a tip, so nothing is told until Fansly has answered.
  const bought = {
    fingerprint: 'fansly:503',
    buyer: 'En kund',
    chatGroupId: '501',
    fanslyMediaId: '800000009',
  };
  // The refusal must neither be thrown to the caller nor use up the sale: the same fingerprint is
  // sent further down, once answers come.
  await tellBuyer(bought);
  expect(sent).toEqual([]);
  isBusy = false;
  for (const [chatGroupId, fanslyMediaId] of [
    ['501', ''],
    ['502', ''],
    ['503', '800000009'],
  ]) {
    await tellBuyer({ fingerprint: `fansly:${chatGroupId}`, buyer: 'En kund', chatGroupId, fanslyMediaId });
  }
  expect(sent).toMatchObject([
    {
      fingerprint: 'fansly:501',
      chatDisplayName: 'Sam',
      chatAccountId: fan.accountId,
      chatIdentityVerified: true,
    },
    { fingerprint: 'fansly:503', chatAccountId: '100000002', fanslyFileId: 'file' },
  ]);
});

it('has Fansly tell its notifications every minute, and sooner only when asked after half of one', async () => {
  const reads: number[] = [];
  // Times are counted from here. The first read is due only because the fake clock already stands
  // at half a minute or more, as the last read is taken to be at 0 to begin with.
  const start = clock.millis();
  const notifications = createNotificationsRead({
    clock,
    site: fanslySite,
    gateway: {
      dovraFanslyFetch: async () => {
        reads.push((clock.millis() - start) / 1000);
        return new Response('{}');
      },
      readFanslyApiHeaders: () => ({}),
      isReadyForOwnWork: () => true,
    },
  });
  const probe = () => notifications.pollFanslyPurchaseNotifications({ force: true });
  expect(await probe()).toBe(true);
  notifications.schedulePurchaseNotificationPoll();
  // The next poll is set only when the promise of the last one has settled, so time has to pass
  // with an `await` for the chain to go on.
  await clock.pass(20_000);
  expect(await probe()).toBe(false);
  await clock.pass(70_000);
  // At 90 s the regular read of 60 s lies exactly 30 s back, and the gap counts as kept when it is
  // reached, not only when it is exceeded.
  expect(await probe()).toBe(true);
  await clock.pass(90_000);
  // The regular read at 120 s came too soon after the one that was asked for.
  expect(reads).toEqual([0, 60, 90, 180]);
});

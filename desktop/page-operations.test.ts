/*
 * Checks, on a fake platform, how requests for work in the creators' pages are routed, answered
 * and recorded. A test usually opens the app, embeds pages in their creators' partitions and gives
 * them a job handler through doesJob, then asks through the window's page. It compares the answer,
 * what was posted to the service, or the page's own counts of jobs, focus and clicks. Where
 * waiting matters, the test moves the clock itself, so a request that needs time must be left
 * pending until the clock has passed.
 */
import { expect, test } from 'vitest';
import type { FakePage, FakeWindow } from './platform/testing/fake-platform.ts';
import { doesJob, type JobFields } from './testing/page-jobs.ts';
import { createTestApp } from './testing/test-app.ts';

/**
 * Ties a page to its creator: creator 1 lives in 'persist:fansly-crm-a-creator-1'. A request with
 * an empty partition is matched by the creator id alone.
 */
const partition = (creator: number) => `persist:fansly-crm-a-creator-${creator}`;
const fansly = 'https://fansly.com';

const open = (window: FakeWindow, creator: number, path = '/home') =>
  window.embeds(fansly + path, partition(creator))!;

/** A service that takes everything, and remembers it. */
function recorder(answers: Record<string, object> = {}) {
  const posts: { path: string; body: JobFields }[] = [];
  // Notes each request before answering it, so that those without a prepared answer, which get an
  // empty object, are remembered too. A request without a body counts as an empty one.
  const service = (url: URL, { body }: RequestInit) => {
    posts.push({ path: url.pathname, body: JSON.parse((body as string) ?? '{}') as JobFields });
    return Response.json(answers[url.pathname] ?? {});
  };
  // Gives the bodies posted to exactly this path, in the order they came.
  const to = (path: string) => posts.filter((post) => post.path === path).map(({ body }) => body);
  return { service, to };
}

/**
 * Meets every condition for being recorded: verified, a single sale and above zero. The tests
 * below spoil one of these at a time.
 */
const purchase = {
  id: 'fansly-ppv:1:2',
  verified: true,
  aggregated: false,
  amountCents: 1500,
  groupId: '77',
};

// The last column counts the jobs given to creator 1 at /home, creator 1 at /messages/5 and
// creator 2, in this order. So [0, 1, 0] means that the messages page won, although the one at
// /home was opened earlier.
test.each([
  ['the page in the messages before the others', 1, { creatorId: 1 }, [0, 1, 0]],
  ['no other creator’s page', 3, { creatorId: 3 }, [0, 0, 0]],
  [
    'the page of a creator whose partition is no Fansly name',
    2,
    { partition: 'other', creatorId: 2 },
    [0, 0, 1],
  ],
  ['no page for names that name nothing', 1, { partition: 'other', creatorId: 'x' }, [0, 0, 0]],
  [
    'no page for a creator in another one’s partition',
    1,
    { partition: partition(1), creatorId: 2 },
    [0, 0, 0],
  ],
])('staging takes %s', async (_name, _creator, whose, expected) => {
  const window = await createTestApp().open();
  // The oldest page of creator 1, without a handler and outside the counts: if it were chosen, the
  // first row would fail.
  open(window, 1, '/creator/earnings/statistics');
  const pages = [open(window, 1), open(window, 1, '/messages/5'), open(window, 2)];
  for (const page of pages) doesJob(page, 'stage-composer', (fields) => ({ ok: true, fields }));
  const result = await window.page.asks('fansly:stage-composer', {
    partition: '',
    ...whose,
    composerPayload: { text: 'hi', __requestId: 'mine' },
  });
  expect(pages.map(({ sent }) => sent.length)).toEqual(expected);
  expect(result).toMatchObject(
    expected.includes(1) ? { ok: true, fields: { text: 'hi' } } : { ok: false, reason: 'no_webview' },
  );
  // The keyboard goes to the page that took the message, and to no other.
  expect(pages.map(({ focusCount }) => focusCount)).toEqual(expected);
});

test('a message that finds its chat by itself leaves the keyboard where the user writes', async () => {
  const window = await createTestApp().open();
  const page = open(window, 1);
  doesJob(page, 'stage-composer', () => ({ ok: true }));
  const message = { priceCents: 500, paidMedia: [{}], previewMedia: [], stagedFor: { groupId: '5' } };
  const focused = [];
  // The same message without and then with preview media. The focus count adds up, so [0, 1] means
  // that the first left the keyboard alone and the second took it once.
  for (const composerPayload of [message, { ...message, previewMedia: [{}] }]) {
    await window.page.asks('fansly:stage-composer', { creatorId: '1', partition: '', composerPayload });
    focused.push(page.focusCount);
  }
  expect(focused).toEqual([0, 1]);
});

test('a window closed during a send is only out of sight until the message is booked', async () => {
  const { open: start, clock, ended } = createTestApp();
  const window = await start();
  const page = open(window, 1);
  const staged = { creatorId: '1', partition: '' };
  let arrive = (_result: object) => {};
  // The handler swaps in the real resolve once the job reaches the page, so the test decides when
  // the send is finished.
  doesJob(page, 'stage-composer', () => new Promise((resolve) => (arrive = resolve)));
  const send = async () => {
    const sent = window.page.asks('fansly:stage-composer', staged);
    await window.close();
    // The user sees the window go, but it has to live on, since the answer is still due.
    expect(window).toMatchObject({ open: true, state: { visible: false } });
    arrive({ ok: true });
    await sent;
  };
  await send();
  // Coming back to the window calls off the closing. In the second round nobody comes back, and
  // the app ends.
  await window.focus();
  await clock.pass(10_000);
  expect(ended.count, 'the user came back').toBe(0);
  await send();
  await clock.pass(10_000);
  expect(ended.count).toBe(1);
});

test('a creator without a page gets a hidden one to look what became of a message, and never to send one', async () => {
  const { open: start, platform } = createTestApp();
  const window = await start();
  const hidden: FakePage[] = [];
  // The hidden page is made in the middle of a request, so its handler has to be attached the
  // moment it appears.
  platform.on('page-created', ({ page }) => {
    if (page.kind !== 'hidden') return;
    hidden.push(page as FakePage);
    doesJob(page as FakePage, 'stage-composer', () => ({ ok: true }));
  });
  const ask = (composerPayload: object) =>
    window.page.asks('fansly:stage-composer', { creatorId: 1, partition: partition(1), composerPayload });
  expect(await ask({ text: 'hi' })).toEqual({ ok: false, reason: 'no_webview' });
  expect(hidden).toEqual([]);
  expect(await ask({ text: 'hi', onlyLook: true })).toEqual({ ok: true });
  // One page was made, in the creator's own partition, and it was closed again after the look.
  expect(hidden.map(({ alive, partition }) => [alive, partition?.name])).toEqual([[false, partition(1)]]);
  const page = open(window, 1);
  doesJob(page, 'stage-composer', () => ({ ok: true }));
  await ask({ text: 'hi', onlyLook: true });
  // With a page open the look goes there: one job, no focus taken, and still just the one hidden
  // page from before.
  expect([page.sent.length, page.focusCount, hidden.length]).toEqual([1, 0, 1]);
});

test('the window learns when a page says nothing, or too little', async () => {
  const { open: start, clock } = createTestApp();
  const window = await start();
  const page = open(window, 1);
  const ask = () => window.page.asks('fansly:stage-composer', { creatorId: '1', partition: '' });
  // Not awaited yet: the page has no handler, so only the passing of the clock can settle this.
  const silent = ask();
  await clock.pass(45_000);
  expect(await silent).toEqual({ ok: false, reason: 'stage_timeout' });
  // A bare string is no result; an object is expected.
  doesJob(page, 'stage-composer', () => 'fine');
  expect(await ask()).toEqual({ ok: false, reason: 'empty_result' });
});

test('fan earnings: proven purchases and tips are recorded with their fan, and nothing else is', async () => {
  const { service, to } = recorder();
  const window = await createTestApp({ service }).open();
  const fan = { platformFanId: '123456789' };
  const createdAt = '2026-03-10T12:00:00.000Z';
  // Aggregated, and yet recorded: what rules out a purchase does not rule out a tip.
  const tip = { id: 'fansly-earnings:1', type: 'tip', aggregated: true, amountCents: 500, createdAt };
  const result = {
    ok: true,
    fan,
    purchases: [
      purchase,
      { ...purchase, id: 'guessed', verified: false },
      { ...purchase, id: 'sum', aggregated: true },
      { ...purchase, id: 'free', amountCents: 0 },
      tip,
    ],
  };
  const asked: JobFields[] = [];
  doesJob(open(window, 1), 'fan-earnings', (fields) => {
    asked.push(fields);
    return result;
  });
  const request = {
    creatorId: 1,
    partition: partition(1),
    platformFanId: '123456789',
    avatarUrl: 'javascript:1',
  };
  // The window gets the page's result whole, including the purchases that are not recorded.
  expect(await window.page.asks('fansly:fan-earnings', request)).toEqual(result);
  // What the page is given has been cleaned: the avatar that is no web address became empty,
  // missing names are empty strings, and creator and partition stay behind.
  expect(asked).toEqual([
    { platformFanId: '123456789', handle: '', displayName: '', avatarUrl: '', force: false },
  ]);
  // The lists must match in length too, so this also proves that the unverified, the summed and
  // the free purchase were left out.
  expect(to('/api/internal/purchase')).toMatchObject([
    {
      creatorId: 1,
      sourceHash: purchase.id,
      amountCents: 1500,
      chatGroupId: '77',
      suppressNotification: true,
      fan,
    },
  ]);
  expect(to('/api/internal/fan-tips')).toMatchObject([{ creatorId: 1, fan, tips: [tip] }]);

  // Each case spoils one field of a good request, and all of them get the same reason.
  for (const wrong of [{ platformFanId: '12' }, { partition: 'persist:other' }, { creatorId: 'x' }]) {
    expect(await window.page.asks('fansly:fan-earnings', { ...request, ...wrong })).toEqual({
      ok: false,
      reason: 'invalid_fan_earnings_request',
    });
  }
});

/**
 * 25 chats read from offset 50 lead to 75, and no more are left, so a scan without trouble
 * completes the history.
 */
const scanned = { ok: true, groupsScanned: 25, groupOffset: 50, nextGroupOffset: 75, hasMoreGroups: false };
const scanState = '/api/internal/revenue-lab/scan-state';

test('a purchase scan records what it found and how far it came, and saves it to the cloud', async () => {
  // This answer shapes the outcome: nine purchases answered so count as nine imported and nine
  // matched, and agency 4 is the one whose data is sent to the cloud.
  const { service, to } = recorder({
    '/api/internal/purchase': { inserted: true, ppvAttribution: {}, creator: { agency_id: 4 } },
  });
  const window = await createTestApp({ service }).open();
  const asked: JobFields[] = [];
  doesJob(open(window, 1), 'revenue-lab-scan', (fields) => {
    asked.push(fields);
    return { ...scanned, purchases: Array.from({ length: 9 }, (_, id) => ({ ...purchase, id: `p${id}` })) };
  });
  const answer = await window.page.asks('fansly:revenue-lab-scan', {
    creatorId: 1,
    groupLimit: 500,
    groupOffset: 25_000,
  });
  // Requests beyond the limits are cut down, not refused: 500 chats become 200, and offset 25,000
  // becomes 20,000.
  expect(asked).toEqual([{ force: false, groupLimit: 200, groupOffset: 20_000 }]);
  expect(answer).toMatchObject({ ok: true, purchasesFound: 9, imported: 9, matched: 9, savedToCloud: true });
  expect(to(scanState)).toMatchObject([{ creatorId: 1, nextGroupOffset: 75, historyComplete: true }]);
  expect(to('/api/cloud/sync')).toEqual([{ agencyId: 4, immediate: true }]);
});

test('a scan with chats that could not be read is not the end of the history', async () => {
  const { service, to } = recorder();
  const window = await createTestApp({ service }).open();
  doesJob(open(window, 1), 'revenue-lab-scan', () => ({ ...scanned, groupsFailed: 2 }));
  await window.page.asks('fansly:revenue-lab-scan', { creatorId: 1, groupOffset: 50 });
  // The offset stays at 50 although the page offered 75, so the next scan reads the same chats
  // again.
  expect(to(scanState)).toMatchObject([{ nextGroupOffset: 50, historyComplete: false }]);
});

test.each([
  ['that the service failed to record come again', 500, 50],
  ['that it refuses hold nothing up', 400, 75],
])('purchases of a scan %s', async (_case, status, nextGroupOffset) => {
  const { service, to } = recorder();
  // Only purchases get the failing status. The scan state still reaches the recorder, where the
  // offset can be read: a 500 holds it at 50 for another try, a 400 lets it go on to 75.
  const window = await createTestApp({
    service: (url, request) =>
      url.pathname === '/api/internal/purchase' ? Response.json({}, { status }) : service(url, request),
  }).open();
  doesJob(open(window, 1), 'revenue-lab-scan', () => ({ ...scanned, purchases: [purchase] }));
  await window.page.asks('fansly:revenue-lab-scan', { creatorId: 1, groupOffset: 50 });
  expect(to(scanState)).toMatchObject([{ nextGroupOffset }]);
});

// Coordinates are rounded and a missing one counts as zero, so (10.4, undefined) clicks at (10,
// 0). Text in place of a number is refused without a click.
test.each([
  ['the page itself', {}, { x: 10.4, y: undefined }, { ok: true, x: 10, y: 0 }, [{ x: 10, y: 0 }]],
  ['a point that is none', {}, { x: 'left', y: 1 }, { ok: false, reason: 'bad_coords' }, []],
  [
    'a page that has left Fansly',
    { url: 'https://example.com' },
    { x: 1, y: 1 },
    { ok: false, reason: 'untrusted_sender' },
    [],
  ],
])('a real click asked for by %s', async (_name, sender, at, answer, clicks) => {
  const window = await createTestApp().open();
  const page = open(window, 1);
  expect(await page.asks('fansly:inject-click', at, sender)).toEqual(answer);
  expect(page.clicks).toEqual(clicks);
  // The window itself may not ask for clicks; this channel answers only the embedded pages.
  expect(await window.page.asks('fansly:inject-click', { x: 1, y: 1 })).toMatchObject({ ok: false });
});

test('what a page says after it has crashed is not waited for', async () => {
  const window = await createTestApp().open();
  const page: FakePage = open(window, 1);
  const answer = window.page.asks('fansly:probe-stage', { creatorId: 1, partition: '' });
  // Lets the pending promise steps run, so that the job is with the page before the crash.
  await new Promise((resolve) => setImmediate(resolve));
  page.emit('crashed', { reason: 'oom' });
  // The clock was never moved, so the reason comes from the crash and not from a timeout that ran
  // out.
  expect(await answer).toEqual({ ok: false, reason: 'probe_timeout' });
});

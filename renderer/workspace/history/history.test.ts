/*
 * Tests the fan history and the list of purchased videos. The history tests open a desk with a
 * fake bridge and move its clock by hand, so refreshes and time limits pass without waiting. The
 * first of them also settles each answer itself, to let readings overlap; the others answer at
 * once. The last test hands made-up purchases straight to the list builder.
 */
import { expect, test, vi } from 'vitest';
import { chatWithSam, openDesk } from '../testing/fake-page.ts';
import { buildPurchasedVideoList } from './purchased-videos.ts';

const earnings = (platformFanId: string, totalCents = 500) => ({
  ok: true,
  fan: { platformFanId, handle: '@sam' },
  totals: { totalCents },
  purchases: [],
});

test('the history follows the fan, not the spelling of their name, and never shows one under another', async () => {
  // Holds one resolver per request, in order of asking: `answers[1]` settles the second reading
  // whenever the test wants it.
  const answers: ((answer: object) => void)[] = [];
  const getFanEarnings = vi.fn((_request) => new Promise<any>((resolve) => answers.push(resolve)));
  const buyers = new Set<() => void>();
  const { desk, world } = await openDesk({
    bridge: { getFanEarnings, onPurchaseAlert: (hear) => (buyers.add(hear as () => void), () => {}) },
  });
  const stop = desk.history.start();
  const shown = () => desk.history.state.getState();
  expect(getFanEarnings.mock.calls[0]![0]).toMatchObject({
    creatorId: 7,
    platformFanId: '123456789',
    partition: 'persist:fansly-crm-north-creator-7',
    force: true,
  });
  // The key stays the same under the new spelling, so nothing starts anew.
  desk.pages.update(7, (state) => ({ ...state, activeChatName: 'Sammy', activeChatHandle: '@Sam' }));
  expect(getFanEarnings).toHaveBeenCalledTimes(1);

  // Another chat opens while the first answer is on its way.
  desk.pages.update(7, () => ({
    ...chatWithSam,
    url: 'https://fansly.com/messages/502',
    activeChatAccountId: '222222222',
    activeChatGroupId: '502',
  }));
  // The late answer belongs to a key that is no longer current: it is cached but not shown.
  answers[0]!(earnings('123456789'));
  await world.clock.pass(1);
  expect(shown()).toMatchObject({ key: '7:222222222', status: 'loading', data: null });
  // Answers the second fan's request with the first fan's account, which the reading must refuse.
  answers[1]!(earnings('123456789'));
  await world.clock.pass(1);
  expect(shown()).toMatchObject({ status: 'error', error: 'Fansly customer identity verification failed' });

  // The refresh goes on after an error and makes the third request.
  await world.clock.pass(60_000);
  answers[2]!(earnings('222222222'));
  await world.clock.pass(1);
  expect(shown()).toMatchObject({
    status: 'ready',
    data: { fan: { creatorId: 7, platformFanId: '222222222' } },
  });
  // A purchase is read at once, and what is known stays meanwhile, also when that fails.
  buyers.forEach((buy) => buy());
  // The same key starts again and is filled from the cache before the new reading answers.
  expect(shown()).toMatchObject({ status: 'ready', data: { totals: { totalCents: 500 } } });
  answers[3]!({ ok: false, reason: 'fansly_earnings_timeout' });
  await world.clock.pass(1);
  expect(shown()).toMatchObject({ status: 'ready', error: 'fansly_earnings_timeout' });
  // One that falls into a running reading is read after it: the page would answer both with the same.
  buyers.forEach((buy) => buy());
  // The first alert starts request five. The second waits for that to end, so the count stands at
  // 5 until `answers[4]` is settled, and then the sixth goes out.
  buyers.forEach((buy) => buy());
  expect(getFanEarnings).toHaveBeenCalledTimes(5);
  answers[4]!(earnings('222222222', 900));
  await world.clock.pass(1);
  expect(shown()).toMatchObject({ data: { totals: { totalCents: 900 } } });
  answers[5]!(earnings('222222222', 2_000));
  await world.clock.pass(1);
  expect(shown()).toMatchObject({ data: { totals: { totalCents: 2_000 } } });
  stop();
  await world.clock.pass(120_000);
  expect(getFanEarnings).toHaveBeenCalledTimes(6);
});

test('a fan whose account stays unknown is not guessed', async () => {
  const getFanEarnings = vi.fn(async () => earnings('123456789') as never);
  const { desk, world } = await openDesk({ bridge: { getFanEarnings } });
  // Without an account the key is made from the handle, and the purchases are not asked for.
  desk.pages.update(7, () => ({ ...chatWithSam, activeChatAccountId: '' }));
  desk.history.start();
  expect(desk.history.state.getState()).toMatchObject({ key: '7:sam', status: 'verifying' });
  await world.clock.pass(10_000);
  expect(desk.history.state.getState().error).toContain('could not verify');
  // The account changes the key, which starts the history again even after it gave up.
  desk.pages.update(7, () => chatWithSam);
  await world.clock.pass(1);
  expect(desk.history.state.getState().status).toBe('ready');
});

test('only news of the fan in front has their purchases read again, and not the echo of that reading', async () => {
  const getFanEarnings = vi.fn(async () => earnings('123456789') as never);
  const { desk, world } = await openDesk({ bridge: { getFanEarnings } });
  desk.history.start();
  await world.clock.pass(1);
  const sam = { creator_id: 7, platform_fan_id: '123456789', total_spend_cents: 500 };
  // The order matters, as each case is compared with the spend last heard. Sam's 500 is news once
  // and then an echo. Kim's 500 differs from the 400 before it, so there it is the name that stops
  // the reading. `null` names nobody and has no spend, so it reads.
  const cases: [news: unknown, reads: number][] = [
    [{ ...sam, platform_fan_id: '222222222' }, 0],
    [{ ...sam, creator_id: 8 }, 0],
    [sam, 1],
    [sam, 0],
    [{ ...sam, total_spend_cents: 900 }, 1],
    [{ ...sam, platform_fan_id: 'handle:sam', handle: 'Sam', total_spend_cents: 400 }, 1],
    [{ ...sam, platform_fan_id: 'handle:kim', handle: 'Kim' }, 0],
    [null, 1],
  ];
  for (const [news, reads] of cases) {
    getFanEarnings.mockClear();
    desk.history.hearFan(news);
    await world.clock.pass(1);
    expect([news, getFanEarnings.mock.calls.length]).toEqual([news, reads]);
  }
});

const clip = (accountMediaId: string, more = {}) => ({ accountMediaId, kind: 'video', ...more });
/**
 * Passes as paid unless `more` spoils a field. The id becomes the day in the date, so it must be
 * one digit.
 */
const bought = (id: string, items: object[], more = {}) =>
  ({
    id,
    type: items.length > 1 ? 'media_set' : 'media',
    source: 'fansly-message-api',
    verified: true,
    aggregated: false,
    amountCents: 900,
    createdAt: `2026-03-0${id}T10:00:00.000Z`,
    media: { itemCount: items.length, items },
    ...more,
  }) as never;

test('each video that was paid for stands there once', () => {
  const set = bought('1', [clip('a'), clip('b', { thumbnailUrl: 'http://plain.example/1' }), clip('c')]);
  const again = bought('2', [clip('b', { thumbnailUrl: 'https://cdn.example/b' })]);
  const others = [
    bought('3', [clip('d')], { verified: false }),
    bought('4', [clip('e')], { amountCents: 0 }),
    bought('5', [clip('f', { kind: 'image', mimetype: 'image/jpeg' })]),
  ];
  // `set` is given twice but counts once, so 'b' gets its 2 from `again` alone. It keeps the
  // bundle size of 3 from the purchase that listed it first.
  const videos = buildPurchasedVideoList([set, again, set, ...others]);
  expect(videos.map(({ id, purchaseCount, bundleSize }) => [id, purchaseCount, bundleSize])).toEqual([
    ['a', 1, 3],
    ['b', 2, 3],
    ['c', 1, 3],
  ]);
  // The plain http address was dropped, which left room for the later https one.
  expect(videos[1]!.thumbnailUrl).toBe('https://cdn.example/b');
});

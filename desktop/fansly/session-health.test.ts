/*
 * Feeds results of page work to createSessionHealth and watches where its verdict shows: in pushes
 * to the window, in desktop notices and in the answer to the window's question for troubled
 * sessions. setUp builds everything anew for a test, on a fake clock that lets minutes pass at
 * once. The source of a result matters throughout: a sign-in failure from background_sync is
 * published directly, while one from elsewhere may first start a recovery.
 */
import { expect, test, vi } from 'vitest';
import { fakeClock, settled } from '../../testing/fake-clock.ts';
import type { SyncRound } from '../../shared/desktop-bridge.ts';
import { createFakePlatform } from '../platform/testing/fake-platform.ts';
import { createSessionHealth, isFanslyAuthenticationFailure } from './session-health.ts';

const signedOut = { ok: false, reason: 'fansly_session_not_logged_in' };
const minutes = 60_000;

/**
 * By default a recovery ends at once without being busy, so it counts as having taken place and
 * its pause runs.
 */
function setUp(
  recover: (id: number) => Promise<SyncRound> = async () => ({}),
  isAccepted = async () => false,
) {
  const { desktop } = createFakePlatform();
  const clock = fakeClock();
  const push = vi.fn();
  const focusDesktopApp = vi.fn(async () => undefined);
  const hidden = new Set<number>();
  let sessions = () => ({}) as unknown;
  const health = createSessionHealth({
    channels: {
      answer: (_channel, _shape, handler) => (sessions = handler as () => unknown),
      listen: () => undefined,
    },
    maySeeCreator: async (id) => !hidden.has(id!),
    creators: { getCreatorById: (id) => (id === 1 ? ({ display_name: 'Ada' } as never) : null) },
    mainWindow: { push, focusDesktopApp },
    desktop,
    recover,
    isAccepted,
    clock,
    log: () => undefined,
  });
  return {
    desktop,
    clock,
    push,
    hidden,
    focusDesktopApp,
    sessions: () => sessions(),
    // Health asks maySeeCreator before it pushes or shows anything, so expectations must wait
    // until those promises have settled.
    report: async (...result: Parameters<typeof health.recordFanslyOperationResult>) => {
      health.recordFanslyOperationResult(...result);
      await settled();
    },
    noteSignedInPage: health.noteSignedInPage,
  };
}

// With the groups and api_rejected codes only 401 and 403 count, in any letter case and anywhere
// in the text.
test.each([
  ['Error: FANSLY_GROUPS_401 from the page', true],
  ['fansly_api_rejected_403', true],
  ['fansly_groups_500', false],
  ['fansly_rate_limited', false],
  [undefined, false],
])('"%s" says that the sign-in has ended: %s', (reason, expected) => {
  expect(isFanslyAuthenticationFailure(reason)).toBe(expected);
});

test('the window hears of each failure, the user of one in half an hour, and of a new one after a recovery', async () => {
  const { desktop, clock, push, sessions, report, focusDesktopApp } = setUp();
  await report(1, { ok: true }, 'background_sync');
  await report(1, { ok: false, reason: 'fansly_groups_500' }, 'background_sync');
  expect(push).not.toHaveBeenCalled();

  await report(1, signedOut, 'background_sync');
  clock.advance(29 * minutes);
  // 29 minutes after the first notice this repeat is pushed without a notice; at 31 minutes the
  // pause of 30 is over.
  await report(1, signedOut, 'background_sync');
  expect(desktop.notices.map(({ title }) => title)).toEqual(['Fansly-inloggning krävs · Ada']);
  clock.advance(2 * minutes);
  await report(1, signedOut, 'background_sync');
  expect(desktop.notices).toHaveLength(2);
  expect(await sessions()).toMatchObject({
    sessions: [{ creatorId: 1, status: 'login_required', source: 'background_sync' }],
  });

  await report(1, { ok: true }, 'ondi_sync');
  expect(await sessions()).toEqual({ ok: true, sessions: [] });
  // The good result cleared the trouble, so this failure is no repeat and gives a notice at once.
  // Three failures, one recovery and this failure make the five pushes.
  await report(1, signedOut, 'background_sync');
  expect(desktop.notices).toHaveLength(3);
  expect(push).toHaveBeenCalledTimes(5);

  desktop.notices[0]!.onClick?.();
  await settled();
  expect(focusDesktopApp).toHaveBeenCalled();
  expect(push).toHaveBeenLastCalledWith(
    'dovra:fansly-session-open',
    expect.objectContaining({ creatorId: 1 }),
  );
});

test('nothing is told of a creator whom the window’s user may not see, or no longer', async () => {
  const { desktop, push, hidden, report, sessions } = setUp();
  hidden.add(2);
  await report(2, signedOut, 'background_sync');
  expect([push.mock.calls.length, desktop.notices.length]).toEqual([0, 0]);
  await report(1, signedOut, 'background_sync');
  expect(await sessions()).toMatchObject({ sessions: [{ creatorId: 1 }] });

  // Creator 1 stays recorded as troubled, but both the answer and the click on her notice ask
  // again whether she may be seen.
  hidden.add(1);
  expect(await sessions()).toMatchObject({ sessions: [] });
  push.mockClear();
  desktop.notices[0]!.onClick?.();
  await settled();
  expect(push).not.toHaveBeenCalled();
});

test('a signed-out creator gets one recovery in five minutes, and its result decides', async () => {
  const rounds: ((round: SyncRound) => void)[] = [];
  const { clock, push, report } = setUp(() => new Promise((resolve) => rounds.push(resolve)));
  await report(2, signedOut, 'ondi_sync');
  await report(2, signedOut, 'purchase_monitor');
  expect([rounds.length, push.mock.calls.length]).toEqual([1, 0]);

  // A background result is published even while the recovery runs, and marks the creator as
  // troubled. That is why the report 4 minutes later, too early for another recovery, becomes the
  // second push instead of being dropped.
  await report(2, signedOut, 'background_sync');
  rounds[0]!({ ok: false });
  await clock.pass(4 * minutes);
  await report(2, signedOut, 'purchase_monitor');
  expect([rounds.length, push.mock.calls.length]).toEqual([1, 2]);
  await clock.pass(1 * minutes);
  await report(2, signedOut, 'purchase_monitor');
  expect(rounds).toHaveLength(2);

  // A recovery that found the sync busy never took place.
  rounds[1]!({ ok: false, busy: true });
  await clock.pass(1_000);
  await report(2, signedOut, 'purchase_monitor');
  expect(rounds).toHaveLength(3);
});

test('whoever is signed in again counts so at once, whatever an earlier look finds later', async () => {
  let isAccepted = false;
  const { clock, report, noteSignedInPage, sessions } = setUp(undefined, async () => isAccepted);
  await report(1, signedOut, 'background_sync');
  const startedAt = clock.now();
  noteSignedInPage(1);
  // With less than 5 seconds between the two looks, the second would not ask Fansly at all.
  await clock.pass(5_000);
  expect(await sessions()).toMatchObject({ sessions: [{ creatorId: 1 }] });
  isAccepted = true;
  noteSignedInPage(1);
  await settled();
  // This work began 5 seconds before the sign-in was accepted, so its failure is dropped. The next
  // one carries the very instant of acceptance, which is not earlier, and counts.
  await report(1, { ...signedOut, startedAt }, 'background_sync');
  expect(await sessions()).toMatchObject({ sessions: [] });
  await report(1, { ...signedOut, startedAt: clock.now() }, 'background_sync');
  expect(await sessions()).toMatchObject({ sessions: [{ creatorId: 1 }] });
});

test('a recovery that finds no ended sign-in leaves none behind', async () => {
  const { push, report } = setUp();
  // The first report starts a recovery; the second falls into its pause and is dropped, as no
  // background result has marked the creator as troubled.
  for (let time = 0; time < 2; time++) await report(1, signedOut, 'purchase_monitor');
  expect(push).not.toHaveBeenCalled();
});

test('a page that looks signed in has an ended sign-in checked by a sync, once in a minute', async () => {
  const recover = vi.fn(async () => ({ ok: false }));
  const { clock, report, noteSignedInPage } = setUp(recover);
  noteSignedInPage(1);
  expect(recover).not.toHaveBeenCalled();
  await report(1, signedOut, 'background_sync');
  // The looks fall at 0, 3, 6 and so on to 87 seconds; a sync starts at 0 and again at 60.
  for (let look = 0; look < 30; look++) {
    noteSignedInPage(1);
    await clock.pass(3_000);
  }
  expect(recover).toHaveBeenCalledTimes(2);
  await report(1, { ok: true }, 'background_sync');
  // The pause is long over by now, so only the cleared trouble holds back a third sync.
  await clock.pass(5 * minutes);
  noteSignedInPage(1);
  expect(recover).toHaveBeenCalledTimes(2);
});

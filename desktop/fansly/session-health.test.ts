import { expect, test, vi } from 'vitest';
import { fakeClock } from '../../server/testing/fake-clock.ts';
import type { SyncRound } from '../../shared/desktop-bridge.ts';
import { createFakePlatform } from '../platform/testing/fake-platform.ts';
import { createSessionHealth, isFanslyAuthenticationFailure } from './session-health.ts';

const signedOut = { ok: false, reason: 'fansly_session_not_logged_in' };
const minutes = 60_000;

function setUp(recover: (id: number) => Promise<SyncRound> = async () => ({})) {
  const { desktop } = createFakePlatform();
  const clock = fakeClock();
  const push = vi.fn();
  const focusDesktopApp = vi.fn(async () => undefined);
  let sessions = () => ({}) as unknown;
  const health = createSessionHealth({
    channels: {
      answer: (_channel, _shape, handler) => (sessions = handler as () => unknown),
      listen: () => undefined,
    },
    creators: { getCreatorById: (id) => (id === 1 ? ({ display_name: 'Ada' } as never) : null) },
    mainWindow: { push, focusDesktopApp },
    desktop,
    recover,
    clock,
    log: () => undefined,
  });
  return {
    desktop,
    clock,
    push,
    focusDesktopApp,
    sessions: () => sessions(),
    report: health.recordFanslyOperationResult,
    noteSignedInPage: health.noteSignedInPage,
  };
}

test.each([
  ['Error: FANSLY_GROUPS_401 from the page', true],
  ['fansly_api_rejected_403', true],
  ['fansly_groups_500', false],
  ['fansly_rate_limited', false],
  [undefined, false],
])('"%s" says that the sign-in has ended: %s', (reason, expected) => {
  expect(isFanslyAuthenticationFailure(reason)).toBe(expected);
});

test('the window hears of each failure, the user of one in half an hour, and of a new one after a recovery', () => {
  const { desktop, clock, push, sessions, report, focusDesktopApp } = setUp();
  report(1, { ok: true }, 'background_sync');
  report(1, { ok: false, reason: 'fansly_groups_500' }, 'background_sync');
  expect(push).not.toHaveBeenCalled();

  report(1, signedOut, 'background_sync');
  clock.advance(29 * minutes);
  report(1, signedOut, 'background_sync');
  expect(desktop.notices.map(({ title }) => title)).toEqual(['Fansly-inloggning krävs · Ada']);
  clock.advance(2 * minutes);
  report(1, signedOut, 'background_sync');
  expect(desktop.notices).toHaveLength(2);
  expect(sessions()).toMatchObject({
    sessions: [{ creatorId: 1, status: 'login_required', source: 'background_sync' }],
  });

  report(1, { ok: true }, 'ondi_sync');
  expect(sessions()).toEqual({ ok: true, sessions: [] });
  report(1, signedOut, 'background_sync');
  expect(desktop.notices).toHaveLength(3);
  expect(push).toHaveBeenCalledTimes(5);

  desktop.notices[0]!.onClick?.();
  expect(focusDesktopApp).toHaveBeenCalled();
  expect(push).toHaveBeenLastCalledWith(
    'dovra:fansly-session-open',
    expect.objectContaining({ creatorId: 1 }),
  );
});

test('a signed-out creator gets one recovery in five minutes, and its result decides', async () => {
  const rounds: ((round: SyncRound) => void)[] = [];
  const { clock, push, report } = setUp(() => new Promise((resolve) => rounds.push(resolve)));
  report(2, signedOut, 'ondi_sync');
  report(2, signedOut, 'purchase_monitor');
  expect([rounds.length, push.mock.calls.length]).toEqual([1, 0]);

  report(2, signedOut, 'background_sync');
  rounds[0]!({ ok: false });
  await clock.pass(4 * minutes);
  report(2, signedOut, 'purchase_monitor');
  expect([rounds.length, push.mock.calls.length]).toEqual([1, 2]);
  await clock.pass(1 * minutes);
  report(2, signedOut, 'purchase_monitor');
  expect(rounds).toHaveLength(2);

  // A recovery that found the sync busy never took place.
  rounds[1]!({ ok: false, busy: true });
  await clock.pass(1_000);
  report(2, signedOut, 'purchase_monitor');
  expect(rounds).toHaveLength(3);
});

test('a page that looks signed in has an ended sign-in checked, once in a minute', async () => {
  const recover = vi.fn(async () => ({ ok: false }));
  const { clock, report, noteSignedInPage } = setUp(recover);
  noteSignedInPage(1);
  expect(recover).not.toHaveBeenCalled();
  report(1, signedOut, 'background_sync');
  for (let look = 0; look < 30; look++) {
    noteSignedInPage(1);
    await clock.pass(3_000);
  }
  expect(recover).toHaveBeenCalledTimes(2);
  report(1, { ok: true }, 'background_sync');
  await clock.pass(5 * minutes);
  noteSignedInPage(1);
  expect(recover).toHaveBeenCalledTimes(2);
});

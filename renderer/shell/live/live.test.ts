/*
 * Checks what the window learns while it runs: purchases, lost sessions, updates, sync outcomes,
 * failed requests and the state of the service and the cloud. A fake environment supplies routes,
 * bridge and clock, so time moves only when a test passes it. Bridge events are sent by catching
 * the listener that the code registers and calling it from the test. Where an answer has to work
 * its way through promises without time passing, the tests wait for `settled`.
 */
import { expect, test, vi } from 'vitest';
import { fakeClock, settled } from '../../../testing/fake-clock.ts';
import type { FanslySessionHealth, PurchaseAlert } from '../../../shared/desktop-bridge.ts';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import { createAppWindow } from '../app-window.ts';
import { createService } from '../data/service.ts';
import { syncStateOf } from '../state/creator-sync.ts';
import { createNavigation } from '../state/navigation.ts';
import { apartOf, hasCloud } from './cloud-watch.ts';
import { createNotices, withSession } from './notices.ts';
import { keepAskingService } from './service-watch.ts';
import { createDiagnosticsReporter, watchForFaults } from './telemetry.ts';
import { watchForUpdates } from './update-checks.ts';

const alert = (amountCents: number) =>
  ({ kind: 'tip', amountCents, currency: 'USD', buyer: 'Max', rawText: '', creatorId: 4 }) as PurchaseAlert;

test('each purchase chimes and shows for a fresh 6.5 s', async () => {
  // Does nothing until the notices register; from then on it is their own listener.
  let announce = (_alert: PurchaseAlert) => {};
  const chime = vi.fn();
  const { clock, memory } = fakeEnvironment();
  const bridge = { onPurchaseAlert: (listener: typeof announce) => ((announce = listener), () => {}) };
  const notices = createNotices(bridge, clock, createNavigation(memory), chime);
  notices.start();
  announce(alert(100));
  await clock.pass(3000);
  announce(alert(200));
  // 9 s after the first purchase but only 6 s after the second. Had the first one's 6.5 s kept
  // running, they would have cleared the second too early.
  await clock.pass(6000);
  expect(notices.state.getState().purchase?.amountCents).toBe(200);
  // This completes the second purchase's own 6.5 s.
  await clock.pass(500);
  expect(notices.state.getState().purchase).toBeNull();
  expect(chime).toHaveBeenCalledTimes(2);
});

test('a buyer’s name joins its own purchase while that shows, without a chime', async () => {
  let [announce, name] = [(_alert: PurchaseAlert) => {}, (_alert: PurchaseAlert) => {}];
  const chime = vi.fn();
  const { clock, memory } = fakeEnvironment();
  const bridge = {
    onPurchaseAlert: (listener: typeof announce) => ((announce = listener), () => {}),
    onPurchaseNamed: (listener: typeof name) => ((name = listener), () => {}),
  };
  const notices = createNotices(bridge, clock, createNavigation(memory), chime);
  notices.start();
  // The fingerprint ties a name to its purchase; the amount is the same in every sale here.
  const sale = (fingerprint: string, buyer: string) => ({ ...alert(100), fingerprint, buyer });
  announce(sale('second', 'En kund'));
  name(sale('second', 'Sam'));
  // Another purchase's fingerprint, so this name must not replace Sam.
  name(sale('first', 'Kim'));
  expect(notices.state.getState().purchase?.buyer).toBe('Sam');
  await clock.pass(6500);
  // The right fingerprint, but the notice is over, and a late name must not bring it back.
  name(sale('second', 'Sam'));
  expect(notices.state.getState().purchase).toBeNull();
  expect(chime).toHaveBeenCalledOnce();
});

test('the list of lost Fansly sessions follows each creator’s last state, and keeps its order', () => {
  const state = (creatorId: number, status: string) => ({ creatorId, status }) as FanslySessionHealth;
  // The third update has creator id 0 and must add nothing. The repeated one for creator 4 must
  // neither double the entry nor move it behind 7.
  const updates = [
    state(4, 'login_required'),
    state(7, 'login_required'),
    state(0, 'login_required'),
    state(4, 'login_required'),
  ];
  const lost = updates.reduce(withSession, []);
  expect(lost).toEqual([state(4, 'login_required'), state(7, 'login_required')]);
  // Any creator whose session works again leaves the list; the others stay.
  expect(withSession(lost, state(4, 'active'))).toEqual([state(7, 'login_required')]);
});

test('a notice ends when its creator is gone, and a change outruns an older answer', async () => {
  const lost = (creatorId: number) => ({ creatorId, status: 'login_required' }) as FanslySessionHealth;
  // Each question to the bridge takes the next answer from the front.
  const answers = [[lost(4)], [lost(4)], [lost(4), lost(7)], []];
  let report = (_health: FanslySessionHealth) => {};
  const bridge = {
    getFanslySessionHealth: async () => ({ ok: true, sessions: answers.shift()! }),
    onFanslySessionState: (listener: typeof report) => ((report = listener), () => {}),
  };
  const { clock, memory } = fakeEnvironment();
  const notices = createNotices(bridge, clock, createNavigation(memory), vi.fn());
  notices.start();
  await settled();
  notices.refreshSessions();
  // Comes while the refresh is still waiting. The answer on its way knows only creator 4, so
  // applying it as it is would lose creator 7.
  report(lost(7));
  await settled();
  expect(notices.state.getState().sessions).toEqual([lost(4), lost(7)]);
  // The last answer is an empty list, and that alone has to end both notices.
  notices.refreshSessions();
  await settled();
  expect(notices.state.getState().sessions).toEqual([]);
});

test('update checks keep their distance and leave a found update alone', async () => {
  const clock = fakeClock();
  // Bare event targets are enough here, since the test sends the focus events itself.
  const window = Object.assign(new EventTarget(), { document: new EventTarget() }) as never as Window;
  const bridge = {
    getUpdateState: vi.fn(async () => ({ status: 'idle' }) as never),
    checkForUpdates: vi.fn(async () => ({}) as never),
  };
  watchForUpdates(bridge, clock, window);
  await clock.pass(500);
  expect(bridge.checkForUpdates).toHaveBeenCalledTimes(1);
  // Comes right after the first check, so it must not cause another. The count is still 1 after 61
  // s, which shows that the focus wasn't merely put off.
  window.dispatchEvent(new Event('focus'));
  await clock.pass(61_000);
  expect(bridge.checkForUpdates).toHaveBeenCalledTimes(1);
  // The same event now leads to a check, because the last one is over a minute old.
  window.dispatchEvent(new Event('focus'));
  await settled();
  expect(bridge.checkForUpdates).toHaveBeenCalledTimes(2);
  bridge.getUpdateState.mockResolvedValue({ status: 'downloaded' } as never);
  await clock.pass(600_000);
  // The state is asked for a third time, but as it says `downloaded`, no third check follows.
  expect(bridge.getUpdateState).toHaveBeenCalledTimes(3);
  expect(bridge.checkForUpdates).toHaveBeenCalledTimes(2);
});

// A run without results reads as nothing to tell, not as done. One missing login outweighs a
// creator that went well, and any other failure is an issue.
test.each([
  [{ syncing: true, lastRun: null }, 'syncing'],
  [{ syncing: false, lastRun: { results: [] } }, null],
  [{ syncing: false, lastRun: { results: [{ ok: true }] } }, 'done'],
  [
    {
      syncing: false,
      lastRun: { results: [{ ok: true }, { ok: false, reason: 'fansly_session_not_logged_in' }] },
    },
    'login',
  ],
  [{ syncing: false, lastRun: { results: [{ ok: false, reason: 'time-out' }] } }, 'issue'],
  [null, null],
])('the shell’s sync status %j reads as %s', (status, expected) => {
  expect(syncStateOf(status)).toBe(expected);
});

test('a requested sync shows its outcome for a while; a missing login stays', async () => {
  // The first request is turned away as busy. The second fails with a reason in words, which must
  // also be understood as a missing login.
  const rounds = [{ busy: true }, { ok: false, results: [{ ok: false, reason: 'Session ended' }] }];
  const world = fakeEnvironment({
    routes: { 'GET /api/creators': { body: [] } },
    bridge: { requestCreatorSync: async () => rounds.shift()! },
  });
  const { sync } = createAppWindow(world, 'dark');
  const shown = () => sync.state.getState().sync;
  // Not awaited yet, so that the state in between can be seen.
  const requested = sync.request();
  expect(sync.state.getState()).toEqual({ sync: 'syncing', isRequested: true });
  await requested;
  expect(sync.state.getState().isRequested).toBe(false);
  expect(shown()).toBe('busy');
  await world.clock.pass(3500);
  expect(shown()).toBe('idle');
  await sync.request(4);
  // Far longer than the 3.5 s after which `busy` had gone: a missing login doesn't time out.
  await world.clock.pass(60_000);
  expect(shown()).toBe('login');
});

test('failed requests are reported without their query, and never the report itself', async () => {
  // A route given as text makes the fetch itself fail, while one with a status answers. The
  // telemetry route fails too: if that were reported like other requests, each report would cause
  // the next.
  const world = fakeEnvironment({
    routes: {
      'GET /api/fans': { status: 500 },
      'GET /api/notes': 'no network',
      'POST /api/telemetry': { status: 503 },
    },
  });
  const service = createService(world, () => 'No answer');
  // Read through a function, so the reporter follows a change made after it was created.
  let shared = true;
  const report = createDiagnosticsReporter(
    service,
    'windows',
    () => '1.0',
    () => shared,
  );
  watchForFaults(new EventTarget() as never, service, () => 'settings', report);
  await service.send('/api/fans?q=secret+name');
  await service.send('/api/notes').catch(() => undefined);
  await settled();
  shared = false;
  // Fails like the first request but adds no event, since sharing is now off.
  await service.send('/api/fans');
  const events = world.sent('POST /api/telemetry').map(({ body }) => body.event);
  // For arrays the length has to match as well, so this also proves that nothing else was
  // reported. The reason holds the path without the name searched for.
  expect(events).toMatchObject([
    { severity: 'error', code: 'http_500', context: { reason: '/api/fans', view: 'settings' } },
    { severity: 'warning', code: 'network_request_failed', message: 'Failed to fetch' },
  ]);
});

test('a service that has ended is told from one request that was lost, and noticed by an idle window', async () => {
  const world = fakeEnvironment({
    routes: { 'GET /api/fans': 'no network', 'GET /api/health': {}, 'GET /api/creators': { body: [] } },
  });
  const { service, serviceEnd } = createAppWindow(world, 'dark');
  // Sends one request, lets whatever it sets off finish, and then tells whether the service counts
  // as ended.
  const ask = async (path: string) => {
    await service.send(path).catch(() => undefined);
    await settled();
    return serviceEnd.getState().ended;
  };
  // The request is lost, but the health route still answers, so the service is there.
  expect(await ask('/api/fans')).toBe(false);
  world.routes['GET /api/health'] = 'no network';
  expect(await ask('/api/fans')).toBe(true);
  // Health is still unreachable here; an answer from another route is enough to take the end back.
  expect(await ask('/api/creators')).toBe(false);

  keepAskingService(service, world.clock, serviceEnd);
  // The test sends nothing itself from here on, so what changes comes from the regular asking.
  await world.clock.pass(5_000);
  expect(serviceEnd.getState().ended).toBe(true);
  world.routes['GET /api/health'] = { body: { diskFull: true, workAtRisk: true } };
  await world.clock.pass(5_000);
  expect(serviceEnd.getState()).toEqual({ ended: false, diskFull: true, workAtRisk: true });
  // An answer that mentions neither problem has to clear both.
  world.routes['GET /api/health'] = {};
  await world.clock.pass(5_000);
  expect(serviceEnd.getState()).toEqual({ ended: false, diskFull: false, workAtRisk: false });
});

test('work that stays apart from the cloud is known until it has come together', async () => {
  const route = 'GET /api/cloud-health';
  const world = fakeEnvironment({
    routes: { [route]: { body: { code: 'cloud_workspace_in_the_way', workspace: 'Olas' } } },
  });
  const { cloud } = createAppWindow(world, 'dark');
  const stop = cloud.follow();
  await settled();
  // Health is null only before the first answer and after `stop`, so it can be relied on here.
  const apart = () => apartOf(cloud.state.getState().health!);
  expect(apart()).toEqual({ inTheWay: 'Olas' });
  // An outage tells nothing about it.
  for (const [answer, expected] of [
    ['no network', { inTheWay: 'Olas' }],
    [{ body: { code: 'cloud_sign_in_needed' } }, {}],
    [{ body: { code: 'cloud_not_configured' } }, null],
  ] as const) {
    world.routes[route] = answer;
    // Twice the watch's interval of 30 s, so the new answer has surely been asked for. A failed
    // request keeps the code known before and only marks the health as degraded, which is why Olas
    // stays.
    await world.clock.pass(60_000);
    expect(apart()).toEqual(expected);
  }
  // A cloud that isn't there is none that fails.
  expect(hasCloud(cloud.state.getState().health)).toBe(false);
  // Stopping sets the health to null, for which `hasCloud` is false as well, so the check above
  // has to come first to prove anything.
  stop();
});

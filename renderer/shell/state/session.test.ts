/*
 * Plays the life of a session through a whole window against a fake service: checks of the
 * sign-in, outages, logout, a session ended elsewhere, and the language kept on the account. The
 * tests change `world.routes` to decide what the service answers next, let `settled` or the fake
 * clock carry the work out, and then read the session's state, the requests sent and the page's
 * visits.
 */
import { expect, test, vi } from 'vitest';
import { settled } from '../../../testing/fake-clock.ts';
import { fakeEnvironment } from '../../testing/fake-environment.ts';
import { createAppWindow } from '../app-window.ts';

/**
 * The account prefers Swedish while a window without a language falls back to English, so the
 * tests can tell whose language has won.
 */
const user = { id: 1, email: 'a@example.com', displayName: 'A', preferredLanguage: 'sv', mfaEnabled: false };
const agency = { id: 1, name: 'North', slug: 'north', role: 'owner' };
const signedIn = { body: { authenticated: true, user, agency } };
/**
 * Serves both as the key of a route and as the name under which sent requests are counted.
 */
const check = 'GET /api/auth/me';

test('checks follow a failed one after 3, 6, 12 and then every 24 s, however slow the answers are', async () => {
  const world = fakeEnvironment({ routes: { [check]: { status: 503, body: 'no json' } } });
  const { session } = createAppWindow(world, 'dark');
  session.start();
  await settled();
  expect(session.state.getState().auth).toMatchObject({ unavailable: true, code: 'cloud_unavailable' });

  const starts: number[] = [];
  // The check made by `start` has already been sent and isn't one of the repeats.
  let seen = 1;
  for (let second = 1; second <= 93; second++) {
    await world.clock.pass(1000);
    if (world.sent(check).length > seen) starts.push(second);
    seen = world.sent(check).length;
  }
  // The waits add up: 3, then 3 + 6 = 9, 9 + 12 = 21, 21 + 24 = 45, and 24 more each time to 69
  // and 93.
  expect(starts).toEqual([3, 9, 21, 45, 69, 93]);

  world.routes[check] = { body: { authenticated: false } };
  // No time passes here, so it is the returning network that brings the next check forward.
  world.networkReturns();
  await settled();
  expect(session.state.getState().auth).toMatchObject({ ready: true, authenticated: false });
  expect(session.state.getState().auth.unavailable).toBeUndefined();
  // After a clear answer that nobody is signed in, neither time nor a returning network may cause
  // another check.
  seen = world.sent(check).length;
  await world.clock.pass(100_000);
  world.networkReturns();
  expect(world.sent(check)).toHaveLength(seen);
});

test('the shell hears of a sign-out only when there is one, whatever is tried during an outage', async () => {
  const notifySignedOut = vi.fn();
  const world = fakeEnvironment({ routes: { [check]: { status: 503 } }, bridge: { notifySignedOut } });
  const { session } = createAppWindow(world, 'dark');
  session.start();
  await settled();
  session.retry();
  await world.clock.pass(30_000);
  world.routes[check] = signedIn;
  session.retry();
  await settled();
  expect(session.state.getState().auth.authenticated).toBe(true);
  expect(notifySignedOut).not.toHaveBeenCalled();

  world.routes['POST /api/auth/logout'] = {};
  await session.logout();
  expect(notifySignedOut).toHaveBeenCalledTimes(1);
  // A 401 is a clear no, unlike the 503 above, so the shell is told once more.
  world.routes[check] = { status: 401, body: {} };
  session.start();
  await settled();
  expect(notifySignedOut).toHaveBeenCalledTimes(2);
});

test('the answer to a check that another has overtaken is dropped', async () => {
  // Does nothing until the first check reaches its route, which then puts the means to answer that
  // check here.
  let answerFirst = (_answer: object) => {};
  const world = fakeEnvironment({
    routes: { [check]: () => new Promise((resolve) => (answerFirst = resolve)) },
  });
  const { session } = createAppWindow(world, 'dark');
  session.start();
  await settled();
  world.routes[check] = signedIn;
  session.retry();
  await settled();
  // The first check fails after the second has signed the user in. If its answer still counted, an
  // outage would replace the newer result.
  answerFirst({ status: 503 });
  await settled();
  expect(session.state.getState().auth.authenticated).toBe(true);
});

test('a refused logout keeps everything; a confirmed one leaves nothing behind', async () => {
  const refusal = { status: 503, body: { error: 'The cloud is away' } };
  const world = fakeEnvironment({
    routes: { [check]: signedIn, 'POST /api/auth/logout': refusal },
    stored: { crmWelcomePending: '1', crmActiveCreatorId: '7' },
  });
  const { session, workspace } = createAppWindow(world, 'dark');
  session.start();
  await settled();
  // Stands for the account's data in the window: it must survive the refused logout and be gone
  // after the confirmed one.
  workspace.creators.set([{ id: 7 } as never]);

  await session.logout();
  expect(session.state.getState()).toMatchObject({ logoutError: 'The cloud is away', isLoggingOut: false });
  expect(session.state.getState().auth.authenticated).toBe(true);
  expect(workspace.creators.state.getState().value).toHaveLength(1);

  world.routes['POST /api/auth/logout'] = { body: { ok: true } };
  await session.logout();
  expect(session.state.getState().auth.authenticated).toBe(false);
  expect(workspace.creators.state.getState().value).toEqual([]);
  expect(world.memory.getItem('crmWelcomePending')).toBeNull();
  // The entry isn't removed but reads 'all', because the navigation writes its active creator to
  // the memory on every change, its own reset included.
  expect(world.memory.getItem('crmActiveCreatorId')).toBe('all');
  // One visit in all, so the refused logout didn't leave the page.
  expect(world.visits).toEqual(['/']);
});

test('a session that was ended elsewhere waits for its owner; for anybody else nothing of it is left', async () => {
  const world = fakeEnvironment({ routes: { [check]: signedIn, 'GET /api/creators': { status: 401 } } });
  const app = createAppWindow(world, 'dark');
  const { session, workspace } = app;
  session.start();
  await settled();
  workspace.creators.set([{ id: 7 } as never]);
  // The creators' route answers 401 throughout, and that refusal makes the window check its
  // session. What the check answers is what each call varies.
  const refused = async (answer: object) => {
    world.routes[check] = answer;
    await workspace.reloadCreators().catch(() => undefined);
    await settled();
  };

  // Neither a check that confirms the session nor an outage ends it, although the creators were
  // refused both times.
  await refused(signedIn);
  await refused({ status: 503 });
  expect(session.state.getState().auth.authenticated).toBe(true);
  const end = () => refused({ body: { authenticated: false, code: 'session_revoked', error: 'Ended.' } });
  await end();
  // The user stays signed in beneath the notice, so that the work in the window is still there
  // when its owner returns.
  expect(session.state.getState()).toMatchObject({
    auth: { authenticated: true },
    ended: { reason: 'Ended.' },
  });
  // After a restart of the service the same person may go by another number.
  app.completeSignIn({ ...signedIn.body, user: { ...user, id: 5 }, expiresAt: '' } as never);
  expect(session.state.getState()).toMatchObject({ auth: { user: { id: 5 } }, ended: null });
  // The same person goes on in the same page: the creators are kept and nothing is reloaded.
  expect(workspace.creators.state.getState().value).toHaveLength(1);
  expect(world.visits).toEqual([]);

  await end();
  // Another email means another person. The window doesn't take that user over but signs out,
  // empties its data and reloads the page.
  app.completeSignIn({ ...signedIn.body, user: { ...user, email: 'b@example.com' }, expiresAt: '' } as never);
  await world.clock.pass(40);
  expect(session.state.getState().auth.authenticated).toBe(false);
  expect(workspace.creators.state.getState().value).toEqual([]);
  expect(world.visits).toEqual(['reload']);
});

test('a role that has changed reaches the window within a minute; another agency loads it anew', async () => {
  const world = fakeEnvironment({ routes: { [check]: signedIn } });
  const { session } = createAppWindow(world, 'dark');
  session.start();
  await settled();
  world.routes[check] = { body: { authenticated: true, user, agency: { ...agency, role: 'manager' } } };
  await world.clock.pass(60_000);
  expect(session.state.getState().auth.agency?.role).toBe('manager');
  // The new role is taken into the running window, without loading the page again.
  expect(world.visits).toEqual([]);
  world.routes[check] = { body: { authenticated: true, user, agency: { ...agency, id: 2 } } };
  await world.clock.pass(60_000);
  expect(world.visits).toEqual(['/']);
});

test('a sign-in leaves its marks for the page that it loads', async () => {
  const world = fakeEnvironment();
  const app = createAppWindow(world, 'dark');
  app.completeSignIn({ ...signedIn.body, expiresAt: '', isNewAccount: true } as never);
  await world.clock.pass(40);
  expect(world.visits).toEqual(['reload']);
  // A second window on the same world reads the memory that the first one left, as a page does
  // after its reload.
  const next = createAppWindow(world, 'dark');
  expect(next.preferences.state.getState().language).toBe('sv');
  expect(next.navigation.state.getState().welcomePending).toBe(true);
});

test('a window without a language takes the account’s; one with a language stores its own on the account', async () => {
  const change = 'PATCH /api/auth/language';
  const fresh = fakeEnvironment({ routes: { [check]: signedIn } });
  const first = createAppWindow(fresh, 'dark');
  first.session.start();
  await settled();
  expect(first.preferences.state.getState().language).toBe('sv');
  // Having taken over 'sv', the window agrees with the account, so there is nothing to store.
  expect(fresh.sent(change)).toEqual([]);

  const world = fakeEnvironment({
    routes: { [check]: signedIn, [change]: { status: 503 } },
    stored: { dovraLanguage: 'en' },
  });
  const { session, preferences } = createAppWindow(world, 'dark');
  session.start();
  await settled();
  expect(preferences.state.getState().language).toBe('en');
  // The window had its own 'en' and the account says 'sv', so this time the account is to change.
  expect(world.sent(change).map(({ body }) => body)).toEqual([{ preferredLanguage: 'en' }]);

  // An outage is followed by another try, a refusal by none until something changes.
  await world.clock.pass(60_000);
  expect(world.sent(change)).toHaveLength(2);
  world.routes[change] = { status: 400 };
  await world.clock.pass(60_000);
  expect(world.sent(change)).toHaveLength(3);
  await world.clock.pass(120_000);
  // A change of theme also sets off the comparison, but the user and both languages are the same
  // as at the refused try, so nothing is sent.
  preferences.setTheme('light');
  await settled();
  expect(world.sent(change)).toHaveLength(3);
  world.routes[change] = ({ body }) => ({ body: { user: { ...user, ...body } } });
  // Choosing 'sv' matches the account and sends nothing, but it replaces the remembered pair.
  // Going back to 'en' therefore counts as a change, and the refused update is tried again.
  preferences.setLanguage('sv');
  preferences.setLanguage('en');
  await settled();
  expect(session.state.getState().auth.user?.preferredLanguage).toBe('en');
});

test('a language chosen while the cloud is away outlasts a restart and the next sign-in', async () => {
  // Lives outside both windows, as the device's own storage does across a restart.
  let kept = {};
  const bridge = {
    getFeaturePreferences: async () => kept as never,
    setFeaturePreferences: async (patch?: object) => (kept = { ...kept, ...patch }) as never,
  };
  const english = { ...user, preferredLanguage: 'en' };
  const answer = { body: { authenticated: true, user: english, agency } };
  const change = 'PATCH /api/auth/language';
  const first = fakeEnvironment({ routes: { [check]: answer, [change]: { status: 503 } }, bridge });
  const before = createAppWindow(first, 'dark');
  before.session.start();
  await settled();
  // The update meets the outage, so the bridge keeps 'sv' as a language that the account doesn't
  // know yet.
  before.preferences.setLanguage('sv');
  await settled();

  const routes = { [check]: answer, [change]: { body: { user } } };
  const next = fakeEnvironment({ routes, bridge });
  const { preferences, session } = createAppWindow(next, 'dark');
  session.start();
  await settled();
  // The account still answers 'en'; the language kept on the device takes precedence over it.
  expect(preferences.state.getState().language).toBe('sv');
  expect(next.sent(change)).toHaveLength(1);
  // Once the account has accepted the language, its entry is removed, or it would override later
  // choices made elsewhere.
  expect(kept).toEqual({ unstoredLanguages: {} });
});

test('the last of several quick language choices is the one that the account keeps', async () => {
  let account = 'en';
  const answers: (() => void)[] = [];
  const world = fakeEnvironment({
    routes: {
      [check]: { body: { authenticated: true, agency, user: { ...user, preferredLanguage: account } } },
      'PATCH /api/auth/language': async ({ body }) => {
        // Set when a request arrives, before its answer is held back, so `account` shows which
        // update came last.
        account = body.preferredLanguage;
        await new Promise<void>((resolve) => answers.push(resolve));
        return { body: { user: { ...user, ...body } } };
      },
    },
    stored: { dovraLanguage: 'en' },
  });
  const { session, preferences } = createAppWindow(world, 'dark');
  session.start();
  await settled();
  preferences.setLanguage('sv');
  await settled();
  // Chosen while 'sv' is still being stored, so no second request goes out yet.
  preferences.setLanguage('en');
  // The first round releases the answer for 'sv', whereupon the window sees that it differs from
  // 'en' and sends that. The second releases the answer for 'en', and the third finds nothing left
  // to release.
  for (let round = 0; round < 3; round++) {
    answers.shift()?.();
    await settled();
  }
  expect(account).toBe('en');
});

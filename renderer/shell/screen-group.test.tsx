// @vitest-environment happy-dom
import { act, cleanup, configure, fireEvent, render, screen } from '@testing-library/react';
import { useEffect } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { useStore } from 'zustand';
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { PurchaseAlert } from '../../shared/desktop-bridge.ts';
import { fakeEnvironment } from '../testing/fake-environment.ts';
import { AppRoot } from './app-root.tsx';
import { createAppWindow, startAppWindow } from './app-window.ts';
import { lazyScreen, type CreateScreenGroup } from './screen-group.ts';
import { CountBadge } from './ui/count-badge.tsx';
import { IconUsers } from './ui/icons.ts';
import { useAppWindow } from './window-context.tsx';

/**
 * The handlers that the window registers on its channel, by event name, so that a test can push by
 * calling one. A second handler for the same event would replace the first.
 */
const pushes = new Map<string, (payload?: unknown) => void>();
vi.mock('socket.io-client', () => ({
  // Bound, because Map's set fails without its map as receiver. Disconnecting empties the map,
  // which lets a test see that the channel was left.
  io: () => ({ on: pushes.set.bind(pushes), disconnect: () => pushes.clear() }),
}));
afterEach(cleanup);
// The window loads its parts when they are needed; a busy machine takes its time.
configure({ asyncUtilTimeout: 10_000 });

// A whole group of screens: counters that stand for what a chat, a figure or an embedded page would be.

interface Counts {
  fans: number;
  purchases: number;
}
/**
 * A log in order of what must happen only once, checked as a whole: a needless reload would show
 * up as an extra entry.
 */
const events: string[] = [];

/** In real groups a file of its own, loaded when it is first shown. */
const FanList = {
  default: function FanList({ counts }: { counts: StoreApi<Counts> }) {
    const fans = useStore(counts, (state) => state.fans);
    const { navigation } = useAppWindow();
    return <button onClick={() => navigation.openFansly(7)}>{fans} fans, open Fansly</button>;
  },
};

/**
 * Stands for pages that lose their state when unmounted. The effect has no dependencies, so it
 * logs once on mounting and its cleanup once on unmounting.
 */
function EmbeddedPages() {
  useEffect(() => {
    events.push('pages loaded');
    return () => void events.push('pages lost');
  }, []);
  return <p>pages</p>;
}

/**
 * The store is made once per group and outside React, so the counts survive while their screen is
 * not shown, and pushes can reach them without it.
 */
const exampleScreens: CreateScreenGroup = ({ environment }) => {
  const counts = createStore<Counts>(() => ({ fans: 0, purchases: 0 }));
  return {
    views: [
      {
        id: 'fansly',
        label: ['Fansly', 'Fansly'],
        Icon: IconUsers,
        Screen: EmbeddedPages,
        Badge: () => <CountBadge count={useStore(counts, ({ purchases }) => purchases)} />,
        staysMounted: true,
      },
      {
        id: 'overview',
        label: ['Overview', 'Översikt'],
        Icon: IconUsers,
        Screen: lazyScreen(async () => FanList, { counts }),
      },
    ],
    overlays: [() => <p>over every view</p>],
    realtime: { 'fan:update': () => counts.setState(({ fans }) => ({ fans: fans + 1 })) },
    // Hands back the function that removes the listener, for the caller to run when the sign-in
    // ends. Where the shell offers no alerts, it is undefined.
    whileSignedIn({ agency }) {
      events.push(`work for ${agency.id}`);
      return environment.bridge.onPurchaseAlert?.(() => counts.setState({ purchases: 120 }));
    },
  };
};

test('a group of screens plugs into the window', async () => {
  const alerts = new Set<(alert: PurchaseAlert) => void>();
  const world = fakeEnvironment({
    routes: {
      'GET /api/auth/me': {
        body: { authenticated: true, user: { id: 1 }, agency: { id: 3, role: 'owner' } },
      },
      'GET /api/creators': { body: [] },
      'POST /api/auth/logout': {},
    },
    bridge: {
      // Keeps the bridge's contract: the listener is added at once, and the returned function
      // takes it away again.
      onPurchaseAlert: (listener) => {
        alerts.add(listener);
        return () => alerts.delete(listener);
      },
    },
  });
  const app = createAppWindow(world, 'dark');
  const groups = [exampleScreens(app)];
  render(<AppRoot app={app} groups={groups} />);
  startAppWindow(app, groups, window);

  await screen.findByText('0 fans, open Fansly');
  // Overview comes first although the group lists Fansly first, so the order is not the group's.
  // The null is the button inside the screen, which has text but no label.
  expect(screen.getAllByRole('button').map((entry) => entry.getAttribute('aria-label'))).toEqual([
    'Overview',
    'Fansly',
    null,
  ]);
  // The wrapper around the screen carries the inert flag. The page is already mounted while
  // another view shows, only out of reach for input.
  const pages = screen.getByText('pages').parentElement!;
  expect(pages.inert).toBe(true);
  screen.getByText('over every view');

  // The socket client is loaded by a dynamic import, so the handler may not be there yet. Until
  // then the call throws and waitFor tries again; the first call that succeeds ends the wait, so
  // the count rises by exactly one.
  await vi.waitFor(() => pushes.get('fan:update')!(), 10_000);
  // The listener ignores the alert's content and sets 120 purchases, which the badge has to
  // shorten to '99+'.
  act(() => alerts.forEach((listener) => listener({ kind: 'tip' } as PurchaseAlert)));
  await screen.findByText('99+');

  // One screen leads to another, and back: the pages were never gone.
  fireEvent.click(await screen.findByText('1 fans, open Fansly'));
  await vi.waitFor(() => expect(pages.inert).toBe(false));
  // The creator is passed as the number 7 but kept as the string '7', the same form as in the
  // stored choice.
  expect(app.navigation.state.getState()).toMatchObject({ view: 'fansly', activeCreatorId: '7' });
  act(() => app.navigation.show('overview'));
  await screen.findByText('1 fans, open Fansly');
  // One load and no loss after going there and back: the pages were only hidden.
  expect(events).toEqual(['work for 3', 'pages loaded']);

  await act(() => app.session.logout());
  // Staying mounted holds for changes of view, not beyond the sign-in.
  expect(events).toEqual(['work for 3', 'pages loaded', 'pages lost']);
  expect(pushes.size).toBe(0);
});

// Walks one window through three situations by changing the fake's routes on the way: no service
// at the start, a service lost at the sign-in page, and a signed-in user whose only view fails to
// load.
test('when the service is gone, the window says so and speaks of no cloud', async () => {
  const world = fakeEnvironment({ routes: { 'GET /api/auth/me': 'no network' } });
  const app = createAppWindow(world, 'dark');
  // Rejects only when the screen is first needed, so the earlier steps of the test pass without
  // touching it.
  const Missing = lazyScreen<object>(() => Promise.reject(new Error('No answer')));
  const view = {
    id: 'overview' as const,
    label: ['Overview', 'Översikt'] as const,
    Icon: IconUsers,
    Screen: Missing,
  };
  render(<AppRoot app={app} groups={[{ views: [view] }]} />);
  app.session.start();
  await screen.findByRole('heading', { name: 'Dovra has stopped working.' });
  expect(document.body.textContent).not.toMatch(/cloud/i);

  // Nor does a window that waits for somebody to sign in.
  world.routes['GET /api/auth/me'] = { body: { authenticated: false } };
  fireEvent.click(screen.getByRole('button', { name: 'Try connecting again' }));
  await screen.findByText('Create your Dovra workspace');
  world.routes['GET /api/health'] = 'no network';
  // One failed request is no proof, so the watcher asks the health route once more by itself. That
  // fails too, and only then is the service taken as ended. The catch only absorbs the rejection
  // of the test's own request.
  await act(() => app.service.send('/api/health').catch(() => undefined));
  await screen.findByText('Dovra has stopped working.');
  expect(screen.queryByText(/cloud/i)).toBeNull();

  // A view whose code can't be had leaves the others at work.
  world.routes['GET /api/auth/me'] = { body: { authenticated: true, user: { id: 1 }, agency: { id: 3 } } };
  world.routes['GET /api/creators'] = { body: [] };
  // An answer with a status is enough to lift the ended state, so the window recovers although the
  // health route still fails.
  act(() => app.session.start());
  await app.workspace.loadCreators();
  await screen.findByText('This screen could not be loaded.');
  // The navigation entry is still there: the failure stays inside the view's own area.
  screen.getByRole('button', { name: 'Overview' });
});

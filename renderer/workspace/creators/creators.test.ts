/*
 * Tests the creator list's filter and totals, the form's tidying, the avatar rules and above all
 * the link flow from opening to stored creator. The flow runs against a fake environment whose
 * routes and bridge record what was stored, erased and carried over. A test opens the dialog
 * first, then lets the page report a sign-in, then finishes, because a finish without a sign-in is
 * refused. Time is faked as well, so the delayed sync is reached by passing the clock on.
 */
import { describe, expect, test, vi } from 'vitest';
import type { CreatorWithStats } from '../../../shared/creators.ts';
import type { DesktopBridge } from '../../../shared/desktop-bridge.ts';
import type { EmbeddedPageElement } from '../../../shared/embedded-page.ts';
import type { FanslyAccount } from '../../../shared/fansly/account.ts';
import type { HostMessage } from '../../../shared/fansly/host-messages.ts';
import { settled } from '../../../testing/fake-clock.ts';
import { createAppWindow } from '../../shell/app-window.ts';
import { textsFor } from '../../shell/texts/texts.tsx';
import { fakeEnvironment, type Route } from '../../testing/fake-environment.ts';
import { avatarSize } from './avatar-file.ts';
import { creatorTotals, filterCreators } from './creator-filter.ts';
import {
  createCreatorForm,
  creatorFormFault,
  type CreatorForm,
  dataImageUrlOnly,
  emptyCreatorForm,
  tidyCreatorForm,
} from './creator-form.ts';
import { createLinkFlow } from './link/link-flow.ts';
import { isLinkReady } from './link/link-ready.ts';

/**
 * Active unless told otherwise. The cast lets a test give only the fields that it is about.
 */
const creator = (more: Partial<CreatorWithStats>) => ({ status: 'active', ...more }) as CreatorWithStats;

test('creators are found by status, name, handle and gender', () => {
  const creators = [
    creator({ display_name: 'Mira', gender: 'transgender', connection_health: 'connected' }),
    creator({ handle: '@nova', connection_health: 'stale', verified_revenue_cents: 500 }),
    creator({ display_name: 'Selma', status: 'inactive', connection_health: 'connected' }),
  ];
  // Gives positions in the list instead of creators. Looking them up by identity works because
  // filtering hands back the same objects.
  const found = (...[filter, search]: [Parameters<typeof filterCreators>[1], string]) =>
    filterCreators(creators, filter, search).map((each) => creators.indexOf(each));
  // Spaces around the search and its case don't count, and a part of a word is enough: "trans" is
  // found in the gender "transgender".
  expect(found('active', ' TRANS ')).toEqual([0]);
  expect(found('active', '@nov')).toEqual([1]);
  expect([found('active', ''), found('paused', ''), found('all', '')]).toEqual([[0, 1], [2], [0, 1, 2]]);
  // Selma is connected but paused, so only Mira counts as connected. The 500 cents are Nova's; the
  // others have no revenue field and add 0.
  expect(creatorTotals(creators)).toEqual({ active: 2, connected: 1, revenueCents: 500 });
});

// The longer side is brought down to 640 and the other by the same factor: 1920 × 1080 is divided
// by 3 and gives 640 × 360. A smaller picture keeps its size, and a side that would shrink below
// one pixel stays at 1.
test('pictures are stored small, and only when they lie in the text', () => {
  expect([avatarSize(1920, 1080), avatarSize(300, 200), avatarSize(1, 5000)]).toEqual([
    [640, 360],
    [300, 200],
    [1, 640],
  ]);
  // Spaces around the address are trimmed, but the prefix has to be in lower case, and a picture
  // on the web isn't accepted.
  expect([' data:image/png;base64,AA ', 'DATA:IMAGE/png', 'https://x/y.png'].map(dataImageUrlOnly)).toEqual([
    'data:image/png;base64,AA',
    '',
    '',
  ]);
});

// Either sign is enough, the page's or the session's, but a login address outweighs the session's
// cookie, and an unprepared session outweighs both.
test.each([
  ['the page says so', { signedIn: true, url: 'https://fansly.com/home' }, true],
  ['only the session says so', { hasAuthSession: true }, true],
  [
    'an old cookie while Fansly asks for a sign-in',
    { hasAuthSession: true, url: 'https://fansly.com/login' },
    false,
  ],
  ['a session that is not ready', { signedIn: true, prepared: false }, false],
  ['nothing', {}, false],
])('signed in: %s', (_name, page, ready) => {
  // A row names only what differs from a prepared page that nothing is known of.
  const unknown = { prepared: true, url: '', signedIn: false, hasAuthSession: false };
  expect(isLinkReady({ ...unknown, ...page }, { webviewPreloadPath: '/bridge' })).toBe(ready);
  // Without a preload path in the bridge, no row is ready, however well it is signed in.
  expect(isLinkReady({ ...unknown, ...page }, {})).toBe(false);
});

const draft = { ...emptyCreatorForm, displayName: 'Mira', handle: 'MiraNorth' };

/**
 * Builds a link flow with the draft already in its form. Given routes and bridge methods are
 * spread last, so they replace the defaults of the same name. The default session check reports
 * neither a sign-in nor an account: readiness then rests on what the page says, and the check for
 * another creator's account is skipped.
 */
function openFlow(options: { routes?: Record<string, Route>; bridge?: DesktopBridge } = {}) {
  const stored = { id: 9, display_name: 'Mira', handle: '@MiraNorth', avatar_url: null };
  const cleared: string[] = [];
  const migrations: unknown[][] = [];
  const requestCreatorSync = vi.fn(async () => ({ ok: true }));
  const world = fakeEnvironment({
    routes: {
      'POST /api/creators': { body: stored },
      'GET /api/creators': { body: [stored] },
      'PATCH /api/creators/9': { body: stored },
      ...options.routes,
    },
    bridge: {
      webviewPreloadPath: '/bridge',
      // Notes the partition before it answers, so the list shows each erasure in the order it was
      // asked for.
      clearFanslyPartition: async (partition) => (cleared.push(partition), { ok: true }),
      checkFanslyPartitionSession: async () => ({
        ok: true,
        cookieCount: 1,
        hasAuthSession: false,
        authCookieNames: [],
      }),
      migrateFanslyPartition: async (...call) => {
        migrations.push(call);
        return { ok: true, hasAuthSession: true, sourceHasAuthSession: true, copied: 1, connection: {} };
      },
      requestCreatorSync,
      ...options.bridge,
    },
  });
  const app = createAppWindow(world, 'dark');
  const form = createCreatorForm();
  form.setState(draft);
  const link = createLinkFlow(app, form, { element: () => undefined });
  const page = { send: vi.fn(), focusPage: vi.fn() } as unknown as EmbeddedPageElement;
  return {
    ...world,
    app,
    form,
    link,
    cleared,
    migrations,
    requestCreatorSync,
    // Reads the store anew on each call, as a state object taken earlier wouldn't show later
    // changes.
    state: () => link.state.getState(),
    /** Fansly's page opens in the dialog, and the user signs in there. */
    signIn: () => {
      // The page has to be registered for a later close to hold back the erasing until it has
      // gone.
      link.registerPage(page);
      const payload = { url: 'https://fansly.com/home', loggedInHint: true };
      link.hear({ type: 'snapshot', payload: payload as HostMessage['payload'] });
    },
  };
}

test('a new creator is stored only once signed in, and their Fansly page opens', async () => {
  const flow = openFlow();
  const { app, link, sent, clock } = flow;
  // Opening for a draft empties the new link session once, before any page loads in it. That is
  // the one entry expected in the list of erased partitions.
  await link.openLinkDialog(draft);
  const { partition, sessionId } = flow.state().target!;
  expect(partition).toBe(`persist:fansly-crm-local-link-${sessionId}`);
  expect(flow.cleared).toEqual([partition]);
  // Neither the page nor the session has reported a sign-in yet, so the finish stops before it
  // asks the service for anything.
  await link.completeCreatorLink();
  expect(flow.state().error).toMatch(/Log in to Fansly/);
  expect(sent('POST /api/creators')).toEqual([]);

  flow.signIn();
  await link.completeCreatorLink();
  expect(sent('POST /api/creators')[0]!.body).toMatchObject({
    platformCreatorId: 'handle:miranorth',
    handle: '@MiraNorth',
    avatarUrl: null,
    connectionSource: 'webview',
  });
  // The sign-in moves from the link session to the partition named after the stored creator's id,
  // 9.
  expect(flow.migrations).toEqual([[partition, 'persist:fansly-crm-local-creator-9', 9]]);
  expect(flow.state()).toMatchObject({ target: null, busy: false, error: '' });
  expect(flow.form.getState()).toEqual(emptyCreatorForm);
  expect(app.navigation.state.getState()).toMatchObject({ view: 'fansly', activeCreatorId: '9' });
  // The sync waits 6,000 ms after the finish, so passing exactly that long sets it off once.
  await clock.pass(6_000);
  expect(flow.requestCreatorSync).toHaveBeenCalledExactlyOnceWith();
});

test('an unfinished sign-in is erased as soon as its page has gone, a stored creator’s never', async () => {
  const { link, state, cleared, signIn, clock, form } = openFlow();
  await link.openLinkDialog(draft);
  signIn();
  const { sessionId, partition } = state().target!;
  link.close(sessionId);
  // The one entry comes from opening. With the page still registered, closing only puts the
  // partition on a waiting list, and the page's going empties it a second time.
  expect(cleared).toEqual([partition]);
  link.registerPage(null);
  expect(cleared).toEqual([partition, partition]);
  // Closing has also cancelled the polling, and the draft is still in the form for another try.
  expect([clock.pendingTimers, form.getState()]).toEqual([0, draft]);

  await link.openLinkDialog(creator({ id: 4 }));
  expect(state().target).toMatchObject({ partition: 'persist:fansly-crm-local-creator-4' });
  link.close(state().target!.sessionId);
  // A target without a draft is a stored creator's own session, so closing it adds no third
  // erasure.
  expect(cleared).toHaveLength(2);
});

// The service stores the creator, but the migration reports no sign-in, so the first finish fails
// halfway. The flow has put the stored creator into its target by then, and the second finish
// takes that one instead of posting again.
test('after a failed finish the creator is not stored again, and a closed dialog leaves no sign-in behind', async () => {
  const migrateFanslyPartition = vi.fn(async () => ({ ok: true, hasAuthSession: false }) as never);
  const { link, state, sent, signIn, cleared } = openFlow({ bridge: { migrateFanslyPartition } });
  await link.openLinkDialog(draft);
  signIn();
  await link.completeCreatorLink();
  expect(state().error).toMatch(/^Fansly session could not be verified/);

  const second = link.completeCreatorLink();
  // Closed while the second finish is busy, the dialog leaves the session alone, since the
  // migration may still be reading it. Only when that finish fails does the flow erase it, and at
  // once, as the page has gone.
  link.close(state().target!.sessionId);
  link.registerPage(null);
  expect(cleared).toHaveLength(1);
  await second;
  await settled();
  expect(sent('POST /api/creators')).toHaveLength(1);
  expect(cleared).toHaveLength(2);
  expect(state()).toMatchObject({ busy: false, target: null });
});

describe('whose account is signed in', () => {
  // Account ids are strings because they are too long for exact numbers: as numbers, those ending
  // in 1, 2 and 3 here would all round to the same value. Bea has no account id, so she can be
  // recognised only by her handle.
  const [ada, bea] = ['100000000000000001', '100000000000000002'];
  const creators = [
    creator({ id: 1, display_name: 'Ada', handle: '@ada', account_id: ada }),
    creator({ id: 2, display_name: 'Bea', handle: '@bea', account_id: null }),
  ];

  function open(account: FanslyAccount, target: CreatorForm | CreatorWithStats) {
    const load = vi.fn();
    const signedIn = {
      ok: true as const,
      cookieCount: 1,
      hasAuthSession: true,
      authCookieNames: [],
      account,
    };
    const flow = openFlow({
      routes: { 'GET /api/creators': { body: creators } },
      bridge: { checkFanslyPartitionSession: async () => signedIn },
    });
    return {
      ...flow,
      load,
      // The list is loaded first, because the finish compares the account with the creators in it.
      // The second page takes the place of the one that signIn registers, so that its load calls
      // can be checked.
      async begin() {
        await flow.app.workspace.reloadCreators();
        await flow.link.openLinkDialog(target);
        flow.signIn();
        flow.link.registerPage({ load, send: vi.fn(), focusPage: vi.fn() } as never);
        await flow.link.completeCreatorLink();
      },
    };
  }

  // The first column only fills in the title. Ada is recognised by her id although the user name
  // differs from her handle; Bea by her name, since the id signed in is nobody's.
  test.each([
    ['known by her account', { id: ada, username: 'renamed' }, 'Ada'],
    ['known by her name', { id: '100000000000000003', username: 'Bea' }, 'Bea'],
  ])('another creator’s, %s: she is named, nothing is stored, and another can sign in', async (...row) => {
    const [, account, name] = row;
    const flow = open(account, draft);
    await flow.begin();
    expect(flow.state()).toMatchObject({
      error: `This Fansly account belongs to ${name}. Sign in with another account, or pause ${name} first.`,
      refused: account,
      busy: false,
    });
    expect([flow.sent('POST /api/creators'), flow.migrations]).toEqual([[], []]);
    const { partition, startPage } = flow.state().target!;
    // Forgets the erasure from opening, so that what follows is only what signing in anew does:
    // empty the same partition and load its start page once.
    flow.cleared.length = 0;
    await flow.link.signInAnew();
    expect([flow.cleared, flow.load.mock.calls]).toEqual([[partition], [[startPage]]]);
    expect(flow.state()).toMatchObject({ error: '', refused: null, signedIn: false });
  });

  test('a new one for a creator who had another is linked when the user finishes twice', async () => {
    const flow = open({ id: '100000000000000003', username: 'adanew' }, creators[0]!);
    await flow.begin();
    // The first finish only asks, and remembers the account it refused. The second meets the same
    // account id, takes it as meant and goes through.
    expect(flow.state().error).toMatch(/^Ada is linked with @ada, and this is @adanew/);
    expect(flow.migrations).toEqual([]);
    await flow.link.completeCreatorLink();
    expect(flow.migrations).toHaveLength(1);
  });

  test('a new creator gets the name that her account has', async () => {
    // The account's name wins over the typed one. The id is on no creator in the list, and the
    // name isn't Bea's handle, so nobody else lays claim to it.
    const flow = open({ id: bea, username: 'MiraReal' }, draft);
    await flow.begin();
    expect(flow.sent('POST /api/creators')[0]!.body).toMatchObject({ handle: '@MiraReal' });
  });
});

// What can't be read as a handle is kept as typed, apart from outer spaces, so that the user finds
// it again beside the reason.
test.each([
  [' @MiraNorth ', 'MiraNorth', ''],
  ['https://fansly.com/MiraNorth/posts?x=1', 'MiraNorth', ''],
  ['fansly.com/@mira', 'mira', ''],
  ['mira north', 'mira north', 'A Fansly handle has only letters'],
  ['https://elsewhere.example/mira', 'https://elsewhere.example/mira', 'A Fansly handle has only letters'],
])('the handle %j becomes %j', (typed, handle, fault) => {
  const form = tidyCreatorForm({ ...draft, handle: typed });
  expect(form.handle).toBe(handle);
  const reason = creatorFormFault(form, textsFor('en'));
  // Compares only the start of the reason. With no fault expected, the length 0 turns into
  // undefined and the whole reason has to be empty; cutting at 0 would let any reason pass.
  expect(reason.slice(0, fault.length || undefined)).toBe(fault);
});

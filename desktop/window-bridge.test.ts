/*
 * Runs the bridge script in a context of its own and checks what reaches the shell. `openPage`
 * gives the script a fake host and window, records what it sends, and lets a test push messages to
 * it or press keys. The tests follow arguments on their way out, pushes on their way in, the
 * protection of the bridge object and the F11 key.
 */
import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import type { CrmDesktop } from '../shared/desktop-bridge.ts';
import source from './window-bridge.ts?script';

/** Runs the script as the platform does, with the shell's side in the test's hands. */
function openPage(platform = 'linux') {
  // Sends and requests land in the same list, so these tests can't tell whether a channel was
  // asked or merely told.
  const sent: [channel: string, payload: unknown][] = [];
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const keyListeners: ((event: object) => void)[] = [];
  // The event type is ignored: whatever the script registers on the window is called by `press`.
  // The script also defines `crmDesktop` on this object, so it can be read only after the run.
  const window = { addEventListener: (_type: string, listener: () => void) => keyListeners.push(listener) };
  // The clone keeps the payload as it was when sent, and throws for values that can't be cloned,
  // such as functions.
  const record = (channel: string, payload: unknown) => void sent.push([channel, structuredClone(payload)]);
  const pageHost = {
    data: { platform, webviewPreloadPath: '' },
    send: record,
    // Resolves with undefined on every channel, so answers can't be tested through this host.
    request: async (channel: string, payload: unknown) => record(channel, payload),
    on(channel: string, listener: (payload: unknown) => void) {
      const entries = listeners.get(channel) ?? new Set();
      listeners.set(channel, entries.add(listener));
      return () => void entries.delete(listener);
    },
  };
  // The context offers these two names and the language's own built-ins. A script that reached for
  // `process` or `require` would fail here.
  runInNewContext(source, { pageHost, window });
  return {
    bridge: (window as unknown as { crmDesktop: CrmDesktop }).crmDesktop,
    window,
    sent,
    push: (channel: string, payload: unknown) => listeners.get(channel)?.forEach((listen) => listen(payload)),
    // The script calls `preventDefault` on F11, so each event needs one; a test can replace it
    // with its own.
    press: (event: object) => keyListeners.forEach((listen) => listen({ preventDefault() {}, ...event })),
  };
}

/** What a caller may hand over, whatever the types say. */
const loose = (value: unknown) => value as never;

// Each row gives a name, a call, and the one message it must cause. `'x'` becomes NaN, which isn't
// above 0, so that sync goes to all creators. `'true'` isn't the boolean true, so the runtime is
// told false.
test.each<[string, (bridge: CrmDesktop) => unknown, string, unknown]>([
  ['a sync without an id', (bridge) => bridge.requestCreatorSync(), 'sync:all-creators', undefined],
  ['a sync of no number', (bridge) => bridge.requestCreatorSync(loose('x')), 'sync:all-creators', undefined],
  ['a sync of one creator', (bridge) => bridge.requestCreatorSync(loose('12')), 'sync:creator', 12],
  [
    'a truthy text',
    (bridge) => bridge.setOndiBackgroundRuntime(loose('true')),
    'ondi:background-runtime',
    false,
  ],
  ['preferences without a patch', (bridge) => bridge.setFeaturePreferences(), 'preferences:set-features', {}],
  [
    'staging with a creator',
    (bridge) => bridge.stageFanslyComposer('persist:fansly-crm-a', { text: 'Hi' }, 7),
    'fansly:stage-composer',
    { partition: 'persist:fansly-crm-a', creatorId: '7', composerPayload: { text: 'Hi' } },
  ],
  [
    'staging without one',
    (bridge) => bridge.stageFanslyComposer('persist:fansly-crm-a', undefined, null),
    'fansly:stage-composer',
    { partition: 'persist:fansly-crm-a', creatorId: '', composerPayload: {} },
  ],
  [
    'captured earnings with a payload field',
    (bridge) => bridge.submitEarningsApi(loose('3'), { url: '/stats', payload: [1] }),
    'revenue:earnings-api',
    { creatorId: 3, url: '/stats', payload: [1] },
  ],
  [
    'captured earnings as they are',
    (bridge) => bridge.submitEarningsApi(3, { total: 1 }),
    'revenue:earnings-api',
    { creatorId: 3, url: '', payload: { total: 1 } },
  ],
  [
    'a migration',
    (bridge) => bridge.migrateFanslyPartition('a', loose(null), loose('4')),
    'fansly:migrate-partition',
    { from: 'a', to: '', creatorId: 4 },
  ],
])('%s', (_name, call, channel, payload) => {
  const { bridge, sent } = openPage();
  call(bridge);
  expect(sent).toEqual([[channel, payload]]);
});

test('an agent message carries two paid media and one preview, and no negative price', () => {
  const { bridge, sent } = openPage();
  // Ids follow the positions: 0, 3 and 5 are paid, 1 and 4 are previews, and 2 has no role. Number
  // 2 counts as paid, so 0 and 2 fill the two paid places, the preview 1 comes after them, and the
  // rest is dropped.
  const media = ['paid', 'preview', undefined, 'paid', 'preview', 'paid'].map((role, id) => ({ id, role }));
  void bridge.sendOndiAction({ creatorId: 1, action: loose('shout'), priceCents: -5, mediaItems: media });
  expect(sent[0]?.[1]).toMatchObject({
    action: 'reply',
    priceCents: 0,
    mediaItems: [{ id: 0 }, { id: 2 }, { id: 1 }],
  });
});

test('a subscription ends alone', () => {
  const { bridge, push } = openPage();
  const heard: string[] = [];
  const first = bridge.onUpdateState(({ status }) => heard.push(`first ${status}`));
  bridge.onUpdateState(({ status }) => heard.push(`second ${status}`));
  push('updater:state', { status: 'checking' });
  first();
  push('updater:state', { status: 'idle' });
  expect(heard).toEqual(['first checking', 'second checking', 'second idle']);
});

test('the page cannot put something else in its place', () => {
  const { bridge, window } = openPage();
  // `Reflect.set` reports a refused write as false, where a plain assignment in a module would
  // throw.
  expect(Reflect.set(window, 'crmDesktop', {})).toBe(false);
  expect(Reflect.set(bridge, 'closeWindow', () => undefined)).toBe(false);
});

test('F11 belongs to the app on Windows alone, and a held key counts once', () => {
  const { press, sent } = openPage('win32');
  // Three presses give one message: the repeat of F11 is swallowed and F10 is passed over.
  press({ key: 'F11', repeat: false });
  press({ key: 'F11', repeat: true });
  press({ key: 'F10', repeat: false });
  expect(sent).toEqual([['window:toggle-fullscreen', undefined]]);

  const elsewhere = openPage('linux');
  elsewhere.press({ key: 'F11', repeat: false });
  expect(elsewhere.sent).toEqual([]);
});

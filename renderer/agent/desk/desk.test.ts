// @vitest-environment happy-dom
import { describe, expect, test, vi } from 'vitest';
import { type AgentDraft, type ReplyQueueItem } from '../../../shared/agent.ts';
import type { DesktopBridge } from '../../../shared/desktop-bridge.ts';
import { settled } from '../../../testing/fake-clock.ts';
import { createAppWindow } from '../../shell/app-window.ts';
import { fakeEnvironment, type Route } from '../../testing/fake-environment.ts';
import { createAgent } from '../agent.ts';
import { filterQueue } from './queue.ts';
import { settingsOf } from './state.ts';
import { replyTo } from './typed-replies.ts';

/**
 * Its id is the 7 in the prepare and delivery routes below, and it belongs to fan 5 in the default
 * queue.
 */
const draft = { id: 7, body: 'missed you', action: 'reply' } as AgentDraft;
/**
 * The overrides are spread last, so a test names only what matters to it: item(6) is a buying fan
 * called Fan 6 without a draft.
 */
const item = (fanId: number, more: Partial<ReplyQueueItem> = {}) =>
  ({
    fanId,
    displayName: `Fan ${fanId}`,
    lastMessageBody: 'hey',
    lastMessageAt: '2026-03-10T11:00:00.000Z',
    intent: 'buying',
    draft: null,
    ...more,
  }) as ReplyQueueItem;

/**
 * Opens the desk of creator 1 on a fake service and waits for its first reads. The service's
 * settings live in one stored object that GET answers from and PUT changes, so a test can alter
 * them behind the desk's back or look at what was saved. Routes given by a test replace the
 * defaults.
 */
async function openDesk(options: { routes?: Record<string, Route>; bridge?: DesktopBridge } = {}) {
  const stored = { tone: 'soft', salesRule: 'Be kind', ppvSequence: [9, 3] };
  const catalog = [3, 5, 9].map((id) => ({ id }));
  const world = fakeEnvironment({
    routes: {
      'GET /api/agent': () => ({
        body: { settings: stored, queue: [item(5, { draft }), item(6)], readiness: { ppv: { catalog } } },
      }),
      'GET /api/agent/runtime': { body: {} },
      'PUT /api/agent/settings': ({ body }) => {
        Object.assign(stored, body);
        return { body: { settings: stored } };
      },
      'POST /api/agent/drafts/7/prepare': { body: { action: { draftId: 7, fanId: 5 } } },
      'POST /api/agent/drafts/7/delivery': { body: { ok: true } },
      ...options.routes,
    },
    bridge: options.bridge,
  });
  const agent = createAgent(createAppWindow(world, 'dark'), window);
  const desk = agent.deskOf(1);
  const close = desk.open();
  await settled();
  // State is a function so that each call reads the store as it is now, not as it was after
  // opening.
  return { ...world, agent, desk, close, state: () => desk.state.getState(), stored };
}

test('what is being typed outlives the reads behind it, and what was typed during a save stays unsaved', async () => {
  const { desk, state, stored, clock, routes } = await openDesk();
  desk.edit({ salesRule: 'Be bold' });
  stored.tone = 'confident';
  // Ten seconds is the desk's polling interval, so this brings exactly the next read.
  await clock.pass(10_000);
  // Edits lie over the stored settings field by field: the typed rule stays while the tone nobody
  // touched follows the service.
  expect(settingsOf(state())).toMatchObject({ salesRule: 'Be bold', tone: 'confident' });

  const save = routes['PUT /api/agent/settings'] as (request: object) => { body: object };
  // Edits again from within the save's route, when the request already carries "Be bold". The save
  // may then clear only what it sent, not the newer "Be bolder".
  routes['PUT /api/agent/settings'] = (request) => {
    desk.edit({ salesRule: 'Be bolder' });
    return save(request);
  };
  await desk.saveSettings();
  expect(stored.salesRule).toBe('Be bold');
  expect(settingsOf(state()).salesRule).toBe('Be bolder');
});

describe('what is typed into a reply', () => {
  const other = (more: Partial<AgentDraft> = {}) => ({ ...draft, id: 8, body: 'oh?', ...more });
  // Each list holds what successive polls bring for fan 5; null means that the fan is missing from
  // the queue. Text is what the reply field holds, aside is typed text that was moved out of it.
  test.each<[string, (ReplyQueueItem | null)[], { text?: string; aside?: string }]>([
    ['stays when the fan writes on', [item(5), item(5, { draft: other() })], { text: 'my own words' }],
    ['stays while the agent writes anew', [item(5)], { text: 'my own words' }],
    [
      'steps aside above something for sale',
      [item(5, { draft: other({ action: 'offer', scriptId: 3 }) })],
      { text: 'oh?', aside: 'my own words' },
    ],
    [
      'steps aside once the chat was answered',
      [null, item(5, { draft: other() })],
      { text: 'oh?', aside: 'my own words' },
    ],
  ])('%s', async (_name, queues, expected) => {
    const { desk, state, clock, routes, agent, close } = await openDesk();
    desk.typeReply(item(5, { draft }), 'my own words');
    // Closing and reopening yields the same desk, because the agent keeps one per creator; the
    // typed text has to survive that too.
    close();
    agent.deskOf(1).open();
    for (const next of queues) {
      // Fan 6 now comes first, so a selection that fell back to the top of the queue would be
      // noticed.
      routes['GET /api/agent'] = { body: { queue: next ? [item(6), next] : [item(6)] } };
      await clock.pass(10_000);
    }
    expect(replyTo(state().typedReplies, queues.at(-1)!)).toEqual({ aside: '', ...expected });
    // Skipped where fan 5 had left the queue, as the selection couldn't stay on a missing fan.
    if (queues[0]) expect(state().selectedFanId).toBe(5);
  });

  test('goes with its message, and with a rewrite that is asked for', async () => {
    const sendOndiAction = async () => ({ ok: true, messageId: 'm1' });
    const { desk, state } = await openDesk({
      bridge: { sendOndiAction },
      routes: { 'POST /api/agent/drafts': { body: { draft: other() } } },
    });
    // Text is typed for two fans, so that sending to one shows whether the other's is left alone.
    desk.typeReply(item(6), 'for six');
    desk.typeReply(item(5, { draft }), 'my own words');
    await desk.approveAndSend(draft, 'my own words');
    // Draft 7 went to fan 5, so only the text for fan 6 remains.
    expect(Object.keys(state().typedReplies)).toEqual(['6']);
    // Asking for a new draft gives up the text typed for that fan.
    await desk.requestDraft(6, true);
    expect(state().typedReplies).toEqual({});
  });
});

test('learning a voice leaves what it doesn’t tell as typed, and examples are saved with the voice', async () => {
  const { desk, state, sent } = await openDesk({
    routes: {
      'POST /api/agent/voice/analyze': { body: { analyzed: 200, profile: { slangLevel: 7 } } },
      'PUT /api/agent/voice': { body: { profile: { slangLevel: 7 } } },
    },
  });
  desk.edit({ salesRule: 'Be bold', pinnedVoiceExamples: ['hey you'] });
  desk.editVoice({ slangLevel: 99, customInstructions: 'No puns' });
  await desk.learnVoice();
  // The analysis told a slang level of 7, so the typed 99 is dropped; it said nothing of custom
  // instructions, so those stay unsaved.
  expect(state().voiceEdits).toEqual({ customInstructions: 'No puns' });
  await desk.saveVoice();
  expect(sent('PUT /api/agent/voice')[0]!.body.examples).toEqual(['hey you']);
  // The examples were typed as a settings edit but went out with the voice, so they no longer
  // count as unsaved. The sales rule didn't go with them and still does.
  expect(state().settingsEdits).toEqual({ salesRule: 'Be bold' });
  await desk.saveSettings();
  // The examples are no longer among the edits here, so they must come from the settings the desk
  // keeps as saved.
  expect(sent('PUT /api/agent/settings')[0]!.body.pinnedVoiceExamples).toEqual(['hey you']);
});

test('nothing is saved before the creator’s own values are known', async () => {
  // Receives the resolver of the pending GET, which lets the test hold back the first answer for
  // as long as it needs.
  let answer = (_: object) => {};
  const { desk, sent } = await openDesk({
    routes: { 'GET /api/agent': () => new Promise((resolve) => (answer = resolve)) as never },
  });
  await desk.saveSettings({ tone: 'warm' });
  // Without the creator's own values a save could overwrite them with defaults, so no request goes
  // out.
  expect(sent('PUT /api/agent/settings')).toEqual([]);
  // Lets the pending read finish before the test ends.
  answer({ body: {} });
});

test('a script trades places with its neighbour, counted over all that can be sold', async () => {
  const { desk, stored, sent } = await openDesk();
  await desk.moveScript(5, -1);
  // The stored order [9, 3] leaves out 5, which counts after the ordered ones: 9, 3, 5. Moving 5
  // up by one swaps it with 3.
  expect(stored.ppvSequence).toEqual([9, 5, 3]);
  await desk.moveScript(9, -1);
  // Script 9 is already first and has no neighbour above, so the count stays at the one save from
  // before.
  expect(sent('PUT /api/agent/settings')).toHaveLength(1);
});

test('an approved draft teaches, goes out once and leaves the queue', async () => {
  const sendOndiAction = vi.fn(async () => ({ ok: true, messageId: 'm1' }));
  const { desk, state, requests } = await openDesk({ bridge: { sendOndiAction } });
  // Neither call is awaited here, so the second begins while the first is still under way.
  const first = desk.approveAndSend(draft, 'missed you more');
  const second = desk.approveAndSend(draft);
  await second;
  expect(state().error).toBe('This reply is already being sent.');
  await first;
  expect(sendOndiAction).toHaveBeenCalledTimes(1);
  // Each POST is reduced to the last part of its path and the text it carried. The order matters:
  // the edit is taught and the draft prepared before the delivery is reported, which carries no
  // text.
  expect(
    requests
      .filter(({ route }) => route.startsWith('POST'))
      .map(({ route, body }) => [route.split('/').at(-1), body.editedMessage ?? body.body]),
  ).toEqual([
    ['feedback', 'missed you more'],
    ['prepare', 'missed you more'],
    ['delivery', undefined],
  ]);
  expect(state().success).toBe('Sent and verified by Fansly.');
});

test.each([
  [
    { status: 409, body: { error: 'A newer Fansly message arrived.' } },
    { ok: true },
    'A newer Fansly message arrived.',
  ],
  [
    { body: { action: { draftId: 7, fanId: 5 } } },
    { ok: false, reason: 'ondi_send_timeout' },
    'ondi_send_timeout',
  ],
])('a draft that can’t go out stays, with the reason: %#', async (prepared, result, error) => {
  // The first case is refused while preparing; in the second the preparation succeeds but the send
  // times out.
  const { desk, state, sent } = await openDesk({
    routes: { 'POST /api/agent/drafts/7/prepare': prepared },
    bridge: { sendOndiAction: async () => result },
  });
  await desk.approveAndSend(draft);
  expect(state()).toMatchObject({ error, busy: '', queue: [{ fanId: 5 }, { fanId: 6 }] });
  // A timeout doesn't tell whether the message arrived, so no delivery is reported, neither as
  // sent nor as failed.
  expect(sent('POST /api/agent/drafts/7/delivery')).toEqual([]);
});

test('a message that Fansly refused is reported, so that its card says so', async () => {
  const { desk, sent, requests } = await openDesk({
    routes: { 'POST /api/agent/drafts/7/prepare': { body: { action: { draftId: 7, fanId: 5 } } } },
    bridge: { sendOndiAction: async () => ({ ok: false, reason: 'fansly_api_rejected_400', status: 400 }) },
  });
  await desk.approveAndSend(draft);
  expect(sent('POST /api/agent/drafts/7/delivery')).toMatchObject([
    { body: { ok: false, error: 'fansly_api_rejected_400' } },
  ]);
  // The last request reads the workspace again, which brings the card's new state; the pattern
  // rules out the runtime route, which starts alike.
  expect(requests.at(-1)!.route).toMatch(/^GET .api.agent(?!.runtime)/);
});

test('a sync that needs a login says so until one succeeds; a page that still opens and other failures stay quiet', async () => {
  let answer: object = { ok: false, reason: 'fansly_session_unavailable' };
  const { desk, state } = await openDesk({ bridge: { syncOndi: async () => answer as { ok: boolean } } });
  // Opening the desk already synced once and was refused, but a single refusal stays quiet because
  // the creator's page may still be loading.
  expect(state().error).toBe('');
  await desk.load();
  // An unforced load doesn't wait for its sync, so the second refusal is heard only after this.
  await settled();
  expect(state().error).toMatch(/Open the Fansly session/);
  answer = { ok: true };
  await desk.load(true);
  expect(state().error).toBe('');
  // This reason contains none of login, session or auth, so it doesn't count as an ended sign-in.
  answer = { ok: false, reason: 'ondi_creator_not_allowed' };
  // Twice, since one refusal would stay quiet in any case.
  for (let time = 0; time < 2; time++) await desk.load();
  await settled();
  expect(state().error).toBe('');
});

test('the queue is filtered and searched in its own order', () => {
  const queue = [
    item(1, { intent: 'conversation' }),
    item(2, { lastMessageBody: 'Hur mycket?' }),
    item(3, { draft: { ...draft, requiresHumanReview: true, deliveryError: 'blocked' } }),
  ];
  const ids = (...args: [Parameters<typeof filterQueue>[1], string]) =>
    filterQueue(queue, ...args).map(({ fanId }) => fanId);
  // The search ignores case and outer spaces, so "MYCKET " finds the message of fan 2, and "fan"
  // matches the display name of fan 3. Filter and search must both hold: fan 3 has a delivery
  // error, yet "x" finds nothing.
  expect([ids('all', ''), ids('buying', 'MYCKET '), ids('review', 'fan'), ids('errors', 'x')]).toEqual([
    [1, 2, 3],
    [2],
    [3],
    [],
  ]);
});

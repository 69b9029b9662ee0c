// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AgentCycleResult, OndiDeliveryAction } from '../../../shared/agent.ts';
import type { DesktopBridge, PageOperationResult, PurchaseAlert } from '../../../shared/desktop-bridge.ts';
import { settled } from '../../../testing/fake-clock.ts';
import { createAppWindow } from '../../shell/app-window.ts';
import { fakeEnvironment, type Route } from '../../testing/fake-environment.ts';
import { createAgent } from '../agent.ts';

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => vi.restoreAllMocks());

const order = (draftId: number) =>
  ({ draftId, fanId: 5, action: 'reply', text: 'hey' }) as OndiDeliveryAction;
const cycle = (more: Partial<AgentCycleResult> = {}) => ({
  body: {
    ok: true,
    mode: 'approval',
    generated: 0,
    actions: [],
    diagnostics: { latestInbound: 2, engine: { status: 'ready' } },
    ...more,
  },
});

/** An agency whose creators the runner works for, with a shell and a service as the test scripts them. */
function world(options: { creators?: number[]; cycle?: Route; bridge?: DesktopBridge } = {}) {
  const calls: string[] = [];
  let alert = (_alert: PurchaseAlert) => {};
  const environment = fakeEnvironment({
    routes: {
      'POST /api/agent/cycle': options.cycle ?? cycle(),
      'GET /api/agent/runtime': { body: { settings: { mode: 'auto', paused: false } } },
    },
    bridge: {
      syncOndi: async ({ creatorId }) => {
        calls.push(`sync ${creatorId}`);
        return { ok: true, inboxRowsRead: 9, needsReply: 2 };
      },
      sendOndiAction: async (action) => {
        calls.push(`send ${(action as OndiDeliveryAction).draftId}`);
        return { ok: true, messageId: 'm1', sentAt };
      },
      setOndiBackgroundRuntime: async (enabled) => {
        calls.push(enabled ? 'awake' : 'rest');
        return { ok: true, enabled, blockingIdleSleep: enabled };
      },
      onPurchaseAlert: (listener) => {
        alert = listener;
        return () => {};
      },
      ...options.bridge,
    },
  });
  const app = createAppWindow(environment, 'dark');
  const creators = (options.creators ?? [1]).map((id) => ({ id, status: 'active' }));
  app.workspace.creators.set(creators as never);
  const agent = createAgent(app, window);
  const stop = agent.run();
  return {
    ...environment,
    agent,
    app,
    calls,
    stop,
    sell: (creatorId: number) => alert({ creatorId } as unknown as PurchaseAlert),
    status: (creatorId = 1) => agent.statuses.state.getState()[creatorId]!,
    reports: () => environment.requests.filter(({ route }) => route.endsWith('/delivery')),
  };
}

/** By Fansly's time. */
const sentAt = '2026-03-10T11:58:30.000Z';

test('every half minute each creator’s inbox is read, and what the service hands back is sent and reported', async () => {
  const told = vi.fn();
  window.addEventListener('dovra:ondi-runtime-status', told);
  let actions = [order(7)];
  const { calls, reports, status, clock } = world({
    creators: [1, 2],
    cycle: ({ body }) => cycle({ mode: 'auto', actions: body.creatorId === 1 ? actions.splice(0) : [] }),
  });
  await settled();
  expect(calls).toEqual(['sync 1', 'send 7', 'sync 2', 'awake']);
  expect(reports()).toEqual([
    {
      route: 'POST /api/agent/drafts/7/delivery',
      body: { ok: true, error: '', messageId: 'm1', sentAt },
    },
  ]);
  expect(status()).toMatchObject({ phase: 'idle', mode: 'auto', sync: { ok: true, needsReply: 2 } });
  expect(told.mock.lastCall![0].detail).toEqual(status(2));
  actions = [];
  await clock.pass(30_000);
  expect(calls.slice(4)).toEqual(['sync 1', 'sync 2', 'awake']);
});

test('a sale is followed up at once, for its creator alone and without reading the inbox', async () => {
  const { calls, sent, sell, clock } = world({ creators: [1, 2] });
  await settled();
  expect(calls).toEqual(['sync 1', 'sync 2', 'rest']);
  sell(2);
  sell(9);
  await clock.pass(1500);
  expect(calls).toHaveLength(3);
  expect(sent('POST /api/agent/cycle').map(({ body }) => body.creatorId)).toEqual([1, 2, 2]);
});

test('a creator whom the agent isn’t used for is no failure of the round', async () => {
  const refusal = { status: 403, body: { error: 'No', code: 'ondi_creator_not_allowed' } };
  const { calls, status } = world({
    creators: [1, 2],
    cycle: ({ body }) => (body.creatorId === 1 ? refusal : cycle()),
  });
  await settled();
  expect(calls.at(-1)).toBe('rest');
  expect([status(1), status(2)]).toMatchObject([
    { phase: 'error', lastError: 'ondi_creator_not_allowed' },
    { phase: 'idle' },
  ]);
});

test('a service that fails leaves its creator marked and the others at work', async () => {
  const { calls, status } = world({
    creators: [1, 2],
    cycle: ({ body }) => (body.creatorId === 1 ? { status: 500 } : cycle()),
  });
  await settled();
  expect(calls).toEqual(['sync 1', 'sync 2']);
  expect([status(1), status(2)]).toMatchObject([
    { phase: 'error', lastError: 'Ondi cycle HTTP 500' },
    { phase: 'idle' },
  ]);
});

test.each<[string, PageOperationResult, number]>([
  ['no answer in time', { ok: false, reason: 'ondi_send_timeout' }, 5],
  ['somebody else’s message on its way', { ok: false, reason: 'stage_busy' }, 5],
  ['an outage of Fansly', { ok: false, reason: 'api_post_failed', status: 503 }, 5],
  ['a refusal by Fansly', { ok: false, reason: 'api_post_failed', status: 400 }, 1],
])('%s is tried as often as it makes sense, then reported', async (_name, result, tries) => {
  const sends = vi.fn(async () => result);
  const { reports, clock, status } = world({
    cycle: cycle({ mode: 'auto', actions: [order(7)] }),
    bridge: { sendOndiAction: sends },
  });
  await settled();
  while (!reports().length) await clock.pass(30_000);
  expect(sends).toHaveBeenCalledTimes(tries);
  expect(reports()[0]!.body).toMatchObject({ ok: false, error: result.reason });
  expect(status()).toMatchObject({ lastDeliveryAt: null });
});

test('a chat that can’t be read for its earlier message is given to a person in the end', async () => {
  const { reports, clock } = world({
    cycle: cycle({ mode: 'auto', actions: [{ ...order(7), onlyLook: true }] }),
    bridge: { sendOndiAction: async () => ({ ok: false, reason: 'message_delivery_unverified' }) },
  });
  await settled();
  expect(reports()).toEqual([]);
  await clock.pass(4 * 30_000);
  expect(reports()).toMatchObject([{ body: { ok: false, error: 'message_delivery_unverified' } }]);
});

test('a message that arrived is never sent again, however often its report is lost', async () => {
  const { calls, routes, clock, reports } = world({ cycle: cycle({ mode: 'auto', actions: [order(7)] }) });
  routes['POST /api/agent/drafts/7/delivery'] = 'no network';
  await settled();
  await clock.pass(30_000);
  expect(calls.filter((call) => call.startsWith('send'))).toEqual(['send 7']);
  expect(reports()).toHaveLength(2);
});

test('a pause between two messages holds the second one back', async () => {
  const { calls, routes } = world({ cycle: cycle({ mode: 'auto', actions: [order(7), order(8)] }) });
  routes['GET /api/agent/runtime'] = { body: { settings: { mode: 'auto', paused: true } } };
  await settled();
  expect(calls).toEqual(['sync 1', 'send 7', 'awake']);
});

test('without the shell, and after the sign-out, nothing runs', async () => {
  const { requests } = world({ bridge: { syncOndi: undefined } });
  await settled();
  expect(requests).toEqual([]);
  const other = world();
  other.stop();
  await other.clock.pass(60_000);
  expect(other.calls.filter((call) => call === 'sync 1').length).toBeLessThanOrEqual(1);
});

// @vitest-environment happy-dom
import { act, cleanup, configure, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { AgentDraft, ReplyQueueItem } from '../../shared/agent.ts';
import { holdReasonsInSwedish } from '../../shared/hold-reasons.ts';
import { settled } from '../../testing/fake-clock.ts';
import { AppSurroundings } from '../shell/app-root.tsx';
import { createAppWindow } from '../shell/app-window.ts';
import { fakeEnvironment } from '../testing/fake-environment.ts';
import { createAgent } from './agent.ts';
import OndiWorkspace from './ondi-workspace.tsx';

// Raises the wait of the findBy queries from the library's default of one second to ten, so a slow
// machine does not fail them.
configure({ asyncUtilTimeout: 10_000 });
// The queries search the whole document, so a window left over from one test would be found in the
// next.
afterEach(cleanup);

/**
 * The draft is merged over its defaults, while more is spread last and replaces whole fields.
 * Draft id 7 has to match the feedback route in open.
 */
const item = (more: Partial<ReplyQueueItem>, draft: Partial<AgentDraft>) => ({
  fanId: 5,
  displayName: 'Sam',
  totalSpendCents: 12_345,
  lastMessageBody: 'hey',
  lastMessageAt: '2026-03-10T11:30:00.000Z',
  draft: { id: 7, body: '', confidence: 0, ...draft },
  ...more,
});

/**
 * Starts the whole workspace against a fake environment. The creator must be set before rendering,
 * or the page would show only its text for having no creators. The world is returned so that a
 * test can inspect what was sent or change a route's answer later.
 */
async function open(queue: object[], runtime: object = {}) {
  const world = fakeEnvironment({
    routes: {
      'GET /api/agent': { body: { queue, settings: { mode: 'auto' }, metrics: { needsReply: 1 } } },
      'GET /api/agent/runtime': { body: runtime },
      'POST /api/agent/drafts/7/feedback': { body: { ok: true } },
    },
  });
  const app = createAppWindow(world, 'dark');
  app.workspace.creators.set([{ id: 1, status: 'active', display_name: 'Ada' }] as never);
  render(
    <AppSurroundings app={app}>
      <OndiWorkspace agent={createAgent(app, window)} />
    </AppSurroundings>,
  );
  // Lets the first loads finish inside act, so their state updates are rendered before a test
  // looks at the page.
  await act(settled);
  return world;
}

test('a model that is down is told with the time of the next try', async () => {
  const { sent } = await open([], {
    state: { status: 'backoff', backoffUntil: '2026-03-10T12:00:42.000Z', consecutiveFailures: 1 },
    generations: [
      { id: 1, status: 'error', errorCode: 'rate_limited', createdAt: '2026-03-10T11:59:42.000Z' },
    ],
  });
  // The fake clock stands at noon, so a backoff until 12:00:42 leaves 42 seconds.
  await screen.findByText('Retry in 42s');
  fireEvent.click(screen.getByText('Retry now'));
  expect(sent('POST /api/agent/runtime/retry')).toHaveLength(1);
  // The button switches to the learning tab, where the failed call is listed by its error code.
  fireEvent.click(screen.getByText('Open diagnostics'));
  await screen.findByText('rate_limited');
});

test('what a person has to answer can’t be approved, and a minor’s chat has nothing to send at all', async () => {
  await open([item({}, { action: 'escalate', body: 'hm', reason: 'A complaint' })]);
  await screen.findByText('ONDI · REVIEW');
  // The 12,345 cents from item, shown in whole dollars.
  screen.getByText('123 USD lifetime value');
  expect(screen.queryByText('Approve & send')).toBeNull();
  expect(screen.getByText(/write it in Fansly/)).toBeTruthy();
  // The second half asserts that there is no reply field, and the window of the first half must
  // not be around to interfere with that.
  cleanup();

  const { requests } = await open([item({ priorityReason: 'age_risk' }, { action: 'escalate' })]);
  await screen.findByText('This fan may be under 18');
  expect(screen.queryByRole('textbox', { name: 'Reply' })).toBeNull();
  fireEvent.click(screen.getByText('Remove from queue'));
  // Compares the very last request, so nothing else may be sent after the click before this check.
  expect(requests.at(-1)).toMatchObject({
    route: 'POST /api/agent/drafts/7/feedback',
    body: { rating: 'down' },
  });
});

test('why a draft waits and that it wasn’t sent is told in the window’s language', async () => {
  // Three lines, each translated on its own. The last has no Swedish wording and comes through
  // unchanged, which shows that unknown text is kept and not dropped.
  const reason = 'Still open: The fan complains.\nThe text says “$5”, but the fan pays $25.\nWarm.';
  const swedish = 'Fortfarande öppet: Kunden klagar.\nI texten står ”$5”, men kunden betalar $25.\nWarm.';
  expect(holdReasonsInSwedish(reason)).toBe(swedish);
  await open([item({}, { action: 'reply', body: 'hm', reason, deliveryError: 'message_not_delivered' })]);
  await screen.findByText(/^Still open: The fan complains/);
  screen.getByText(/This message was not sent/);
});

test('a creator whom the agent isn’t used for is not said to be looked after', async () => {
  await open([], { state: { status: 'ready' }, settings: { autoPilotAllowed: false } });
  // Once in the live status and once as the heading beside the queue. The engine state is ready on
  // purpose: without the check for use, the word Ready would appear.
  expect(await screen.findAllByText("Ondi isn't used for this creator.")).toHaveLength(2);
  for (const text of ['Ready', 'Connected', /Queue clear/, /first check/, /needs attention/])
    expect(screen.queryByText(text)).toBeNull();
});

test('the daily limit and the time zone can be emptied; their defaults come back when the field is left', async () => {
  const { sent } = await open([]);
  fireEvent.click(screen.getByText('Playbook'));
  // Both fields go through the same two rounds: emptied and left, the default returns; emptied,
  // filled and left, the typed value stays.
  for (const [name, fallback, typed] of [
    ['Daily delivery limit', '120', '50'],
    ['Time zone', 'Europe/Stockholm', 'Asia/Manila'],
  ] as const) {
    const field = screen.getByLabelText<HTMLInputElement>(name);
    const type = (value: string) => fireEvent.change(field, { target: { value } });
    type('');
    expect(field.value).toBe('');
    fireEvent.blur(field);
    expect(field.value).toBe(fallback);
    type('');
    type(typed);
    fireEvent.blur(field);
    expect(field.value).toBe(typed);
  }
  fireEvent.click(screen.getByText('Save playbook'));
  // The limit has to arrive as the number 50, not as text, and the one-element array also demands
  // that exactly one save was sent.
  expect(sent('PUT /api/agent/settings')).toMatchObject([
    { body: { autoDailyLimit: 50, timezone: 'Asia/Manila' } },
  ]);
});

test('whoever types a reply keeps the field while the fan writes on', async () => {
  const world = await open([item({}, { action: 'reply', body: 'hm', reason: '' })]);
  const field = await screen.findByRole<HTMLTextAreaElement>('textbox', { name: 'Reply' });
  field.focus();
  fireEvent.change(field, { target: { value: 'half a' } });
  // First the draft disappears, then another with a new id arrives. Neither may reset the field,
  // though a key built on the draft id would do so.
  for (const draft of [null, { id: 8, action: 'reply', body: 'new', reason: '' }]) {
    const queue = [{ ...item({ lastMessageBody: 'and?' }, {}), draft }];
    world.routes['GET /api/agent'] = { body: { queue } };
    // Ten seconds are enough for the desk to fetch the queue again; the new message text proves
    // that the answer has reached the page.
    await act(() => world.clock.pass(10_000));
    screen.getAllByText('and?');
    // Focus is compared along with the text, because a field that was built anew would have lost
    // it to the body.
    expect([document.activeElement, field.value]).toEqual([field, 'half a']);
  }
});

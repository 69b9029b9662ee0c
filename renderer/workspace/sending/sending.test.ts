/*
 * Runs the sender on a desk with a fake page and service, and checks what the page is asked to
 * send, what gets booked and what the user reads. Functions put in place of the bridge's
 * stageFanslyComposer play Fansly's part: they answer, fail, get interrupted or stay silent. Where
 * the bridge is silent, the sender turns to the page itself with a 'dovra-stage-composer' message.
 * Time is moved on by world.clock.pass, so long waits don't slow the tests down.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { HOST_CHANNEL } from '../../../shared/fansly/host-messages.ts';
import type { ScriptRow } from '../../../shared/scripts.ts';
import { chatWithSam, openDesk } from '../testing/fake-page.ts';
import { stageText } from './stage-result.ts';

const script = { id: 4, title: 'Offer', body: 'Hi {{name}}' } as ScriptRow;
/**
 * Marked as a preview although `paid` has nothing else to sell, so the tests also see its role
 * being put right.
 */
const medium = { account_media_id: '900', role: 'preview' } as never;
/**
 * The outer spaces and the placeholder show that the words are trimmed and filled in: they must
 * arrive as "Hi Sam".
 */
const draft = { script, body: ' Hi {{name}} ', priceCents: 0, media: [] };
const paid = { ...draft, priceCents: 1500, media: [medium] };

type Desk = Awaited<ReturnType<typeof openDesk>>['desk'];
/**
 * Collects the texts of both notices in the order in which they change. A notice that ends adds an
 * empty text, which the tests filter out.
 */
function hear({ sender: { toast } }: Desk, texts: string[]) {
  toast.text.subscribe((text) => texts.push(text));
  toast.failures.subscribe(([failure]) => texts.push(failure?.text ?? ''));
}

/**
 * Sends to the chat that is open at the start and lets 40 times 2.5 seconds pass. These 100
 * seconds are more than the full and the quick wait together, 45 and 20 seconds, so a silent
 * bridge comes to an end too. `prepare` can change the desk after the chat was taken and before
 * the send begins.
 */
async function send(
  wanted: typeof draft,
  stageFanslyComposer: (...args: any[]) => Promise<any>,
  prepare?: (desk: Awaited<ReturnType<typeof openDesk>>) => void,
) {
  const stage = vi.fn(stageFanslyComposer);
  const opened = await openDesk({ bridge: { stageFanslyComposer: stage } });
  const { desk, world } = opened;
  const { chat } = desk.front.getState();
  prepare?.(opened);
  const sent = desk.sender.sendScriptToOpenChat(chat!, wanted);
  // Small steps give a wait that begins only after an earlier one has ended its share of the time.
  for (let step = 0; step < 40; step++) await world.clock.pass(2_500);
  return { ...opened, stage, ok: await sent };
}

test('a script that Fansly has is on offer, and then sent by the message that proves it', async () => {
  const answer = {
    ok: true,
    steps: [{ step: 'attach_paid_media', viaApi: true, attached: 1, priceSet: true, messageId: '777' }],
  };
  const { ok, stage, world } = await send(paid, async () => answer);
  expect(ok).toBe(true);
  const [partition, payload, creatorId] = stage.mock.calls[0]!;
  expect([partition, creatorId]).toEqual(['persist:fansly-crm-north-creator-7', 7]);
  expect(payload).toMatchObject({
    text: 'Hi Sam',
    priceCents: 1500,
    paidMedia: [{ account_media_id: '900', role: 'paid' }],
    previewMedia: [],
    stageMode: 'full',
    composerRect: chatWithSam.composerRect,
  });
  // Telemetry is posted as well, but is no part of the booking.
  const posts = world.requests.filter(
    ({ route }) => route.startsWith('POST') && !route.includes('telemetry'),
  );
  // Length and order count here: first the offer, then the message that proves it. The sourceHash
  // joins the chat's group 501 and the message id 777.
  expect(posts).toMatchObject([
    {
      route: 'POST /api/scripts/4/use',
      body: { body: 'Hi Sam', priceCents: 1500, platformFanId: '123456789' },
    },
    {
      route: 'POST /api/messages/bulk',
      body: {
        creatorId: 7,
        messages: [{ body: 'Hi Sam', direction: 'outbound', sourceHash: 'fansly-message:501:777' }],
      },
    },
  ]);
});

test('when only the text went out, nothing was offered', async () => {
  // The full attempt stays silent and the quick one succeeds, so the bridge is called twice and
  // only the words arrive.
  const { ok, world, stage } = await send(paid, (_partition, { stageMode }) =>
    stageMode === 'quick' ? Promise.resolve({ ok: true }) : new Promise(() => {}),
  );
  expect(ok).toBe(true);
  expect(stage).toHaveBeenCalledTimes(2);
  expect(world.sent('POST /api/scripts/4/use')).toMatchObject([{ body: { priceCents: 0, mediaItems: [] } }]);
});

// The number is how often the bridge is to be called. With a free preview beside the paid medium
// the chat has to stay open, so that draft is turned down before any call.
test.each([
  ['words', draft, 1],
  ['paid media', paid, 1],
  ['paid media with a free preview', { ...paid, media: [medium, { account_media_id: '901' } as never] }, 0],
])('who has moved on to another chat: %s', async (_name, wanted, stagings) => {
  const { desk, stage, page } = await send(
    wanted,
    async () => ({ ok: true, sent: true }),
    ({ desk }) => {
      // Creator 7's page moves on to chat 502 and creator 8 comes to the front, while the message
      // was made for chat 501.
      desk.pages.rememberWebviewUrl(7, 'https://fansly.com/messages/502');
      desk.front.setState({ ...desk.front.getState(), creatorId: 8, chat: null });
    },
  );
  const places = stage.mock.calls.map(([, { stagedFor }]) => stagedFor.groupId);
  expect(places).toEqual(Array(stagings).fill('501'));
  const [failure] = desk.sender.toast.failures.getState();
  if (stagings) expect(failure).toBeUndefined();
  else expect(failure?.text).toMatch(/^Sam @sam: Nothing was sent: this message needs its chat/);
  // A send must not pull the user back to the page that was left.
  expect(page.focusPage).not.toHaveBeenCalled();
});

// One reason, two texts: where `sent` is true the message may be in the chat, and the advice to
// try again could double it.
test.each([
  [paid, false, /^Sam @sam: Nothing was sent: open a chat/],
  [draft, true, /may have arrived/],
])(
  'without a chat the user is told to open one, unless something has left (%#)',
  async (wanted, sent, told) => {
    const { desk } = await send(wanted, async () => ({ ok: false, reason: 'no_group_id', sent }));
    expect(desk.sender.toast.failures.getState()).toMatchObject([{ text: expect.stringMatching(told) }]);
  },
);

test('a failure stands until it is dismissed, whatever is sent next, and names what Fansly lacks', async () => {
  // The first send takes the failure and the second the success, which must not push the failure
  // aside.
  const results = [
    { ok: false, reason: 'media_missing', missingMedia: [{ title: 'beach.mp4', accountMediaId: '900' }] },
    { ok: true, sent: true },
  ];
  const { desk, world } = await send(paid, async () => results.shift());
  await desk.sender.sendScriptToOpenChat(desk.front.getState().chat!, draft);
  // A failure doesn't pass with time, unlike the text of a good send.
  await world.clock.pass(60_000);
  const { toast } = desk.sender;
  const { failures } = toast;
  expect(failures.getState()).toMatchObject([{ text: expect.stringMatching(/^Sam @sam: .*“beach\.mp4”/) }]);
  toast.dismiss(failures.getState()[0]!.id);
  expect(failures.getState()).toEqual([]);
});

// The sender's own checks turn both down, so the bridge must not be called at all.
test.each([
  ['a price without media', { ...draft, priceCents: 500 }],
  ['media that Fansly doesn’t know', { ...draft, media: [{ title: 'lost' } as never] }],
])('%s never reaches the page', async (_name, wanted) => {
  const { ok, stage } = await send(wanted, async () => ({ ok: true }));
  expect([ok, stage.mock.calls.length]).toEqual([false, 0]);
});

test('a refusal is final; silence is asked again in the page itself', async () => {
  const refused = await send(draft, async () => ({ ok: false, reason: 'no_webview' }));
  // The bridge did answer, if with a failure, so the page must not be asked as well.
  expect(refused.page.send).not.toHaveBeenCalledWith('dovra-stage-composer', expect.anything());
  expect(refused.world.sent('POST /api/scripts/4/use')).toEqual([]);

  // Without an answer the same words go to the page, under a request id that its result has to
  // carry.
  const silent = await send(draft, () => new Promise(() => {}));
  expect(silent.ok).toBe(false);
  expect(silent.page.send).toHaveBeenCalledWith(
    'dovra-stage-composer',
    expect.objectContaining({ text: 'Hi Sam', __requestId: expect.stringMatching(/^stage-\d+-\w{6}$/) }),
  );
});

// The flag stands for media and price at once. Words that are merely placed count as inserted
// until `sent` is true. With media, a bare `ok` is only partial, because no step tells of anything
// attached.
test.each([
  [{ ok: false, reason: 'no_composer' }, false, 'scriptNoComposer'],
  [{ ok: false, reason: 'stage_timeout' }, false, 'scriptCopiedFallback'],
  [{ ok: false, reason: 'price_not_set' }, true, 'scriptPpvFailed'],
  [{ ok: true }, false, 'scriptInserted'],
  [{ ok: true, sent: true }, false, 'scriptTextSent'],
  [{ ok: true }, true, 'scriptPpvPartial'],
  [{ ok: true, steps: [{ uploaded: true }, { step: 'set_price', ok: true }] }, true, 'scriptPpvSent'],
  [{ ok: true, steps: [{ viaApi: true, attached: 2 }] }, true, 'scriptPpvApiSent'],
])('%j is told as it is', (result, isFull, text) => {
  expect(stageText(result, { mediaWanted: isFull, priced: isFull })).toBe(text);
});

/**
 * The first call's answer when a reload cuts it off: nobody knows whether the message has left, so
 * it has to be looked for.
 */
const interrupted = { ok: false, reason: 'message_delivery_unverified', interrupted: true };

// The number is how many offers get booked. Where the look answers nothing the doubt remains, and
// that is what the user reads.
test.each([
  ['found in the chat', { ok: true, steps: [{ viaApi: true, attached: 1, messageId: '777' }] }, 1, 'sent'],
  ['known not to have left', { ok: false, reason: 'stage_failed' }, 0, 'stage_failed'],
  ['never known of', undefined, 0, 'may have arrived'],
])('after a reload a message is looked for, never sent again: %s', async (_case, found, uses, told) => {
  const texts: string[] = [];
  const { stage, world } = await send(
    paid,
    async (_partition, { onlyLook }) => (onlyLook ? found : interrupted),
    ({ desk }) => hear(desk, texts),
  );
  // One send, then one look. A second undefined would mean that the message was sent twice.
  expect(stage.mock.calls.map(([, { onlyLook }]) => onlyLook)).toEqual([undefined, true]);
  const [first, second] = stage.mock.calls.map(([, { stagedFor }]) => stagedFor);
  expect(first).toMatchObject({ groupId: '501', handle: '@sam' });
  // The look goes to the chat that the message was sent to, not to whichever is open.
  expect(second).toEqual(first);
  expect(world.sent('POST /api/scripts/4/use')).toHaveLength(uses);
  expect(texts.filter(Boolean).at(-1)).toContain(told);
});

test('who closes the page in the middle of a send has it booked by the next page that can look', async () => {
  // Three looks in a row: there is no page yet, the next one is interrupted too, and the last
  // finds the message. The emptied list shows that all were needed.
  const looks = [{ ok: false, reason: 'no_webview' }, interrupted, { ok: true, sent: true }];
  const { world } = await send(paid, async (_partition, { onlyLook }) =>
    onlyLook ? looks.shift() : interrupted,
  );
  expect(looks).toEqual([]);
  // However often it was looked for, the message is booked once.
  expect(world.sent('POST /api/scripts/4/use')).toHaveLength(1);
});

test('a page that is replaced while the window itself waits for it ends the send', async () => {
  // The bridge never answers the send itself, so the page is asked, and is replaced at that very
  // moment. The look that follows learns that nothing has left.
  const { stage, page } = await send(
    draft,
    (_partition, { onlyLook }) =>
      onlyLook ? Promise.resolve({ ok: false, reason: 'stage_failed' }) : new Promise(() => {}),
    ({ page }) =>
      page.send.mockImplementation((channel) => {
        if (channel !== 'dovra-stage-composer') return;
        const reload = new CustomEvent('page-navigate', { detail: { url: '', withinPage: false } });
        // Fires after `send` has returned, not in the middle of it.
        queueMicrotask(() => page.dispatchEvent(reload));
      }),
  );
  // The page was asked once, and the bridge's second call was the look. Neither sent anything
  // again.
  expect(page.send.mock.calls.filter(([channel]) => channel === 'dovra-stage-composer')).toHaveLength(1);
  expect(stage).toHaveBeenCalledTimes(2);
});

test('what is sent while another message is under way follows it, and a second click books nothing', async () => {
  // Each call stays open until the test answers it, so the test decides when a send ends.
  const answers: ((result: object) => void)[] = [];
  const stageFanslyComposer = vi.fn((_partition: string, _payload: object) => {
    return new Promise<any>((resolve) => answers.push(resolve));
  });
  const { desk, world } = await openDesk({ bridge: { stageFanslyComposer } });
  const { chat } = desk.front.getState();
  const sends = [paid, paid, { ...draft, body: 'And this' }].map((one) =>
    desk.sender.sendScriptToOpenChat(chat!, one),
  );
  const arrived = { ok: true, steps: [{ viaApi: true, attached: 1, priceSet: true, messageId: '777' }] };
  for (const [index, result] of [arrived, arrived, { ok: true, sent: true }].entries()) {
    // The next call comes only after the one before was answered, although all three sends were
    // started at once.
    await vi.waitFor(() => expect(answers).toHaveLength(index + 1));
    answers[index]!(result);
  }
  expect(await Promise.all(sends)).toEqual([true, true, true]);
  expect(stageFanslyComposer.mock.calls.map(([, payload]) => payload)).toMatchObject([
    { priceCents: 1500 },
    { priceCents: 1500 },
    { text: 'And this' },
  ]);
  // Three sends went well, but two are booked: the second brings back message 777, which is booked
  // already. The 0 belongs to the words.
  const uses = world.sent('POST /api/scripts/4/use').map(({ body }) => body.priceCents);
  expect(uses).toEqual([1500, 0]);
});

test('who logs out in the middle of a send has it proved and booked first', async () => {
  // Becomes the resolver of the bridge's promise once the send has reached the bridge.
  let answer = (_result: object) => {};
  const stageFanslyComposer = () => new Promise<any>((resolve) => (answer = resolve));
  const { app, desk, world } = await openDesk({
    bridge: { stageFanslyComposer },
    routes: { 'POST /api/auth/logout': { body: { ok: true } } },
  });
  const sent = desk.sender.sendScriptToOpenChat(desk.front.getState().chat!, draft);
  const loggedOut = app.session.logout();
  await world.clock.pass(10_000);
  // Ten seconds on, the logout is still held back by the message that has no answer yet.
  expect(world.sent('POST /api/auth/logout')).toEqual([]);
  answer({ ok: true, sent: true, delivery: { ok: true, messageId: '777' } });
  await Promise.all([sent, loggedOut]);
  // The logout must come last, as the bookings before it need the session.
  const routes = world.requests.map(({ route }) => route).filter((route) => /use|bulk|logout/.test(route));
  expect(routes).toEqual(['POST /api/scripts/4/use', 'POST /api/messages/bulk', 'POST /api/auth/logout']);
});

// The last two rows differ only in `sent: false`. Without it a timeout leaves open whether the
// words arrived, so they are not offered for sending again.
test.each([
  ['fansly_rate_limited', { sent: false }, 'Fansly refused'],
  ['stage_timeout', {}, 'may have arrived'],
  ['stage_timeout', { sent: false }, 'Copied to clipboard'],
])('words that failed with %s %j are told as “%s”', async (reason, more, told) => {
  vi.stubGlobal('navigator', { clipboard: { writeText: async () => undefined } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const texts: string[] = [];
  const { world } = await send(
    draft,
    async () => ({ ok: false, reason, ...more }),
    ({ desk, page }) => {
      hear(desk, texts);
      // The page gives the same answer as the bridge, under the id of the request, so the outcome
      // doesn't depend on which of the two is heard.
      page.send.mockImplementation((channel, payload) => {
        if (channel !== 'dovra-stage-composer') return;
        const result = { ok: false, reason, ...more };
        const detail = {
          channel: HOST_CHANNEL,
          payload: { type: 'stage-composer-result', payload: { requestId: payload.__requestId, result } },
        };
        queueMicrotask(() => page.dispatchEvent(new CustomEvent('page-message', { detail })));
      });
    },
  );
  expect(texts.filter(Boolean).at(-1)).toContain(told);
  expect(world.sent('POST /api/scripts/4/use')).toEqual([]);
});

test('of several texts that failed one is on the clipboard, and only its notice says so', async () => {
  let clipboard = '';
  const writeText = async (text: string) => {
    // "from afar" contains "far", so its copy fails and leaves the clipboard free for "one".
    if (text.includes('far')) throw new Error('Document is not focused');
    clipboard = text;
  };
  vi.stubGlobal('navigator', { clipboard: { writeText } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const stageFanslyComposer = async () => ({ ok: false, reason: 'text_not_filled', sent: false });
  const { desk } = await openDesk({ bridge: { stageFanslyComposer } });
  const { toast } = desk.sender;
  for (const body of ['from afar', 'one', 'two'])
    await desk.sendPreview(desk.front.getState().chat!, { ...draft, body });
  // Cuts each notice down to the word that says what became of its text.
  const told = () => toast.failures.getState().map(({ text }) => /kept|Copied/.exec(text)?.[0]);
  // "two" is only kept, because the notice that speaks of "one" on the clipboard still stands.
  expect([clipboard, told()]).toEqual(['one', ['kept', 'Copied', 'kept']]);
  // Takes away the middle notice, that of "one". Now "three" may be copied, and as the newest
  // failure it stands first.
  toast.dismiss(toast.failures.getState()[1]!.id);
  await desk.sendPreview(desk.front.getState().chat!, { ...draft, body: 'three' });
  expect([clipboard, told()[0]]).toEqual(['three', 'Copied']);
});

test('what was sent while the session ended is booked after the next sign-in', async () => {
  // The same object is changed further down, so that the service answers 200 the next time.
  const use = { status: 401, body: {} };
  const { app, desk, world } = await openDesk({
    bridge: { stageFanslyComposer: async () => ({ ok: true, sent: true, delivery: { messageId: '777' } }) },
    routes: { 'POST /api/scripts/4/use': use },
  });
  const { user, agency } = app.session.state.getState().auth;
  await desk.sender.sendScriptToOpenChat(desk.front.getState().chat!, draft);
  await vi.waitFor(() => expect(world.sent('POST /api/scripts/4/use')).toHaveLength(1));
  await world.clock.pass(0);
  app.session.state.setState({ ended: { reason: '' } });
  // After the 401 the booking stops at the offer, so no message has been posted.
  expect(world.sent('POST /api/messages/bulk')).toEqual([]);
  // Has to be set before the session resumes, or the repeated booking would meet the 401 again.
  use.status = 200;
  app.session.resume({ authenticated: true, user, agency } as never);
  await vi.waitFor(() => expect(world.sent('POST /api/messages/bulk')).toHaveLength(1));
});

test('a reload that would stop a message on its way asks first', async () => {
  let answer = (_result: object) => {};
  const stageFanslyComposer = () => new Promise<any>((resolve) => (answer = resolve));
  const { app, desk, page } = await openDesk({ bridge: { stageFanslyComposer } });
  const reload = vi.fn();
  Object.assign(page, { reload, run: async () => '' });
  const asked: string[] = [];
  app.reload.askWith(({ text }) => asked.push(text));
  const sent = desk.sender.sendScriptToOpenChat(desk.front.getState().chat!, draft);
  // Two requests to reload, one from the desk and one from the app. Each must ask while the
  // message is under way.
  desk.reloadPage();
  app.reload.hear([]);
  await vi.waitFor(() => expect(asked).toHaveLength(2));
  expect(asked).toEqual([
    expect.stringContaining('still being sent'),
    expect.stringContaining('still being sent'),
  ]);
  answer({ ok: true, sent: true });
  await sent;
  // With the message gone out, the same request gets through to the page.
  desk.reloadPage();
  await vi.waitFor(() => expect(reload).toHaveBeenCalledOnce());
});

test('who must stay in a chat reads so until the message has left, whatever else arrives meanwhile', async () => {
  const { desk, world } = await openDesk();
  const { toast } = desk.sender;
  const end = toast.hold('Stay', { asks: true });
  const endOther = toast.hold('Sending');
  // Comes while "Stay" is held and must not cover it, since the user still has to act on that one.
  toast.show('Sent');
  endOther();
  expect(toast.text.getState()).toBe('Stay');
  end();
  toast.show('Sent too');
  // Once the hold has ended, a passing text shows again, and ten seconds later it is gone.
  expect(toast.text.getState()).toBe('Sent too');
  await world.clock.pass(10_000);
  expect(toast.text.getState()).toBe('');
});

test('a long send is told of until it ends, and what was written for it is kept when it fails', async () => {
  const opened = await openDesk({ bridge: { stageFanslyComposer: () => new Promise(() => {}) } });
  const { desk, world } = opened;
  const { chat } = desk.front.getState();
  const sent = desk.sendPreview(chat!, { ...paid, body: 'Written by hand' });
  // Longer than the 45 seconds of the full wait: the notice must outlast a single attempt.
  await world.clock.pass(60_000);
  expect(desk.sender.toast.text.getState()).toContain('Attaching media');
  // Another 100 seconds, enough for whatever is still tried to give up as well.
  for (let step = 0; step < 40; step++) await world.clock.pass(2_500);
  expect(await sent).toBe(false);
  desk.openScriptPreview(script);
  // The words differ from the script's own body, so the reopened preview can only have them from
  // the failed send.
  expect(desk.state.getState().preview?.unsent?.body).toBe('Written by hand');
});

// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { settled } from '../testing/fake-clock.ts';
import type { OwnMessage } from '../shared/fansly/page-channels.ts';
import { needsOpenChat } from '../shared/fansly/staging.ts';
import { createChatIdentities } from './chat/identities.ts';
import { createSending } from './sending.ts';
import { fanslyApi } from './testing/fansly-api.ts';
import { layOutPage } from './testing/laid-out-page.ts';

/**
 * The at attribute gives left, top, width and height, because happy-dom does no layout of its own.
 * The field ends at 1000 and the Send button begins at 1010, in the same row.
 */
const composer = '<textarea placeholder="Message @sam" at="500 740 500 40"></textarea>';

/**
 * Builds a world of its own for each test: the simulated Fansly, a page with the chat open, and
 * load, which starts the code under test on it. Time stands still unless a test passes it, so
 * results that depend on waiting are awaited through finish.
 */
function openChat() {
  const fansly = fanslyApi();
  const { ada, chat, sam } = fansly;
  const document = layOutPage(
    `<div>${composer}<button at="1010 740 60 40">Send</button></div>`,
    `/messages/${chat.groupId}`,
  );
  // Holds what went out through the composer. Such a message isn't written into the simulated
  // chat, whereas one sent through the API is. A test can thus tell the two ways apart: pressed
  // for the first, chat.messages for the second.
  const pressed: string[] = [];
  /** What the shell tells the page of its own messages. */
  let tell: (message: OwnMessage) => void = () => undefined;
  /** How Fansly answers them; nothing for no answer. */
  const answers: { next: OwnMessage['answer'] | null }[] = [];
  // Plays the site's own sending. The message is told twice, first as it leaves and then with its
  // answer, which is how sending learns of a message it did not post itself.
  document.querySelector('button')!.addEventListener('click', () => {
    const field = document.querySelector('textarea')!;
    const message = { id: pressed.push(field.value), groupId: chat.groupId, content: field.value };
    const accepted = { status: 200, payload: { success: true, response: { id: `sent-${message.id}` } } };
    // An empty queue means success, and a queued null means that no answer comes. The queue is
    // therefore asked for its length, not for a value.
    const answer = answers.length ? answers.shift()!.next : accepted;
    tell(message);
    if (answer) tell({ ...message, answer });
    // Compared by identity, so only the default answer empties the field; after a queued one the
    // words stay in it, even if that answer is a success.
    if (answer === accepted) field.value = '';
  });
  /** A page after a load, with nothing left but its storage. */
  const load = ({ knowsChats = false } = {}) => {
    // Memory starts afresh with each load, while the world and the page's storage live on. A
    // second load in one test is therefore a reload.
    const page = fansly.openPage();
    const identities = createChatIdentities({ ...page, isMessagesView: () => true });
    // Not awaited: a test that needs the chats to be known has to let some time pass after load.
    if (knowsChats) void identities.readNewest();
    return createSending(
      {
        ...page,
        window,
        document,
        // A fixed value makes waits that depend on chance the same in every run.
        random: () => 0,
        fetch,
        log: () => undefined,
        shell: {
          data: null,
          send() {},
          request: async () => ({ ok: false }),
          on(channel, listener) {
            // Keeps the listener of the page loaded last, so after a reload the Send button
            // reports to the new page only. Before the first load, tell does nothing.
            if (channel === 'dovra-own-message') tell = listener;
            return () => undefined;
          },
          sendToEmbedder() {},
        },
      },
      {
        gateway: page.gateway,
        identities,
        openChat: { resolveActiveGroupId: () => /\d+/.exec(window.location.pathname)?.[0] ?? '' },
        vault: { readVaultSnapshot: () => ({ items: [] }), syncVaultLibraryNow: async () => ({}) },
      },
    );
  };
  // Each call adds another medium, even under the same name. A test that means to ask for the same
  // thing twice must reuse one script; calling script() again would make a different request.
  const medium = (filename = 'beach.jpg') => {
    const { id, mediaId } = ada.addMedium({ filename });
    return { account_media_id: id, media_id: mediaId, custom_filename: filename, role: 'paid' };
  };
  const script = (media = [medium()]) => ({
    text: 'Hi Sam',
    priceCents: 1_500,
    paidMedia: media,
    previewMedia: [],
    stageMode: 'full',
  });
  // What the agent orders names both the chat and the fan, and the two have to belong together. A
  // script from the window leaves them out and goes by the open chat or by stagedFor.
  const offer = (media = [medium()]) => ({
    groupId: chat.groupId,
    platformFanId: sam.id,
    text: 'Hi Sam',
    action: 'offer',
    priceCents: 1_500,
    mediaItems: media,
  });
  const reply = { groupId: chat.groupId, platformFanId: sam.id, text: 'Hi Sam', action: 'reply' };
  return { ...fansly, document, load, pressed, answers, medium, script, offer, reply };
}

/**
 * Follows each attachment to the medium or bundle it names and reads the price there, in the
 * site's units of ten to the cent: 1_500 cents must come out as 15_000. An attachment that leads
 * nowhere gives undefined and fails the comparison.
 */
const prices = ({ ada, chat }: ReturnType<typeof openChat>) =>
  chat.messages.flatMap(({ attachments }) =>
    attachments.map(({ contentId }) => {
      const sold = [...ada.media, ...ada.bundles].find(({ id }) => id === contentId);
      return sold?.permissions.permissionFlags[0]?.price;
    }),
  );

test('a script with paid media is one message with one priced medium, several media with one priced bundle', async () => {
  const one = openChat();
  expect(await one.finish(one.load().stageComposer(one.script()))).toMatchObject({
    ok: true,
    reason: '',
    mediaAttached: true,
    priceSet: true,
    steps: [{ step: 'attach_paid_media', viaApi: true, attached: 1 }],
  });
  expect(one.chat.messages).toMatchObject([{ content: 'Hi Sam', type: 1 }]);
  expect(prices(one)).toEqual([15_000]);

  const two = openChat();
  const result = await two.finish(
    two.load().stageComposer(two.script([two.medium(), two.medium('sea.jpg')])),
  );
  expect(result).toMatchObject({ ok: true, steps: [{ attached: 2 }] });
  // One attachment of type 2 for two media: the bundle is sold, not its parts, so the fan pays
  // once.
  expect(two.chat.messages).toMatchObject([{ attachments: [{ contentType: 2 }] }]);
  expect(prices(two)).toEqual([15_000]);
});

type Chat = ReturnType<typeof openChat>;

/** What Fansly does wrong, how many messages the fan gets, and what is said of it. */
const faults: [string, (chat: Chat) => void, number, string][] = [
  ['answers without naming the message', ({ faults }) => (faults.nextMessage = { silent: true }), 1, ''],
  [
    'shows the message late',
    ({ faults }) => (faults.nextMessage = { silent: true, hiddenForReads: 3 }),
    1,
    '',
  ],
  [
    'breaks off before it answers',
    ({ faults }) => faults.answer('/message', { method: 'POST', hang: 'headers' }),
    1,
    '',
  ],
  [
    'loses the media',
    ({ faults }) => (faults.nextMessage = { withoutAttachments: true }),
    1,
    'message_delivery_unverified',
  ],
  [
    'refuses the message',
    ({ faults }) => faults.answer('/message', { method: 'POST', status: 403 }),
    0,
    'api_post_failed',
  ],
  [
    'makes the medium at another price, then mends it',
    ({ faults }) => (faults.nextMedium = { price: 3_000 }),
    1,
    '',
  ],
  [
    'makes the medium without a price',
    ({ faults }) => (faults.nextMedium = { withoutPermissions: true }),
    1,
    '',
  ],
  [
    'insists on another price',
    ({ faults }) => {
      // Fansly names 3_000 where 1_500 cents would be 15_000, both when the medium is made and
      // when its price is corrected. The correction that saves the earlier case fails here, so
      // nothing may be sent.
      const body = {
        success: true,
        response: { id: '1', permissions: { permissionFlags: [{ price: 3_000 }] } },
      };
      // The medium's creation answers with a list and the change of its permissions with a single
      // record, so the same record is wrapped for the first.
      faults.answer('/account/media', { method: 'POST', body: { ...body, response: [body.response] } });
      faults.answer('/account/media/permissions', { body });
    },
    0,
    'priced_media_create_failed',
  ],
  [
    'is too slow with the medium',
    ({ faults }) => faults.answer('/account/media', { method: 'POST', delayMs: 30_000 }),
    0,
    'api_attach_timeout',
  ],
];

test.each(faults)(
  'when Fansly %s, the fan gets one message or none',
  async (_case, spoil, messages, reason) => {
    const chat = openChat();
    // The fault has to be in place before the staging starts, as some of them strike its very
    // first request.
    spoil(chat);
    const result = await chat.finish(chat.load().stageComposer(chat.script()));
    // An empty reason stands for success, so one column of the table gives both expectations.
    expect(result).toMatchObject({ ok: reason === '', reason });
    // Another minute after the answer brings out a retry or a late arrival. With the medium that
    // takes 30 s, the answer comes first, and the message must not follow once the medium is
    // there.
    await chat.clock.pass(60_000);
    expect(chat.chat.messages).toHaveLength(messages);
  },
);

test('who asks again for the same gets the first answer, and another message has to wait', async () => {
  const chat = openChat();
  const { stageComposer, sendOndiActionToFansly } = chat.load();
  const script = chat.script();
  // All four start before any can finish. The second differs only in where the composer stands,
  // which doesn't change what is sent, so it counts as the same request; the third and the agent's
  // reply are other messages and are turned away.
  const [first, again, other, agent] = await chat.finish(
    Promise.all([
      stageComposer(script),
      stageComposer({ ...script, composerRect: { left: 1, top: 1 } }),
      stageComposer({ ...script, priceCents: 0, paidMedia: [], stageMode: 'quick' }),
      sendOndiActionToFansly(chat.reply),
    ]),
  );
  expect(first).toMatchObject({ ok: true });
  // The very same object, which shows that no second run took place, not even one with an equal
  // result.
  expect(again).toBe(first);
  expect([other, agent]).toMatchObject([{ reason: 'stage_busy' }, { reason: 'stage_busy' }]);
  expect(await chat.finish(stageComposer(script))).toBe(first);
  expect(chat.chat.messages).toHaveLength(1);

  // The first answer is remembered only for a while. After 15 s the same script is a new wish, and
  // the fan gets a second message.
  await chat.clock.pass(15_000);
  await chat.finish(stageComposer(script));
  expect(chat.chat.messages).toHaveLength(2);
});

test('a message that Fansly took but does not show yet is never sent again, not even after a reload', async () => {
  const chat = openChat();
  const script = chat.script();
  // Fansly stores the message, but neither its answer nor the next 12 reads of the chat show it.
  // Nothing proves the delivery, yet sending again would charge the fan twice.
  chat.faults.nextMessage = { silent: true, hiddenForReads: 12 };
  const result = await chat.finish(chat.load().stageComposer(script));
  // Failed and sent at once: ok says that there is no proof, and sent warns that the message may
  // be out.
  expect(result).toMatchObject({ ok: false, sent: true, reason: 'message_delivery_unverified' });

  // The new page has only storage to tell it that a message is pending. Without that record it
  // would take the script for a new one.
  const reloaded = chat.load();
  expect(await chat.finish(reloaded.stageComposer(script))).toMatchObject({
    reason: 'message_delivery_unverified',
  });
  // Each further staging only looks, and uses up some of the hidden reads, until the message shows
  // and the same request ends well.
  await chat.finish(reloaded.stageComposer(script));
  expect(await chat.finish(reloaded.stageComposer(script))).toMatchObject({ ok: true, mediaAttached: true });
  expect(chat.chat.messages).toHaveLength(1);
});

test('a message that Fansly kept while it failed is found, and not sent again', async () => {
  const chat = openChat();
  const { stageComposer } = chat.load();
  const script = chat.script();
  // Runs when the request arrives: it stores the message, and by returning true lets the fault
  // answer it with 500. The sender sees a failure although the fan has the message.
  const keep = ({ body }: { body: any }) => {
    chat.world.write(chat.chat, chat.ada, body.content, { attachments: body.attachments });
    return true;
  };
  const fail = () => chat.faults.answer('/message', { method: 'POST', status: 500, times: 1, when: keep });
  fail();
  // With the chat unreadable as well, the failed message can be neither found nor ruled out, so
  // the answer must leave it open.
  const endFault = chat.faults.answer('/message', { method: 'GET', status: 500 });
  const unknown = { ok: false, reason: 'message_delivery_unverified' };
  expect(await chat.finish(stageComposer(script))).toMatchObject(unknown);
  endFault();
  // The same script again, now that reads work: the stored message is found, media and all, and
  // nothing new is posted.
  expect(await chat.finish(stageComposer(script))).toMatchObject({ ok: true, mediaAttached: true });
  expect(chat.chat.messages).toHaveLength(1);

  // This time reads work from the start, so the first staging itself finds the message behind the
  // 500 and can report success.
  fail();
  const other = { ...chat.script(), text: 'Another' };
  expect(await chat.finish(stageComposer(other))).toMatchObject({ ok: true, mediaAttached: true });
  expect(chat.chat.messages).toHaveLength(2);
});

const accepted = (id: string) => ({ status: 200, payload: { success: true, response: { id } } });

// The columns are what became of the words, Fansly's answer to them, whether the chat holds them,
// and what must be told. The chat decides where the answer doesn't: a 500 with the message there
// is a success, and silence without it leaves the matter open.
test.each([
  ['taken', accepted('1'), false, { ok: true, sent: true }],
  ['refused', { status: 429, payload: {} }, false, { ok: false, sent: false, reason: 'fansly_rate_limited' }],
  ['kept by a failing server', { status: 500, payload: {} }, true, { ok: true, sent: true }],
  [
    'lost by a failing server',
    { status: 500, payload: {} },
    false,
    { ok: false, sent: false, reason: 'api_post_failed' },
  ],
  ['never answered, and there', null, true, { ok: true, sent: true }],
  [
    'never answered, and not there',
    null,
    false,
    { ok: false, sent: true, reason: 'message_delivery_unverified' },
  ],
])('words that are %s are told so', async (_case, next, isKept, told) => {
  const chat = openChat();
  const { stageComposer } = chat.load();
  // An equal message of a moment ago is none of it.
  const earlier = chat.world.write(chat.chat, chat.ada, 'Hi');
  // The answer names the earlier message, so that one is accounted for and can't serve as proof
  // for the second "Hi".
  chat.answers.push({ next: accepted(earlier.id) });
  await chat.finish(stageComposer({ text: 'Hi', stageMode: 'quick' }));
  // Long enough that the second "Hi" isn't taken for a repetition of the first and given its
  // answer.
  await chat.clock.pass(15_000);
  chat.answers.push({ next });
  // The press of Send stores nothing in the simulated chat, so a message that Fansly kept has to
  // be written here.
  if (isKept) chat.world.write(chat.chat, chat.ada, 'Hi');
  expect(await chat.finish(stageComposer({ text: 'Hi', stageMode: 'quick' }))).toMatchObject(told);
  // Two stagings, two presses: whatever the answer was, the words weren't pressed a second time.
  expect(chat.pressed).toEqual(['Hi', 'Hi']);
});

test('a text goes into the composer once, and only while its chat is open', async () => {
  const chat = openChat();
  const { stageComposer } = chat.load();
  const text = (words: string) => ({ text: words, stageMode: 'quick' });
  const both = await chat.finish(Promise.all([stageComposer(text('Hi')), stageComposer(text('Hi'))]));
  expect(both).toMatchObject([{ ok: true, sent: true }, { ok: true }]);
  expect(chat.pressed).toEqual(['Hi']);
  // A text for the open chat asks nothing of Fansly's API; the site's own button does all the
  // work.
  expect(chat.log.all).toEqual([]);

  // Without stagedFor the text belongs to the chat that was open when the staging began. The
  // address changes before the words are out, so they must not go to whoever is open now.
  const moved = stageComposer(text('For Sam'));
  window.history.replaceState(null, '', '/messages/999999999999999999');
  expect(await chat.finish(moved)).toMatchObject({ ok: false, sent: false, reason: 'chat_changed' });

  // The only thing left to press is a link to another chat, and pressing it would leave "a chat"
  // in the record. A missing composer is to be reported, not searched for by opening chats.
  chat.document.body.innerHTML = '<a href="/messages/1" at="10 200 300 64">@kim</a>';
  chat.document.querySelector('a')!.addEventListener('click', () => chat.pressed.push('a chat'));
  expect(await chat.finish(stageComposer(text('Hi')))).toMatchObject({ reason: 'no_composer' });
  expect(chat.pressed).toEqual(['Hi']);
});

test('the agent answers with one message, however often it tries', async () => {
  const chat = openChat();
  const { sendOndiActionToFansly } = chat.load();
  // The fan's message has the same words as the reply, so a look for delivery has to check who
  // wrote them.
  const question = chat.world.write(chat.chat, chat.sam, 'Hi Sam');
  const reply = { ...chat.reply, readMessages: [question.id] };
  const send = () => chat.finish(sendOndiActionToFansly(reply));
  // The creator said the same 11 minutes ago, too long before to be this reply. Taking it for the
  // delivery would leave the fan unanswered.
  chat.world.write(chat.chat, chat.ada, 'Hi Sam', { at: chat.clock.millis() - 660_000 });
  // Leaves out the fan's question and the old message, so only what the agent sent is counted.
  const ours = () => chat.chat.messages.length - 2;

  // The reply is stored at once but missing from the next 20 reads: each try below finds nothing
  // and must still not send.
  chat.faults.nextMessage = { hiddenForReads: 20 };
  const both = await chat.finish(Promise.all([sendOndiActionToFansly(reply), sendOndiActionToFansly(reply)]));
  expect(both[0]).toMatchObject({ ok: false, reason: 'message_delivery_unverified' });
  expect(both[1]).toBe(both[0]);
  // A chat that can't be read proves nothing either way, so the reply stays unverified and isn't
  // taken for lost.
  const mend = chat.faults.answer('/message', { method: 'GET', status: 500 });
  expect(await send()).toMatchObject({ ok: false, reason: 'message_delivery_unverified' });
  mend();
  // Enough tries to use up the hidden reads. After them the reply is found, and told as delivered
  // earlier.
  for (let tries = 0; tries < 12; tries += 1) await send();
  expect(await send()).toMatchObject({ ok: true, alreadyDelivered: true });
  expect(ours()).toBe(1);
});

test('the agent may say the same again to another message, but nothing after a sleep', async () => {
  const chat = openChat();
  const { sendOndiActionToFansly } = chat.load();
  // One list for all the orders. It grows with each question, so each order says that everything
  // the fan has written so far was read.
  const readMessages: string[] = [];
  const answer = (draftId: number) => {
    readMessages.push(chat.world.write(chat.chat, chat.sam, 'how are you?').id);
    const sendBefore = new Date(chat.clock.millis() + 45_000).toISOString();
    const order = { ...chat.reply, draftId, triggerKind: 'inbound', readMessages, sendBefore };
    return sendOndiActionToFansly(order);
  };
  const ours = () => chat.chat.messages.filter(({ senderId }) => senderId === chat.ada.id).length;
  // Same words, but a new question and a new draft each time: here the earlier message must not
  // count as the answer, and two go out.
  for (const draftId of [7, 8]) expect(await chat.finish(answer(draftId))).toMatchObject({ ok: true });
  expect(ours()).toBe(2);

  // Counts how often the chat was read, which tells the test when the agent has had its look
  // before sending.
  const looks = () => chat.log.to('/message', { method: 'GET' }).length;
  const before = looks();
  const late = answer(9);
  // Small steps stop the clock right after that look, before the message itself goes out.
  while (looks() === before) await chat.clock.pass(100);
  // The computer falls asleep between the last look and the message.
  const hasFailed = expect(late).rejects.toThrow('message_not_delivered');
  await settled();
  // An hour in one leap, far past the 45 s that the order allows. The deadline has to be checked
  // again after the look, or a stale reply would go out on waking.
  chat.clock.advance(3_600_000);
  await hasFailed;
  expect(ours()).toBe(2);
});

test('the agent sends nothing into a chat that has gone on', async () => {
  const chat = openChat();
  const { sendOndiActionToFansly } = chat.load();
  const notSent = { ok: false, reason: 'message_not_delivered' };
  // The second message gets no name, as it is the one the agent hasn't read.
  const [read, , newest] = ['Hi', 'im 16', 'got a video?'].map(
    (text) => chat.world.write(chat.chat, chat.sam, text).id,
  );
  // The newest message was read but the one before it wasn't. Comparing only the newest would let
  // the reply through, so the order has to cover what lies between as well.
  const readMessages = [read, newest];
  const order = { ...chat.reply, draftId: 7, triggerKind: 'inbound', readMessages };
  expect(await chat.finish(sendOndiActionToFansly(order))).toMatchObject(notSent);
  expect(await chat.finish(sendOndiActionToFansly({ ...chat.offer(), readMessages }))).toMatchObject(notSent);

  await chat.clock.pass(60_000);
  chat.world.write(chat.chat, chat.ada, 'Answered by hand');
  expect(await chat.finish(sendOndiActionToFansly(order))).toMatchObject(notSent);
  // Three messages from the fan and one written by hand; nothing from the agent, neither reply nor
  // offer.
  expect(chat.chat.messages).toHaveLength(4);
});

test('after a purchase the agent writes only while the creator hasn’t, and no order is carried out too late', async () => {
  const chat = openChat();
  const { sendOndiActionToFansly } = chat.load();
  const notSent = { ok: false, reason: 'message_not_delivered' };
  const { id } = chat.world.write(chat.chat, chat.sam, 'Hi');
  chat.world.write(chat.chat, chat.ada, 'for you');
  // Moves silentSince past the creator's "for you", which then doesn't count as an answer given
  // since.
  await chat.clock.pass(1000);
  const inTime = (ms: number) => new Date(chat.clock.millis() + ms).toISOString();
  const silentSince = inTime(0);
  const followUp = { ...chat.reply, triggerKind: 'purchase_followup', readMessages: [id], silentSince };
  const send = (draftId: number, sendBefore: string) =>
    chat.finish(sendOndiActionToFansly({ ...followUp, draftId, sendBefore }));
  // A deadline equal to the present moment has already passed.
  expect(await send(7, inTime(0))).toMatchObject(notSent);
  expect(await send(7, inTime(40_000))).toMatchObject({ ok: true });
  // The follow-up under a new draft but with the same words counts as already delivered. Replies
  // to new questions differ: there the same words may go out twice.
  expect(await send(8, inTime(40_000))).toMatchObject({ ok: true, alreadyDelivered: true });
  // Other words aren't covered by that delivery, and the first follow-up is now a message from the
  // creator after silentSince, so this one is refused.
  const other = { ...followUp, draftId: 9, text: 'more?', sendBefore: inTime(40_000) };
  expect(await chat.finish(sendOndiActionToFansly(other))).toMatchObject(notSent);
});

test('a fan who writes while an offer is being made gets none', async () => {
  const chat = openChat();
  const { sendOndiActionToFansly } = chat.load();
  // The fan writes at the moment the priced medium is requested. Returning false leaves the
  // request itself untouched, so the medium is made, and only another look at the chat after that
  // can stop the offer.
  const interrupt = () => {
    chat.world.write(chat.chat, chat.sam, 'stop');
    return false;
  };
  chat.faults.answer('/account/media', { method: 'POST', times: 1, when: interrupt });
  expect(await chat.finish(sendOndiActionToFansly(chat.offer()))).toMatchObject({
    ok: false,
    reason: 'message_not_delivered',
  });
  expect(chat.chat.messages).toHaveLength(1);
});

test('an earlier page’s message is looked for until it must have shown, and found with its time', async () => {
  const chat = openChat();
  const orderedAt = new Date(chat.clock.millis() - 5_000).toISOString();
  // With onlyLook the order is searched for and not carried out, so even a clear "not delivered"
  // must not lead to a message.
  const look = { ...chat.reply, draftId: 7, orderedAt, onlyLook: true };
  const { sendOndiActionToFansly } = chat.load();
  const answer = () => chat.finish(sendOndiActionToFansly(look));
  // Five seconds after the order the message may still be on its way, so its absence settles
  // nothing. A minute later the same absence does, and the reason changes.
  expect(await answer()).toMatchObject({ reason: 'message_delivery_unverified' });
  await chat.clock.pass(60_000);
  expect(await answer()).toMatchObject({ reason: 'message_not_delivered' });
  // Rounded down to a whole second, so the time reads the same after a round trip through a site
  // that keeps seconds. It lies 30 s back, after the order was given.
  const at = Math.floor(chat.clock.millis() / 1_000) * 1_000 - 30_000;
  chat.world.write(chat.chat, chat.ada, 'Hi Sam', { at });
  expect(await answer()).toMatchObject({ ok: true, sentAt: new Date(at).toISOString() });
  expect(chat.chat.messages).toHaveLength(1);
});

test('the agent writes to no chat of somebody else', async () => {
  const chat = openChat();
  const kim = chat.world.openChat(chat.ada, chat.world.addFan({ username: 'kim' }));
  const { sendOndiActionToFansly } = chat.load();
  // Kim's chat with Sam's id. Either could be the mistake, so neither is followed and nobody gets
  // the reply.
  const misled = { ...chat.reply, groupId: kim.groupId };
  expect(await chat.finish(sendOndiActionToFansly(misled))).toMatchObject({ reason: 'invalid_ondi_action' });
  expect(kim.messages).toEqual([]);
});

test('an offer counts as sent only with its media', async () => {
  const chat = openChat();
  const { sendOndiActionToFansly } = chat.load();
  // The same words without media, sent by the creator just before. Taking them for the offer would
  // mean that nothing is ever sold.
  chat.world.write(chat.chat, chat.ada, 'Hi Sam');
  const offer = chat.offer();
  expect(await chat.finish(sendOndiActionToFansly(offer))).toMatchObject({ ok: true, action: 'offer' });
  expect(prices(chat)).toEqual([15_000]);
  await chat.clock.pass(60_000);
  // Now the offer stands in the chat with its medium, and the order asked again finds it instead
  // of selling a second one.
  expect(await chat.finish(sendOndiActionToFansly(offer))).toMatchObject({ alreadyDelivered: true });
  // The only medium is a preview, so there is nothing to charge for and the offer is refused.
  const preview = { ...offer, text: 'Look', mediaItems: [{ ...offer.mediaItems[0], role: 'preview' }] };
  expect(await chat.finish(sendOndiActionToFansly(preview))).toMatchObject({
    reason: 'ondi_offer_missing_ppv',
  });
});

test.each([
  ['/message', 403, 'fansly_api_rejected_403'],
  ['/message', 429, 'fansly_rate_limited'],
  ['/message', 500, 'api_post_failed'],
  ['/messaging/groups', 401, 'fansly_session_not_authenticated'],
  ['/messaging/groups', 429, 'fansly_rate_limited'],
])('when %s answers %i, the agent hears %s', async (path, status, reason) => {
  const chat = openChat();
  // For /message only the posting fails: the agent reads the chat before it sends, and a fault on
  // reads would end the order too early. For the other path the method doesn't matter.
  chat.faults.answer(path, { status, when: ({ method }) => path !== '/message' || method === 'POST' });
  const { sendOndiActionToFansly } = chat.load();
  expect(await chat.finish(sendOndiActionToFansly(chat.reply))).toMatchObject({ ok: false, reason });
  // After a 429 the next try names the seconds still to wait, as in
  // fansly_rate_limited_retry_after_42s, so the caller knows when to come back.
  if (status === 429) {
    const later = (await chat.finish(sendOndiActionToFansly(chat.reply))) as { reason: string };
    expect(later.reason).toMatch(/^fansly_rate_limited_retry_after_\d+s$/);
  }
  expect(chat.chat.messages).toEqual([]);
});

test('a probe tells what a staging would find, and sends nothing', async () => {
  const chat = openChat();
  const { probeStage, stageComposer } = chat.load();
  const { paidMedia } = chat.script();
  const ready = { ok: true, groupId: chat.chat.groupId, hasAuth: true, attachmentCount: 1, misses: [] };
  // Media are looked up as they would be for sending: one is found and none is missing, but no
  // priced medium is made of it.
  expect(await chat.finish(stageComposer({ apiProbeOnly: true, paidMedia }))).toMatchObject(ready);
  // Without media in the request, and with an empty vault snapshot, there is no sample to look up.
  // That isn't a failure.
  const found = { ok: true, hasComposer: true, apiProbe: { attachmentCount: 0 }, resolvableSample: false };
  expect(await chat.finish(probeStage({}))).toMatchObject(found);
  expect(await chat.finish(stageComposer({ probeOnly: true }))).toMatchObject(found);
  // Reading is allowed to a probe; a POST would already leave something behind in the creator's
  // account.
  expect(chat.log.all.filter(({ method }) => method === 'POST')).toEqual([]);
  expect(chat.pressed).toEqual([]);
});

test('a staging reaches its own chat, whichever one is open, and nobody once it is too late', async () => {
  const chat = openChat();
  const kim = chat.world.openChat(chat.ada, chat.world.addFan({ username: 'kim' }));
  const { stageComposer } = chat.load();
  const until = chat.clock.millis() + 60_000;
  // Each staging gets an id of its own, so none is taken for a repetition of another.
  const forKim = (id: string) => ({ stagedFor: { id, groupId: kim.groupId, handle: '@kim', until } });
  const text = { text: 'Hi Kim', stageMode: 'quick' };
  const withPreview = { ...chat.script(), previewMedia: [chat.medium('teaser.jpg')] };
  // The preview makes the difference: it needs the page's composer, so such a script can't be
  // staged for a chat that isn't open.
  expect(needsOpenChat(withPreview, kim)).toBe(true);
  expect(needsOpenChat(chat.script(), kim)).toBe(false);

  // The limit is the present moment, which is already too late, for a text as well as for a
  // script.
  const late = { ...forKim('late').stagedFor, until: chat.clock.millis() };
  for (const [request, reason] of [
    [{ ...withPreview, ...forKim('a') }, 'chat_changed'],
    [{ ...text, stagedFor: late }, 'stage_timeout'],
    [{ ...chat.script(), stagedFor: late }, 'stage_timeout'],
  ] as const) {
    expect(await chat.finish(stageComposer(request))).toMatchObject({ ok: false, sent: false, reason });
  }
  expect(await chat.finish(stageComposer({ ...text, ...forKim('b') }))).toMatchObject({
    ok: true,
    sent: true,
  });
  expect(await chat.finish(stageComposer({ ...chat.script(), ...forKim('c') }))).toMatchObject({ ok: true });

  const { groupId } = chat.chat;
  const moved = stageComposer({ ...text, text: 'Hi Sam', stagedFor: { id: 'd', groupId, until } });
  // Kim's chat opens while a text for Sam is under way. A staging without stagedFor would end in
  // chat_changed; this one knows its chat and reaches Sam past the composer.
  window.history.replaceState(null, '', `/messages/${kim.groupId}`);
  expect(await chat.finish(moved)).toMatchObject({ ok: true });
  // The "Hi Sam" in Kim's chat is the text of the script staged for her as c; the one that was
  // meant for Sam is in his.
  expect(kim.messages.map(({ content }) => content)).toEqual(['Hi Kim', 'Hi Sam']);
  expect(chat.chat.messages.map(({ content }) => content)).toEqual(['Hi Sam']);
  // All of them went through the API, since the composer on the page belongs to Sam's chat or was
  // no longer certain to.
  expect(chat.pressed).toEqual([]);
});

/** What the composer and the header say, and whether that is the chat of @kim, who is called Kim Lee. */
test.each([
  ['Message @kim', 'link to kim', true],
  ['Message @KIM...', '', true],
  ['Message kim', '', true],
  ['Message Kim Lee', '', true],
  ['Message @Kim Lee', '', true],
  ['Message @user{id}', '', true],
  ['Message @{id}', '', true],
  ['Message @her_old_handle', 'link to kim', true],
  ['Type a message here', '', true],
  ['', 'link to kim', true],
  ['', 'Kim Lee', true],
  ['', 'Today', true],
  ['Message @kim', 'link to ada', true],
  ['Message @sam', 'link to sam', false],
  ['Message @sam', 'link to kim', false],
  ['Message @stranger', '', false],
  ['Message Sam Fox', '', false],
  ['Type a message', 'link to sam', false],
  ['', 'Sam Fox @sam', false],
  ['Message Kim Lee', 'link to namesake', false],
  ['Message Kim Lee', 'Kim Lee @namesake', false],
])('with "%s" below "%s" the address is believed: %s', async (placeholder, header, isOpen) => {
  const chat = openChat();
  const { world, ada, sam, document } = chat;
  // Two fans share one display name, so the name in the composer can't settle whose chat it is
  // once the header links to the other.
  const [kim, namesake] = ['kim', 'namesake'].map((username) =>
    world.openChat(ada, world.addFan({ username, displayName: 'Kim Lee' })),
  ) as [typeof chat.chat, typeof chat.chat];
  sam.displayName = 'Sam Fox';
  const { stageComposer } = chat.load({ knowsChats: true });
  // Time for the chats to be read; without them the page couldn't connect a handle or name with a
  // fan.
  await chat.clock.pass(1_000);
  // "link to kim" becomes a link to that person's id. Other headers match no name here and are put
  // in as a plain heading.
  const linked = Object.entries({ ada, sam, kim: kim.fan, namesake: namesake.fan }).find(
    ([name]) => header === `link to ${name}`,
  );
  const top = linked
    ? `<a href="/user${linked[1].id}" at="600 80 200 40"></a>`
    : `<h2 at="600 80 200 40">${header}</h2>`;
  document.body.insertAdjacentHTML('afterbegin', top);
  document.querySelector('textarea')!.placeholder = placeholder.replace('{id}', kim.fan.id);
  // The address says Kim throughout. What varies is whether the composer and the header contradict
  // it, as when the site hasn't drawn the new chat yet.
  window.history.replaceState(null, '', `/messages/${kim.groupId}`);

  const stagedFor = { groupId: kim.groupId, handle: '@kim' };
  // Not awaited, as only the way the text took matters: 1.5 s later it must have gone out by one
  // of the two.
  void stageComposer({ text: 'Hi Kim', stageMode: 'quick', stagedFor });
  await chat.clock.pass(1_500);
  // Through the composer, or past it.
  expect([chat.pressed, kim.messages.map(({ content }) => content)]).toEqual(
    isOpen ? [['Hi Kim'], []] : [[], ['Hi Kim']],
  );
  // Where the address isn't believed, a text can still go past the composer. A script with a
  // preview can't, so it has to be refused.
  if (isOpen) return;
  const withPreview = { ...chat.script(), previewMedia: [chat.medium('teaser.jpg')], stagedFor };
  expect(await chat.finish(stageComposer(withPreview))).toMatchObject({
    sent: false,
    reason: 'chat_changed',
  });
});

test('a script with a preview waits for the site to draw its chat, and touches nothing of the one before', async () => {
  const chat = openChat();
  const kim = chat.world.openChat(chat.ada, chat.world.addFan({ username: 'kim' }));
  window.history.replaceState(null, '', `/messages/${kim.groupId}`);
  const field = chat.document.querySelector('textarea')!;
  const staging = chat.load().stageComposer({
    ...chat.script(),
    previewMedia: [chat.medium('teaser.jpg')],
    stagedFor: { groupId: kim.groupId, handle: '@kim' },
  });
  // For 2.5 s the page contradicts its address. The staging must wait that out without writing
  // into Sam's field, where a draft may be standing.
  await chat.clock.pass(2_500);
  expect([field.value, chat.pressed]).toEqual(['', []]);
  // Now the composer agrees with the address, and the staging goes on by itself.
  field.placeholder = 'Message @kim';
  // That far it gets on a page without a vault.
  expect(await chat.finish(staging)).toMatchObject({ reason: 'picker_not_found' });
});

test('a refusal names the media that Fansly lacks: those deleted there, and those of another creator', async () => {
  const chat = openChat();
  const { stageComposer } = chat.load();
  const [here, gone] = [chat.medium(), chat.medium('gone.jpg')];
  // The record in gone outlives the medium, as a script saved earlier would.
  chat.ada.deleteMedium({ id: gone.account_media_id });
  // This medium exists, but in another creator's account, so finding it somewhere on Fansly isn't
  // enough.
  const bea = chat.world.addCreator({ username: 'bea' }).addMedium({ filename: 'bea.jpg' });
  const hers = { account_media_id: bea.id, media_id: bea.mediaId, custom_filename: 'bea.jpg', role: 'paid' };
  // Whose account is whose is told by the chats.
  chat.world.write(chat.chat, chat.ada, 'Hi');
  // Free and sold, alone and beside a medium that is there: whichever way the script would take,
  // it must name the missing one. The comparison also checks the list's length, so naming the good
  // medium too would fail.
  for (const [media, priceCents, missing] of [
    [[gone], 0, gone],
    [[gone], 500, gone],
    [[here, gone], 500, gone],
    [[here, hers], 0, hers],
    [[hers], 0, hers],
  ] as const) {
    const script = { ...chat.script([...media]), priceCents };
    expect(await chat.finish(stageComposer(script))).toMatchObject({
      ok: false,
      sent: false,
      mediaAttached: false,
      missingMedia: [{ title: missing.custom_filename, accountMediaId: missing.account_media_id }],
    });
  }
  expect(chat.chat.messages).toHaveLength(1);
});

test('of one click a single message goes out, and the next document knows which', async () => {
  const chat = openChat();
  const request = { ...chat.script(), stagedFor: { id: 'a', groupId: chat.chat.groupId } };
  // The same click, asked about but not carried out.
  const look = { ...request, onlyLook: true };
  const unsent = { ok: false, sent: false, reason: 'stage_failed' };
  // Nothing is known of the click yet, so it counts as unsent, and the question must not leave a
  // trace that stops the real staging after it.
  expect(await chat.finish(chat.load().stageComposer(look))).toMatchObject(unsent);
  expect(await chat.finish(chat.load().stageComposer(request))).toMatchObject({ ok: true });
  // The id of the click that already sold something, now with the text alone. The id counts for
  // more than the content: sending this would give the fan two messages for one click.
  const textAlone = { text: request.text, stageMode: 'quick', stagedFor: request.stagedFor };
  const refused = { ok: false, reason: 'message_delivery_unverified' };
  expect(await chat.finish(chat.load().stageComposer(textAlone))).toMatchObject(refused);
  // By now a remembered answer has run out, so the fresh page has to know the message from what
  // was stored, down to its id.
  await chat.clock.pass(60_000);
  const messageId = chat.chat.messages[0]?.id;
  expect(await chat.finish(chat.load().stageComposer(look))).toMatchObject({
    ok: true,
    mediaAttached: true,
    delivery: { messageId },
  });
  expect([chat.chat.messages.length, chat.pressed]).toEqual([1, []]);
});

test('nothing is staged while media that somebody attached by hand wait in the composer', async () => {
  const chat = openChat();
  const { stageComposer } = chat.load();
  const image = chat.document.createElement('img');
  // The image ends at 728, just above the field at 740, where the composer shows what is attached.
  image.setAttribute('at', '500 680 48 48');
  chat.document.querySelector('textarea')!.before(image);
  // The script would go through the API and leave the image alone, but it is refused like the
  // text, and neither way of sending is used.
  for (const request of [{ text: 'Hi', stageMode: 'quick' }, chat.script()]) {
    expect(await chat.finish(stageComposer(request))).toMatchObject({ reason: 'media_left_in_composer' });
  }
  expect([chat.chat.messages, chat.pressed]).toEqual([[], []]);
});

test('a set whose price the answer leaves out is read back before it is sold', async () => {
  const chat = openChat();
  // Fansly sets the price but doesn't mention it in its answer, so the set has to be read back to
  // be sure of it.
  chat.faults.nextMedium = { unnamedPrice: true };
  const { stageComposer } = chat.load();
  // A function, so that the second staging has new media and isn't taken for a repetition of the
  // first.
  const script = () => chat.script([chat.medium(), chat.medium('sea.jpg')]);
  expect(await chat.finish(stageComposer(script()))).toMatchObject({ ok: true });
  expect(prices(chat)).toEqual([15_000]);
  chat.faults.nextMedium = { unnamedPrice: true };
  // Now the reading back fails too. The price may well be right, but without proof the set isn't
  // sold, and the chat stays at one message.
  chat.faults.answer('/account/media', { method: 'GET', status: 500 });
  expect(await chat.finish(stageComposer(script()))).toMatchObject({ reason: 'bundle_create_failed' });
  expect(chat.chat.messages).toHaveLength(1);
});

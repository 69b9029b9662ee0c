/*
 * Runs the agent from a fan's message to the recorded sale, through the service's own routes and
 * database, with a scripted model and a clock that the tests move by hand. One service is started
 * for the file and shared, so the clock and the list of model calls carry over from test to test,
 * while each test takes its own chats. Messages are given as a text and an age, and a leading ">"
 * marks one written by the creator. A cycle returns the orders to send, and a test then reports
 * their delivery itself, since nothing is really sent.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type AgentService, startAgentService } from './testing/agent-service.ts';

let service: AgentService;
beforeAll(async () => {
  service = await startAgentService();
});
// Handing back the promise of stop() makes vitest wait for the shutdown.
afterAll(() => service.stop());

/**
 * This report has no sentAt; tests that depend on where the message falls in the chat add one.
 */
const sent = { ok: true, messageId: '900100', error: '' };

test('with a person: a message becomes a draft, is edited, sent once, and its sale finds the offer', async () => {
  const { owner, creatorId, ...chats } = service.chats();
  const scriptId = chats.script('Lake', 2500, 2);
  const fan = await chats.fan(['hey, do you have a video for me?', 60]);
  service.model.next({ body: 'maybe i do', action: 'offer', scriptId, confidence: 0.95 });
  // In approval mode a draft is generated but no order comes out, so actions is empty even at a
  // confidence of 0.95.
  expect(await chats.cycle()).toMatchObject({ mode: 'approval', generated: 1, actions: [] });

  const { queue } = await chats.workspace();
  expect(queue).toMatchObject([
    {
      fanId: fan.fanId,
      intent: 'buying',
      priorityReason: 'buying_signal',
      draft: { action: 'offer', scriptId },
    },
  ]);
  const draftId = queue[0]!.draft!.id;
  // The trailing space is there on purpose: the text comes back trimmed in the action, and later
  // in the stored message.
  const { body } = await owner.post(`/api/agent/drafts/${draftId}/prepare`, { body: 'maybe i do, for you ' });
  // The group is the fan's platform id with "00" behind it. The two media items follow from the 2
  // given when the script was made, and the price is the script's 2500 cents.
  expect(body.action).toMatchObject({
    text: 'maybe i do, for you',
    groupId: `${fan.id}00`,
    platformFanId: fan.id,
    action: 'offer',
    priceCents: 2500,
    mediaItems: [{ title: 'Lake-0' }, { title: 'Lake-1' }],
  });

  // A function, because the same delivery is reported twice. The second report must answer
  // alreadyRecorded and leave one outbound message, dated by the time of sending and not by the
  // time of the report.
  const report = () => owner.post(`/api/agent/drafts/${draftId}/delivery`, { ...sent, sentAt: chats.ago(5) });
  expect((await report()).body).toMatchObject({ ok: true, draft: { status: 'sent', sentAt: chats.ago(5) } });
  expect((await report()).body).toMatchObject({ alreadyRecorded: true });
  expect(
    service.db.all('SELECT body, created_at FROM messages WHERE fan_id = ? AND direction = ?', [
      fan.fanId,
      'outbound',
    ]),
  ).toEqual([{ body: 'maybe i do, for you', created_at: chats.ago(5) }]);
  expect((await chats.workspace()).queue).toEqual([]);

  service.clock.advance(60_000);
  // The sale names Lake-0, one of the media items in the offer just delivered. That is why the
  // attribution is expected to be exact, not merely likely from the amount.
  const purchase = await service.shell.post('/api/internal/purchase', {
    creatorId,
    type: 'purchase',
    amountCents: 2500,
    sourceHash: `sale-${fan.id}`,
    createdAt: service.clock.now(),
    fanslyMediaId: `acc-${creatorId}-Lake-0`,
    fan: { platformFanId: fan.id },
  });
  expect(purchase.status).toBe(200);
  // The test itself inserts nothing into ppv_offers, so this row can only come from the delivery
  // and the purchase above.
  expect(
    service.db.get(
      'SELECT status, delivery_source, script_id, attribution_confidence FROM ppv_offers WHERE fan_id = ?',
      [fan.fanId],
    ),
  ).toEqual({
    status: 'purchased',
    delivery_source: 'ondi',
    script_id: scriptId,
    attribution_confidence: 'exact',
  });
});

describe('without a person', () => {
  test('replies go out after their tempo, and the purchase gets a follow-up', async () => {
    const { owner, creatorId, ...chats } = service.chats();
    await chats.auto();
    // The ages 100, 99 and 98 give the fans a fixed order, which the check on the actions below
    // relies on: who has waited longest comes first.
    const fans = [
      await chats.fan(['how are you?', 100]),
      await chats.fan(['what are you up to', 99]),
      await chats.fan(['you there?', 98]),
    ];
    const first = await chats.cycle();
    expect(first).toMatchObject({
      mode: 'auto',
      generated: 3,
      diagnostics: { readyActions: 3, dispatchedActions: 3 },
    });
    expect(first.actions.map(({ fanId }) => fanId)).toEqual(fans.map(({ fanId }) => fanId));
    // Until a delivery is reported, an order isn't known to have gone out. After these reports the
    // next cycle must find nobody left to answer.
    for (const { draftId } of first.actions) await owner.post(`/api/agent/drafts/${draftId}/delivery`, sent);
    expect((await chats.cycle()).actions).toEqual([]);

    const cheap = chats.script('Cheap', 1000);
    const dear = chats.script('Dear', 3000);
    const buyer = fans[0]!;
    // Puts an open offer for the cheap script in the chat, at the 1000 cents that the purchase
    // below pays.
    service.db.run(
      `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_id, script_title, price_cents, status, sent_at)
       VALUES (?, ?, ?, ?, 'Cheap', 1000, 'sent', ?)`,
      [owner.agencyId, creatorId, buyer.fanId, cheap, chats.ago(20)],
    );
    service.clock.advance(1000);
    await service.shell.post('/api/internal/purchase', {
      creatorId,
      type: 'purchase',
      amountCents: 1000,
      sourceHash: `sale-${buyer.id}`,
      createdAt: service.clock.now(),
      fanslyMediaId: 'm-1',
      fan: { platformFanId: buyer.id },
    });
    // The model only says "reply" and names no script. The order still comes out as an offer of
    // Dear, so the service adds the script itself and passes over Cheap, which the fan has just
    // bought.
    service.model.next({ body: 'there is more', action: 'reply', confidence: 0.95 });
    const { actions, commerceGenerated } = await chats.cycle();
    expect(commerceGenerated).toBe(1);
    expect(actions).toMatchObject([
      { fanId: buyer.fanId, action: 'offer', triggerKind: 'purchase_followup', scriptId: dear },
    ]);
  });

  test('a fan who waits for an answer and buys meanwhile gets the follow-up, which answers both', async () => {
    const { owner, creatorId, ...chats } = service.chats();
    await chats.auto();
    const fan = await chats.fan(['how are you?', 100]);
    service.db.run(
      `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_title, price_cents, status, sent_at)
       VALUES (?, ?, ?, 'Lake', 1000, 'sent', ?)`,
      [owner.agencyId, creatorId, fan.fanId, chats.ago(200)],
    );
    await service.shell.post('/api/internal/purchase', {
      creatorId,
      type: 'purchase',
      amountCents: 1000,
      sourceHash: `sale-${fan.id}`,
      createdAt: service.clock.now(),
      fanslyMediaId: 'm-1',
      fan: { platformFanId: fan.id },
    });
    // Moves past the tempo, so that the waiting message and the purchase are both due in the same
    // cycle and could each have led to an order.
    service.clock.advance(100_000);
    const { actions } = await chats.cycle();
    expect(actions).toMatchObject([{ fanId: fan.fanId, triggerKind: 'purchase_followup' }]);
    await owner.post(`/api/agent/drafts/${actions[0]!.draftId}/delivery`, sent);
    // The delivered follow-up also counts as the answer to "how are you?", so no second message
    // comes after it.
    expect((await chats.cycle()).actions).toEqual([]);
  });

  test('a complaint is not written over by the messages after it', async () => {
    const chats = service.chats();
    await chats.auto();
    // The refund request is the older of the two messages. Were only the newest one judged,
    // "hello??" would be an ordinary chat and get a reply.
    await chats.fan(['i want a refund', 200], ['hello??', 100]);
    expect((await chats.cycle()).actions).toEqual([]);
    expect((await chats.workspace()).queue).toMatchObject([{ draft: { action: 'escalate' } }]);
  });

  test('a chat that was left to a person stays theirs until they have written there', async () => {
    const chats = service.chats();
    await chats.auto();
    const fan = await chats.fan(['did you get my gift?', 200]);
    // A confidence of 0.5 is low enough for the draft to be left to a person, where the tests with
    // 0.95 and 0.99 let it go out.
    service.model.next({ body: 'hmm', confidence: 0.5 });
    expect((await chats.cycle()).actions).toEqual([]);
    await chats.read(fan, ['hello?', 100]);
    expect((await chats.cycle()).actions).toEqual([]);
    expect((await chats.workspace()).queue).toMatchObject([{ draft: { requiresHumanReview: true } }]);
    // The creator's line at 90 is newer than "hello?" at 100, so a person has dealt with the chat.
    // The fan's message at 70 then starts afresh and is answered without anyone's approval.
    await chats.read(fan, ['>i did, thank you', 90], ['yay, how are you?', 70]);
    expect((await chats.cycle()).actions).toHaveLength(1);
  });

  test('what a chat was left to a person for stays until they have written there, whatever the agent drafts', async () => {
    const { owner, ...chats } = service.chats();
    await chats.auto();
    const fan = await chats.fan(['how are you?', 300]);
    // The order is taken but its delivery isn't reported yet, which lets it arrive further down,
    // after the chat has been escalated.
    const { draftId, text } = (await chats.cycle()).actions[0]!;
    const danger = 'Sounds like a school child.';
    // Reads the queue anew at each call, since every new draft replaces the one before.
    const draftOf = async () => (await chats.workspace()).queue[0]!.draft;

    await chats.read(fan, ['school bus comes at 7', 200]);
    service.model.next({ body: 'ok', action: 'escalate', riskLevel: 'critical', reason: danger });
    await chats.draft(fan.fanId);
    // The agent's earlier answer went out late, and comes back as Fansly's copy.
    await owner.post(`/api/agent/drafts/${draftId}/delivery`, { ...sent, sentAt: chats.ago(190) });
    // The copy has the text and the time of the reported delivery. It must be recognised as the
    // agent's own message; taken for a person's, it would lift the hold.
    await chats.read(fan, [`>${text}`, 190], ['hello?', 100]);

    service.model.next({ body: 'hey you', confidence: 0.99, reason: 'Friendly.' });
    expect((await chats.cycle()).actions).toEqual([]);
    const held = { action: 'escalate', riskLevel: 'critical', requiresHumanReview: true };
    // The open reason comes first, with the new draft's own reason on the line after it. Action
    // and risk level are taken over too, although the model now answers with a confidence of 0.99.
    expect(await draftOf()).toMatchObject({ ...held, reason: `Still open: ${danger}\nFriendly.` });
    // This answer gives no reason, so just the open one is left. It must stand there once, without
    // a second "Still open:" put before it.
    service.model.next({ body: 'you ok?', confidence: 0.99 });
    await chats.draft(fan.fanId, true);
    expect(await draftOf()).toMatchObject({ ...held, reason: `Still open: ${danger}` });

    service.clock.advance(100_000);
    // Here the creator's line matches no order of the agent, so it counts as a person's and ends
    // the hold; the next answer goes out as a plain reply.
    await chats.read(fan, ['>do you work there?', 90], ['yes, i teach', 70]);
    service.model.next({ body: 'lucky kids', confidence: 0.99 });
    expect((await chats.cycle()).actions).toMatchObject([{ action: 'reply' }]);
  });

  test('an answer that a person approves settles what an earlier one was only doubtful for', async () => {
    const { owner, ...chats } = service.chats();
    await chats.auto();
    const fan = await chats.fan(['did you get my gift?', 200]);
    service.model.next({ body: 'hmm', confidence: 0.5, reason: 'No gift is known.' });
    await chats.cycle();
    await chats.read(fan, ['hello?', 150]);
    await chats.cycle();
    const { draft } = (await chats.workspace()).queue[0]!;
    expect(draft!.reason).toContain('Still open: No gift is known.');
    const { id } = draft!;
    // Prepared without a body, the draft is approved in its own words. That approval settles a
    // mere doubt, whereas an answer sent by the agent alone left the critical hold in the test
    // above standing.
    expect((await owner.post(`/api/agent/drafts/${id}/prepare`)).status).toBe(200);
    // The time of sending, 140, falls between the fan's messages at 150 and 100, so "nice" is a
    // new message that follows the approved answer.
    await owner.post(`/api/agent/drafts/${id}/delivery`, { ...sent, sentAt: chats.ago(140) });
    await chats.read(fan, ['nice', 100]);
    service.model.next({ body: 'right?', confidence: 0.99 });
    expect((await chats.cycle()).actions).toHaveLength(1);
  });

  test('a badly worded draft, or a doubtful one that nobody asked for, leaves nothing open in its chat', async () => {
    const { owner, creatorId, ...chats } = service.chats();
    await chats.auto();
    const fan = await chats.fan(['hey', 900], ['>look', 600]);
    // An offer that was sent and never bought gives the agent an occasion of its own to write, so
    // this draft answers no message of the fan.
    service.db.run(
      `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_title, price_cents, status, sent_at)
       VALUES (?, ?, ?, 'Lake', 2500, 'sent', ?)`,
      [owner.agencyId, creatorId, fan.fanId, chats.ago(600)],
    );
    service.model.next({ body: 'still there?', confidence: 0.5, reason: 'The fan went quiet.' });
    expect(await chats.cycle()).toMatchObject({ commerceGenerated: 1, actions: [] });
    service.clock.advance(200_000);
    await chats.read(fan, ['sorry, was at work', 150]);
    // The body repeats the creator's earlier "look", which holds the draft for its wording. The
    // check on the reason is exact, so it also proves that "The fan went quiet." wasn't carried
    // along.
    service.model.next({ body: 'look', confidence: 0.99 });
    expect((await chats.cycle()).actions).toEqual([]);
    expect((await chats.workspace()).queue[0]!.draft!.reason).toBe(
      'The creator has just said nearly the same.',
    );
    await chats.read(fan, ['you there?', 100]);
    service.model.next({ body: 'of course', confidence: 0.99 });
    expect((await chats.cycle()).actions).toHaveLength(1);
  });

  test('no number of small doubts pushes a serious one out', async () => {
    const chats = service.chats();
    await chats.auto();
    const fan = await chats.fan(['hm 0', 300]);
    const says = ['One.', 'Two.', 'Three.', 'Sounds like a school child.', 'Four.', 'Five.'];
    // The ages run 300, 280, 260, 240, 220, 200, so each message is newer than the last. The
    // serious reason is the fourth, with three doubts before it and two after, and must outlast
    // those that follow.
    for (const [index, reason] of says.entries()) {
      await chats.read(fan, [`hm ${index}`, 300 - index * 20]);
      // The serious answer also differs in its action: it escalates, while the others are merely
      // unsure at 0.5. The last draft must still carry that escalation.
      const isSerious = reason.startsWith('Sounds');
      service.model.next({
        body: `b${index}`,
        confidence: 0.5,
        reason,
        ...(isSerious && { action: 'escalate' }),
      });
      await chats.draft(fan.fanId, true);
    }
    expect((await chats.workspace()).queue[0]!.draft).toMatchObject({
      action: 'escalate',
      reason: expect.stringContaining('Still open: Sounds like a school child.'),
    });
  });

  test('a draft that a person calls poor doesn’t go out by itself', async () => {
    const { owner, ...chats } = service.chats();
    await chats.auto();
    const fan = await chats.fan(['how are you?', 10]);
    const { draft } = (await chats.draft(fan.fanId)).body;
    await owner.post(`/api/agent/drafts/${draft.id}/feedback`, { rating: 'down' });
    // Past the tempo, only the poor rating still stands between this draft and the fan.
    service.clock.advance(100_000);
    expect((await chats.cycle()).actions).toEqual([]);
    // The second argument asks for a new draft although the chat has no new message. The rating
    // belonged to the old draft, so the new one may go out.
    await chats.draft(fan.fanId, true);
    expect((await chats.cycle()).actions).toHaveLength(1);
  });

  test('a message that came in late, behind newer ones, is read before anything goes out', async () => {
    const chats = service.chats();
    await chats.auto();
    const fan = await chats.fan(['how are you?', 20]);
    // A message aged 20 is still too fresh to be answered, which leaves time for the late one to
    // arrive.
    expect((await chats.cycle()).actions).toEqual([]);
    await chats.draft(fan.fanId);
    // At 25 this message lies behind the one at 20 that was already read. A check for newer
    // messages alone would miss it.
    await chats.read(fan, ['my mum took my phone', 25]);
    service.clock.advance(60_000);
    const calls = service.model.calls().length;
    // The first cycle gives no order for the stale draft, and the order comes from the second.
    // Across both there is exactly one new model call, and it holds the two messages in the order
    // of their age.
    expect((await chats.cycle()).actions).toEqual([]);
    const { actions } = await chats.cycle();
    expect(service.model.calls().slice(calls)).toMatchObject([
      { body: { messages: [{ body: 'my mum took my phone' }, { body: 'how are you?' }] } },
    ]);
    expect(actions).toMatchObject([{ readMessages: expect.objectContaining({ length: 2 }) }]);
  });

  test('an offer goes out only at the price in its text, and never with what the fan has', async () => {
    const { owner, creatorId, ...chats } = service.chats();
    await chats.auto();
    const scriptId = chats.script('Lake', 2500);
    const offer = { body: 'just $25 for you', action: 'offer', scriptId, confidence: 0.95 };
    // Each call makes a new fan with a draft of the same offer that isn't due yet, so a test can
    // change something between drafting and sending.
    const ask = async () => {
      service.model.next(offer);
      const { fanId } = await chats.fan(['can i buy a video?', 20]);
      await chats.draft(fanId);
      return fanId;
    };
    const dear = await ask();
    service.clock.advance(60_000);
    // The draft says $25 while the script now costs 3000 cents. Sent as it stands, the fan would
    // be asked for more than the text promises, so it is held with the reason other_price.
    service.db.run('UPDATE scripts SET price_cents = 3000 WHERE id = ?', [scriptId]);
    expect((await chats.cycle()).actions).toEqual([]);
    expect((await chats.workspace()).queue).toMatchObject([
      {
        fanId: dear,
        draft: {
          requiresHumanReview: true,
          reasonCode: 'other_price',
          reason: 'The text says “$25”, but the fan pays $30.',
        },
      },
    ]);

    service.db.run('UPDATE scripts SET price_cents = 2500 WHERE id = ?', [scriptId]);
    const buyer = await ask();
    // The sale is written straight into the table after the draft was made, so it has to be
    // noticed when the order is given out, not when the text is written.
    service.db.run(
      `INSERT INTO media_sales (creator_id, fan_id, fansly_media_id, amount_cents, source_hash) VALUES (?, ?, ?, 2500, 'bought')`,
      [creatorId, buyer, `acc-${creatorId}-Lake-0`],
    );
    service.clock.advance(60_000);
    const { actions } = await chats.cycle();
    // Narrowed to the buyer, because the first fan's chat belongs to the same creator and isn't
    // what this step checks.
    expect(actions.filter(({ fanId }) => fanId === buyer)).toEqual([]);
    expect(owner.agencyId).toBeGreaterThan(0);
  });

  // The open offer costs 2500 cents. A text with $25 agrees with it and gives one order; a text
  // with $10 names another price and gives none.
  test.each([
    ['still there for $25 ;)', 1],
    ['only $10 if you open it now', 0],
  ])('a nudge names no other price than the offer that the fan has: "%s"', async (body, orders) => {
    const { owner, creatorId, ...chats } = service.chats();
    await chats.auto();
    const { fanId } = await chats.fan(['hey', 900], ['>look', 600]);
    service.db.run(
      `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_title, price_cents, status, sent_at)
       VALUES (?, ?, ?, 'Lake', 2500, 'sent', ?)`,
      [owner.agencyId, creatorId, fanId, chats.ago(600)],
    );
    service.model.next({ body, action: 'reply', confidence: 0.95 });
    expect((await chats.cycle()).actions).toHaveLength(orders);
  });

  // Each entry is a name and something that happens in the middle of a generation. They use the
  // fixed fan id 500000001 so that the message reaches the very chat being answered. In the last
  // one the told age lies at 4000, far behind the message being answered.
  const stops: [string, (chats: ReturnType<AgentService['chats']>) => Promise<unknown>][] = [
    ['a pause', ({ owner, creatorId }) => owner.post('/api/agent/runtime/pause', { creatorId })],
    ['approval mode', (chats) => chats.settings({ mode: 'approval' })],
    ['quiet hours', (chats) => chats.auto({ quietHoursStart: '11:00', quietHoursEnd: '13:00' })],
    ['a newer message', (chats) => chats.read({ id: '500000001' }, ['wait, one more thing', 1])],
    ['a refusal', (chats) => chats.read({ id: '500000001' }, ['stop', 1])],
    ['a complaint', (chats) => chats.read({ id: '500000001' }, ['i want a refund', 1])],
    ['a told age', (chats) => chats.read({ id: '500000001' }, ['btw im 16', 4000], ['how are you?', 95])],
  ];
  test.each(stops)('%s that comes while the model writes stops the message', async (_name, happens) => {
    const chats = service.chats();
    await chats.auto();
    await chats.read({ id: '500000001' }, ['how are you?', 95]);
    // A promise's executor runs at once, so by the time answer() is called below it is the
    // resolver that lets the held model reply go.
    let answer = () => {};
    service.model.fails({
      until: new Promise<void>((resolve) => (answer = resolve)),
      body: { draft: { body: 'great now', action: 'reply', confidence: 0.99, requiresHumanReview: false } },
    });
    const calls = service.model.calls().length;
    const cycle = chats.cycle();
    // Waits in real time until the model has been asked. Without this, the event could come before
    // the generation began and the test would show nothing about one under way.
    while (service.model.calls().length === calls) await new Promise((resolve) => setTimeout(resolve, 5));
    await happens(chats);
    answer();
    expect((await cycle).actions).toEqual([]);
    // A second cycle shows that the message was really stopped and not just put off to the next
    // round.
    expect((await chats.cycle()).actions).toEqual([]);
  });

  test('without the written approval everything is drafted and nothing is sent', async () => {
    // Needs a service of its own, because the setting is read from the environment given at its
    // start. The one variable isn't enough for sending: auto is remembered as requested, but
    // shadow is what runs.
    const shadow = await startAgentService({ DOVRA_FANSLY_AUTOMATION_APPROVED: 'true' });
    try {
      const chats = shadow.chats();
      expect((await chats.auto()).body.settings).toMatchObject({ mode: 'shadow', requestedMode: 'auto' });
      await chats.fan(['how are you?', 100]);
      expect(await chats.cycle()).toMatchObject({ mode: 'shadow', generated: 1, actions: [] });
    } finally {
      await shadow.stop();
    }
  });

  test('the day’s limit ends the sending', async () => {
    const { owner, ...chats } = service.chats();
    await chats.auto({ autoDailyLimit: 1 });
    await chats.fan(['how are you?', 100]);
    await chats.fan(['hello?', 100]);
    // Both fans are due, yet the limit of 1 already counts while orders are given out, before any
    // delivery is reported.
    const { actions } = await chats.cycle();
    expect(actions).toHaveLength(1);
    await owner.post(`/api/agent/drafts/${actions[0]!.draftId}/delivery`, sent);
    expect(await chats.cycle()).toMatchObject({ actions: [], limited: true, diagnostics: { sentToday: 1 } });
  });
});

test('a draft of an earlier release, which doesn’t know what it answers, is written anew before it is shown', async () => {
  const chats = service.chats();
  const { fanId } = await chats.fan(['hey', 60]);
  const { id } = (await chats.draft(fanId)).body.draft;
  // An empty list stands for a draft that doesn't record which messages it read. The queue shows
  // the fan without it, and the next cycle writes one that can be approved.
  service.db.run(`UPDATE ai_agent_drafts SET read_messages = '[]' WHERE id = ?`, [id]);
  expect((await chats.workspace()).queue).toMatchObject([{ fanId, draft: null }]);
  await chats.cycle();
  const draftId = (await chats.workspace()).queue[0]!.draft!.id;
  expect((await chats.owner.post(`/api/agent/drafts/${draftId}/prepare`)).status).toBe(200);
});

describe('a fan who has told an age under 18', () => {
  test('is never written to: a person is told, no model is asked, and dismissing changes nothing for the agent', async () => {
    const { owner, creatorId, ...chats } = service.chats();
    await chats.auto();
    // The 90 messages in between have ages from 5000 down to 4911, which puts the told age at 9000
    // far back in the chat. Looking at the latest messages alone would not find it.
    const others = Array.from({ length: 90 }, (_, index): [string, number] => [`hey ${index}`, 5000 - index]);
    const fan = await chats.fan(['i’m sixteen', 9000], ...others, ['so, what about a video?', 100]);
    const calls = service.model.calls().length;
    await chats.cycle();
    expect(service.model.calls()).toHaveLength(calls);
    const { queue } = await chats.workspace();
    expect(queue).toMatchObject([
      { fanId: fan.fanId, priorityReason: 'age_risk', draft: { action: 'escalate', body: '' } },
    ]);
    const draftId = queue[0]!.draft!.id;
    // Even words that a person typed themselves are refused here, not just the agent's.
    expect((await owner.post(`/api/agent/drafts/${draftId}/prepare`, { body: 'hey you' })).status).toBe(409);

    // The rating takes the entry out of the queue, but the block stays: after a new message there
    // is still no draft, and asking for one by hand gives 409.
    await owner.post(`/api/agent/drafts/${draftId}/feedback`, { rating: 'down' });
    await chats.read(fan, ['hello?', 90]);
    await chats.cycle();
    expect((await chats.workspace()).queue).toEqual([]);
    expect((await chats.draft(fan.fanId)).status).toBe(409);
    expect(service.model.calls()).toHaveLength(calls);
    expect(creatorId).toBeGreaterThan(0);
  });
});

test('editing a hold of an earlier release does not lift it', async () => {
  const { owner, ...chats } = service.chats();
  const { fanId } = await chats.fan(['hey', 60]);
  const { id } = (await chats.draft(fanId)).body.draft;
  // Sets a reason code directly in the row. Both ways to approve must be refused, with new words
  // and without, so the refusal has to rest on the stored code and not on the text.
  service.db.run(`UPDATE ai_agent_drafts SET reason_code = 'minor_detected' WHERE id = ?`, [id]);
  expect((await owner.post(`/api/agent/drafts/${id}/prepare`, { body: 'hey you' })).status).toBe(409);
  expect((await owner.post(`/api/agent/drafts/${id}/prepare`)).status).toBe(409);
});

describe('when the model fails', () => {
  test('drafting rests for longer each time, nothing is sent, and an operator can try again', async () => {
    const { owner, creatorId, ...chats } = service.chats();
    await chats.fan(['how are you?', 60]);
    await chats.fan(['hello?', 50]);
    // Three failures in a row with no success between them: a server error rests drafting for 60
    // seconds, a rate limit for 120, a dropped connection for 300.
    for (const [script, code, seconds] of [
      [{ status: 500, body: { error: 'down' } }, 'generation_upstream_unavailable', 60],
      [{ status: 429 }, 'rate_limited', 120],
      [{ drop: 'before' as const }, 'generation_failed', 300],
    ] as const) {
      service.model.fails(script);
      const calls = service.model.calls().length;
      // Two fans are waiting, but there is one failure and one call: the first failure ends the
      // round, so a model that is down isn't asked once more for each fan.
      expect((await chats.cycle()).diagnostics).toMatchObject({ generated: 0, generationFailed: 1 });
      expect(service.model.calls()).toHaveLength(calls + 1);
      const { state } = (await owner.get(`/api/agent/runtime?creatorId=${creatorId}`)).body;
      expect(state).toMatchObject({ status: 'backoff', lastErrorCode: code });
      expect(Date.parse(state.backoffUntil) - service.clock.millis()).toBe(seconds * 1000);
      expect((await chats.cycle()).diagnostics).toMatchObject({
        candidates: 0,
        engine: { status: 'backoff' },
      });
      // Advancing by exactly the length of the rest is enough for the next round to ask the model
      // again.
      service.clock.advance(seconds * 1000);
    }
    service.model.fails({ status: 503 });
    await chats.cycle();
    // The clock isn't moved here, so it is the retry that ends the rest. Both fans, still
    // unanswered from the start, then get their drafts in one cycle.
    await owner.post('/api/agent/runtime/retry', { creatorId });
    expect(await chats.cycle()).toMatchObject({ generated: 2, diagnostics: { engine: { status: 'ready' } } });
  });

  // Answers that arrive but can't be used: text that isn't JSON, an object without a draft, and a
  // draft with wrong types in its fields. Unlike the failures above, these still give a draft,
  // which is held for a person.
  test.each([
    ['no JSON', { body: 'oops' }],
    ['an empty answer', { body: {} }],
    ['nonsense', { body: { draft: { body: 7, action: 'explode', confidence: 'very', scriptId: {} } } }],
  ])('%s leaves a draft for a person', async (_name, script) => {
    const chats = service.chats();
    await chats.auto();
    await chats.fan(['how are you?', 100]);
    service.model.fails(script);
    const { actions } = await chats.cycle();
    expect(actions).toEqual([]);
    expect((await chats.workspace()).queue[0]!.draft).toMatchObject({ requiresHumanReview: true });
  });
});

import { afterAll, beforeAll, expect, test } from 'vitest';
import { type AgentService, startAgentService } from '../testing/agent-service.ts';
import { createAgentCloud } from './agent-cloud.ts';

let service: AgentService;
beforeAll(async () => {
  service = await startAgentService();
});
afterAll(() => service.stop());

test('the model is told the chat, the voice and what may be offered, as the signed-in user', async () => {
  const { owner, creatorId, ...chats } = service.chats();
  const scriptId = chats.script('Lake', 2500, 2);
  // A leading '>' marks a message from the creator; the number is its age in seconds.
  const { fanId } = await chats.fan(['>hey you', 90], ['got a video?', 60]);
  await owner.post(`/api/fans/${fanId}/notes`, { body: 'Likes lakes' });
  await chats.draft(fanId);
  const { headers, body } = service.model.calls().at(-1)!;
  expect(headers).toMatchObject({
    'x-dovra-support-secret': 'support-1',
    authorization: `Bearer ${owner.token}`,
  });
  // toMatchObject ignores extra properties but compares array lengths, so this also proves that
  // exactly two scripts and one note are sent.
  expect(body).toMatchObject({
    userId: String(owner.userId),
    creator: { displayName: 'lark' },
    fan: { notes: ['Likes lakes'], totalSpendCents: 0 },
    messages: [{ direction: 'outbound' }, { direction: 'inbound', body: 'got a video?' }],
    styleSamples: [{ body: 'hey you' }],
    classification: { intent: 'buying', riskLevel: 'low' },
    salesCadence: { canOffer: true, preferOfferNow: true, recommendedScriptId: scriptId },
    conversationTempo: { buyingSignal: true },
    commerceTrigger: null,
    settings: { mode: 'approval' },
    scripts: [{ id: scriptId }, { isCustomMix: true }],
  });
  expect(creatorId).toBeGreaterThan(0);
});

test('what was written to other fans teaches the model without their names', async () => {
  const { owner, creatorId, ...chats } = service.chats();
  // The name is written straight to the database once the chat exists, and the handle is derived
  // from it: 'Kim' gets 'kim_92'.
  const named = async (name: string, ...messages: [string, number][]) => {
    const fan = await chats.fan(...messages);
    service.db.run('UPDATE fans SET display_name = ?, handle = ? WHERE id = ?', [
      name,
      `${name}_92`.toLowerCase(),
      fan.fanId,
    ]);
    return fan;
  };
  await chats.settings({ pinnedVoiceExamples: ['i love you Marcus', 'Love it'] });
  // A fan whose name is also an ordinary word: 'Love it' and 'i love you' must survive the removal
  // of names.
  await named('Love', ['hi', 3000]);
  const marcus = await named(
    'Marcus',
    ['its marcus', 2000],
    ['>missed u marcus, how was work?', 1900],
    ['ok', 60],
  );
  const { draft } = (await chats.draft(marcus.fanId)).body;
  // Feedback turns this edit into an example. It starts with the handle, so the expected 'come
  // here!' shows that handles and the comma after them go too.
  await owner.post(`/api/agent/drafts/${draft.id}/feedback`, { editedMessage: 'Marcus_92, come here!' });
  const kim = await named('Kim', ['hey you', 50]);
  await chats.draft(kim.fanId);
  const { body } = service.model.calls().at(-1)!;
  const request = body as unknown as Record<string, { body: string; creatorMessage: string }[]>;
  // Order is part of this check: the pinned examples lead, then the message that was really sent.
  expect(request.styleSamples!.map((sample) => sample.body)).toEqual([
    'i love you',
    'Love it',
    'missed u, how was work?',
  ]);
  // Sorted because the order isn't tested here. The default sort puts capitals before small
  // letters, hence 'Love it' first.
  expect(request.relevantExamples!.map((example) => example.creatorMessage).sort()).toEqual([
    'Love it',
    'come here!',
    'i love you',
  ]);
  expect(body).toMatchObject({
    fan: { displayName: 'Kim', handle: 'kim_92' },
    settings: { pinnedVoiceExamples: ['i love you', 'Love it'] },
  });
  expect(creatorId).toBeGreaterThan(0);
});

test('two who ask at once share one draft, a forced one replaces it, and a sent one stays', async () => {
  const { owner, ...chats } = service.chats();
  const { fanId } = await chats.fan(['hey', 60]);
  const calls = service.model.calls().length;
  // The second request forces, yet it still joins the run of the first. The plain request after
  // them gets the pending draft, so three requests cost one model call.
  const [first, second] = await Promise.all([chats.draft(fanId), chats.draft(fanId, true)]);
  expect(first.body.draft.id).toBe(second.body.draft.id);
  expect((await chats.draft(fanId)).body.draft.id).toBe(first.body.draft.id);
  expect(service.model.calls()).toHaveLength(calls + 1);

  let answer = () => {};
  // Holds the model's answer back until answer() is called, which leaves time to send the first
  // draft meanwhile.
  service.model.fails({ until: new Promise<void>((resolve) => (answer = resolve)) });
  const again = chats.draft(fanId, true);
  // Waits for the model to be called, so that the delivery surely falls between the question and
  // its answer.
  while (service.model.calls().length < calls + 2) await new Promise((resolve) => setTimeout(resolve, 5));
  await owner.post(`/api/agent/drafts/${first.body.draft.id}/delivery`, { ok: true });
  answer();
  expect((await again).body.draft).toMatchObject({ id: first.body.draft.id, status: 'sent' });
});

test('a chat that needs no answer, or came too late, is refused and passed over', async () => {
  const chats = service.chats();
  const answered = await chats.fan(['hey', 90], ['>hi', 60]);
  // 181 * 60 seconds is 181 minutes, one more than the window allows.
  const old = await chats.fan(['hey', 181 * 60]);
  const fresh = await chats.fan(['hey', 60]);
  expect((await chats.draft(answered.fanId)).body.error).toMatch(/does not currently need a reply/);
  expect((await chats.draft(old.fanId)).body.error).toMatch(/180-minute reply window/);
  // Two chats end with a fan's message, the old and the fresh one. Just the fresh one gets a
  // draft, and passing over the old one isn't counted as a failure.
  expect((await chats.cycle()).diagnostics).toMatchObject({
    generated: 1,
    generationFailed: 0,
    latestInboundTotal: 2,
    outsideReplyWindow: 1,
  });
  expect((await chats.workspace()).queue.map(({ fanId }) => fanId)).toEqual([fresh.fanId]);
});

test('a draft that our rules reject is asked for three times, not for ever', async () => {
  const chats = service.chats();
  chats.script('Lake', 2500, 2);
  await chats.fan(['can i buy a video?', 60]);
  const calls = service.model.calls().length;
  // Six cycles are twice the three calls expected, so the count shows that asking has stopped
  // rather than not yet gone on.
  for (let round = 0; round < 6; round++) {
    service.model.next({ body: 'all my videos', action: 'offer', confidence: 0.95 });
    await chats.cycle();
  }
  expect(service.model.calls()).toHaveLength(calls + 3);
});

test('a fan who has bought everything is told so without the model', async () => {
  const { owner, creatorId, ...chats } = service.chats();
  await chats.auto();
  const scriptId = chats.script('Lake', 2500);
  // The creator spoke last, so the chat alone calls for no reply and the purchase must be what
  // prompts one. The Swedish text matters as well, since the expected answer is Swedish.
  const fan = await chats.fan(['vad gör du?', 4000], ['>inget', 3900]);
  // The one script is already with the fan as a sent offer, and the purchase below has the same
  // price, which leaves nothing new to sell.
  service.db.run(
    `INSERT INTO ppv_offers (agency_id, creator_id, fan_id, script_id, script_title, price_cents, status, sent_at)
     VALUES (?, ?, ?, ?, 'Lake', 2500, 'sent', ?)`,
    [owner.agencyId, creatorId, fan.fanId, scriptId, chats.ago(60)],
  );
  await service.shell.post('/api/internal/purchase', {
    creatorId,
    type: 'purchase',
    amountCents: 2500,
    sourceHash: 'all',
    createdAt: service.clock.now(),
    fanslyMediaId: 'm-1',
    fan: { platformFanId: fan.id },
  });
  const calls = service.model.calls().length;
  const { actions } = await chats.cycle();
  expect(actions).toMatchObject([{ text: expect.stringMatching(/^har inget nytt paket/), action: 'reply' }]);
  expect(service.model.calls()).toHaveLength(calls);
});

// The number is how many requests may go out. Plain HTTP is accepted for the loopback host alone,
// and the last case shows that a host name merely beginning like it doesn't pass.
test.each([
  ['http://example.com/api/support/chat', 0],
  ['https://example.com/api/support/chat', 1],
  ['http://127.0.0.1:9/api/support/chat', 1],
  ['http://127.0.0.1.example.com/api/support/chat', 0],
])('secrets travel only where nobody can read along: %s', async (supportApiUrl, expected) => {
  const asked: RequestInit[] = [];
  const cloud = createAgentCloud({
    settings: { supportApiUrl, supportAppSecret: 's' },
    http: async (_address, init) => {
      asked.push(init!);
      return new Response('{}');
    },
  });
  // Whether the call fails is beside the point here, so a rejection is swallowed and just the
  // recorded requests count.
  await cloud.ask('draft', { headers: {} } as never, {}).catch(() => {});
  // Checks two things at once: an expected 0 gives an empty list, and a 1 requires a request that
  // fails on a redirect instead of carrying its headers along.
  expect(asked.map(({ redirect }) => redirect)).toEqual(Array(expected).fill('error'));
});

/*
 * Exercises the voice over HTTP against one running agent service that all tests here share. Each
 * test takes its own owner and creator from `service.chats()`, acts through the routes, and then
 * reads the voice back or looks into the database. Learning from replies, pinned examples, draft
 * ratings and the preview are covered in turn.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type AgentService, startAgentService } from '../testing/agent-service.ts';

let service: AgentService;
beforeAll(async () => {
  service = await startAgentService();
});
afterAll(() => service.stop());

test('a voice is learned from a hundred real replies, none of them the agent’s own', async () => {
  const { owner, creatorId, ...chats } = service.chats();
  // Builds question and answer pairs; the leading `>` marks the creator's side and is not part of
  // the text. The number falls by 10 per pair and by 5 within one, so index 129 gets 7710 and
  // 7705.
  const replies = (from: number, to: number) =>
    Array.from({ length: to - from }, (_, index): [string, number][] => [
      [`what about ${from + index}?`, 9000 - 10 * (from + index)],
      [`>hihi maybe you ${from + index}`, 8995 - 10 * (from + index)],
    ]).flat();
  const fan = await chats.fan(...replies(0, 99));
  // This makes a hundred outbound messages, but its source hash marks it as the agent's own. The
  // 409 below shows that it is not counted: 99 real replies are too few.
  service.db.run(
    `INSERT INTO messages (creator_id, fan_id, direction, body, source_hash) VALUES (?, ?, 'outbound', 'by me', 'Ondi:1:x')`,
    [creatorId, fan.fanId],
  );
  const learn = (limit?: number) => owner.post('/api/agent/voice/analyze', { creatorId, limit });
  expect((await learn()).status).toBe(409);
  await chats.read(fan, ...replies(99, 130));
  // By now 130 replies are stored and 50 are asked for, yet 100 are analyzed: a smaller limit is
  // raised to the hundred.
  const { body } = await learn(50);
  expect(body).toMatchObject({ analyzed: 100, profile: { version: 2, languages: ['en'] } });
  const { examples } = (await owner.get(`/api/agent/voice?creatorId=${creatorId}`)).body;
  expect(examples).toHaveLength(100);
  expect(examples.find(({ creatorMessage }: any) => creatorMessage === 'hihi maybe you 129')).toMatchObject({
    fanMessage: 'what about 129?',
    source: 'historical',
    qualityScore: 92 - 17,
  });

  const save = async (profile: object, more: object = {}) =>
    (await owner.put('/api/agent/voice', { creatorId, profile, ...more })).body.profile;
  // A level above the range is cut, from 200 to 100.
  expect(await save({ version: 7, emojiLevel: 200 })).toMatchObject({ version: 7, emojiLevel: 100 });
  // Version 2 is behind the stored 7, so the save moves on to 8. The emoji level isn't sent and
  // stays at 100. The pinned line then comes first, as its quality of 100 beats the learned ones.
  expect(await save({ version: 2 }, { examples: ['mine'] })).toMatchObject({ version: 8, emojiLevel: 100 });
  expect((await owner.get(`/api/agent/voice?creatorId=${creatorId}`)).body.examples[0].creatorMessage).toBe(
    'mine',
  );
});

test('examples typed with the voice outlive the next save of the playbook', async () => {
  const { owner, creatorId, settings, workspace } = service.chats();
  await owner.put('/api/agent/voice', { creatorId, profile: {}, examples: ['hey you'] });
  const stored = (await workspace()).settings;
  expect(stored.pinnedVoiceExamples).toEqual(['hey you']);
  // Saving the playbook rebuilds the manual examples from `pinnedVoiceExamples`. Had the voice
  // route stored 'hey you' as an example without pinning it in the settings, this save would
  // delete it.
  await settings({ ...stored, tone: 'soft' });
  const { examples } = (await owner.get(`/api/agent/voice?creatorId=${creatorId}`)).body;
  expect(examples).toMatchObject([{ creatorMessage: 'hey you' }]);
});

test('ratings teach: approved and rewritten drafts become examples, refused ones don’t', async () => {
  const { owner, creatorId, ...chats } = service.chats();
  const { fanId } = await chats.fan(['how are you?', 60]);
  const { draft } = (await chats.draft(fanId)).body;
  const rate = (body: object) => owner.post(`/api/agent/drafts/${draft.id}/feedback`, body);
  await rate({ rating: 'down' });
  // The edit differs from the draft by its outer spaces alone, so the example counts as
  // 'approved_ai' with the draft's own text, while the feedback still counts it as edited. That
  // makes two edited ratings of three; the rating of 0 is neither positive nor negative.
  await rate({ rating: 1, editedMessage: ` ${draft.body} ` });
  await rate({ rating: 0, editedMessage: 'missed u babe' });
  const { examples, feedback } = (await owner.get(`/api/agent/voice?creatorId=${creatorId}`)).body;
  expect(feedback).toEqual({ total: 3, positive: 1, negative: 1, edited: 2 });
  expect(examples).toMatchObject([
    { creatorMessage: 'missed u babe', source: 'edited_ai', qualityScore: 100, fanMessage: 'how are you?' },
    { creatorMessage: draft.body, source: 'approved_ai', qualityScore: 92 },
  ]);
  expect((await service.owner().post(`/api/agent/drafts/${draft.id}/feedback`, {})).status).toBe(404);
});

test('a preview asks the cloud with the edited voice and stores nothing', async () => {
  const { owner, creatorId } = service.chats();
  const route = 'POST /api/agent/voice-preview';
  const preview = (message: string) =>
    owner.post('/api/agent/voice/preview', { creatorId, message, profile: { slangLevel: 99 } });
  // A blank message is refused before the cloud is called, hence no calls on the route.
  expect((await preview('  ')).status).toBe(400);
  expect(service.cloud.callsTo(route)).toHaveLength(0);
  expect((await preview('hey you')).body).toMatchObject({ ok: true, preview: { message: 'heyy' } });
  expect(service.cloud.callsTo(route)[0]!.body).toMatchObject({
    currentMessage: 'hey you',
    voiceProfile: { slangLevel: 99 },
    classification: { relationshipStage: 'new' },
  });
  // A failure in the cloud reaches the user as a 502 with a message of its own, not as the cloud's
  // 500.
  service.cloud.next(route, { status: 500 });
  expect(await preview('hey')).toMatchObject({
    status: 502,
    body: { error: 'Ondi preview is temporarily unavailable' },
  });
  expect(
    service.db.get('SELECT 1 FROM creator_voice_profiles WHERE creator_id = ?', [creatorId]),
  ).toBeUndefined();
});

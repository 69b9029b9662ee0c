import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { type AgentService, startAgentService } from '../testing/agent-service.ts';

let service: AgentService;
beforeAll(async () => {
  service = await startAgentService();
});
afterAll(() => service.stop());

const statusOf = (draftId: number) =>
  service.db.get('SELECT status, delivery_error FROM ai_agent_drafts WHERE id = ?', [draftId]);

describe('a draft that a person sends', () => {
  test('is refused once the fan has written again, or too long ago', async () => {
    const { owner, ...chats } = service.chats();
    const fan = await chats.fan(['hey', 60]);
    const draft = async () => (await chats.draft(fan.fanId)).body.draft.id as number;
    const prepare = (id: number, body?: string) => owner.post(`/api/agent/drafts/${id}/prepare`, { body });
    const first = await draft();
    expect((await prepare(first)).status).toBe(200);
    await chats.read(fan, ['you there?', 30]);
    expect(await prepare(first)).toMatchObject({
      status: 409,
      body: { error: expect.stringMatching(/newer/) },
    });
    expect(statusOf(first)).toMatchObject({ status: 'rejected' });

    const answered = await draft();
    await chats.read(fan, ['>by hand', 20]);
    expect(await prepare(answered)).toMatchObject({
      status: 409,
      body: { error: 'This fan has an answer already. Nothing was sent.' },
    });
    await chats.read(fan, ['nice', 10]);

    const second = await draft();
    expect(second).not.toBe(first);
    service.clock.advance(181 * 60_000);
    expect(await prepare(second, 'my own words')).toMatchObject({
      status: 409,
      body: { error: expect.stringMatching(/reply window/) },
    });
    expect((await service.owner().post(`/api/agent/drafts/${second}/prepare`)).status).toBe(404);
  });

  test('that Fansly refused waits for a person, with the reason', async () => {
    const { owner, ...chats } = service.chats();
    await chats.auto();
    const { fanId } = await chats.fan(['hey', 100]);
    const { actions } = await chats.cycle();
    const { draftId } = actions[0]!;
    const answer = await owner.post(`/api/agent/drafts/${draftId}/delivery`, {
      ok: 'true',
      error: 'blocked',
    });
    expect(answer.status).toBe(409);
    expect(statusOf(draftId)).toEqual({ status: 'pending', delivery_error: 'blocked' });
    expect((await chats.cycle()).actions).toEqual([]);
    expect((await chats.workspace()).queue).toMatchObject([{ fanId, draft: { requiresHumanReview: true } }]);
  });
});

describe('while a message may have reached the fan', () => {
  test('a new wording only has it looked for; once it surely is absent, the new one goes out', async () => {
    const { owner, ...chats } = service.chats();
    const { fanId } = await chats.fan(['hey', 60]);
    const { id, body } = (await chats.draft(fanId)).body.draft;
    const prepare = async (draftId: number, text?: string) =>
      (await owner.post(`/api/agent/drafts/${draftId}/prepare`, { body: text })).body.action;
    expect(await prepare(id)).toMatchObject({ orderedAt: '', onlyLook: false });
    const earlier = { draftId: id, text: body, orderedAt: service.clock.now(), onlyLook: true };
    service.clock.advance(1000);
    expect(await prepare(id, 'other words')).toMatchObject(earlier);
    expect(await prepare(id)).toMatchObject({ ...earlier, onlyLook: false });

    const rewritten = (await chats.draft(fanId, true)).body.draft;
    expect(await prepare(rewritten.id, 'other words')).toMatchObject(earlier);
    await owner.post(`/api/agent/drafts/${id}/delivery`, { ok: false, error: 'message_not_delivered' });
    expect(await prepare(rewritten.id, 'other words')).toMatchObject({
      text: 'other words',
      onlyLook: false,
    });
  });

  test('the agent writes nothing else there, and books it when it shows', async () => {
    const { owner, ...chats } = service.chats();
    await chats.auto();
    const scriptId = chats.script('Lake', 2500);
    const fan = await chats.fan(['can i buy a video?', 100]);
    service.model.next({ body: 'for you', action: 'offer', scriptId, confidence: 0.95 });
    const [first] = (await chats.cycle()).actions;
    expect(first).toMatchObject({ text: 'for you', onlyLook: false });
    await chats.read(fan, ['hello?', 20]);
    service.clock.advance(60_000);
    await chats.cycle();
    expect((await chats.cycle()).actions).toMatchObject([{ draftId: first!.draftId, onlyLook: true }]);
    await owner.post(`/api/agent/drafts/${first!.draftId}/delivery`, { ok: true, sentAt: chats.ago(150) });
    expect(service.db.all('SELECT status FROM ppv_offers WHERE fan_id = ?', [fan.fanId])).toHaveLength(1);
    expect((await chats.cycle()).actions).toMatchObject([{ action: 'reply', onlyLook: false }]);
  });
});

test('a sent message stands once in the history, at Fansly’s time, whichever record of it comes first', async () => {
  const { owner, ...chats } = service.chats();
  for (const copyFirst of [true, false]) {
    const fan = await chats.fan(['hey', 60]);
    const { draft } = (await chats.draft(fan.fanId)).body;
    const copy = () =>
      owner.post('/api/messages/bulk', {
        creatorId: chats.creatorId,
        fan: { platformFanId: fan.id },
        messages: [
          {
            direction: 'outbound',
            body: draft.body,
            createdAt: chats.ago(20),
            sourceHash: 'fansly-message:1:900100',
          },
        ],
      });
    if (copyFirst) await copy();
    await owner.post(`/api/agent/drafts/${draft.id}/delivery`, { ok: true, messageId: '900100' });
    await copy();
    const history = (await owner.get(`/api/fans/${fan.fanId}/messages`)).body;
    expect(JSON.stringify(history).split(JSON.stringify(draft.body))).toHaveLength(2);
    expect(JSON.stringify(history)).toContain(chats.ago(20));
  }
});

test.each(['900100', ''])(
  'the same short words of the agent (id "%s") and of a person stay two messages',
  async (messageId) => {
    const { owner, ...chats } = service.chats();
    await chats.auto();
    const fan = await chats.fan(['hey', 400]);
    service.model.next({ body: 'thanks babe', confidence: 0.99 });
    const { draft } = (await chats.draft(fan.fanId)).body;
    await owner.post(`/api/agent/drafts/${draft.id}/prepare`);
    await owner.post(`/api/agent/drafts/${draft.id}/delivery`, {
      ok: true,
      messageId,
      sentAt: chats.ago(350),
    });
    const copy = (id: string, direction: string, body: string, secondsAgo: number) => ({
      direction,
      body,
      createdAt: chats.ago(secondsAgo),
      sourceHash: `fansly-message:1:${id}`,
    });
    const read = (...messages: object[]) =>
      owner.post('/api/messages/bulk', {
        creatorId: chats.creatorId,
        fan: { platformFanId: fan.id },
        messages: [copy('900100', 'outbound', 'thanks babe', 349), ...messages],
      });
    await read(copy('900101', 'inbound', 'i want a refund', 300));
    expect((await chats.draft(fan.fanId)).body.draft.action).toBe('escalate');
    const own = copy('900102', 'outbound', 'thanks babe', 200);
    await read(own);
    await read(own, copy('900103', 'inbound', 'ok, forget it', 100));
    const history = (await owner.get(`/api/fans/${fan.fanId}/messages`)).body;
    expect(JSON.stringify(history).split('"thanks babe"')).toHaveLength(3);
    // Their own words settle what was left to them.
    service.model.next({ body: 'so, how was your day?', confidence: 0.99 });
    expect((await chats.cycle()).actions).toHaveLength(1);
  },
);

test('an offer whose report got lost is booked when Fansly shows its message', async () => {
  const chats = service.chats();
  const scriptId = chats.script('Lake', 2500);
  const fan = await chats.fan(['can i buy a video?', 100]);
  service.model.next({ body: 'just for you', action: 'offer', scriptId, confidence: 0.95 });
  const { id } = (await chats.draft(fan.fanId)).body.draft;
  expect((await chats.read(fan, ['>just for  you', 20])).body).toMatchObject({ imported: 1, reconciled: 1 });
  expect(statusOf(id)).toMatchObject({ status: 'sent' });
  expect(
    service.db.all('SELECT script_id, price_cents, status, sent_at FROM ppv_offers WHERE fan_id = ?', [
      fan.fanId,
    ]),
  ).toEqual([{ script_id: scriptId, price_cents: 2500, status: 'sent', sent_at: chats.ago(20) }]);
  const late = await chats.owner.post(`/api/agent/drafts/${id}/delivery`, { ok: true });
  expect(late.body).toMatchObject({ alreadyRecorded: true });
  expect((await chats.read(fan, ['>just for  you', 20])).body).toMatchObject({ imported: 0, reconciled: 0 });
});

test('a custom mix is sent and booked with its media, as long as the vault has them', async () => {
  const { owner, ...chats } = service.chats();
  chats.script('Lake', 4000, 2);
  const offerTo = async (fan: { fanId: number }) => {
    service.model.next({ body: 'a mix', action: 'offer', scriptId: 2_147_483_000, confidence: 0.95 });
    return (await chats.draft(fan.fanId)).body.draft;
  };
  const fan = await chats.fan(['can i buy something special?', 100]);
  const draft = await offerTo(fan);
  expect(draft).toMatchObject({ action: 'offer', scriptId: null });
  const prepared = await owner.post(`/api/agent/drafts/${draft.id}/prepare`);
  expect(prepared.body.action).toMatchObject({
    customMix: true,
    priceCents: 4000,
    mediaItems: [{ title: 'Lake-0' }, { title: 'Lake-1' }],
  });
  await owner.post(`/api/agent/drafts/${draft.id}/delivery`, { ok: true });
  expect(
    service.db.all(
      `SELECT o.script_title, m.media_title, m.position FROM ppv_offers o
       JOIN ppv_offer_media m ON m.offer_id = o.id WHERE o.fan_id = ? ORDER BY m.position`,
      [fan.fanId],
    ),
  ).toEqual([
    { script_title: 'Ondi custom mix', media_title: 'Lake-0', position: 0 },
    { script_title: 'Ondi custom mix', media_title: 'Lake-1', position: 1 },
  ]);

  const other = await offerTo(await chats.fan(['can i buy something special?', 100]));
  service.db.run('DELETE FROM vault_items WHERE creator_id = ?', [chats.creatorId]);
  expect(await owner.post(`/api/agent/drafts/${other.id}/prepare`)).toMatchObject({
    status: 409,
    body: { error: 'Ondi could not verify the PPV media and price for this offer' },
  });
});

test('the inbox takes in whole chats of real accounts and skips what it can’t use', async () => {
  const { creatorId } = service.chats();
  const message = (index: number) => ({
    direction: 'inbound',
    body: index === 399 ? ' ' : `m${index}`,
    createdAt: new Date(service.clock.millis() - 1e6 + index * 1000).toISOString(),
  });
  const messages = Array.from({ length: 400 }, (_, index) => message(index));
  const answer = await service.shell.post('/api/internal/ondi/messages', {
    creatorId,
    conversations: [
      { groupId: '12345', fan: { platformFanId: '7'.repeat(8), avatarUrl: 'http://x' }, messages },
      { groupId: '123456', fan: { platformFanId: 'lark7' }, messages },
      null,
    ],
  });
  expect(answer.body).toMatchObject({
    ok: true,
    conversations: 3,
    imported: 299,
    needsReply: 1,
    reconciled: 0,
  });
  expect(
    service.db.all('SELECT platform_fan_id, platform_group_id, avatar_url FROM fans WHERE creator_id = ?', [
      creatorId,
    ]),
  ).toEqual([{ platform_fan_id: '77777777', platform_group_id: null, avatar_url: null }]);
  expect((await service.shell.post('/api/internal/ondi/messages', { creatorId: 9999 })).status).toBe(404);
  expect((await service.owner().post('/api/internal/ondi/messages', { creatorId })).status).toBe(401);
});

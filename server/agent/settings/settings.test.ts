import { afterAll, beforeAll, expect, test } from 'vitest';
import { defaultAgentSettings } from '../../../shared/agent.ts';
import { type AgentService, startAgentService } from '../testing/agent-service.ts';
import { ondiQuietHoursState } from './quiet-hours.ts';

let service: AgentService;
beforeAll(async () => {
  service = await startAgentService();
});
afterAll(() => service.stop());

test.each([
  ['22:00', '06:00', '21:30', true],
  ['22:00', '06:00', '03:59', true],
  ['22:00', '06:00', '04:00', false],
  ['08:00', '10:00', '07:00', true],
  ['08:00', '08:00', '06:00', false],
  ['24:00', '08:00', '03:00', false],
  ['7:00', '08:00', '05:30', false],
])('quiet from %s to %s in Stockholm: at %s UTC %s', (quietHoursStart, quietHoursEnd, time, active) => {
  const hours = { quietHoursStart, quietHoursEnd, timezone: 'Nowhere/Else' };
  expect(ondiQuietHoursState(hours, Date.parse(`2026-07-01T${time}:00.000Z`))).toEqual({ active });
});

test('a playbook is stored within its bounds, and what a save leaves out stays', async () => {
  const chats = service.chats();
  const show = async () => (await chats.workspace()).settings;
  expect(await show()).toEqual({
    ...defaultAgentSettings,
    autoPilotAllowed: true,
    autoDeliveryApproved: true,
  });
  const own = chats.script('Mine', 1000);
  const foreign = service.chats().script('Theirs', 1000);
  const { body } = await chats.settings({
    mode: 'shadow',
    tone: 'rude',
    replyLength: 'rich',
    forbiddenTopics: ' ',
    quietHoursStart: '23:15',
    quietHoursEnd: 'late',
    autoDelaySeconds: 'soon',
    autoDailyLimit: 9000,
    replyMaxAgeMinutes: 90,
    timezone: 'america/new_york',
    pinnedVoiceExamples: 'hey you\nHEY YOU \n\nwhat now',
    ppvSequence: [foreign, String(own), own, -1, 4.5],
    personaAge: '25 years',
    personaLocation: ' Malmö\n',
  });
  const saved = {
    mode: 'auto',
    tone: 'warm',
    replyLength: 'rich',
    forbiddenTopics: defaultAgentSettings.forbiddenTopics,
    quietHoursStart: '23:15',
    quietHoursEnd: '08:00',
    autoDelaySeconds: 75,
    autoDailyLimit: 500,
    replyMaxAgeMinutes: 180,
    timezone: 'america/new_york',
    pinnedVoiceExamples: ['hey you', 'what now'],
    ppvSequence: [own],
    personaAge: '25',
    personaLocation: 'Malmö',
  };
  expect(body.settings).toMatchObject(saved);
  const examples = async () =>
    (await chats.owner.get(`/api/agent/voice?creatorId=${chats.creatorId}`)).body.examples.length;
  expect(await examples()).toBe(2);

  await chats.settings({ personaAge: '17' });
  expect(await show()).toMatchObject({
    mode: 'approval',
    pinnedVoiceExamples: saved.pinnedVoiceExamples,
    ppvSequence: [own],
    personaAge: '',
    personaLocation: 'Malmö',
  });
  await chats.settings({ pinnedVoiceExamples: [] });
  expect(await examples()).toBe(0);
});

test('a pause without a word pauses, and only a plain "false" resumes', async () => {
  const { owner, creatorId } = service.chats();
  const pause = async (body: object) =>
    (await owner.post('/api/agent/runtime/pause', { creatorId, ...body })).body.settings.paused;
  expect([await pause({}), await pause({ paused: false }), await pause({ paused: 'false' })]).toEqual([
    true,
    false,
    true,
  ]);
});

test('the agent works for the pilot creator of the agency and no other', async () => {
  const { owner, creatorId } = service.chats();
  const other = service.creator(owner.agencyId, 'tern');
  const refusals = await Promise.all([
    owner.get(`/api/agent?creatorId=${other}`),
    owner.put('/api/agent/settings', { creatorId: other }),
    owner.post('/api/agent/cycle', { creatorId: other }),
    owner.post('/api/agent/drafts', { creatorId: other, fanId: 1 }),
  ]);
  for (const { status, body } of refusals) {
    expect([status, body.code]).toEqual([403, 'ondi_creator_not_allowed']);
  }
  expect((await owner.get('/api/agent')).status).toBe(400);
  expect((await owner.get('/api/agent/runtime?creatorId=all')).status).toBe(400);
  expect((await service.owner().get(`/api/agent?creatorId=${creatorId}`)).status).toBe(400);
  const manager = service.member(owner.agencyId, 'manager', [creatorId]);
  expect((await manager.get('/api/agent')).status).toBe(200);
});

import { afterEach, expect, test, vi } from 'vitest';
import { patient } from '../../testing/patient.ts';
import { type CloudService, cloudOnly, startCloudService } from '../testing/cloud-service.ts';

let service: CloudService;
afterEach(() => service.stop());

const minute = 60_000;

test('a machine that tells the same again uploads nothing, and what it has read goes along with the next change', async () => {
  service = await startCloudService({ ...cloudOnly, DOVRA_AGENT_PILOT_HANDLE: 'nightowl' });
  service.cloud.account({ email: 'ada@example.com' });
  const ada = await service.signIn('ada@example.com');
  const { agencyId } = ada;
  const { body: creator } = await ada.post('/api/creators', { handle: 'nightowl', displayName: 'Night Owl' });
  const creatorId = creator.id;
  await ada.put('/api/agent/settings', { creatorId, mode: 'auto' });
  const fan = { platformFanId: '400000000', handle: 'sam', displayName: 'Sam' };
  const paidAt = service.clock.now();
  let round = 0;

  /** All that the shell and the window report of a creator whose chat is open, while nothing happens on Fansly. */
  async function passQuietly() {
    round += 1;
    const now = service.clock.now();
    const told = { fromDay: '2026-03-01', until: now };
    const rows = [{ day: '2026-03-05', totals: { tipCents: 700 } }];
    const messages = [
      { direction: 'inbound', body: 'hi', createdAt: paidAt, sourceHash: 'fansly-message:1' },
    ];
    const avatarUrl = `https://cdn.fansly.com/avatar?Signature=${round}`;
    const purchase = {
      creatorId,
      type: 'purchase',
      amountCents: 1500,
      sourceHash: 'fansly-ppv:1:2',
      createdAt: paidAt,
      mediaTitle: 'Beach',
      mediaItems: [{ accountMediaId: '2', thumbnailUrl: `https://cdn.fansly.com/2?Signature=${round}` }],
      fan,
    };
    const reference = { agencyId, creatorReference: { id: creatorId } };
    const answers = [
      await service.shell.post('/api/revenue/snapshot/batch', { ...reference, told, rows }),
      await service.shell.post('/api/revenue/lifetime', { ...reference, lifetimeTotalCents: 700 }),
      await service.shell.post('/api/revenue/sync-complete', reference),
      await service.shell.post('/api/internal/creator-metrics', {
        creatorId,
        agencyId,
        followersCount: 70 + round,
      }),
      await service.shell.post(`/api/internal/creators/${creatorId}/connection`, { source: `page ${round}` }),
      await service.shell.post('/api/internal/purchase', purchase),
      await service.shell.post('/api/internal/ondi/messages', {
        creatorId,
        conversations: [{ groupId: '9000000', fan, messages }],
      }),
      await ada.post('/api/fans/identify', { creatorId, ...fan, avatarUrl }),
      await ada.post('/api/messages/bulk', { creatorId, fan, messages }),
      await ada.post('/api/agent/cycle', { creatorId }),
      await service.shell.post('/api/cloud/sync', { agencyId }),
    ];
    expect(answers.map(({ status }) => status)).toEqual(answers.map(() => 200));
    service.clock.advance(minute);
  }
  const uploads = () => service.cloud.callsTo('PUT /desktop-state').length;
  for (let times = 0; times < 3; times++) await passQuietly();
  await vi.waitFor(() => expect(uploads()).toBeGreaterThan(0), patient);
  const before = uploads();
  for (let times = 0; times < 10; times++) await passQuietly();
  expect(uploads()).toBe(before);

  await ada.post('/api/scripts', { title: 'New', body: 'Hi', category: 'All' });
  await service.shell.post('/api/cloud/sync', { agencyId });
  expect(uploads()).toBe(before + 1);
  expect(service.cloud.workspace('northern-lights').state).toMatchObject({
    creators: [{ followers_count: 70 + round }],
    scripts: [{ title: 'New' }],
    events: [{ amount_cents: 1500 }],
  });
});

/*
 * Plays a machine that goes through the same quiet round minute after minute, and counts the
 * uploads of its workspace. Ten rounds that bring nothing new must add none. A real change must
 * then cause exactly one, which also carries what was read before.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { patient } from '../../testing/patient.ts';
import { type CloudService, cloudOnly, startCloudService } from '../testing/cloud-service.ts';
import { passQuietRound } from '../testing/quiet-round.ts';

let service: CloudService;
afterEach(() => service.stop());

test('a machine that tells the same again uploads nothing, and what it has read goes along with the next change', async () => {
  service = await startCloudService({ ...cloudOnly, DOVRA_AGENT_PILOT_HANDLE: 'nightowl' });
  service.cloud.account({ email: 'ada@example.com' });
  const ada = await service.signIn('ada@example.com');
  const { body: creator } = await ada.post('/api/creators', { handle: 'nightowl', displayName: 'Night Owl' });
  await ada.put('/api/agent/settings', { creatorId: creator.id, mode: 'auto' });
  // Built once, with a fixed time and `sourceHash`, so that each round reports the very same sale.
  // After 13 rounds the upload must still hold a single event of 1500 cents.
  const sale = {
    creatorId: creator.id,
    fan: { platformFanId: '400000000', handle: 'sam', displayName: 'Sam' },
    sourceHash: 'fansly-ppv:1:2',
    amountCents: 1500,
    createdAt: service.clock.now(),
    media: 2,
  };
  const pass = async (rounds: number) => {
    for (let round = 0; round < rounds; round++) {
      await passQuietRound(service, ada, sale);
      service.clock.advance(60_000);
    }
  };
  const uploads = () => service.cloud.callsTo('PUT /desktop-state').length;
  await pass(3);
  // Uploads run in the background, so the count is taken only after the first has arrived.
  await vi.waitFor(() => expect(uploads()).toBeGreaterThan(0), patient);
  const before = uploads();
  await pass(10);
  expect(uploads()).toBe(before);

  await ada.post('/api/scripts', { title: 'New', body: 'Hi', category: 'All' });
  await service.shell.post('/api/cloud/sync', { agencyId: ada.agencyId });
  expect(uploads()).toBe(before + 1);
  const { state } = service.cloud.workspace('northern-lights');
  expect(state).toMatchObject({ scripts: [{ title: 'New' }], events: [{ amount_cents: 1500 }] });
  // Compared with the local database, not with a fixed number, to show that the latest count went
  // along.
  expect(state.creators[0].followers_count).toBe(
    service.db.value('SELECT followers_count FROM creator_metrics'),
  );
});

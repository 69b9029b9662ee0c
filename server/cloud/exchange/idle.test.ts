/*
 * Counts uploads while machines go on telling the service what it already knows, to show that idle
 * work costs none and a real change costs exactly one. Each test first runs some rounds until
 * everything new has gone up, notes the count, and then compares it after further rounds. The
 * second test has two machines, each with its own database and clock, share one cloud workspace,
 * where an upload by one could otherwise set off one by the other.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { patient } from '../../../testing/patient.ts';
import {
  type CloudService,
  cloudOnly,
  sessionCookie,
  startCloudService,
} from '../../testing/cloud-service.ts';
import { passQuietRound } from '../../testing/quiet-round.ts';
import { caller, startTestService } from '../../testing/test-service.ts';

let service: CloudService;
afterEach(() => service.stop());

/**
 * The handle is the one that both tests give their creator.
 */
const agent = { DOVRA_AGENT_PILOT_HANDLE: 'nightowl', DOVRA_FANSLY_AUTOMATION_APPROVED: '1' };

const atAnyTime = { quietHoursStart: '00:00', quietHoursEnd: '00:00' };
/**
 * Call this once per test and pass the same object to each round. `createdAt` is taken from the
 * clock, so a sale made anew in every round would differ from the last and no longer be the same
 * thing told again.
 */
const saleOf = (creatorId: number) => ({
  creatorId,
  fan: { platformFanId: '400000000', handle: 'sam', displayName: 'Sam' },
  sourceHash: 'fansly-ppv:1:2',
  amountCents: 1500,
  createdAt: service.clock.now(),
  media: 2,
});

test('a machine that tells the same again uploads nothing, and what it has read goes along with the next change', async () => {
  service = await startCloudService({ ...cloudOnly, ...agent });
  service.cloud.account({ email: 'ada@example.com' });
  const ada = await service.signIn('ada@example.com');
  const { body: creator } = await ada.post('/api/creators', { handle: 'nightowl', displayName: 'Night Owl' });
  await ada.put('/api/agent/settings', { creatorId: creator.id, mode: 'auto', ...atAnyTime });
  const sale = saleOf(creator.id);

  const pass = async (rounds: number) => {
    for (let round = 0; round < rounds; round++) {
      await passQuietRound(service, ada, sale);
      service.clock.advance(60_000);
    }
  };
  const uploads = () => service.cloud.callsTo('PUT /desktop-state').length;
  // These rounds bring the sale and the settings up for the first time. Only after that can a
  // steady count mean that nothing new was told.
  await pass(3);
  await vi.waitFor(() => expect(uploads()).toBeGreaterThan(0), patient);
  const before = uploads();
  await pass(10);
  expect(uploads()).toBe(before);

  await ada.post('/api/scripts', { title: 'New', body: 'Hi', category: 'All' });
  await service.shell.post('/api/cloud/sync', { agencyId: ada.agencyId });
  expect(uploads()).toBe(before + 1);
  const { state } = service.cloud.workspace('northern-lights');
  expect(state).toMatchObject({ scripts: [{ title: 'New' }], events: [{ amount_cents: 1500 }] });
  // The followers were read in every round without causing an upload. The copy must still hold the
  // latest local number, since it goes along with the script.
  expect(state.creators[0].followers_count).toBe(
    service.db.value('SELECT followers_count FROM creator_metrics'),
  );
});

test('a change reaches an idle machine, and neither of them uploads anything for that', async () => {
  service = await startCloudService({ ...cloudOnly, ...agent });
  const { cloud } = service;
  cloud.account({ email: 'ada@example.com' });
  cloud.account({ email: 'bo@example.com' });
  const ada = await service.signIn('ada@example.com');
  const { body: creator } = await ada.post('/api/creators', { handle: 'nightowl', displayName: 'Night Owl' });
  await ada.put('/api/agent/settings', { creatorId: creator.id, mode: 'auto', ...atAnyTime });
  await ada.post('/api/employees/invite', { email: 'eve@example.com', creatorIds: [creator.id] });
  const sale = saleOf(creator.id);
  await passQuietRound(service, ada, sale);

  const env = { ...cloud.env, ...cloudOnly, ...agent };
  // The same cloud environment makes this a second computer on one workspace. `afterEach` knows
  // only `service`, so this one is stopped by its own hook.
  const other = await startTestService({ env, http: fetch });
  onTestFinished(() => other.stop());
  const login = await other.stranger.post('/api/auth/login', {
    email: 'bo@example.com',
    password: 'correct horse battery',
  });
  const token = sessionCookie(login.headers);
  // Has the shape that `signIn` gives for Ada, so that the rounds below can treat both machines
  // alike.
  const bo = {
    ...caller(other.baseUrl, { cookie: `crm_session=${token}` }),
    token,
    agencyId: login.body.agency.id,
  };
  const pass = async (rounds: number) => {
    for (let round = 0; round < rounds; round++) {
      for (const [machine, window] of [
        [service, ada],
        [other, bo],
      ] as const) {
        await passQuietRound(machine, window, sale);
        // What operators read of the agent, each on their own machine.
        machine.db.run('INSERT INTO ondi_runtime_events (agency_id, creator_id) VALUES (?, ?)', [
          window.agencyId,
          creator.id,
        ]);
        // The read is what makes a machine ask the cloud for newer rows; the quiet round alone
        // isn't relied on for that.
        await window.get('/api/scripts');
        // Moves this machine's clock only. Eight rounds are 8 × 61 = 488 s on each of them.
        await machine.clock.pass(61_000);
      }
    }
  };
  const uploads = () => cloud.callsTo('PUT /desktop-state').length;
  await pass(4);
  const before = uploads();
  await ada.post('/api/scripts', { title: 'New', body: 'Hi', category: 'All' });
  await pass(8);
  expect((await bo.get('/api/scripts')).body).toMatchObject([{ title: 'New' }]);
  // The one upload is Ada's script. If bo's machine took the rows that it pulled for changes of
  // its own, it would send them back, Ada's would pull again, and the count would grow with the
  // rounds.
  expect(uploads()).toBe(before + 1);
});

import { afterEach, expect, test, vi } from 'vitest';
import { megabits } from '../../../testing/cloud/line.ts';
import { type CloudStandIn, startCloudStandIn } from '../../../testing/cloud/stand-in.ts';
import type { FakeClock } from '../../../testing/fake-clock.ts';
import { systemClock } from '../../base/clock.ts';
import { cloudOnly, sessionCookie } from '../../testing/cloud-service.ts';
import { type Caller, type TestService, caller, startTestService } from '../../testing/test-service.ts';

let cloud: CloudStandIn;
const services: TestService[] = [];
afterEach(async () => {
  // `splice(0)` empties the list as it hands it over, so no service is stopped twice. The cloud
  // goes last, as the services still talk to it until they have stopped.
  await Promise.all(services.splice(0).map((service) => service.stop()));
  await cloud.stop();
});

const second = 1000;
/** An upload of the workspace takes half a second. */
const up = megabits(20);
/**
 * 1,250,000 bytes are 10 megabits, which take 0.5 s at 20 megabits a second.
 */
const workspaceBytes = 1_250_000;
/** How many the cloud takes before it ends. */
const saves = 12;

async function startMachine(email: string): Promise<{ service: TestService; window: Caller }> {
  const line = await cloud.line({ up, down: 4 * up });
  // The cast is for the type alone: time is real here and can't be advanced, hence the real timers
  // below.
  const clock = { ...systemClock } as unknown as FakeClock;
  const service = await startTestService({ env: { ...line.env, ...cloudOnly }, clock, http: fetch });
  services.push(service);
  const answer = await service.stranger.post('/api/auth/login', { email, password: 'correct horse battery' });
  return {
    service,
    window: caller(service.baseUrl, { cookie: `crm_session=${sessionCookie(answer.headers)}` }),
  };
}

test('of three busy machines on slow lines each gets its turn', async () => {
  cloud = await startCloudStandIn();
  const emails = ['ada@example.com', 'bo@example.com', 'eve@example.com'];
  for (const email of emails) cloud.account({ email, agency: 'North' });
  const first = await startMachine(emails[0]!);
  await first.window.post('/api/scripts', { title: 'Big', body: 'x'.repeat(500), category: 'All' });
  // Goes past the route and straight into the database, to make each upload of the workspace big.
  first.service.db.run('UPDATE scripts SET body = ?', ['x'.repeat(workspaceBytes)]);
  await vi.waitFor(() => expect(cloud.workspace('north').state).toBeDefined(), 20 * second);
  // The other two sign in once the cloud has a state, so they join that workspace.
  const machines = [first, ...(await Promise.all(emails.slice(1).map(startMachine)))];

  // Counted in saves that the cloud has taken, which are the same on a slow computer.
  const { revision: begun } = cloud.workspace('north');
  // Both maps lead from a title to a revision of the cloud.
  const written = new Map<string, number>();
  const arrived = new Map<string, number>();
  // Keeps the first revision at which a title was seen. Later looks find it in the map and leave
  // it.
  const look = setInterval(() => {
    const { revision, state } = cloud.workspace('north');
    for (const { title } of state.scripts) if (!arrived.has(title)) arrived.set(title, revision);
  }, 50);
  await Promise.all(
    machines.map(async ({ window }, machine) => {
      // The limit counts the saves of all three together, so a machine that is shut out stops as
      // well.
      for (let step = 0; cloud.workspace('north').revision < begun + saves; step++) {
        const title = `${machine} ${step}`;
        // Noted before the post, so that the wait includes any save that gets in during the
        // request.
        written.set(title, cloud.workspace('north').revision);
        await window.post('/api/scripts', { title, body: title, category: 'All' });
        // Shorter than an upload, so there is new work while the last is still on its way.
        await new Promise((resolve) => setTimeout(resolve, 300));
      }
    }),
  );
  // The last scripts may still be under way. One without an arrival would make its wait NaN below.
  await vi.waitFor(() => expect([...written.keys()].filter((title) => !arrived.has(title))).toEqual([]), {
    timeout: 60 * second,
  });
  clearInterval(look);
  // A script written at revision 5 and first seen at 9 has waited 4 saves.
  const waits = [...written].map(([title, at]) => arrived.get(title)! - at);
  // Nobody is shut out: in the time of two rounds everybody has had a turn.
  expect(Math.max(...waits)).toBeLessThanOrEqual(7);
}, 120_000);

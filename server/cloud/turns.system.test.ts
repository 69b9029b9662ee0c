import { afterEach, expect, test, vi } from 'vitest';
import { megabits } from '../../testing/cloud/line.ts';
import { type CloudStandIn, startCloudStandIn } from '../../testing/cloud/stand-in.ts';
import { systemClock } from '../base/clock.ts';
import { cloudOnly, sessionCookie } from '../testing/cloud-service.ts';
import type { FakeClock } from '../testing/fake-clock.ts';
import { type Caller, type TestService, caller, startTestService } from '../testing/test-service.ts';

let cloud: CloudStandIn;
const services: TestService[] = [];
afterEach(async () => {
  // Emptying the list with splice keeps a later test from stopping the same services again.
  await Promise.all(services.splice(0).map((service) => service.stop()));
  await cloud.stop();
});

const second = 1000;
/** An upload of the workspace takes two seconds. */
const up = megabits(20);
const workspaceBytes = 5_000_000;

async function startMachine(email: string): Promise<{ service: TestService; window: Caller }> {
  const line = await cloud.line({ up, down: 4 * up });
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
  // Goes straight into the table, past the route. 5,000,000 bytes are 40 megabits, hence two
  // seconds at 20 a second.
  first.service.db.run('UPDATE scripts SET body = ?', ['x'.repeat(workspaceBytes)]);
  await vi.waitFor(() => expect(cloud.workspace('north').state).toBeDefined(), 20 * second);
  const machines = [first, ...(await Promise.all(emails.slice(1).map(startMachine)))];

  const written = new Map<string, number>();
  const arrived = new Map<string, number>();
  const end = performance.now() + 25 * second;
  const look = setInterval(() => {
    for (const { title } of cloud.workspace('north').state.scripts) {
      if (!arrived.has(title)) arrived.set(title, performance.now());
    }
  }, 50);
  await Promise.all(
    machines.map(async ({ window }, machine) => {
      for (let step = 0; performance.now() < end; step++) {
        // The machine's index keeps the titles apart: "2 0" is the third machine's first script.
        const title = `${machine} ${step}`;
        await window.post('/api/scripts', { title, body: title, category: 'All' });
        written.set(title, performance.now());
        await new Promise((resolve) => setTimeout(resolve, 700));
      }
    }),
  );
  // The timer has to run until this is through, since nothing else fills the map of arrivals.
  await vi.waitFor(() => expect([...written.keys()].filter((title) => !arrived.has(title))).toEqual([]), {
    timeout: 30 * second,
  });
  clearInterval(look);
  const waits = [...written].map(([title, at]) => arrived.get(title)! - at);
  // Nobody is shut out. On an idle computer it takes half of that, eight uploads.
  expect(Math.max(...waits)).toBeLessThan(32 * second);
}, 120_000);

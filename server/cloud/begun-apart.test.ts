import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type CloudStandIn, startCloudStandIn } from '../../testing/cloud/stand-in.ts';
import { patient } from '../../testing/patient.ts';
import { sessionCookie } from '../testing/cloud-service.ts';
import { type Caller, type TestService, caller, startTestService } from '../testing/test-service.ts';

// Two owners of one agency, each with the workspace in a file of their own, who have begun apart.

vi.setConfig({ testTimeout: patient.timeout, hookTimeout: patient.timeout });

interface Machine {
  service: TestService;
  window: Caller;
}
let folder: string;
let cloud: CloudStandIn;
let machines: Machine[];

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'dovra-apart-'));
  cloud = await startCloudStandIn();
  machines = [];
});
afterEach(async () => {
  for (const { service } of machines) await service.stop();
  await cloud.stop();
  rmSync(folder, { recursive: true });
});

async function sitDown(email: string): Promise<Machine> {
  cloud.account({ email });
  const env = { ...cloud.env, CRM_DATABASE_PATH: join(folder, `${email}.sqlite`) };
  const service = await startTestService({ env, http: fetch });
  const answer = await service.stranger.post('/api/auth/login', { email, password: 'correct horse battery' });
  expect(answer.status).toBe(200);
  const machine = {
    service,
    window: caller(service.baseUrl, { cookie: `crm_session=${sessionCookie(answer.headers)}` }),
  };
  machines.push(machine);
  return machine;
}
/** Until all of them have the same. */
const share = () =>
  vi.waitFor(async () => {
    for (const { service, window } of machines) {
      await window.get('/api/creators');
      await service.clock.pass(31_000);
    }
    const revisions = machines.map(({ service }) => service.db.value('SELECT revision FROM cloud_revisions'));
    // A failed expectation runs the whole callback again, with another 31 seconds on each clock.
    // Revisions 4 and 4 with 4 in the cloud make one value and pass; 3, 4 and 4 make two and bring
    // another attempt.
    expect(new Set([...revisions, cloud.workspace('northern-lights').revision]).size).toBe(1);
    for (const { service } of machines)
      expect(service.db.get('SELECT 1 FROM own_changes WHERE NOT is_incidental')).toBeUndefined();
  }, patient);
const addCreator = async ({ window }: Machine, handle: string): Promise<number> =>
  (await window.post('/api/creators', { handle, displayName: handle })).body.id;
const creators = async ({ window }: Machine) =>
  (await window.get('/api/creators')).body.map((row: any) => row.handle).sort();

test.each(['before', 'after'])(
  'creators whom two owners have added %s their first save are two, each with their own invitation',
  async (moment) => {
    const ada = await sitDown('ada@example.com');
    const bo = await sitDown('bo@example.com');
    if (moment === 'after') await share();
    const [one, two] = [await addCreator(ada, 'one'), await addCreator(bo, 'two')];
    await ada.window.post('/api/employees/invite', { email: 'eve@example.com', creatorIds: [one] });
    await bo.window.post('/api/employees/invite', { email: 'max@example.com', creatorIds: [two] });
    await share();
    // Each clock runs on at least once more after all have agreed, so the checks below see a state
    // that lasts.
    await share();
    for (const machine of machines) {
      expect(await creators(machine)).toEqual(['one', 'two']);
      const { db } = machine.service;
      // The left join keeps ids that match no creator: a list of 1 and 99, with 99 unknown, gives
      // an extra row with a null handle and fails the test, where an inner join would hide it.
      const invited = db.all<{ email: string; handle: string }>(
        `SELECT i.email, c.handle FROM employee_invitations i, json_each(i.creator_ids) id
         LEFT JOIN creators c ON c.id = id.value WHERE i.status = 'pending' ORDER BY 1`,
      );
      expect(invited).toEqual([
        { email: 'eve@example.com', handle: 'one' },
        { email: 'max@example.com', handle: 'two' },
      ]);
    }
  },
);

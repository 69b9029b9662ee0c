import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { timeZoneHeader } from '../../../shared/accounts.ts';
import { type CloudStandIn, startCloudStandIn } from '../../../testing/cloud/stand-in.ts';
import { cloudOnly, sessionCookie } from '../../testing/cloud-service.ts';
import { type Caller, type TestService, caller, startTestService } from '../../testing/test-service.ts';

const minute = 60_000;
const [stockholm, newYork, manila] = ['Europe/Stockholm', 'America/New_York', 'Asia/Manila'];
const [ada, bo, eve] = ['ada@example.com', 'bo@example.com', 'eve@example.com'];

type Machine = TestService & { window: Caller };
let cloud: CloudStandIn;
let machines: Machine[];

vi.setConfig({ testTimeout: 60_000 });
beforeEach(async () => {
  cloud = await startCloudStandIn();
  cloud.account({ email: ada, agency: 'North' });
  cloud.account({ email: bo, agency: 'North' });
  cloud.account({ email: eve, agency: 'North', role: 'manager' });
  machines = [];
});
afterEach(async () => {
  for (const machine of machines) await machine.stop();
  await cloud.stop();
});

/** A computer set to a zone, with somebody at it. */
async function sitDown(email: string, zone: string, env: NodeJS.ProcessEnv = {}): Promise<Machine> {
  const service = await startTestService({
    env: { ...cloud.env, ...cloudOnly, TZ: zone, ...env },
    http: fetch,
  });
  const body = { email, password: 'correct horse battery' };
  const { headers } = await service.stranger.post('/api/auth/login', body);
  const window = caller(service.baseUrl, { cookie: `crm_session=${sessionCookie(headers)}` });
  machines.push({ ...service, window });
  // Hands back the very object that was put in the list, since leaving looks it up there by
  // identity.
  return machines.at(-1)!;
}
async function leave(machine: Machine) {
  // Taken off the list first, or the clean-up after the test would stop it a second time.
  machines.splice(machines.indexOf(machine), 1);
  await machine.stop();
}
const zoneAt = async ({ window }: Machine) => (await window.get('/api/auth/me')).headers.get(timeZoneHeader);
async function save({ shell, window }: Machine) {
  const agencyId = (await window.get('/api/auth/me')).body.agency.id;
  expect((await shell.post('/api/cloud/sync', { agencyId })).body.ok).toBe(true);
}
async function share() {
  // Two rounds are needed: A saves, B takes that and saves its own, and only the second round
  // brings B's part back to A.
  for (const machine of [...machines, ...machines]) {
    machine.clock.advance(6 * minute);
    await machine.window.get('/api/creators');
    await save(machine);
  }
}
const copy = () => cloud.workspace('north');

test('the first owner’s computer gives the workspace its zone, and every other one takes it', async () => {
  const chatter = await sitDown(eve, manila);
  // A manager's request settles nothing, so without a record the answer is Stockholm and not this
  // machine's own Manila.
  expect(await zoneAt(chatter)).toBe(stockholm);
  expect(copy().state?.workspaceCalendar ?? []).toEqual([]);
  const owner = await sitDown(ada, newYork);
  expect(await zoneAt(owner)).toBe(newYork);
  await save(owner);
  const another = await sitDown(bo, stockholm);
  await share();
  expect(await Promise.all([owner, chatter, another].map(zoneAt))).toEqual([newYork, newYork, newYork]);
});

test('two owners who begin at once end with one zone', async () => {
  const both = [await sitDown(ada, stockholm), await sitDown(bo, newYork)];
  // Both zones were settled with the same rank, zero, and on a tie the copy from the cloud holds.
  // Which one gets there first is left open: the test asks only that both agree.
  expect(await Promise.all(both.map(zoneAt))).toEqual([stockholm, newYork]);
  await share();
  const [first, second] = await Promise.all(both.map(zoneAt));
  expect(first).toBe(second);
  expect(copy().state.workspaceCalendar).toMatchObject([{ time_zone: first }]);
});

test('copies that older builds save neither lose the zone nor change it', async () => {
  const owner = await sitDown(ada, stockholm);
  // The zone is also noted with each creator, so without one nothing could restore it once the
  // calendar is gone from the copy.
  await owner.window.post('/api/creators', { handle: 'one', displayName: 'One' });
  await save(owner);
  const saveAsBefore = () => {
    delete copy().state.workspaceCalendar;
    copy().revision += 1;
  };
  await share();
  saveAsBefore();
  await share();
  expect(copy().state.workspaceCalendar).toMatchObject([{ time_zone: stockholm }]);
  // Nobody with this build is there to remember it.
  await leave(owner);
  saveAsBefore();
  const another = await sitDown(bo, newYork);
  expect(await zoneAt(another)).toBe(stockholm);
});

test('a setting on an owner’s machine names another zone, for all of them', async () => {
  const owner = await sitDown(ada, newYork);
  await save(owner);
  const setting = { DOVRA_TIME_ZONE: manila };
  expect(await zoneAt(await sitDown(eve, stockholm, setting))).toBe(newYork);
  // The setting ranks by the clock's milliseconds, above the zero of the first owner's zone, so it
  // wins when the copies meet.
  const another = await sitDown(bo, stockholm, setting);
  expect(await zoneAt(another)).toBe(manila);
  await save(another);
  await share();
  expect(await zoneAt(owner)).toBe(manila);
});

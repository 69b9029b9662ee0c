/*
 * Runs one service for each person against a shared cloud, and checks what each service tells its
 * shell about agencies, creators and people. The services have their own clocks, so what one
 * person does reaches the other only after a save to the cloud and a later download. The helpers
 * `save`, `bring` and `told` drive that exchange in the second test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type CloudStandIn, startCloudStandIn } from '../../../testing/cloud/stand-in.ts';
import { fakeClock } from '../../../testing/fake-clock.ts';
import { cloudOnly, sessionCookie } from '../../testing/cloud-service.ts';
import { type TestService, caller, startTestService } from '../../testing/test-service.ts';

const password = 'correct horse battery';
let cloud: CloudStandIn;
let services: TestService[];

beforeEach(async () => {
  cloud = await startCloudStandIn();
  cloud.account({ email: 'ada@example.com', agency: 'North' });
  cloud.account({ email: 'eve@example.com', agency: 'North', role: 'manager' });
  services = [];
});
// The services stop before the cloud that they talk to. The first test has already stopped the
// cloud by then, so `stop` is called on it twice.
afterEach(async () => {
  for (const service of services) await service.stop();
  await cloud.stop();
});

async function sitDown(name: string) {
  const clock = fakeClock();
  const service = await startTestService({ clock, env: { ...cloud.env, ...cloudOnly }, http: fetch });
  services.push(service);
  // Asked as the shell, not through the window, whose session gets 401 on this path.
  const tells = async () => (await service.shell.get('/api/internal/session-access')).body;
  const beforeSignIn = await tells();
  const login = await service.stranger.post('/api/auth/login', { email: `${name}@example.com`, password });
  const window = caller(service.baseUrl, { cookie: `crm_session=${sessionCookie(login.headers)}` });
  return { clock, service, window, tells, beforeSignIn };
}

test('who may work with whom is told only of a workspace that the cloud has just confirmed', async () => {
  const ada = await sitDown('ada');
  expect(ada.beforeSignIn).toEqual({ agencies: [], deleted: [] });
  const ids: number[] = [];
  // The creators are added one after the other, so that `ids` has the order in which the answer is
  // expected to list them.
  for (const handle of ['one', 'two']) ids.push((await ada.window.post('/api/creators', { handle })).body.id);
  await ada.window.post('/api/employees/invite', { email: 'eve@example.com', creatorIds: [ids[1]] });
  const agencyId = (await ada.window.get('/api/auth/me')).body.agency.id;
  // Eve's service starts empty and can only download what has been saved, so this has to come
  // before she signs in.
  await ada.service.shell.post('/api/cloud/sync', { agencyId });

  const eve = await sitDown('eve');
  const [agency] = (await eve.tells()).agencies;
  expect(agency.creatorIds).toEqual(ids);
  // The array must match in length too: on Eve's service she alone is signed in, and of the two
  // creators she gets only the second.
  expect(agency.people.filter(({ isSignedIn }: any) => isSignedIn)).toMatchObject([
    { role: 'member', isInTeam: true, creatorIds: [ids[1]] },
  ]);
  // Both services must tell the same namespace for the agency, though each has a database of its
  // own.
  const here = (await ada.tells()).agencies[0];
  expect(here).toMatchObject({ namespace: agency.namespace });
  expect(here.people.find(({ isSignedIn }: any) => isSignedIn)).toMatchObject({
    role: 'owner',
    creatorIds: ids,
  });

  // The answer is for the shell: a signed-in window is refused.
  expect((await eve.window.get('/api/internal/session-access')).status).toBe(401);
  await cloud.stop();
  // Stopping the cloud changes nothing at once. Only when the last confirmation is too old does
  // the agency drop out of the answer.
  eve.clock.advance(6 * 60_000);
  expect(await eve.tells()).toEqual({ agencies: [], deleted: [] });
});

test('who has lost every creator is still in the team, and who was removed is not, though signed in', async () => {
  const ada = await sitDown('ada');
  const { id } = (await ada.window.post('/api/creators', { handle: 'one' })).body;
  await ada.window.post('/api/employees/invite', { email: 'eve@example.com', creatorIds: [id] });
  const save = async ({ service, window }: typeof ada) =>
    service.shell.post('/api/cloud/sync', { agencyId: (await window.get('/api/auth/me')).body.agency.id });
  // After six minutes the receiver's copy is too old to answer from, so the read waits for a fresh
  // download of what was just saved.
  const bring = async (from: typeof ada, to: typeof ada) => {
    await save(from);
    to.clock.advance(6 * 60_000);
    await to.window.get('/api/creators');
  };
  await save(ada);
  const eve = await sitDown('eve');
  // Ada's service takes in what Eve's has saved before Ada goes on to change Eve's access.
  await bring(eve, ada);
  const told = async () => {
    await bring(ada, eve);
    return (await eve.tells()).agencies[0].people.find(({ isSignedIn }: any) => isSignedIn);
  };

  await ada.window.post(`/api/creators/${id}/assignments`, { employeeIds: [] });
  expect(await told()).toMatchObject({ creatorIds: [], isInTeam: true });
  const team: { id: number; email: string }[] = (await ada.window.get('/api/employees')).body;
  // Removal leaves Eve's session in place. `told` looks for a signed-in person, so it would find
  // nobody if the session had gone too.
  await ada.window.delete(`/api/employees/${team.find(({ email }) => email === 'eve@example.com')!.id}`);
  expect(await told()).toMatchObject({ creatorIds: [], isInTeam: false });
});

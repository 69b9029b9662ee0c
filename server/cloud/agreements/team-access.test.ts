/*
 * Signs several people in on test services of their own, joined by one test cloud, and checks over
 * HTTP which creators they see and who is in the team. A change made through a machine's `window`
 * is brought to the others by `save` and `share`. `machines` holds what is running: `sitDown` adds
 * a machine, `restart` replaces one, and the clean-up stops the rest, so a test has to go on with
 * the machine that `restart` returns.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type CloudStandIn, startCloudStandIn } from '../../../testing/cloud/stand-in.ts';
import { type FakeClock, fakeClock } from '../../../testing/fake-clock.ts';
import { patient } from '../../../testing/patient.ts';
import { cloudOnly, sessionCookie } from '../../testing/cloud-service.ts';
import { type Caller, type TestService, caller, startTestService } from '../../testing/test-service.ts';

const password = 'correct horse battery';
const [owner, eve, max] = ['ada@example.com', 'eve@example.com', 'max@example.com'];
const minute = 60_000;

/** A machine of its own, with one person at it. */
interface Machine {
  email: string;
  clock: FakeClock;
  service: TestService;
  window: Caller;
}

let cloud: CloudStandIn;
let machines: Machine[];
let creatorIds: number[];

// Several services start and stop in each of these.
vi.setConfig({ testTimeout: 60_000 });

// Accounts come first, since signing in needs them. `save` isn't called here, so a test calls it
// before it lets somebody else sit down.
beforeEach(async () => {
  cloud = await startCloudStandIn();
  cloud.account({ email: owner, agency: 'North' });
  for (const email of [eve, max]) cloud.account({ email, name: email, agency: 'North', role: 'manager' });
  machines = [];
  const ada = await sitDown(owner);
  creatorIds = [];
  for (const handle of ['one', 'two', 'three']) creatorIds.push(await addCreator(ada, handle));
});
afterEach(async () => {
  for (const { service } of machines) await service.stop();
  await cloud.stop();
});

async function sitDown(email: string, now?: string): Promise<Machine> {
  const clock = fakeClock(now);
  const service = await startTestService({ clock, env: { ...cloud.env, ...cloudOnly }, http: fetch });
  const machine: Machine = { email, clock, service, window: service.stranger };
  // Listed before the sign-in, so the service is stopped even if that fails.
  machines.push(machine);
  await signIn(machine);
  return machine;
}
async function signIn(machine: Machine) {
  const { service, email } = machine;
  const answer = await service.stranger.post('/api/auth/login', { email, password });
  expect(answer.status).toBe(200);
  machine.window = caller(service.baseUrl, { cookie: `crm_session=${sessionCookie(answer.headers)}` });
}
/** Nothing stays on a machine but the sign-in. */
async function restart(machine: Machine): Promise<Machine> {
  await machine.service.stop();
  // A stopped service left in the list would be asked again by `share` and stopped again at the
  // end. The new machine goes to the end of the list and starts at the old one's time.
  machines.splice(machines.indexOf(machine), 1);
  return sitDown(machine.email, machine.clock.now());
}
async function addCreator({ window }: Machine, handle: string, more: object = {}): Promise<number> {
  const { status, body } = await window.post('/api/creators', { handle, displayName: handle, ...more });
  expect(status).toBe(200);
  return body.id;
}
/**
 * 'Typed' isn't meant to last: the first test expects the account's own name in Eve's row once she
 * is a member.
 */
const invite = ({ window }: Machine, email: string, ids: number[]) =>
  window.post('/api/employees/invite', { email, displayName: 'Typed', creatorIds: ids });
const save = async ({ service, window }: Machine) => {
  const agencyId = (await window.get('/api/auth/me')).body.agency.id;
  const { body } = await service.shell.post('/api/cloud/sync', { agencyId });
  expect(body.ok).toBe(true);
};
/** Everybody's changes reach everybody. */
async function share() {
  // One round isn't enough: with Ada before Eve in the list, Ada reads before Eve has saved, and
  // gets Eve's changes only in the second. Each clock moves on by 12 minutes in all.
  for (let round = 0; round < 2; round++) {
    for (const machine of machines) {
      machine.clock.advance(6 * minute);
      await machine.window.get('/api/creators');
      await save(machine);
    }
  }
}
const handles = async ({ window }: Machine): Promise<string[]> =>
  (await window.get('/api/creators')).body.map((row: any) => row.display_name).sort();
const team = async ({ window }: Machine) =>
  (await window.get('/api/employees')).body.map((row: any) => `${row.kind} ${row.email}`);
/**
 * Gives undefined for somebody who isn't in the team, by which `changeTeams` knows when to invite.
 */
const row = async ({ window }: Machine, email: string) =>
  (await window.get('/api/employees')).body.find((item: any) => item.email === email);

test('an invited manager works with exactly the granted creators, on any machine, after restarts', async () => {
  let [ada] = machines as [Machine];
  expect(await invite(ada, eve, creatorIds.slice(0, 2))).toMatchObject({ status: 201 });
  await save(ada);
  let atEves = await sitDown(eve);
  expect(await handles(atEves)).toEqual(['one', 'two']);
  const read = (id: number) => atEves.window.get(`/api/fans?creatorId=${id}`);
  expect((await read(creatorIds[1]!)).status).toBe(200);
  expect((await read(creatorIds[2]!)).status).toBe(403);
  // Somebody without an invitation sees none.
  expect(await handles(await sitDown(max))).toEqual([]);

  await share();
  expect(await team(ada)).toEqual([`member ${owner}`, `member ${eve}`]);
  expect(await row(ada, eve)).toMatchObject({ display_name: eve, assigned_creator_count: 2 });

  ada = await restart(ada);
  atEves = await restart(atEves);
  expect(await team(ada)).toEqual([`member ${owner}`, `member ${eve}`]);
  expect(await handles(atEves)).toEqual(['one', 'two']);

  // Ticked for her when a creator is added, while she has changes of her own.
  await atEves.window.post('/api/scripts', { title: 'Hers', body: 'Hi', creatorId: creatorIds[0] });
  await save(atEves);
  await addCreator(ada, 'four', { employeeIds: [(await row(ada, eve)).id] });
  await share();
  expect(await handles(atEves)).toEqual(['four', 'one', 'two']);

  // Removed, she loses them with the next pull, and a new sign-in brings none back.
  expect((await ada.window.delete(`/api/employees/${(await row(ada, eve)).id}`)).status).toBe(200);
  await share();
  expect(await handles(atEves)).toEqual([]);
  atEves = await restart(atEves);
  await share();
  expect(await handles(atEves)).toEqual([]);
  // Max signed in above but was never invited, so he isn't listed. The result of this restart
  // isn't kept in `ada`, which is why she is looked up in `machines` below.
  expect(await team(await restart(ada))).toEqual([`member ${owner}`]);

  // Until she is invited again.
  ada = machines.find(({ email }) => email === owner)!;
  expect(await invite(ada, eve, [creatorIds[2]!])).toMatchObject({ status: 201 });
  await share();
  expect(await handles(atEves)).toEqual(['three']);
  expect(JSON.stringify(cloud.workspace('north').state.creatorAccess)).not.toMatch(/token|hash/);
});

test('an invitation that nobody has taken up can be cancelled from any machine, and expires', async () => {
  const [ada] = machines as [Machine];
  await invite(ada, eve, creatorIds);
  await invite(ada, max, creatorIds);
  await save(ada);
  const elsewhere = await sitDown(owner);
  expect(await team(elsewhere)).toContain(`invitation ${eve}`);
  const { id } = await row(elsewhere, eve);
  expect((await elsewhere.window.delete(`/api/employees/invitations/${id}`)).status).toBe(200);
  await share();
  expect(await team(ada)).toEqual([`member ${owner}`, `invitation ${max}`]);
  expect(await handles(await sitDown(eve))).toEqual([]);

  // Eight days, or 691,200,000 ms, after Ada's time. Only Max's new machine starts that far ahead;
  // the clocks of the others stay where they are.
  const later = new Date(ada.clock.millis() + 8 * 24 * 60 * minute).toISOString();
  expect(await handles(await sitDown(max, later))).toEqual([]);
});

test('two owners’ machines change the team at once', async () => {
  const [ada] = machines as [Machine];
  await invite(ada, eve, creatorIds.slice(0, 2));
  await invite(ada, max, creatorIds.slice(0, 2));
  await save(ada);
  const [atEves, atMaxs, other] = [await sitDown(eve), await sitDown(max), await sitDown(owner)];
  await share();
  const [one, two] = creatorIds;
  // The post carries everybody who is to have the creator, so leaving someone out takes it from
  // them. The ids come from the machine that is asked.
  const assign = async (machine: Machine, id: number, emails: string[]) => {
    const employeeIds = await Promise.all(emails.map(async (email) => (await row(machine, email)).id));
    return machine.window.post(`/api/creators/${id}/assignments`, { employeeIds });
  };
  // Whoever is taken from a creator here and removed altogether there is gone.
  await assign(ada, one!, [eve]);
  // `other` hasn't been told to pull yet and gives Eve the second creator after this. The removal
  // wins, so she ends with nothing. Max loses 'one' here and 'two' there, and has only 'four'
  // left.
  await ada.window.delete(`/api/employees/${(await row(ada, eve)).id}`);
  await assign(other, two!, [eve]);
  await addCreator(other, 'four', { employeeIds: [(await row(other, max)).id] });
  await share();
  expect(await handles(atEves)).toEqual([]);
  expect(await handles(atMaxs)).toEqual(['four']);
  // Without any creator left he is still in the team, after a restart too.
  await assign(
    ada,
    (await ada.window.get('/api/creators')).body.find((c: any) => c.handle.includes('four')).id,
    [],
  );
  await save(ada);
  expect(await team(await restart(ada))).toEqual([`member ${owner}`, `member ${max}`]);
});

test('a copy that an older version saved takes nothing away, and brings nothing back', async () => {
  const [ada] = machines as [Machine];
  await invite(ada, eve, [creatorIds[0]!]);
  await invite(ada, max, [creatorIds[1]!]);
  await save(ada);
  const atEves = await sitDown(eve);
  const atMaxs = await sitDown(max);
  await share();
  await ada.window.delete(`/api/employees/${(await row(ada, max)).id}`);
  await save(ada);
  const copy = cloud.workspace('north');
  const { creatorAccess, ...older } = copy.state;
  // Two entries remain although Max has been removed, so a removal stays on record and isn't just
  // a gap in the list.
  expect(creatorAccess.filter(({ status }: any) => status !== 'time-zone')).toHaveLength(2);
  // Changes the cloud's own copy in place: the list is gone, and the higher revision makes this
  // the newest save.
  Object.assign(copy, { state: older, revision: copy.revision + 1 });

  // The machine that hadn't heard of the removal is the first to pull.
  atMaxs.clock.advance(6 * minute);
  await handles(atMaxs);
  await save(atMaxs);
  await share();
  expect(await handles(atMaxs)).toEqual([]);
  expect(await handles(atEves)).toEqual(['one']);
  expect(await handles(await restart(atEves))).toEqual(['one']);
});

test('agencies stay apart, and the link leads to the sign-in', async () => {
  cloud.account({ email: 'zoe@example.com', agency: 'South' });
  const [ada] = machines as [Machine];
  await invite(ada, 'zoe@example.com', creatorIds);
  await invite(ada, eve, creatorIds);
  await save(ada);
  const atZoes = await sitDown('zoe@example.com');
  expect(await handles(atZoes)).toEqual([]);
  // The same token goes with every call, so the answers 400, 409 and 200 depend on who asks and
  // for which address.
  const accept = (window: Caller, email: string) =>
    window.post('/api/invitations/accept', { token: 'f'.repeat(64), email, password });
  expect((await accept(atZoes.window, 'zoe@example.com')).status).toBe(400);
  expect(await accept(atZoes.service.stranger, eve)).toMatchObject({
    status: 409,
    body: { code: 'existing_account_login_required' },
  });

  // Two agencies in turn on one machine.
  const zoe = atZoes.window;
  // The service goes on running, and Zoe's caller is kept in `zoe` with her cookie. Only `window`
  // changes to Eve's, so both can be asked in turn.
  atZoes.email = eve;
  await signIn(atZoes);
  expect(await handles(atZoes)).toHaveLength(3);
  expect(await accept(atZoes.window, eve)).toMatchObject({
    status: 200,
    body: { agency: { slug: 'north' } },
  });
  expect((await zoe.get('/api/creators')).body).toEqual([]);
  expect(await handles(atZoes)).toHaveLength(3);
  // Tried again until it holds, as an upload may still be under way. If South has saved nothing
  // yet, that counts as an empty list.
  await vi.waitFor(() => expect(cloud.workspace('south').state?.creatorAccess ?? []).toEqual([]), patient);
});

test('with the workspace in a file, a link from another machine leads to the sign-in too', async () => {
  const [ada] = machines as [Machine];
  await invite(ada, eve, creatorIds.slice(0, 1));
  await save(ada);
  // Built by hand because `sitDown` adds `cloudOnly`, which this test does without. It goes into
  // `machines` so that the clean-up finds it.
  const service = await startTestService({ env: cloud.env, http: fetch });
  const atEves: Machine = { email: eve, clock: service.clock, service, window: service.stranger };
  machines.push(atEves);
  const accept = () =>
    atEves.window.post('/api/invitations/accept', { token: 'f'.repeat(64), email: eve, password });
  expect(await accept()).toMatchObject({
    status: 409,
    body: { code: 'existing_account_login_required' },
  });
  await signIn(atEves);
  expect(await accept()).toMatchObject({ status: 200, body: { agency: { role: 'manager' } } });
  expect(await handles(atEves)).toEqual(['one']);
});

test('who was an owner for a while works with the same creators as before', async () => {
  const [ada] = machines as [Machine];
  // Eve's account is there already; this gets hold of its `agency`, so that her role can be
  // changed in the cloud later.
  const { agency } = cloud.account({ email: eve, agency: 'North', role: 'manager' });
  await invite(ada, eve, creatorIds.slice(0, 1));
  await save(ada);
  const atEves = await sitDown(eve);
  await share();
  agency.role = 'owner';
  const promoted = await restart(atEves);
  expect(await handles(promoted)).toHaveLength(3);
  agency.role = 'manager';
  // No restart this time: the lost role has to take effect on the running service. The grant of
  // 'one' was made before the promotion and must have outlasted it.
  await share();
  expect(await handles(promoted)).toEqual(['one']);
});

/** Two owners look after one person each, while everybody works and saves. */
async function changeTeams(random: (below: number) => number): Promise<Record<string, string[]>[]> {
  await save(machines[0]!);
  // The places matter: desks 0 and 1 are the owner's, looking after Eve and Max in that order, and
  // 2 and 3 are Eve's and Max's own. As only one desk changes a person's creators, `granted` has
  // one right answer whatever the order of saves.
  const desks = [machines[0]!, await sitDown(owner), await sitDown(eve), await sitDown(max)];
  const granted: Record<string, string[]> = { [eve]: [], [max]: [] };

  async function lookAfter(email: string, desk: Machine) {
    const there = await row(desk, email);
    const creators: any[] = (await desk.window.get('/api/creators')).body;
    const creator = creators[random(creators.length)];
    const without = granted[email]!.filter((name) => name !== creator.display_name);
    if (!there) {
      // The drawn creator is always in, the others with even odds, so nobody is invited without a
      // creator.
      const chosen = creators.filter((one) => one === creator || random(2));
      const ids = chosen.map(({ id }) => id);
      expect(await invite(desk, email, ids)).toMatchObject({ status: 201 });
      granted[email] = chosen.map((one) => one.display_name);
    } else if (!random(4)) {
      const path = there.kind === 'invitation' ? 'invitations/' : '';
      await desk.window.delete(`/api/employees/${path}${there.id}`);
      granted[email] = [];
    } else if (there.kind === 'member') {
      const path = `/api/creators/${creator.id}/assignments`;
      // The post replaces the whole list, so the other person's place must be sent along, or this
      // desk would undo what the other one granted.
      const others = (await desk.window.get(path)).body.filter(({ id }: any) => id !== there.id);
      const isIn = random(2);
      const employeeIds = [...others, ...(isIn ? [there] : [])].map(({ id }) => id);
      await desk.window.post(path, { employeeIds });
      granted[email] = isIn ? [...without, creator.display_name] : without;
    }
  }

  for (let step = 0; step < 40; step++) {
    const index = random(desks.length);
    const desk = desks[index]!;
    const dice = random(100);
    // Out of 100 throws 10 restart, 25 save, 10 pull, and the other 55 work. At an owner's desk 15
    // of those add a creator and 40 change the team.
    if (dice < 10) desks[index] = await restart(desk);
    else if (dice < 35) await save(desk);
    else if (dice < 45) {
      desk.clock.advance(6 * minute);
      await handles(desk);
    } else if (index > 1) await desk.window.post('/api/scripts', { title: 'Mine', body: 'Hi' });
    else if (dice < 60) await addCreator(desk, `new${step}`);
    else await lookAfter([eve, max][index]!, desk);
  }
  await share();
  return [{ [eve]: await handles(desks[2]!), [max]: await handles(desks[3]!) }, granted];
}

test.each([8, 117, 138])(
  'what an owner grants holds, whatever else happens in whatever order (%i)',
  async (seed) => {
    let state = seed * 7919;
    // The same seed gives the same draws, so a failing run can be repeated. Seed 8 starts at
    // 63,352; the first draw turns that into 910,580,745, which modulo 4 picks desk 1. The
    // products stay far below 2^53, so the arithmetic is exact.
    const random = (below: number) => (state = (state * 48_271) % 2_147_483_647) % below;
    const [seen, granted] = await changeTeams(random);
    for (const names of Object.values(granted!)) names.sort();
    expect(seen).toEqual(granted);
  },
);

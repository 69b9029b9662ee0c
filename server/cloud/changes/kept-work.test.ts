/*
 * Checks that changes answered by a service but not yet taken by the cloud survive a kill, a
 * log-out or a failed upload, and are made again at the next sign-in. Each test starts services
 * against one cloud played by the test, cuts them off or lets uploads fail, goes on working, and
 * then signs in again, often at a new service over the same folder. What counts in the end is the
 * cloud's workspace, and for some tests the text left in the folder. The clock is fake, so tests
 * advance it to let a service save by itself, or ask for a save outright.
 */
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type CloudStandIn, startCloudStandIn } from '../../../testing/cloud/stand-in.ts';
import { fakeClock } from '../../../testing/fake-clock.ts';
import { patient } from '../../../testing/patient.ts';
import { temporaryFolder } from '../../../testing/temporary-folder.ts';
import { cloudOnly, sessionCookie } from '../../testing/cloud-service.ts';
import { type Caller, type TestService, caller, startTestService } from '../../testing/test-service.ts';

let cloud: CloudStandIn;
let folder: string;
const started: TestService[] = [];

beforeEach(async () => {
  cloud = await startCloudStandIn();
  cloud.account({ email: 'ada@example.com', agency: 'North' });
  cloud.account({ email: 'bo@example.com', agency: 'South' });
  // Only the path is set here. Nothing creates the folder, so a test can put something else in its
  // place first.
  folder = join(temporaryFolder(), 'unsaved-work');
});
afterEach(async () => {
  // `splice(0)` empties the list while handing it over, so the next test starts without these
  // services. Killed ones are in it too, as a kill stops nothing but their calls.
  for (const service of started.splice(0)) await service.stop();
  await cloud.stop();
});

const until = (check: () => unknown) => vi.waitFor(check, patient);
/**
 * Sorted, so that tests needn't care about the order of rows. While a workspace has no state this
 * gives undefined, which fails a comparison and lets `until` try again.
 */
const titles = (slug: string) =>
  cloud
    .workspace(slug)
    .state?.scripts.map(({ title }: any) => title)
    .sort();
const script = (title: string) => ({ title, body: `${title}!`, category: 'All' });
/**
 * The text of all files together, so '' means that nothing is left to make again, whether the
 * files are empty or gone. It throws while there is no folder.
 */
const kept = () =>
  readdirSync(folder)
    .map((name) => readFileSync(join(folder, name), 'utf8'))
    .join('');

/** The service on this machine. Whoever doesn't stop it has killed it: it never reaches the cloud again. */
async function start(env: Record<string, string> = { ...cloudOnly, DOVRA_UNSAVED_WORK_PATH: folder }) {
  const machine = { isDead: false };
  // An `env` that is passed takes the place of the whole default. Tests that name only a database
  // file therefore don't set the folder for unsaved work.
  const service = await startTestService({
    clock: fakeClock(),
    env: { ...cloud.env, ...env },
    // Only calls going out fail after a kill, with the kind of error that fetch throws when the
    // network is down. The service still answers the test, which is how work comes about that is
    // answered here and unknown to the cloud.
    http: async (...call) => {
      if (machine.isDead) throw new TypeError('dead');
      return fetch(...call);
    },
  });
  started.push(service);
  return {
    ...service,
    kill: () => void (machine.isDead = true),
    async signIn(email: string): Promise<Caller & { agencyId: number; save(): Promise<unknown> }> {
      const login = { email, password: 'correct horse battery' };
      const answer = await service.stranger.post('/api/auth/login', login);
      expect(answer.status).toBe(200);
      const cookie = `crm_session=${sessionCookie(answer.headers)}`;
      const agencyId = answer.body.agency.id;
      // The save is asked for by the shell, not with the user's cookie, so it names the agency.
      // That id belongs to this service; another one may number the same agency differently.
      const save = () => service.shell.post('/api/cloud/sync', { agencyId });
      return { ...caller(service.baseUrl, { cookie }), agencyId, save };
    },
  };
}

/** Somebody at another machine. */
const elsewhere = async (email: string) => (await start(cloudOnly)).signIn(email);
const north = () => cloud.workspace('north').state;
/** Wherever the workspace lies, and with the cloud's answer. */
async function saved({ clock, db }: Awaited<ReturnType<typeof start>>): Promise<void> {
  clock.advance(2000);
  // Waits for the revision in the service's own database. The cloud's state would show the save a
  // moment earlier, before the service knows that it has arrived, and a kill in between would make
  // it a different test.
  await until(() => expect(db.value('SELECT revision FROM cloud_revisions')).toBeGreaterThan(0));
}
const fan = { platformFanId: '700001', handle: 'sam' };

test('what was answered before the machine went down is there at the next sign-in, on top of others’ work', async () => {
  const first = await start();
  const ada = await first.signIn('ada@example.com');
  const { body: creator } = await ada.post('/api/creators', { handle: 'nightowl', displayName: 'Night Owl' });
  const { body: old } = await ada.post('/api/scripts', script('Old'));
  await ada.post('/api/scripts', script('Gone'));
  await first.shell.post('/api/cloud/sync', { agencyId: ada.agencyId });
  // Everything so far has arrived and left the folder. What is found there later was therefore
  // written after the kill.
  await until(() => expect(kept()).toBe(''));

  first.kill();
  const { body: known } = await ada.post('/api/fans/identify', { creatorId: creator.id, ...fan });
  await ada.post(`/api/fans/${known.id}/notes`, { body: 'Likes the sea' });
  await ada.patch(`/api/scripts/${old.id}`, { title: 'Renamed' });
  // Two changes of one row: only the later title may come back.
  await ada.patch(`/api/scripts/${old.id}`, { title: 'Renamed twice' });
  const gone = (await ada.get('/api/scripts')).body.find(({ title }: any) => title === 'Gone');
  await ada.delete(`/api/scripts/${gone.id}`);
  // Added and deleted again without the cloud ever hearing of it, so it must leave no trace.
  // 'Gone', in contrast, is known to the cloud and has to be deleted there.
  const { body: brief } = await ada.post('/api/scripts', script('Brief'));
  await ada.delete(`/api/scripts/${brief.id}`);
  await ada.post('/api/employees/invite', {
    email: 'eve@example.com',
    displayName: 'Eve',
    creatorIds: [creator.id],
  });
  const sale = { creatorId: creator.id, type: 'purchase', amountCents: 1500, sourceHash: 'live:1', fan };
  expect((await first.shell.post('/api/internal/purchase', sale)).status).toBe(200);
  expect(kept()).toContain('Renamed twice');
  // No right for group or others: 0o600 & 0o077 is 0, while 0o644 would leave 0o044.
  expect(statSync(join(folder, readdirSync(folder)[0]!)).mode & 0o077).toBe(0);

  // Plays a colleague's save: a changed copy of the state under the next revision. The price is a
  // column that Ada hasn't touched in a row that she has.
  const { revision, state } = structuredClone(cloud.workspace('north'));
  state.scripts.find(({ title }: any) => title === 'Old').price_cents = 900;
  Object.assign(cloud.workspace('north'), { revision: revision + 1, state });

  const second = await start();
  const again = await second.signIn('ada@example.com');
  // The title comes from the kept work and the price from the cloud, so a row is joined column by
  // column and not replaced. 'Gone' and 'Brief' are both missing, as they should be.
  expect((await again.get('/api/scripts')).body).toMatchObject([
    { title: 'Renamed twice', price_cents: 900 },
  ]);
  second.clock.advance(2000);
  await until(() => expect(titles('north')).toEqual(['Renamed twice']));
  // The sale was booked once: the fan's total is 1500, neither 0 nor 3000. It follows from the
  // booking and isn't carried over as a column.
  expect(cloud.workspace('north').state).toMatchObject({
    fans: [{ handle: 'sam', total_spend_cents: 1500 }],
    notes: [{ body: 'Likes the sea' }],
    events: [{ amount_cents: 1500 }],
    creatorAccess: expect.arrayContaining([
      expect.objectContaining({ email: 'eve@example.com', status: 'invited' }),
    ]),
  });
  await until(() => expect(kept()).toBe(''));
});

test('unsaved work keeps nobody out, and waits for its own agency', async () => {
  const service = await start();
  const ada = await service.signIn('ada@example.com');
  // Every upload fails from here on, so Ada logs out with work that exists only on this machine.
  cloud.always('PUT /desktop-state', { status: 503 });
  await ada.post('/api/scripts', script('Of the north'));
  expect((await ada.post('/api/auth/logout')).status).toBe(200);

  const bo = await service.signIn('bo@example.com');
  // Ada's script lies in the same folder, but must not show up in Bo's agency.
  expect((await bo.get('/api/scripts')).body).toEqual([]);
  await bo.post('/api/scripts', script('Of the south'));
  await bo.post('/api/auth/logout');
  cloud.always('PUT /desktop-state');
  // Both come back to the service that never stopped. Each finds only the own title, and each
  // workspace gets only that one.
  for (const [email, slug, title] of [
    ['ada@example.com', 'north', 'Of the north'],
    ['bo@example.com', 'south', 'Of the south'],
  ] as const) {
    const back = await service.signIn(email);
    expect((await back.get('/api/scripts')).body).toMatchObject([{ title }]);
    service.clock.advance(2000);
    await until(() => expect(titles(slug)).toEqual([title]));
  }
});

test('who logs out waits for the last save, or leaves at once and finds the work at the next log-in', async () => {
  const service = await start();
  const ada = await service.signIn('ada@example.com');
  let takeIt = () => {};
  // Holds back the answer to the next upload until `takeIt` is called, and makes it a failure
  // then. So the script can reach the cloud only by a later upload.
  cloud.next('PUT /desktop-state', {
    until: new Promise<void>((resolve) => (takeIt = resolve)),
    status: 503,
  });
  await ada.post('/api/scripts', script('On its way'));
  let isOut = false;
  // Not awaited, as this log-out is meant to hang on the upload. `isOut` tells whether it has come
  // back.
  const leaving = ada.post('/api/auth/logout').finally(() => (isOut = true));
  // Looks at `isOut` only once the upload is on its way; before that, false would prove nothing.
  await until(() => expect(cloud.callsTo('PUT /desktop-state')).toHaveLength(1));
  expect(isOut).toBe(false);
  // Leaving at once also releases the log-out that was waiting. Both have answered before `takeIt`
  // lets the cloud answer, so neither can have waited for it.
  expect((await ada.post('/api/auth/logout', { leaveNow: true })).status).toBe(200);
  expect((await leaving).status).toBe(200);
  takeIt();
  const back = await service.signIn('ada@example.com');
  expect((await back.get('/api/scripts')).body).toMatchObject([{ title: 'On its way' }]);
  service.clock.advance(2000);
  await until(() => expect(titles('north')).toEqual(['On its way']));
});

test('work that can’t be kept is told, keeps nobody out, and is kept whole as soon as that is possible', async () => {
  // A file where the folder should be makes creating the folder fail, and with it each attempt to
  // keep something.
  writeFileSync(folder, 'in the way');
  const service = await start();
  const isAtRisk = async () => (await service.stranger.get('/api/health')).body.workAtRisk === true;
  const ada = await service.signIn('ada@example.com');
  cloud.always('PUT /desktop-state', { status: 503 });
  // The change is answered as usual although neither the cloud nor the disk has it. Only the
  // health answer tells of the risk.
  expect((await ada.post('/api/scripts', script('First'))).status).toBe(200);
  expect(await isAtRisk()).toBe(true);
  rmSync(folder);
  await ada.post('/api/scripts', script('Second'));
  expect(await isAtRisk()).toBe(false);
  // 'First' was made while nothing could be kept, so the write that 'Second' causes has to bring
  // it along. The exclamation marks match the bodies that `script` makes.
  for (const title of ['First!', 'Second!']) expect(kept()).toContain(title);
});

test.each(['killed', 'running'])(
  'work that has arrived without an answer isn’t made again over what others have changed since (%s)',
  async (fate) => {
    const first = await start();
    const ada = await first.signIn('ada@example.com');
    const { body: old } = await ada.post('/api/scripts', script('Old'));
    const { agencyId } = ada;
    await first.shell.post('/api/cloud/sync', { agencyId });
    await ada.patch(`/api/scripts/${old.id}`, { title: 'Renamed' });
    await ada.post('/api/scripts', script('Added'));
    // The cloud takes the upload, but its answer gets lost. The service can't tell this from an
    // upload that never arrived, so it goes on keeping 'Renamed' and 'Added'.
    cloud.next('PUT /desktop-state', { drop: 'after' });
    await first.shell.post('/api/cloud/sync', { agencyId });
    if (fate === 'killed') first.kill();
    await ada.post('/api/scripts', script('Later'));
    expect(kept()).toContain('Renamed');

    const { revision, state } = structuredClone(cloud.workspace('north'));
    expect(titles('north')).toEqual(['Added', 'Renamed']);
    // A colleague deletes 'Added' and renames the other script. Making the arrived work again
    // would bring back the first and overwrite the second.
    state.scripts = state.scripts.filter(({ title }: any) => title !== 'Added');
    state.scripts[0].title = 'Better';
    Object.assign(cloud.workspace('north'), { revision: revision + 1, state });
    const second = fate === 'killed' ? await start() : first;
    await second.signIn('ada@example.com');
    await second.shell.post('/api/cloud/sync', { agencyId });
    // Only 'Later', written after the upload had begun, is made again. 'Better' stands and 'Added'
    // stays deleted.
    expect(titles('north')).toEqual(['Better', 'Later']);
  },
);

// Gives four cases: each of the two ends, once with the default settings and once with the
// database in a file.
test.each(['a kill', 'a log-out'].flatMap((end) => [end, `${end} with the workspace in a file`]))(
  'after %s, kept work gives way where a colleague has changed the same, and the rest arrives',
  async (end) => {
    const env = end.endsWith('file')
      ? { CRM_DATABASE_PATH: join(temporaryFolder(), 'crm.sqlite') }
      : undefined;
    const first = await start(env);
    const ada = await first.signIn('ada@example.com');
    const { body: creator } = await ada.post('/api/creators', { handle: 'lark', displayName: 'Lark' });
    const { body: sam } = await ada.post('/api/fans/identify', { creatorId: creator.id, ...fan });
    const addScript = async (title: string) =>
      `/api/scripts/${(await ada.post('/api/scripts', script(title))).body.id}`;
    const addNote = async (body: string) =>
      `/api/fans/${sam.id}/notes/${(await ada.post(`/api/fans/${sam.id}/notes`, { body })).body.note.id}`;
    const [both, needed, gone] = [
      await addScript('Both'),
      await addScript('Needed'),
      await addScript('Gone'),
    ];
    const notes = [await addNote('1'), await addNote('2'), await addNote('3'), await addNote('4')] as const;
    await saved(first);

    cloud.always('PUT /desktop-state', { status: 503 });
    // Ada writes both title and body, and Cy later only the body. So the title is still as Ada
    // knew it, and the body isn't.
    await ada.patch(both, { title: 'Renamed', body: 'Ada’s' });
    for (const path of [needed, gone, notes[2], notes[3]]) await ada.delete(path);
    for (const path of notes.slice(0, 2)) await ada.patch(path, { body: 'Ada’s' });
    const logsOut = end.startsWith('a log-out');
    if (logsOut) await ada.post('/api/auth/logout');
    else first.kill();
    cloud.always('PUT /desktop-state');

    cloud.account({ email: 'cy@example.com', agency: 'North' });
    const cy = await elsewhere('cy@example.com');
    // Of each pair that Ada has changed or deleted alike, Cy touches one: 'Needed' but not 'Gone',
    // the first note but not the second, the third but not the fourth.
    for (const path of [both, needed, notes[0], notes[2]]) await cy.patch(path, { body: 'Cy’s' });
    await cy.save();

    const second = logsOut ? first : await start(env);
    await second.signIn('ada@example.com');
    second.clock.advance(2000);
    await until(() => expect(titles('north')).toContain('Renamed'));
    // 'Both' takes Ada's title and keeps Cy's body. 'Needed' stays because Cy has worked on it
    // since, while 'Gone' is deleted as Ada wanted.
    expect(north().scripts).toMatchObject([
      { title: 'Renamed', body: 'Cy’s' },
      { title: 'Needed', body: 'Cy’s' },
    ]);
    // A deleted note keeps its row, so the rows have to be filtered. Note 1 keeps Cy's text, note
    // 2 gets Ada's, note 3 outlives its deletion because its body was changed, and note 4 is gone.
    const live = north().notes.filter(({ deleted_at }: any) => !deleted_at);
    expect(live.map(({ body }: any) => body)).toEqual(['Cy’s', 'Ada’s', 'Cy’s']);
  },
);

test.each(['in memory', 'in a file'])(
  'an own save that has arrived without an answer doesn’t pass for a colleague’s work (%s)',
  async (place) => {
    const env =
      place === 'in a file' ? { CRM_DATABASE_PATH: join(temporaryFolder(), 'crm.sqlite') } : undefined;
    const first = await start(env);
    const ada = await first.signIn('ada@example.com');
    const add = async (title: string) =>
      `/api/scripts/${(await ada.post('/api/scripts', script(title))).body.id}`;
    const [old, gone] = [await add('Old'), await add('Gone')];
    await saved(first);

    for (const path of [old, gone]) await ada.patch(path, { title: 'Sent' });
    const added = await add('Sent');
    // This save arrives without the service learning of it, so at the next sign-in the cloud's
    // rows differ from what was last confirmed, though nobody else has written them.
    cloud.next('PUT /desktop-state', { drop: 'after' });
    first.clock.advance(2000);
    await until(() => expect(titles('north')).toEqual(['Sent', 'Sent', 'Sent']));
    first.kill();
    for (const path of [old, added]) await ada.patch(path, { title: 'Later' });
    await ada.delete(gone);

    const second = await start(env);
    await second.signIn('ada@example.com');
    second.clock.advance(2000);
    // For the first script the cloud has 'Sent', which is neither the confirmed 'Old' nor the
    // latest 'Later', but it is what this machine sent. So it doesn't count as somebody else's,
    // 'Later' holds, and the deletion of the third script goes through.
    await until(() => expect(titles('north')).toEqual(['Later', 'Later']));
  },
);

/**
 * Names creators instead of giving their ids, since these may differ after the work is made again.
 * Rows whose email has no @ are left out.
 */
const access = () =>
  north()
    .creatorAccess.filter(({ email }: any) => email.includes('@'))
    .map(({ creator_id, email, status }: any) => {
      const { display_name } = north().creators.find(({ id }: any) => id === creator_id);
      return `${display_name} ${email} ${status}`;
    })
    .sort();

test.each(['only here', 'by a colleague too'])(
  'a creator who was added %s comes back with her people, whatever ids they have by then',
  async (where) => {
    for (const email of ['max@example.com', 'eve@example.com'])
      cloud.account({ email, agency: 'North', role: 'manager' });
    const first = await start();
    const ada = await first.signIn('ada@example.com');
    const { body: one } = await ada.post('/api/creators', { handle: 'one', displayName: 'One' });
    for (const email of ['max@example.com', 'eve@example.com']) {
      await ada.post('/api/employees/invite', { email, creatorIds: [one.id] });
      // Signing in turns the invitation into an assignment. Ivy, invited below, never signs in and
      // so stays 'invited'.
      await first.signIn(email);
    }
    await ada.save();

    first.kill();
    const max = (await ada.get('/api/employees')).body.find(({ email }: any) => email === 'max@example.com');
    const two = { handle: 'two', displayName: 'Two' };
    const { body: added } = await ada.post('/api/creators', { ...two, employeeIds: [max.id] });
    await ada.post('/api/employees/invite', { email: 'ivy@example.com', creatorIds: [added.id] });
    if (where !== 'only here') {
      const colleague = await elsewhere('ada@example.com');
      // The same handle was added on two machines, each with an id of its own. One creator has to
      // come out of it, with the people whom Ada gave her.
      await colleague.post('/api/creators', two);
      await colleague.save();
    }

    // The first time, the line is gone again before anything is saved.
    const second = await start();
    await second.signIn('ada@example.com');
    second.kill();
    // The next service starts only when the folder holds a single file. The work must have
    // outlived a service that took it up and was killed before saving.
    await until(() => expect(readdirSync(folder)).toHaveLength(1));
    const again = await (await start()).signIn('ada@example.com');
    await again.save();
    // Eve is missing at 'Two' because nobody assigned her there; getting all of the team back
    // would be as wrong as getting nobody.
    expect(access()).toEqual([
      'One eve@example.com assigned',
      'One max@example.com assigned',
      'Two ivy@example.com invited',
      'Two max@example.com assigned',
    ]);
    expect((await again.get('/api/employees')).body).toContainEqual(
      expect.objectContaining({ kind: 'invitation', email: 'ivy@example.com' }),
    );
  },
);

test('a kept assignment doesn’t bring back a manager whom a colleague has removed since', async () => {
  cloud.account({ email: 'max@example.com', agency: 'North', role: 'manager' });
  // Looks Max up anew for each service, since an employee's id from one needn't fit the other.
  const maxAt = async (owner: Caller) =>
    (await owner.get('/api/employees')).body.find(({ email }: any) => email === 'max@example.com');
  const first = await start();
  const ada = await first.signIn('ada@example.com');
  const { body: one } = await ada.post('/api/creators', { handle: 'one', displayName: 'One' });
  await ada.post('/api/employees/invite', { email: 'max@example.com', creatorIds: [one.id] });
  await first.signIn('max@example.com');
  await ada.save();
  first.kill();
  await ada.post('/api/creators', {
    handle: 'two',
    displayName: 'Two',
    employeeIds: [(await maxAt(ada)).id],
  });

  const colleague = await elsewhere('ada@example.com');
  await colleague.delete(`/api/employees/${(await maxAt(colleague)).id}`);
  await colleague.save();
  await (await (await start()).signIn('ada@example.com')).save();
  // The new creator arrives, but without Max: his removal decides over the assignment that was
  // made without knowing of it.
  expect(north().creators).toHaveLength(2);
  expect(access()).toEqual(['One max@example.com removed']);
});

test.each(['nothing', 'a colleague’s save'])(
  'a change to the team is kept and goes up by itself, with %s in between',
  async (between) => {
    const first = await start();
    const ada = await first.signIn('ada@example.com');
    const { body: one } = await ada.post('/api/creators', { handle: 'one', displayName: 'One' });
    await ada.save();
    await ada.post('/api/employees/invite', { email: 'ivy@example.com', creatorIds: [one.id] });
    if (between !== 'nothing') {
      // A higher revision with the same state is enough to make the service's own one outdated.
      // The next upload is refused as a conflict and the one after it fails, so the invitation has
      // met a newer workspace and still hasn't arrived.
      cloud.workspace('north').revision += 1;
      cloud.next('PUT /desktop-state', { status: 409 });
      cloud.next('PUT /desktop-state', { status: 503 });
      await ada.save();
      await ada.post('/api/scripts', script('Later'));
    }
    first.kill();

    const second = await start();
    await second.signIn('ada@example.com');
    // Nobody asks for a save here; the kept invitation alone must be reason enough for one.
    second.clock.advance(2000);
    await until(() => expect(access()).toEqual(['One ivy@example.com invited']));
  },
);

test.each(['before', 'after'])(
  'sales, pictures and notes stay with their agency and author when another has signed in %s',
  async (when) => {
    const first = await start();
    // Bo signs in first at one of the two services, so Ada's agency gets a different id at each.
    // Kept work that held on to the old id would end up with the wrong agency.
    if (when === 'before') await first.signIn('bo@example.com');
    const ada = await first.signIn('ada@example.com');
    const { body: creator } = await ada.post('/api/creators', { handle: 'lark', displayName: 'Lark' });
    await ada.save();

    first.kill();
    const creatorId = creator.id;
    const sale = { creatorId, type: 'purchase', amountCents: 1500, sourceHash: 'live:1', fan };
    const { body: sold } = await first.shell.post('/api/internal/purchase', sale);
    const tips = [
      {
        id: 'fansly-earnings:900001',
        amountCents: 32_000,
        createdAt: new Date(first.clock.millis() - 100_000),
      },
    ];
    expect((await first.shell.post('/api/internal/fan-tips', { creatorId, fan, tips })).body.changes).toBe(1);
    await ada.post(`/api/fans/${sold.fan.id}/notes`, { body: 'Likes the sea' });
    const avatarUrl = 'data:image/png;base64,iVBORw0KGgo=';
    await ada.patch(`/api/creators/${creatorId}`, { avatarUrl });

    const second = await start();
    if (when === 'after') await second.signIn('bo@example.com');
    const again = await second.signIn('ada@example.com');
    // Makes sure of the premise: with equal ids the rest would pass without proving anything.
    expect(again.agencyId).not.toBe(ada.agencyId);
    await again.save();
    // Soft, so that one run tells about sales, picture and author, even when the first of them
    // fails.
    expect.soft(north().events).toMatchObject([{ amount_cents: 1500 }, { amount_cents: 32_000 }]);
    expect.soft((await again.get('/api/creators')).body).toMatchObject([{ avatar_url: avatarUrl }]);
    const { user } = (await again.get('/api/auth/me')).body;
    // The author must be Ada as the second service knows her, not whoever has her former number
    // there.
    expect(north().notes).toMatchObject([{ author_user_id: user.id }]);
  },
);

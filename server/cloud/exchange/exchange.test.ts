/*
 * Drives a started service and the cloud it talks to through sign-ins, script changes and clock
 * steps, then compares what the cloud's copy holds with what a window reads. Each test gets a
 * fresh pair in `service`, and the helpers read that variable when they are called. Tests move
 * `service.clock` themselves, while the waiting helpers poll in real time until the uploads and
 * pulls, counted by route, have happened. The local tables hold one agency's rows at a time, so
 * many tests turn on the order in which sessions take them over.
 */
import { io } from 'socket.io-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { patient } from '../../../testing/patient.ts';
import { type CloudService, startCloudService } from '../../testing/cloud-service.ts';

const minute = 60_000;
const save = 'PUT /desktop-state';
const pull = 'GET /desktop-state';
let service: CloudService;

// Ada and bo own different agencies, which the tests address by the slugs `northern-lights` and
// `southern-cross`. A test that needs two people in one agency adds eve.
beforeEach(async () => {
  service = await startCloudService();
  service.cloud.account({ email: 'ada@example.com', agency: 'Northern Lights' });
  service.cloud.account({ email: 'bo@example.com', agency: 'Southern Cross' });
});
afterEach(() => service.stop());

const calls = (route: string) => service.cloud.callsTo(route);
/**
 * The check is repeated until it no longer throws, so it has to be an assertion and may be async.
 * The clock isn't moved here, which matters where a test compares exact moments.
 */
const until = (check: () => unknown) => vi.waitFor(check, { ...patient, interval: 5 });
/** A save is queued once the answer has left, which may be a moment after it has arrived here. So time goes on. */
const untilSaved = (check: () => unknown) =>
  until(() => {
    // Every try moves the clock by 10 ms, so how far it has gone afterwards depends on the number
    // of tries. Don't use this where the exact time counts.
    service.clock.advance(10);
    check();
  });
/**
 * Passes at the first moment when the count is right. An upload that comes later shows only in the
 * next count.
 */
const saved = (count: number) => untilSaved(() => expect(calls(save)).toHaveLength(count));
/**
 * Reads the cloud's copy, not the local tables; a workspace without a state gives an empty list.
 * The order is that of the copy, so tests with several titles sort them.
 */
const titles = (slug: string): string[] =>
  (service.cloud.workspace(slug).state?.scripts ?? []).map(({ title }: { title: string }) => title);
/**
 * `saveElsewhere` finds its script by this body. A script that it must leave alone needs another
 * one.
 */
const script = (title: string) => ({ title, body: 'Hello there', category: 'All' });

/** Lets the queued save run and waits until the cloud has taken it. */
async function settle(slug: string, title: string) {
  // Returns when the cloud has the title. The service may not have handled the cloud's answer yet,
  // so its own revision can still be the old one.
  service.clock.advance(2000);
  await untilSaved(() => expect(titles(slug)).toContain(title));
}

test('three quick changes make one upload, with the pulled revision', async () => {
  service.cloud.workspace('northern-lights').revision = 41;
  const ada = await service.signIn('ada@example.com');
  for (const title of ['One', 'Two', 'Three']) {
    expect((await ada.post('/api/scripts', script(title))).status).toBe(200);
    service.clock.advance(100);
  }
  // The changes are made at 0, 100 and 200 ms and the clock now goes from 300 to 550. An upload
  // for each change would show in the count or leave titles out of the first.
  service.clock.advance(250);
  await saved(1);
  expect(calls(save)[0]!.body).toMatchObject({ revision: 41, state: { version: 1 } });
  expect(titles('northern-lights').sort()).toEqual(['One', 'Three', 'Two']);
  service.clock.advance(10_000);

  await ada.post('/api/scripts', script('Four'));
  service.clock.advance(250);
  await saved(2);
  // An upload names the revision that it builds on. The first named 41 and the cloud made it 42,
  // so the second has to name 42 or it would be refused as overtaken.
  expect(calls(save)[1]!.body.revision).toBe(42);
});

test('two agencies used in turn never touch each other’s copy', async () => {
  const ada = await service.signIn('ada@example.com');
  await ada.post('/api/scripts', script('Of the north'));
  // The change is still unsaved when the other workspace takes the tables over.
  const bo = await service.signIn('bo@example.com');
  await bo.post('/api/scripts', script('Of the south'));
  service.clock.advance(2000);
  // Bo's sign-in replaced Ada's rows in the tables and untied her agency. Her read therefore has
  // to load them from the cloud again, which works only if her script was saved before it was
  // replaced.
  expect((await ada.get('/api/scripts')).body.map((row: any) => row.title)).toEqual(['Of the north']);
  await ada.post('/api/scripts', script('More of the north'));
  expect((await bo.get('/api/scripts')).body.map((row: any) => row.title)).toEqual(['Of the south']);
  await settle('southern-cross', 'Of the south');
  // The north needs no wait: bo's last read took the tables over again, and a load saves the rows
  // that are about to go before it replaces them.
  expect(titles('northern-lights').sort()).toEqual(['More of the north', 'Of the north']);
  expect(titles('southern-cross')).toEqual(['Of the south']);
});

test('a cloud that is gone for longer than the grace stops reads, and nothing is lost when it comes back', async () => {
  const ada = await service.signIn('ada@example.com');
  service.cloud.goAway();
  await ada.post('/api/scripts', script('Written offline'));
  service.clock.advance(2000);
  await until(() => expect(service.warnings.join()).toContain('Cloud workspace save failed'));
  // Two seconds after the failure the local rows are still served. Six minutes later the grace is
  // over, and the same read gets a 503 instead of rows that may be out of date.
  expect((await ada.get('/api/scripts')).status).toBe(200);

  service.clock.advance(6 * minute);
  const refused = await ada.get('/api/scripts');
  expect(refused).toMatchObject({
    status: 503,
    body: { authenticated: false, code: 'cloud_workspace_unavailable' },
  });

  service.cloud.comeBack();
  expect((await ada.get('/api/scripts')).body).toMatchObject([{ title: 'Written offline' }]);
  // The script is readable at once because it never left the tables. Its upload may have to wait
  // for the next try, so minutes go by before the cloud is looked at.
  service.clock.advance(5 * minute);
  await until(() => expect(titles('northern-lights')).toEqual(['Written offline']));
});

test('a save whose answer got lost is recognised, and the changes since then go up as well', async () => {
  const ada = await service.signIn('ada@example.com');
  await ada.post('/api/scripts', script('First'));
  // The cloud takes this save and only its answer is lost, so the service counts as failed what is
  // in fact stored.
  service.cloud.next(save, { drop: 'after' });
  service.clock.advance(250);
  await until(() => expect(service.warnings.join()).toContain('Cloud workspace save failed'));
  await ada.post('/api/scripts', script('Second'));
  await settle('northern-lights', 'Second');
  expect(titles('northern-lights').sort()).toEqual(['First', 'Second']);
  // The copy began at 0. First made it 1 despite the lost answer and Second made it 2. Had First
  // not been taken, both would have gone up together as 1; had it been stored once more by itself,
  // the number would be 3.
  expect(service.cloud.workspace('northern-lights').revision).toBe(2);
});

test('what is written while another workspace or the same one is loaded is kept', async () => {
  const ada = await service.signIn('ada@example.com');
  // Holds back the cloud's answer to the pull of a sign-in, and lets Ada write in the gap between
  // request and answer. The executor of a promise runs at once, so `answerNow` is the real
  // resolver before the sign-in starts.
  const signInDuring = async (email: string, title: string) => {
    let answerNow = () => {};
    service.cloud.next(pull, { until: new Promise<void>((resolve) => (answerNow = resolve)) });
    const pullsBefore = calls(pull).length;
    const signedIn = service.signIn(email);
    // Without this wait the script could be written before the pull, where the save that precedes
    // every load would already pick it up and the gap would go untested.
    await until(() => expect(calls(pull)).toHaveLength(pullsBefore + 1));
    expect((await ada.post('/api/scripts', script(title))).status).toBe(200);
    answerNow();
    return signedIn;
  };
  await signInDuring('bo@example.com', 'One');
  // When the answer arrives, Ada's tie has an unsaved change. The load then replaces nothing and
  // starts another round, which saves first. So One is in the cloud by the time bo is signed in,
  // without moving the clock.
  expect(titles('northern-lights')).toEqual(['One']);
  // Brings Ada's rows back into the tables, so that the next sign-in loads the workspace that is
  // already here.
  await ada.get('/api/scripts');
  const again = await signInDuring('ada@example.com', 'Two');
  // One comes from the pull. Two isn't in it and is made again on top of the loaded rows.
  expect((await again.get('/api/scripts')).body).toHaveLength(2);
  await settle('northern-lights', 'Two');
  expect(titles('northern-lights').sort()).toEqual(['One', 'Two']);
});

test('changes that an ended session couldn’t save go up with the next one', async () => {
  service.cloud.account({ email: 'eve@example.com', agency: 'Northern Lights' });
  const ada = await service.signIn('ada@example.com');
  service.cloud.revoke(ada.token);
  await ada.post('/api/scripts', script('After the end'));
  service.clock.advance(250);
  await until(() => expect(service.warnings.join()).toContain('no longer active'));
  // Eve belongs to the same agency, so her load takes its tie over with her token and can save
  // what Ada's revoked one couldn't. That happens before her sign-in returns, hence no wait below.
  const eve = await service.signIn('eve@example.com');
  expect(titles('northern-lights')).toEqual(['After the end']);

  // Somebody else writes while the session that saves is being signed out.
  const leaving = await service.signIn('ada@example.com');
  let endNow = () => {};
  service.cloud.next('POST /logout', { until: new Promise<void>((resolve) => (endNow = resolve)) });
  const left = leaving.post('/api/auth/logout');
  // The sign-out has to be under way in the cloud before eve writes, or her script would simply
  // precede it.
  await until(() => expect(calls('POST /logout')).toHaveLength(1));
  await eve.post('/api/scripts', script('Meanwhile'));
  endNow();
  await left;
  // Ending Ada's session must not cost eve, who is still signed in to the same agency, the rows or
  // the script that she has just written.
  expect((await eve.get('/api/scripts')).body).toHaveLength(2);
  expect(titles('northern-lights').sort()).toEqual(['After the end', 'Meanwhile']);
});

test('what another device has saved comes in beneath the changes made here', async () => {
  const ada = await service.signIn('ada@example.com');
  await ada.post('/api/scripts', script('Mine'));
  await settle('northern-lights', 'Mine');
  // Stands for another device: a changed copy is put in together with a revision one higher. Only
  // the first script with the usual body is renamed.
  const saveElsewhere = (title: string) => {
    const { revision, state } = structuredClone(service.cloud.workspace('northern-lights'));
    state.scripts.find(({ body }: any) => body === 'Hello there').title = title;
    Object.assign(service.cloud.workspace('northern-lights'), { revision: revision + 1, state });
  };
  const titlesHere = async () =>
    (await ada.get('/api/scripts')).body.map(({ title }: { title: string }) => title).sort();
  const window = io(service.baseUrl, {
    extraHeaders: { cookie: `crm_session=${ada.token}` },
    transports: ['websocket'],
  });
  const heard: string[] = [];
  window.onAny((event: string) => heard.push(event));
  // Waits for what a new connection is told, then empties the list in place, since the listener
  // holds the same array. What is heard later comes from the pull.
  await until(() => expect(heard).toContain('dashboard:update'));
  heard.length = 0;

  saveElsewhere('Theirs');
  // After 45 s the rows are old enough for a read to ask the cloud again, though not so old that
  // it has to wait for the answer.
  service.clock.advance(45_000);
  let answerNow = () => {};
  service.cloud.next(pull, { until: new Promise<void>((resolve) => (answerNow = resolve)) });
  const pullsBefore = calls(pull).length;
  // Both reads are answered at once and share one pull.
  expect(await Promise.all([titlesHere(), titlesHere()])).toEqual([['Mine'], ['Mine']]);
  await until(() => expect(calls(pull)).toHaveLength(pullsBefore + 1));
  // Written while the pull is held, so the answer can't contain it. The body differs so that the
  // later `saveElsewhere('Newer')` renames the other script and not this one.
  await ada.post('/api/scripts', { ...script('Written meanwhile'), body: 'Hi' });
  answerNow();
  await until(async () => expect(await titlesHere()).toEqual(['Theirs', 'Written meanwhile']));
  // The whole list is compared: three events, once each and in this order. Being told twice of the
  // same pull would fail here.
  await until(() => expect(heard).toEqual(['creators:update', 'dashboard:update', 'fan:update']));
  window.close();

  // The cloud refuses a save that another device has overtaken; it goes up on top of the other's.
  saveElsewhere('Newer');
  await settle('northern-lights', 'Written meanwhile');
  expect(titles('northern-lights').sort()).toEqual(['Newer', 'Written meanwhile']);
  expect(await titlesHere()).toEqual(['Newer', 'Written meanwhile']);
  // One pull was shared by the two reads and one followed the refused save. More would mean that
  // the workspace is loaded without need.
  expect(calls(pull)).toHaveLength(pullsBefore + 2);
});

test('neither a page from the network in between nor half an answer passes for the cloud’s', async () => {
  const ada = await service.signIn('ada@example.com');
  await ada.post('/api/scripts', script('Kept'));
  await settle('northern-lights', 'Kept');
  service.cloud.next(pull, { body: '<html>Sign in to the hotel network</html>' });
  service.clock.advance(6 * minute);
  // The page counts as no answer, so the read fails as it does with a cloud that is gone. `next`
  // changes a single answer; the read after it reaches the real cloud and finds the rows
  // untouched.
  expect((await ada.get('/api/scripts')).status).toBe(503);
  expect((await ada.get('/api/scripts')).body).toMatchObject([{ title: 'Kept' }]);

  // Valid up to where it breaks off. Were the 7 believed, the workspace would count as loaded with
  // its rows missing, so the sign-in has to fail as a whole.
  service.cloud.next(pull, { body: '{"revision":7,"state":{"scri' });
  await expect(service.signIn('ada@example.com')).rejects.toThrow('could not be loaded');

  service.cloud.next(save, { body: '<html>Sign in to the hotel network</html>' });
  await ada.post('/api/scripts', script('Second'));
  service.clock.advance(250);
  await untilSaved(() => expect(service.warnings.join()).toContain('Something else answered'));
  // Gives the failed save time to be tried again; this time the cloud itself answers.
  service.clock.advance(3000);
  await settle('northern-lights', 'Second');
});

test('the service saves what is unsaved before it ends', async () => {
  const ada = await service.signIn('ada@example.com');
  await ada.post('/api/scripts', script('At the last moment'));
  // The clock hasn't moved since the change, so the queued save can't have become due. Only the
  // stop itself can have sent it.
  await service.service.stop();
  expect(titles('northern-lights')).toEqual(['At the last moment']);
  // The service has ended already, so only the cloud is left for `afterEach` to stop.
  service.stop = () => service.cloud.stop();
});

test('the shell can have the workspace saved now', async () => {
  const ada = await service.signIn('ada@example.com');
  // Writes a script first, so that each call has something to save. The answer to that isn't
  // looked at, which lets the last call work after the sign-out too.
  const sync = async (agencyId: unknown) => {
    await ada.post('/api/scripts', script('New'));
    return service.shell.post('/api/cloud/sync', { agencyId, immediate: true });
  };
  // The id is accepted as text here and as a number below.
  expect(await sync(String(ada.agencyId))).toMatchObject({
    status: 200,
    body: { ok: true, cloudOnly: true, revision: 1 },
  });
  // A conflict is passed on as 409, so the shell can tell it from a cloud that fails: the 502
  // below becomes a 503.
  service.cloud.next(save, { status: 409 });
  expect(await sync(ada.agencyId)).toMatchObject({
    status: 409,
    body: { error: 'Cloud workspace changed on another device. Reload before saving again.' },
  });
  service.cloud.next(save, { status: 502, body: '' });
  expect(await sync(ada.agencyId)).toMatchObject({
    status: 503,
    body: { error: 'Cloud workspace save failed (502)' },
  });
  // Something that is no id gets 400, while a well-formed id of an agency that isn't here gets
  // 403.
  expect(await sync('nobody')).toMatchObject({ status: 400, body: { code: 'INVALID_AGENCY_CONTEXT' } });
  expect(await sync(999)).toMatchObject({ status: 403, body: { code: 'AGENCY_NOT_FOUND' } });

  expect((await ada.get('/api/cloud-health')).body).toMatchObject({
    status: 'connected',
    code: 'cloud_state_verified',
    mode: 'cloud-only',
  });
  await ada.post('/api/auth/logout');
  // Nobody is tied to the agency after the sign-out, so the save is skipped. It isn't reported as
  // ok, and there is no revision to give.
  expect((await sync(ada.agencyId)).body).toEqual({ ok: false, cloudOnly: true, skipped: true });
});

test('a save that another device has overtaken isn’t led astray by an older pull under way', async () => {
  const ada = await service.signIn('ada@example.com');
  await ada.post('/api/scripts', script('One'));
  const saveNow = () => service.shell.post('/api/cloud/sync', { agencyId: ada.agencyId });
  await saveNow();
  service.clock.advance(62_000);
  const copy = service.cloud.workspace('northern-lights');
  let answerNow = () => {};
  const held = new Promise<void>((resolve) => (answerNow = resolve));
  // The held answer is cloned now, because `copy` itself is moved on below. It will arrive with a
  // revision that the cloud has left behind by then.
  service.cloud.next(pull, { until: held, body: structuredClone(copy) });
  const pulls = calls(pull).length;
  await ada.get('/api/scripts');
  await until(() => expect(calls(pull)).toHaveLength(pulls + 1));
  copy.revision += 1;
  await ada.post('/api/scripts', script('Two'));
  const saving = saveNow();
  // The first upload came from the earlier `saveNow`, the second is the one that gets refused.
  // Only now is the old answer let go, so it arrives just when the refused save needs a newer
  // copy. Building on it would mean naming the overtaken revision again.
  await until(() => expect(calls(save)).toHaveLength(2));
  answerNow();
  expect(await saving).toMatchObject({ status: 200, body: { ok: true } });
});

test('income booked again leaves the name that another device has given the creator', async () => {
  const ada = await service.signIn('ada@example.com');
  const { body: creator } = await ada.post('/api/creators', { handle: 'nightowl', displayName: 'Night Owl' });
  const saveNow = () => service.shell.post('/api/cloud/sync', { agencyId: ada.agencyId });
  await saveNow();
  const copy = service.cloud.workspace('northern-lights');
  // The other device's save: the revision goes up by one, and so the next upload from here is
  // refused and has to be made again on top of the new name.
  copy.revision += 1;
  copy.state.creators[0].display_name = 'Renamed';

  await service.shell.post('/api/revenue/snapshot', {
    agencyId: ada.agencyId,
    creatorReference: { id: creator.id },
    day: '2026-03-10',
    totals: { mediaCents: 500 },
    profileHandle: 'nightowl',
  });
  await saveNow();
  const { creators, dailyStats } = service.cloud.workspace('northern-lights').state;
  // Only what was changed here may be laid over the other device's copy: the day's 500 cents.
  // Sending the creator's row as it stands here would bring the old name back.
  expect([creators[0].display_name, dailyStats[0].media_cents]).toEqual(['Renamed', 500]);
});

test('an owner whom the cloud turns into a manager loses the channel with the agency’s figures', async () => {
  const { agency } = service.cloud.account({ email: 'ada@example.com', agency: 'Northern Lights' });
  const ada = await service.signIn('ada@example.com');
  service.cloud.account({ email: 'eve@example.com', agency: 'Northern Lights' });
  const eve = await service.signIn('eve@example.com');
  const [hers, stays] = [ada, eve].map(({ token }) =>
    io(service.baseUrl, {
      extraHeaders: { cookie: `crm_session=${token}` },
      transports: ['websocket'],
      reconnection: false,
    }),
  );
  await until(() => expect([hers!.connected, stays!.connected]).toEqual([true, true]));
  // The role changes only in the cloud. The service learns of it when a request comes after its
  // knowledge of the session has aged, here by a minute.
  agency.role = 'manager';
  service.clock.advance(minute);
  await ada.get('/api/auth/me');
  // Reconnection is switched off above, so a closed channel stays closed and can't come back
  // before it is looked at. Eve's shows that only the session whose role changed is cut off.
  await until(() => expect([hers!.connected, stays!.connected]).toEqual([false, true]));
  stays!.close();
});

test('unsaved work stays its agency’s when the cloud moves the session to another', async () => {
  const ada = await service.signIn('ada@example.com');
  const bo = await service.signIn('bo@example.com');
  await bo.post('/api/scripts', script('Of the south'));
  await settle('southern-cross', 'Of the south');
  await ada.post('/api/scripts', script('Of the north'));
  await settle('northern-lights', 'Of the north');
  await ada.post('/api/scripts', script('Unsaved'));
  // From here on Ada's token opens the southern workspace, while the tables still hold her unsaved
  // northern script. Saved with that token it would land in the wrong agency.
  service.cloud.move('ada@example.com', 'southern-cross');
  service.clock.advance(2000);
  await until(() => expect(service.warnings.join()).toContain('belongs to another agency now'));
  // She reads the other one's now.
  service.clock.advance(31_000);
  await until(async () =>
    expect((await ada.get('/api/scripts')).body).toMatchObject([{ title: 'Of the south' }]),
  );
  // The unsaved script is in neither copy: it must not reach the south, and this session can no
  // longer write to the north.
  expect([titles('northern-lights'), titles('southern-cross')]).toEqual([['Of the north'], ['Of the south']]);
});

test('no workspace is uploaded only to hear that the session has ended', async () => {
  const ada = await service.signIn('ada@example.com');
  await ada.post('/api/scripts', script('Saved'));
  await settle('northern-lights', 'Saved');
  service.cloud.revoke(ada.token);
  await ada.post('/api/scripts', script('Unsaved'));
  service.clock.advance(2000);
  await until(() => expect(service.warnings.join()).toContain('no longer active'));
  // The one upload is that of `settle`. The warning came without a second, so the end of the
  // session was noticed before the workspace was sent.
  expect(service.cloud.callsTo('PUT /desktop-state')).toHaveLength(1);
});

test('a clock that is set back keeps nobody from others’ changes', async () => {
  const ada = await service.signIn('ada@example.com');
  await ada.post('/api/scripts', script('Old'));
  await settle('northern-lights', 'Old');
  // The answer has to be here, or the other's title would meet one that was given here at the same time.
  await until(() => expect(service.db.value('SELECT revision FROM cloud_revisions')).toBe(1));
  // By the turned clock the last pull lies almost 300 s in the future, and after the first 31 s
  // still some 269. A plain comparison of times would take the rows for fresh all the while.
  service.clock.turn(-5 * minute);
  const { revision, state } = structuredClone(service.cloud.workspace('northern-lights'));
  state.scripts[0].title = 'New';
  Object.assign(service.cloud.workspace('northern-lights'), { revision: revision + 1, state });
  await until(async () => {
    service.clock.advance(31_000);
    expect((await ada.get('/api/scripts')).body).toMatchObject([{ title: 'New' }]);
  });
});

test('work that has waited for minutes is told, and goes up as soon as the cloud answers', async () => {
  const ada = await service.signIn('ada@example.com');
  await ada.post('/api/scripts', script('Saved'));
  await settle('northern-lights', 'Saved');
  service.cloud.always(save, { status: 503 });
  await ada.post('/api/scripts', script('Waiting'));
  // The clock hasn't moved since the script was written, so this is the very moment that
  // `waitingSince` has to give. It must stay that of the first unsaved change and not move on with
  // each failed try.
  const since = service.clock.now();
  for (let waited = 0; waited < 3; waited++) await service.clock.pass(minute);
  expect((await ada.get('/api/cloud-health')).body).toMatchObject({
    status: 'degraded',
    code: 'cloud_changes_waiting',
    waitingSince: since,
  });
  // Without an answer given, the cloud takes saves normally again.
  service.cloud.always(save);
  // Nobody waits for the next try, which may be minutes away: any read finds the cloud back.
  service.clock.advance(31_000);
  await until(async () =>
    expect((await ada.get('/api/cloud-health')).body).toMatchObject({ status: 'connected' }),
  );
  // No wait is needed: the health turns to connected only when no changes are waiting, so Waiting
  // has gone up by then.
  expect(titles('northern-lights').sort()).toEqual(['Saved', 'Waiting']);
});

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type CloudStandIn, startCloudStandIn } from '../../testing/cloud/stand-in.ts';
import { patient } from '../../testing/patient.ts';
import { openDatabase } from '../store/database.ts';
import { sessionCookie } from '../testing/cloud-service.ts';
import { type Caller, type TestService, caller, startTestService } from '../testing/test-service.ts';

// A cloud account whose workspace lives in a file here, and on other machines as well.

vi.setConfig({ testTimeout: patient.timeout, hookTimeout: patient.timeout });

const password = 'correct horse battery';
let folder: string;
let cloud: CloudStandIn;
let service: TestService;
let ada: Caller & { token: string };
let creatorId: number;

/**
 * The path stays the same within a test, so a stop and a start find the same data. `settings` come
 * last and can replace the cloud's own.
 */
const start = async (settings: NodeJS.ProcessEnv = {}) => {
  const env = { ...cloud.env, CRM_DATABASE_PATH: join(folder, 'crm.sqlite'), ...settings };
  service = await startTestService({ env, http: fetch });
};
/**
 * Carries on an existing session at the current service's address, without signing in.
 */
const as = (token: string) => ({ ...caller(service.baseUrl, { cookie: `crm_session=${token}` }), token });
async function signIn(email = 'ada@example.com') {
  const answer = await service.stranger.post('/api/auth/login', { email, password });
  expect(answer.status).toBe(200);
  return as(sessionCookie(answer.headers));
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'dovra-file-workspace-'));
  cloud = await startCloudStandIn();
  cloud.account({ email: 'ada@example.com' });
  await start();
  ada = await signIn();
  creatorId = (await ada.post('/api/creators', { handle: 'nightowl', displayName: 'Night Owl' })).body.id;
  await ada.post('/api/scripts', script('First'));
  // Without this wait a test could cut the cloud off before "First" is there.
  await saved();
});
// The folder goes last, as the running service has its database in it.
afterEach(async () => {
  await service.stop();
  await cloud.stop();
  rmSync(folder, { recursive: true });
});

const agencyId = () => service.db.value('SELECT agency_id FROM creators WHERE id = ?', [creatorId]);
const copy = () => cloud.workspace('northern-lights');
const script = (title: string) => ({ title, body: `${title} body`, category: 'All' });
/**
 * Sorted, because the order in which scripts arrive is of no concern here.
 */
const titles = () =>
  copy()
    .state.scripts.map(({ title }: any) => title)
    .sort();
/** Everything is in the cloud, and stays quiet. */
const saved = () =>
  vi.waitFor(() => {
    // The service's clock stands still by itself, so each try moves it on by a second for its
    // timers to fall due.
    service.clock.advance(1000);
    expect(service.db.value('SELECT revision FROM cloud_revisions')).toBe(copy().revision);
    expect(service.db.get('SELECT 1 FROM own_changes WHERE NOT is_incidental')).toBeUndefined();
    // The comparison gives 0 or 1 for each row, so a maximum of 0 means that no `own` is below its
    // `saved`. An empty table gives null and fails.
    expect(service.db.value('SELECT MAX(own < saved) FROM own_first_ids')).toBe(0);
  }, patient);
/** Another machine saves first. */
function saveElsewhere(change: (state: any) => void) {
  // The change is made to a clone and put in place together with the higher revision. A save from
  // here that still stands on the old revision is then refused and has to catch up first.
  const { revision, state } = structuredClone(copy());
  change(state);
  Object.assign(copy(), { revision: revision + 1, state });
}

test('work that an older build couldn’t save comes together with what others have saved', async () => {
  const identified = await ada.post('/api/fans/identify', { creatorId, platformFanId: '700', handle: 'sam' });
  await saved();
  // From here on the note, the tag, the edit, the sale and the income exist in the local file
  // alone.
  cloud.goAway();
  const fanId = identified.body.id;
  const { body: note } = await ada.post(`/api/fans/${fanId}/notes`, { body: 'Here' });
  await ada.post(`/api/fans/${fanId}/tags`, { name: 'Whale' });
  const [first] = (await ada.get('/api/scripts')).body;
  await ada.patch(`/api/scripts/${first.id}`, { body: 'Edited here' });
  // Offered to the same fan at the same price as the sale below, which must not be counted twice.
  const use = { creatorId, body: 'Look', priceCents: 2500, platformFanId: '700', handle: 'sam' };
  await ada.post(`/api/scripts/${first.id}/use`, use);
  const sale = {
    creatorId,
    type: 'purchase',
    amountCents: 2500,
    sourceHash: 'fansly-ppv:1:1',
    fanslyMediaId: 'medium',
    fan: { platformFanId: '700', handle: 'sam' },
    createdAt: service.clock.now(),
  };
  expect((await service.shell.post('/api/internal/purchase', sale)).status).toBe(200);
  const income = {
    creatorReference: { id: creatorId },
    rows: [{ day: '2026-02-01', totals: { tipCents: 7 } }],
  };
  await service.shell.post('/api/revenue/snapshot/batch', { ...income, agencyId: agencyId() });
  // The file is changed directly next, so the service has to let go of it first.
  await service.stop();

  // What that build's file is like.
  const db = openDatabase(join(folder, 'crm.sqlite'));
  // With these tables goes the record of what hasn't been sent, so the next start has to find out
  // by itself what the cloud lacks.
  for (const table of ['own_changes', 'own_bookings', 'own_first_ids', 'own_changes_left'])
    db.exec(`DROP TABLE ${table}`);
  db.exec('ALTER TABLE cloud_revisions DROP COLUMN is_followed');
  db.close();

  cloud.comeBack();
  // The revision goes up too, so the work from here can't simply replace what is there.
  saveElsewhere((state) => {
    // Both have given out the same ids.
    state.notes.push({ ...note, id: note.id, fan_id: fanId, body: 'There', created_at: '2026-01-01' });
    state.scripts.push({ ...state.scripts[0], id: first.id + 1, title: 'There', created_at: '2026-01-01' });
    // The same script whose body was edited here, so the two sides differ in different fields.
    state.scripts[0].title = 'Renamed there';
  });
  await start();
  ada = await signIn();
  await saved();

  const { state } = copy();
  // Both notes carry the same id, and neither may replace the other.
  expect(state.notes.map(({ body }: any) => body).sort()).toEqual(['Here', 'There']);
  // The script that both sides changed ends up as two, each with its own side's change: "Edited
  // here" keeps the old title and "Renamed there" the old body. The third was copied before the
  // renaming, so it has the old body as well.
  expect(state.scripts.map(({ title, body }: any) => `${title}: ${body}`).sort()).toEqual([
    'First: Edited here',
    'Renamed there: First body',
    'There: First body',
  ]);
  // `toMatchObject` wants arrays of equal length, so a second event or fan would fail here too.
  expect(state.events).toMatchObject([{ amount_cents: 2500, source_hash: 'fansly-ppv:1:1' }]);
  expect(state.fans).toMatchObject([{ platform_fan_id: '700', total_spend_cents: 2500 }]);
  // Each pair is sorted as text, so the day in February comes first. The other is the day of the
  // sale, and just its amount is checked: 2500, not 5000 for offer and purchase together.
  const days = state.dailyStats.map(({ day, total_cents }: any) => [day, total_cents]).sort();
  expect(days[0]).toEqual(['2026-02-01', 7]);
  expect(days[1][1]).toBe(2500);
  expect(state.fanTags).toHaveLength(1);
  expect(state.ppvOffers).toHaveLength(1);
  expect(service.warnings).toEqual([]);
});

test('after a restart the open session goes on bringing changes to the cloud, and others’ here', async () => {
  cloud.goAway();
  await ada.post('/api/scripts', script('Offline'));
  await service.stop();
  cloud.comeBack();
  // Renames "First" there while "Offline" exists here alone, so the save after the restart has to
  // bring both together.
  saveElsewhere((state) => (state.scripts[0].title = 'There'));
  await start();
  // The old token with the new address: the session has to outlast the restart, as nobody signs in
  // here.
  ada = as(ada.token);
  expect((await ada.get('/api/scripts')).body).toHaveLength(2);
  await saved();
  expect(titles()).toEqual(['Offline', 'There']);

  // Without any change here it is refreshed all the same.
  saveElsewhere((state) => (state.scripts[0].title = 'Newer'));
  // Nothing is waiting to be saved now, so the new title can come by a regular refresh alone.
  service.clock.advance(60_000);
  await vi.waitFor(
    async () =>
      expect((await ada.get('/api/scripts')).body.map(({ title }: any) => title)).toContain('Newer'),
    patient,
  );
});

test('income and sales that are read again and again while the cloud is away are booked once', async () => {
  cloud.goAway();
  // The default for `until` is worked out at the call, before the clock moves on, so it lies five
  // minutes back when the request goes out.
  const read = (totals: object, until = service.clock.now()) => {
    service.clock.advance(5 * 60_000);
    return service.shell.post('/api/revenue/snapshot/batch', {
      agencyId: agencyId(),
      creatorReference: { id: creatorId },
      rows: [{ day: '2026-03-02', totals }],
      told: { fromDay: '2026-03-01', until },
    });
  };
  const sale = {
    creatorId,
    type: 'purchase',
    amountCents: 300,
    sourceHash: 'fansly-ppv:1:1',
    fan: { platformFanId: '700' },
    createdAt: '2026-03-02T10:00:00.000Z',
  };
  // The same day is read with 100, 200 and 300 cents. These are growing totals, so the day must
  // end at 300 and not at 600. The sale comes three times with the same `sourceHash` and just
  // another title.
  for (const mediaCents of [100, 200, 300]) {
    expect((await read({ mediaCents })).status).toBe(200);
    await service.shell.post('/api/revenue/lifetime', {
      agencyId: agencyId(),
      creatorReference: { id: creatorId },
      lifetimeTotalCents: 300,
    });
    await service.shell.post('/api/internal/purchase', { ...sale, mediaTitle: `Read at ${mediaCents}` });
  }
  // Three rounds of three requests leave three rows: repeated readings take the place of earlier
  // ones instead of piling up.
  expect(service.db.value('SELECT COUNT(*) FROM own_bookings')).toBe(3);
  saveElsewhere((state) => (state.scripts[0].title = 'There'));
  cloud.comeBack();
  // The next try is due. A request that is under way mustn't be kept waiting for long by this clock.
  service.clock.advance(5 * 60_000);
  // The clock moves in small steps with a request after each, so that requests and timers can both
  // get on.
  await vi.waitFor(async () => {
    service.clock.advance(1000);
    await ada.get('/api/scripts');
    // One event and one day of 300 cents: the sale isn't added to the day's total that already
    // contains it.
    expect(copy().state).toMatchObject({
      scripts: [{ title: 'There' }],
      dailyStats: [{ total_cents: 300 }],
      events: [{ amount_cents: 300 }],
    });
  }, patient);
});

test('a workspace that was never in the cloud joins the one that is there', async () => {
  // Takes away what ties the file to the cloud's copy, while its creator and script stay.
  service.db.exec('DELETE FROM cloud_revisions; DELETE FROM own_first_ids');
  await service.stop();
  // The cloud keeps its creator but loses its scripts, so "First" can come from here alone.
  saveElsewhere((state) => (state.scripts = []));
  await start();
  await signIn();
  await saved();
  expect(titles()).toEqual(['First']);
  // The creator was on both sides and must not be there twice.
  expect(copy().state.creators).toHaveLength(1);
});

test('after a restart, a workspace that is in the cloud makes way for another account’s', async () => {
  // Older databases have it, and its tags and scripts come anew at each start.
  service.db.exec("INSERT INTO agencies (name, slug) VALUES ('Local', 'local-agency')");
  await service.stop();
  await start();
  cloud.account({ email: 'bo@example.com', agency: 'South' });
  // A workspace that already has content, with an agency id from elsewhere that need not fit the
  // ids here.
  Object.assign(cloud.workspace('south'), {
    revision: 3,
    state: { tags: [{ id: 1, agency_id: 9, name: 'VIP' }] },
  });
  const bo = await signIn('bo@example.com');
  // Right after the setup, with all work saved, health gives this code as well, so these tests
  // take it as a sign that nothing is in the way.
  expect((await bo.get('/api/cloud-health')).body).toMatchObject({ code: 'cloud_not_configured' });
  // Exactly one: the tag has come from the cloud and isn't doubled.
  expect(service.db.value("SELECT COUNT(*) FROM tags WHERE name = 'VIP'")).toBe(1);
  ada = await signIn();
  // Ada's workspace made way for Bo's, and signing in brings it back from the cloud.
  expect((await ada.get('/api/scripts')).body).toMatchObject([{ title: 'First' }]);
});

test('whoever works apart from the cloud is told what helps, and it does', async () => {
  // The default is read at each call, so it follows `ada` through the new sign-ins below.
  const health = async (window = ada) => (await window.get('/api/cloud-health')).body;
  expect(await health()).toMatchObject({ code: 'cloud_not_configured' });
  cloud.revoke(ada.token);
  // The session still works here. That the cloud refuses it shows when this script is to be saved,
  // hence the wait.
  await ada.post('/api/scripts', script('Signed out'));
  await vi.waitFor(async () => {
    service.clock.advance(1000);
    expect(await health()).toMatchObject({ code: 'cloud_sign_in_needed' });
  }, patient);
  ada = await signIn();
  expect(await health()).toMatchObject({ code: 'cloud_not_configured' });
  await saved();
  // The script written while the cloud refused the session isn't lost, but follows after the new
  // sign-in.
  expect(titles()).toEqual(['First', 'Signed out']);

  // Signed in without the cloud's word.
  cloud.goAway();
  await service.stop();
  await start();
  ada = await signIn();
  expect(await health()).toMatchObject({ code: 'cloud_not_configured' });
  // Before this edit there was nothing to bring, so health had nothing to ask for. With unsaved
  // work it does.
  await ada.patch(`/api/scripts/${(await ada.get('/api/scripts')).body[0].id}`, { body: 'Offline' });
  expect(await health()).toMatchObject({ code: 'cloud_sign_in_needed' });
  // Nobody can sign in to a cloud whose address isn't set any more.
  await service.stop();
  await start({ DOVRA_AUTH_API_URL: '' });
  ada = await signIn();
  expect(await health()).toMatchObject({ code: 'cloud_not_configured' });
  await service.stop();
  await start();
  cloud.comeBack();
  ada = await signIn();
  await saved();
  // The edit has come through two more restarts and a time without the cloud's address.
  expect(JSON.stringify(copy().state.scripts)).toContain('Offline');

  // A workspace that was made here is in the way of another account's.
  const olas = service.owner('Olas');
  service.creator(olas.agencyId);
  // The cloud account made below must belong to an agency of the same slug for this workspace to
  // find its place there.
  const { slug } = service.db.get<{ slug: string }>('SELECT slug FROM agencies WHERE id = ?', [
    olas.agencyId,
  ])!;
  cloud.account({ email: 'bo@example.com', agency: 'South' });
  Object.assign(cloud.workspace('south'), {
    revision: 3,
    state: { tags: [{ id: 1, agency_id: 9, name: 'VIP' }] },
  });
  const bo = await signIn('bo@example.com');
  // Unlike Ada's, this workspace isn't in the cloud, so it can't make way without being lost.
  expect(await health(bo)).toMatchObject({ code: 'cloud_workspace_in_the_way', workspace: 'Olas' });
  // Bo can go on working all the same, and this script has to reach his workspace later.
  await bo.post('/api/scripts', script('Meanwhile'));

  cloud.account({ email: 'ola@example.com', agency: slug });
  // Gives Olas a place in the cloud. Once it has been saved there, it no longer stands in Bo's
  // way.
  await signIn('ola@example.com');
  const again = await signIn('bo@example.com');
  expect(await health(again)).toMatchObject({ code: 'cloud_not_configured' });
  await vi.waitFor(() => {
    service.clock.advance(1000);
    // What Bo wrote while he was apart from the cloud joins what his workspace there already had.
    expect(cloud.workspace('south').state).toMatchObject({
      scripts: [{ title: 'Meanwhile' }],
      tags: [{ name: 'VIP' }],
    });
  }, patient);
  expect(cloud.workspace(slug).state.creators).toHaveLength(1);
  // Ada's workspace has taken in nothing from the other two accounts.
  expect(titles()).toEqual(['First', 'Signed out']);
});

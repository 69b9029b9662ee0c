/*
 * Tests what the account routes do when the account lives in the cloud: export, audit log,
 * deletion of a workspace and reports of diagnostics. The first, second and last test share one
 * cloud-only service and each uses an account of its own; the third starts a service in another
 * mode. Saves to the cloud wait on the service's clock, which the tests move by hand, while the
 * requests themselves take real time.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type CloudService, cloudOnly, startCloudService } from '../testing/cloud-service.ts';
import { patient } from '../../testing/patient.ts';

let service: CloudService;
beforeAll(async () => {
  service = await startCloudService({ ...cloudOnly, DOVRA_TELEMETRY_INGEST_SECRET: 'telemetry-1' });
});
afterAll(() => service.stop());

const exportPath = '/api/privacy/export';
const deletePath = '/api/privacy/delete-agency';

it('passes the export and the audit log of the cloud on, whatever their status', async () => {
  const { cloud } = service;
  cloud.account({ email: 'ada@example.com', agency: 'Aurora' });
  const owner = await service.signIn('ada@example.com');

  // The uneven spacing is deliberate: parsing and writing the JSON again would lose it, and the
  // comparison below would fail.
  const text = '{ "schemaVersion": 1,  "as": "written" }';
  cloud.next('GET /privacy/export', {
    body: text,
    headers: { 'content-disposition': 'attachment; filename="mine.json"' },
  });
  // A plain fetch gives the answer's text as it came, which is what has to be compared.
  const exported = await fetch(`${service.baseUrl}${exportPath}`, {
    headers: { cookie: `crm_session=${owner.token}` },
  });
  expect(exported.headers.get('content-disposition')).toBe('attachment; filename="mine.json"');
  expect(await exported.text()).toBe(text);

  await owner.get('/api/audit-log?limit=20&cursor=');
  expect(cloud.callsTo('GET /audit-log').at(-1)).toMatchObject({
    token: owner.token,
    query: { limit: '20' },
  });

  for (const [path, route] of [
    [exportPath, 'GET /privacy/export'],
    ['/api/audit-log', 'GET /audit-log'],
  ] as const) {
    cloud.next(route, { status: 429, body: { error: 'Later' } });
    expect(await owner.get(path)).toMatchObject({ status: 429, body: { error: 'Later' } });
    // Here the cloud gives no answer at all, so there is no status to pass on and the service
    // answers 503 itself.
    cloud.next(route, { drop: 'before' });
    expect((await owner.get(path)).status).toBe(503);
  }
});

it('deletes a workspace in the cloud first, and no waiting save brings it back', async () => {
  const { cloud, clock, db } = service;
  cloud.account({ email: 'eve@example.com', agency: 'Borealis', password: 'the password of Eve' });
  const owner = await service.signIn('eve@example.com', 'the password of Eve');
  const saves = () => cloud.callsTo('PUT /desktop-state').filter(({ token }) => token === owner.token);
  const exists = () => db.get('SELECT 1 FROM agencies WHERE id = ?', [owner.agencyId]) !== undefined;
  /** Asks for the deletion with a save waiting, whose time comes while the cloud still thinks. */
  const remove = async (password: string) => {
    expect((await owner.post('/api/scripts', { title: 'Hello', body: password })).status).toBeLessThan(300);
    // Filled in when the promise below is made; until it is called, the cloud holds its answer
    // back.
    let decide = () => {};
    cloud.next('POST /privacy/delete-agency', { until: new Promise<void>((resolve) => (decide = resolve)) });
    // Deletions are counted from here, since the second call of `remove` finds the first one
    // already recorded.
    const asked = cloud.callsTo('POST /privacy/delete-agency').length;
    // Not awaited yet: the answer can't come before `decide` is called, so waiting here would hang
    // the test.
    const answer = owner.post(deletePath, { password });
    await vi.waitFor(
      () => expect(cloud.callsTo('POST /privacy/delete-agency')).toHaveLength(asked + 1),
      patient,
    );
    const before = saves().length;
    // Makes the waiting save due. The real 50 ms after it give a wrongly started request time to
    // arrive, without which the check below would prove nothing.
    clock.advance(2000);
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(saves()).toHaveLength(before);
    decide();
    return answer;
  };

  expect(await remove('wrong')).toMatchObject({
    status: 401,
    body: { error: 'Current password is incorrect.' },
  });
  // The cloud refused, so the local workspace must still be there: it is only removed once the
  // cloud has agreed.
  expect(exists()).toBe(true);
  // The refused deletion costs no change: the save that waited goes up now.
  clock.advance(2000);
  await vi.waitFor(() => expect(cloud.workspace('borealis').state?.scripts).toHaveLength(1), patient);

  expect(await remove('the password of Eve')).toMatchObject({ status: 200, body: { deleted: true } });
  const before = saves().length;
  // Five times the wait that brought the save up after the refusal, so a save that outlived the
  // deletion would show.
  clock.advance(10_000);
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(saves()).toHaveLength(before);
  expect(exists()).toBe(false);
  // The session ended together with the workspace.
  expect((await owner.get('/api/agencies')).status).toBe(401);
});

it('leaves the cloud copy alone when a tied workspace is deleted outside cloud-only mode', async () => {
  const local = await startCloudService({ EMAIL_PROVIDER: 'resend', RESEND_API_KEY: 'key-1' });
  try {
    const { cloud, clock } = local;
    cloud.account({ email: 'ada@example.com', agency: 'Aurora' });
    const owner = await local.signIn('ada@example.com');
    await owner.post('/api/scripts', { title: 'Hello', body: 'Hi' });
    clock.advance(2000);
    await vi.waitFor(() => expect(cloud.workspace('aurora').state?.scripts).toHaveLength(1), patient);

    // This second save is still waiting when the workspace is deleted. If it went up afterwards,
    // the cloud would hold two scripts instead of one.
    await owner.post('/api/scripts', { title: 'Again', body: 'Hi' });
    const form = { password: 'correct horse battery', confirmation: 'aurora', acknowledgePermanent: true };
    expect((await owner.post(deletePath, form)).status).toBe(200);
    // No row from either table means that no noted change is left behind that could still be sent.
    expect(local.db.get('SELECT 1 FROM own_changes UNION ALL SELECT 1 FROM own_first_ids')).toBeUndefined();
    clock.advance(10_000);
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(cloud.workspace('aurora').state.scripts).toHaveLength(1);
  } finally {
    // This service is the test's own, so `afterAll` doesn't stop it.
    await local.stop();
  }
});

it('signs an ended account out when it reports diagnostics, and nobody during an outage', async () => {
  const { cloud } = service;
  cloud.account({ email: 'una@example.com', agency: 'Corona' });
  const owner = await service.signIn('una@example.com');
  // The outage comes first, because the next step ends the session for good. An unreachable cloud
  // says nothing about the account, so the report is accepted.
  cloud.next('GET /me', { drop: 'before' });
  expect((await owner.post('/api/telemetry')).status).toBe(200);
  // An answer that refuses the account is a different matter from silence: the session is revoked,
  // and the request after it finds it gone.
  cloud.next('GET /me', { status: 423, body: {} });
  expect(await owner.post('/api/telemetry')).toMatchObject({
    status: 401,
    body: { code: 'session_revoked' },
  });
  expect((await owner.get('/api/agencies')).status).toBe(401);
});

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { megabits } from '../../../testing/cloud/line.ts';
import { type CloudStandIn, startCloudStandIn } from '../../../testing/cloud/stand-in.ts';
import { freePort } from '../../../testing/free-port.ts';
import { patient } from '../../../testing/patient.ts';
import { sessionCookie } from '../../testing/cloud-service.ts';
import { type Caller, caller } from '../../testing/test-service.ts';

// Inside the project, so that the bundle finds the installed packages.
const cache = resolve('node_modules/.cache');
let folder: string;
let cloud: CloudStandIn;
/**
 * Every process started is kept here, so that a test that fails halfway leaves none running.
 */
const children = new Set<ChildProcess>();

beforeAll(async () => {
  mkdirSync(cache, { recursive: true });
  folder = mkdtempSync(join(cache, 'restart-'));
  await build({
    entryPoints: [resolve('server/main.ts')],
    outfile: join(folder, 'main.mjs'),
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
  });
  cloud = await startCloudStandIn();
  cloud.account({ email: 'ada@example.com' });
});
afterAll(async () => {
  for (const child of children) child.kill('SIGKILL');
  // Setting up may have failed before the cloud was started.
  await cloud?.stop();
  rmSync(folder, { recursive: true, force: true });
});

/** The service as the desktop shell runs it in a packaged app, or with the workspace in a file. */
async function startProcess(
  file?: string,
  env: NodeJS.ProcessEnv = cloud.env,
): Promise<{ child: ChildProcess; as: (token?: string) => Caller }> {
  const port = await freePort();
  // The settings below come last in `env`, so they win over those of the machine and of the cloud.
  // Without `file`, all processes get the same path for unsaved work; that is how one finds what a
  // killed one has left.
  const child = spawn(process.execPath, [join(folder, 'main.mjs')], {
    stdio: ['ignore', 'pipe', 'inherit'],
    env: {
      ...process.env,
      ...env,
      PORT: String(port),
      NODE_ENV: 'production',
      CRM_DATABASE_PATH: file ?? ':memory:',
      DOVRA_CLOUD_ONLY: file ? '' : '1',
      DOVRA_UNSAVED_WORK_PATH: file ? '' : join(folder, 'unsaved-work'),
      DOVRA_INTERNAL_API_TOKEN: 'internal',
    },
  });
  children.add(child);
  // The first output is taken as the sign that the service can be called, which is why stdout is a
  // pipe.
  await once(child.stdout, 'data');
  const as = (token = '') => caller(`http://127.0.0.1:${port}`, { cookie: `crm_session=${token}` });
  return { child, as };
}

/**
 * Asks the cloud and not the service, so it shows only what has really been saved. There is no
 * state before the first save.
 */
const scripts = (): unknown => cloud.workspace('northern-lights').state?.scripts;

test('killed and started again, the service has the session and the workspace back', async () => {
  const first = await startProcess();
  const login = await first
    .as()
    .post('/api/auth/login', { email: 'ada@example.com', password: 'correct horse battery' });
  const token = sessionCookie(login.headers);
  await first.as(token).post('/api/scripts', { title: 'Kept', body: 'Hello' });
  // The service answers before the cloud has the script. Killed without this wait, it could die
  // before the save, which is the subject of another test.
  await vi.waitFor(() => expect(scripts()).toMatchObject([{ title: 'Kept' }]), { timeout: 10_000 });
  first.child.kill('SIGKILL');

  const second = await startProcess();
  // The token is from the first process, whose database was in memory and is gone.
  const ada = second.as(token);
  expect((await ada.get('/api/auth/me')).body).toMatchObject({
    authenticated: true,
    user: { email: 'ada@example.com' },
  });
  expect((await ada.get('/api/scripts')).body).toMatchObject([{ title: 'Kept' }]);

  // Told to end, it first saves what was written just now.
  await ada.post('/api/scripts', { title: 'At the last moment', body: 'Hello' });
  second.child.kill('SIGTERM');
  const [code] = await once(second.child, 'exit');
  expect(code).toBe(0);
  // Checked without waiting: the save has to be complete by the time the process has ended.
  expect(scripts()).toHaveLength(2);
});

test('on a slow line the last save gets the time that it needs, and a kill loses nothing', async () => {
  cloud.account({ email: 'eve@example.com', agency: 'East' });
  // The upload of about 6 MB, or 48 megabits, takes some 8 seconds at 6 megabits a second.
  const line = await cloud.line({ up: megabits(6) });
  const signIn = async ({ as }: Awaited<ReturnType<typeof startProcess>>) => {
    const login = await as().post('/api/auth/login', {
      email: 'eve@example.com',
      password: 'correct horse battery',
    });
    return as(sessionCookie(login.headers));
  };
  const titles = () => cloud.workspace('east').state?.scripts.map(({ title }: any) => title);
  const first = await startProcess(undefined, line.env);
  const eve = await signIn(first);
  const { body: creator } = await eve.post('/api/creators', { handle: 'lark', displayName: 'Lark' });
  // They make 6 MB, which take longer than a service that stands still may.
  for (let part = 0; part < 30; part++) {
    // 30 parts of 100 messages with 2,000 characters each make the 6,000,000 bytes. Each part has
    // its own fan and its own day in January, and the index adds a millisecond, so that no two
    // messages have the same time or hash.
    const messages = Array.from({ length: 100 }, (_, index) => ({
      direction: 'inbound',
      body: 'x'.repeat(2000),
      createdAt: new Date(Date.UTC(2026, 0, 1 + part) + index).toISOString(),
      sourceHash: `fansly-message:${part}:${index}`,
    }));
    const chat = {
      creatorId: creator.id,
      fan: { platformFanId: `7000${10 + part}`, handle: `fan${part}` },
      messages,
    };
    expect((await eve.post('/api/messages/bulk', chat)).status).toBe(200);
  }
  await eve.post('/api/scripts', { title: 'Before the end', body: 'Hello' });
  first.child.kill('SIGTERM');
  // Code 0 and no signal: the service ended by itself and wasn't cut off during the long upload.
  expect(await once(first.child, 'exit')).toEqual([0, null]);
  expect(titles()).toEqual(['Before the end']);
  // A save carries the whole workspace, so even one short script at the end costs the full 6 MB.
  expect(cloud.callsTo('PUT /desktop-state').at(-1)!.bytes).toBeGreaterThan(6_000_000);

  const second = await startProcess(undefined, line.env);
  const again = await signIn(second);
  await again.post('/api/scripts', { title: 'Before the kill', body: 'Hello' });
  // Comes right after the answer, long before an upload of this size can be through. The check
  // below makes sure that the script really didn't reach the cloud.
  second.child.kill('SIGKILL');
  await once(second.child, 'exit');
  expect(titles()).toEqual(['Before the end']);

  const third = await startProcess(undefined, line.env);
  // The script that the cloud lacks can only come from the unsaved work on disk.
  expect((await (await signIn(third)).get('/api/scripts')).body).toHaveLength(2);
  await vi.waitFor(() => expect(titles()).toEqual(['Before the end', 'Before the kill']), patient);
});

test('a cloud that doesn’t answer can’t keep the service from ending', async () => {
  const { child, as } = await startProcess();
  const login = await as().post('/api/auth/login', {
    email: 'ada@example.com',
    password: 'correct horse battery',
  });
  await as(sessionCookie(login.headers)).post('/api/scripts', { title: 'Lost', body: 'Hello' });
  // The promise never resolves, so the save that SIGTERM sets off gets no answer. The service has
  // to give up by itself and still end with code 0.
  cloud.next('PUT /desktop-state', { until: new Promise(() => {}) });
  child.kill('SIGTERM');
  expect(await once(child, 'exit')).toEqual([0, null]);
});

test('killed with its workspace in a file, the service brings all that it answered to the cloud', async () => {
  cloud.account({ email: 'bo@example.com', agency: 'South' });
  const file = join(folder, 'crm.sqlite');
  const first = await startProcess(file);
  const login = await first
    .as()
    .post('/api/auth/login', { email: 'bo@example.com', password: 'correct horse battery' });
  const token = sessionCookie(login.headers);
  const south = () => cloud.workspace('south');
  const titles = () => south().state?.scripts.map(({ title }: { title: string }) => title);
  await first.as(token).post('/api/scripts', { title: 'First', body: 'Hello' });
  await vi.waitFor(() => expect(titles()).toEqual(['First']), { timeout: 10_000 });

  cloud.goAway();
  for (const title of ['Second', 'Third']) {
    // With the cloud away, the service still confirms both scripts. From then on they must not get
    // lost.
    expect((await first.as(token).post('/api/scripts', { title, body: 'Hello' })).status).toBe(200);
  }
  first.child.kill('SIGKILL');
  await once(first.child, 'exit');
  // Plays a save by another machine: a copy of the state is changed and put in place with the next
  // revision, so the service's own revision is out of date when it starts again.
  const { revision, state } = structuredClone(south());
  state.scripts[0].title = 'From another machine';
  Object.assign(south(), { revision: revision + 1, state });
  cloud.comeBack();

  const second = await startProcess(file);
  expect((await second.as(token).get('/api/scripts')).body).toHaveLength(3);
  // Only 'Second' and 'Third' were added here since the last save, so they go on top, and the
  // first script keeps the title from the other machine.
  await vi.waitFor(() => expect(titles()).toEqual(['From another machine', 'Second', 'Third']), {
    timeout: 10_000,
  });
});

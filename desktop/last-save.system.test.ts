import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { freePort } from '../testing/free-port.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { systemClock } from '../shared/clock.ts';
import { fanslySite } from '../shared/fansly/site.ts';
import { megabits } from '../testing/cloud/line.ts';
import { startCloudStandIn } from '../testing/cloud/stand-in.ts';
import { patient } from '../testing/patient.ts';
import { createDesktopApp } from './app.ts';
import { readConfiguration } from './configuration.ts';
import { createChromiumPlatform } from './platform/chromium/platform.ts';
import { spareSystem } from './platform/testing/test-platform.ts';

const appRoot = join(import.meta.dirname, '..');
const account = { email: 'ada@example.com', password: 'correct horse battery' };

/** The packaged app of one machine, with its own service behind a line of its own. */
async function startMachine(userData: string, cloudEnv: Record<string, string>) {
  spareSystem(userData);
  const platform = createChromiumPlatform({
    appName: 'Dovra',
    userDataPath: userData,
    env: { ...process.env, DOVRA_HEADLESS: '1' },
  });
  const ended = vi.fn();
  // Later entries win: cloudEnv overrides the machine's own variables, and the two fixed settings
  // override both.
  const env = { ...process.env, ...cloudEnv, DOVRA_CLOUD_ONLY: '1', CRM_DATABASE_PATH: ':memory:' };
  const app = createDesktopApp({
    platform,
    configuration: readConfiguration({ PORT: String(await freePort()) }),
    env,
    clock: systemClock,
    http: fetch,
    system: 'linux',
    home: userData,
    folders: { userData, logs: join(userData, 'logs') },
    appVersion: '1.2.3',
    packaged: false,
    appRoot,
    serviceScript: join(appRoot, 'build/server/main.js'),
    site: fanslySite,
    worksInBackground: false,
    fanslyPageScript: null,
    onEnded: ended,
  });
  // Registered before the start, so that an app that fails halfway through starting is quit too.
  onTestFinished(() => app.quit());
  await app.start([]);
  const page = platform.pages().find(({ kind }) => kind === 'window')!;
  // The page makes the request itself, so a relative path goes to the app's own service. The body
  // is stringified twice: once into JSON, and once more into a string literal for the source that
  // the page evaluates. The answer has to be JSON, or the call rejects.
  const call = (method: string, path: string, body?: object) =>
    page.run(`fetch(${JSON.stringify(path)}, { method: '${method}', headers: { 'content-type': 'application/json' },
      body: ${body ? JSON.stringify(JSON.stringify(body)) : 'undefined'} }).then((answer) => answer.json())`);
  await call('POST', '/api/auth/login', account);
  // A reload can take away the context that should answer, so a rejection means nothing here. The
  // wait below decides whether the page came back signed in.
  await page.run('location.reload()').catch(() => undefined);
  await vi.waitFor(
    async () => expect(await page.run('document.body.innerText')).toContain('Settings'),
    patient,
  );
  return { page, call, ended, text: () => page.run<string>('document.body.innerText') };
}

test('who quits on a slow line sees the last save, and may leave without losing it', async () => {
  const cloud = await startCloudStandIn();
  onTestFinished(() => cloud.stop());
  cloud.account({ email: account.email, agency: 'North' });
  const userData = temporaryFolder();
  const line = await cloud.line({ up: megabits(2) });
  const titles = () => cloud.workspace('north').state?.scripts.map(({ title }: any) => title);

  const first = await startMachine(userData, line.env);
  const creator: any = await first.call('POST', '/api/creators', { handle: 'lark', displayName: 'Lark' });
  // 12 batches of 100 messages with 2,000 characters each make 2.4 million characters, about 19
  // megabits before any packing, which keeps a line of 2 megabits busy. Day, millisecond and hash
  // differ per message: part 2, index 5 is 2026-01-03T00:00:00.005Z.
  for (let part = 0; part < 12; part++) {
    const messages = Array.from({ length: 100 }, (_, index) => ({
      direction: 'inbound',
      body: 'x'.repeat(2000),
      createdAt: new Date(Date.UTC(2026, 0, 1 + part) + index).toISOString(),
      sourceHash: `fansly-message:${part}:${index}`,
    }));
    const fan = { platformFanId: `7000${10 + part}`, handle: `fan${part}` };
    await first.call('POST', '/api/messages/bulk', { creatorId: creator.id, fan, messages });
  }
  await first.call('POST', '/api/scripts', { title: 'Waited for', body: 'Hello' });
  await first.page.run('crmDesktop.closeWindow()');
  await vi.waitFor(async () => expect(await first.text()).toContain('Saving your latest work'), patient);
  await vi.waitFor(() => expect(first.ended).toHaveBeenCalled(), patient);
  // Checked without waiting: once the app has ended, the save must already have arrived.
  expect(titles()).toEqual(['Waited for']);

  const second = await startMachine(userData, line.env);
  await second.call('POST', '/api/scripts', { title: 'Left behind', body: 'Hello' });
  await second.page.run('crmDesktop.closeWindow()');
  await vi.waitFor(async () => expect(await second.text()).toContain('Close now'), patient);
  await second.page.run(`[...document.querySelectorAll('button')].find(({ textContent }) =>
    textContent === 'Close now').click()`);
  await vi.waitFor(() => expect(second.ended).toHaveBeenCalled(), patient);
  // The second script is still missing in the cloud, which proves that the app left before its
  // upload was through.
  expect(titles()).toEqual(['Waited for']);

  // Nothing new is written from here on, so 'Left behind' can only arrive if the third start sends
  // it by itself.
  line.rates.up = Infinity;
  await startMachine(userData, line.env);
  await vi.waitFor(() => expect(titles()).toEqual(['Waited for', 'Left behind']), patient);
}, 240_000);

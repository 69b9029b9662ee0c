import { readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import type { Page } from './platform/platform.ts';
import { createRealApp, startRealApp } from './testing/real-app.ts';
import { startTwoSites } from './testing/two-sites.ts';
import { patient } from '../testing/patient.ts';

const first = 'persist:fansly-crm-a-creator-1';
const second = 'persist:fansly-crm-a-creator-2';
const heading = 'document.querySelector("h1").textContent';

test('creators stay signed in, each alone, in pages that no other page may frame', async () => {
  const userData = temporaryFolder();
  const sites = await startTwoSites();
  const before = await startRealApp({ userData, sites });
  expect(await (await before.embed(first, '/sign-in?name=ada')).run(heading)).toBe('Signed in as ada');
  expect(await (await before.embed(second)).run(heading)).toBe('Please sign in');
  await before.quit();

  const after = await startRealApp({ userData, sites });
  expect(await (await after.embed(first)).run(heading)).toBe('Signed in as ada');
  expect(await (await after.embed(second)).run(heading)).toBe('Please sign in');

  await after.page.run(`crmDesktop.clearFanslyPartition(${JSON.stringify(first)})`);
  expect(await after.page.run(`crmDesktop.checkFanslyPartitionSession(${JSON.stringify(first)})`)).toEqual({
    ok: true,
    cookieCount: 0,
    hasAuthSession: false,
    authCookieNames: [],
  });
});

test('a sign-in two seconds before everything dies at once is kept, its local storage too', async () => {
  const userData = temporaryFolder();
  const sites = await startTwoSites();
  const { embed, platform, quit } = await startRealApp({ userData, sites });
  const page = await embed(first, '/sign-in?name=ada');
  await page.run('localStorage.setItem("session_token", "secret")');
  await new Promise((resolve) => setTimeout(resolve, 2_000));
  const lost = new Promise((resolve) => platform.on('lost', resolve));
  const browser = Number(readlinkSync(join(userData, 'Browser/SingletonLock')).split('-').at(-1));
  // With all its helpers, as in a power cut: none of them gets to write anything.
  process.kill(-browser, 'SIGKILL');
  await lost;
  await quit();

  const after = await startRealApp({ userData, sites });
  expect(await (await after.embed(first)).run(`[${heading}, localStorage.getItem('session_token')]`)).toEqual(
    ['Signed in as ada', 'secret'],
  );
});

test('a sign-in moves from its link to its creator, with what the page keeps in local storage', async () => {
  const link = 'persist:fansly-crm-a-link-0b8f6a4e-2d51-4c3a-9f7e-5a1c2b3d4e5f';
  const sites = await startTwoSites();
  const { page, embed } = await startRealApp({ userData: temporaryFolder(), sites });
  const linked = await embed(link, '/sign-in?name=ada');
  await linked.run('localStorage.setItem("session", "half")');
  await page.run('document.querySelector("dovra-page").remove()');

  const migration = `crmDesktop.migrateFanslyPartition(${JSON.stringify(link)}, ${JSON.stringify(first)}, 1)`;
  expect(await page.run(migration)).toMatchObject({ ok: true, copied: 1 });
  const creator = await embed(first);
  expect(await creator.run(`[${heading}, localStorage.getItem("session")]`)).toEqual([
    'Signed in as ada',
    'half',
  ]);
});

test('a page that is not the window can ask for nothing', async () => {
  const script = {
    source: `
      const partition = ${JSON.stringify(first)};
      pageHost.request('fansly:clear-partition', partition)
        .catch((error) => { document.documentElement.dataset.answer = error.message; })`,
  };
  const sites = await startTwoSites();
  const { embed, platform } = await startRealApp({ userData: temporaryFolder(), sites, script });
  const page = await embed(first, '/sign-in?name=ada');
  await vi.waitFor(
    async () =>
      expect(await page.run('document.documentElement.dataset.answer')).toBe(
        'IPC request did not originate from the Dovra window',
      ),
    patient,
  );
  expect(await page.run('typeof crmDesktop')).toBe('undefined');
  expect(await platform.partition(first).cookies()).toHaveLength(1);
});

test('pages work on while the window is minimised, and a second start brings it back', async () => {
  const userData = temporaryFolder();
  const sites = await startTwoSites();
  const { page, embed, platform } = await startRealApp({ userData, sites });
  const embedded = await embed(first);
  const isMinimized = async () =>
    (await page.run<{ minimized: boolean }>('crmDesktop.getWindowState()')).minimized;
  await page.run('crmDesktop.minimizeWindow()');
  await vi.waitFor(async () => expect(await isMinimized()).toBe(true), patient);
  const beats = await embedded.run<number>('beats');
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  // The page's timer beats a hundred times a second; a slowed-down page would manage one.
  expect(await embedded.run<number>('beats')).toBeGreaterThan(beats + 30);

  const other = createRealApp({ userData, sites });
  await other.app.start(['dovra://invite/1']);
  expect(other.platform.pages()).toEqual([]);
  await vi.waitFor(async () => expect(await isMinimized()).toBe(false), patient);
  expect(platform.pages()).toHaveLength(2);
});

test('a page embedded later learns at once how its creator signs requests', async () => {
  const script = {
    source: `pageHost.on('dovra-fansly-api-headers', (headers) => {
      document.documentElement.dataset.headers = JSON.stringify(headers);
    })`,
  };
  const sites = await startTwoSites();
  const { page, embed } = await startRealApp({ userData: temporaryFolder(), sites, script });
  const headers = (embedded: Page) => embedded.run('document.documentElement.dataset.headers');
  const learned = JSON.stringify({ authorization: 'token' });

  const embedded = await embed(first);
  const request = `${sites.site.apiOrigin}/api/v1/account`;
  await embedded.run(`fetch(${JSON.stringify(request)}, { headers: { Authorization: 'token' } })`);
  await vi.waitFor(async () => expect(await headers(embedded)).toBe(learned), patient);

  await page.run('document.querySelector("dovra-page").remove()');
  const later = await embed(first);
  await vi.waitFor(async () => expect(await headers(later)).toBe(learned), patient);
});

test('a pop-up shows Fansly, stays there, and has no way to the shell', async () => {
  const sites = await startTwoSites();
  const { page, platform } = await startRealApp({ userData: temporaryFolder(), sites });
  const { webOrigin } = sites.site;
  const popup = () => platform.pages().find(({ kind }) => kind === 'popup');
  await page.run(`void open(${JSON.stringify(sites.appUrl)})`);
  await page.run(`void open(${JSON.stringify(`${webOrigin}/home`)})`);
  await vi.waitFor(async () => expect(await popup()?.run(heading)).toBe('Please sign in'), patient);
  expect(platform.pages()).toHaveLength(2);
  expect(await popup()?.run('typeof crmDesktop')).toBe('undefined');

  await popup()?.run(`void (location.href = ${JSON.stringify(sites.appUrl)})`);
  await popup()?.run('void (location.href = "/sign-in?name=ada")');
  await vi.waitFor(async () => expect(await popup()?.run(heading)).toBe('Signed in as ada'), patient);
});

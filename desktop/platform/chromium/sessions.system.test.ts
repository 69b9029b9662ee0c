/*
 * Tests sessions against a real browser: what they store, what survives, and how a profile is
 * taken over. Most steps go through a platform from startPlatform() and its partitions; the test
 * of leftover browsers calls startBrowser() directly, since it needs two of them on one profile.
 * Where the browser does its work in the background, the tests poll with the limits in `patient`
 * and do not rely on a single look.
 */
import { existsSync, mkdirSync, readlinkSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../testing/temporary-folder.ts';
import type { Cookie } from '../platform.ts';
import { findBrowser } from '../system/find-browser.mjs';
import { open, serve, startPlatform } from '../testing/test-platform.ts';
import { startBrowser } from './browser-process.ts';
import { patient } from '../../../testing/patient.ts';

/**
 * A valid cookie that lasts a day (86,400 seconds), with changes on top. The expiry is in whole
 * seconds, so that what is read back can be compared exactly.
 */
const cookie = (change: Partial<Cookie>): Cookie => ({
  name: 'session',
  value: 'long-enough-value',
  domain: 'page.localhost',
  path: '/',
  secure: false,
  httpOnly: true,
  expires: Math.round(Date.now() / 1000) + 86_400,
  ...change,
});

test('a session keeps its cookies and local storage to itself, and can be read, filled and emptied', async () => {
  const platform = await startPlatform();
  const [first, second] = [platform.partition('persist:a'), platform.partition('persist:b')];
  const hostOnly = cookie({});
  const forSubdomains = cookie({ name: 'wide', domain: '.page.localhost', sameSite: 'Lax' });
  expect(await first.setCookie(hostOnly)).toBe(true);
  expect(await first.setCookie(forSubdomains)).toBe(true);
  // This domain ends in the letters "page.localhost" without being a subdomain of it. The query
  // below must leave it out, which a plain comparison of endings would not do.
  expect(await first.setCookie(cookie({ name: 'other', domain: 'otherpage.localhost' }))).toBe(true);
  // The prefix __Host- demands a secure cookie, and this one is not. The refusal comes as false,
  // not as an exception.
  expect(await first.setCookie(cookie({ name: '__Host-x' }))).toBe(false);
  // Sorted, so that the test does not depend on the order in which cookies are returned.
  const byName = (a: Cookie, b: Cookie) => a.name.localeCompare(b.name);
  expect((await first.cookies('page.localhost')).sort(byName)).toEqual([hostOnly, forSubdomains]);
  expect(await second.cookies()).toEqual([]);

  // No server answers there.
  const origin = 'https://page.localhost';
  // An umlaut and a quotation mark show that values survive the way into a script and back.
  await first.writeLocalStorage(origin, { token: 'ä"1' });
  expect(await first.readLocalStorage(origin)).toEqual({ token: 'ä"1' });
  expect(await second.readLocalStorage(origin)).toEqual({});

  await first.clear(['local-storage']);
  expect(await first.readLocalStorage(origin)).toEqual({});
  // The two cookies for page.localhost and the one for otherpage.localhost: emptying the storage
  // must not touch them.
  expect(await first.cookies()).toHaveLength(3);
  await first.clear(['cookies']);
  expect(await first.cookies()).toEqual([]);
  for (const name of ['persist:../x', 'persist:', 'a', 'persist:a/b']) {
    expect(() => platform.partition(name), name).toThrow('Invalid partition name');
  }
});

test('what was flushed outlives the death of the browser, and the next start finds its profile free', async () => {
  // The max-age makes this a cookie that is kept on disk. One without it would end with the
  // browser and prove nothing.
  const url = await serve({ '/': '<script>document.cookie = "seen=1; max-age=9999"</script>' });
  const userData = temporaryFolder();
  const platform = await startPlatform(userData);
  const page = await platform.openHiddenPage({
    partition: 'persist:a',
    width: 800,
    height: 600,
    guard: open,
  });
  const changed = vi.fn();
  page.partition?.on('cookies-changed', changed);
  await page.load(url('page'));
  // The cookie has to have reached the browser's store before a flush can save it.
  await vi.waitFor(() => expect(changed).toHaveBeenCalled(), patient);
  await page.partition?.flush();
  expect(await page.partition?.cookies()).toHaveLength(1);

  const lost = new Promise((resolve) => platform.on('lost', resolve));
  // The lock is a symbolic link whose target is the host name, a hyphen and the process number.
  // Taking the last part works for names with hyphens too: "my-host-1234" gives 1234.
  const pid = Number(readlinkSync(join(userData, 'Browser/SingletonLock')).split('-').at(-1));
  process.kill(pid, 'SIGKILL');
  expect(await lost).toEqual({ reason: expect.stringContaining('SIGKILL') as string });
  expect(page.alive).toBe(false);
  await expect(page.run('1')).rejects.toMatchObject({ code: 'GONE' });

  const next = await startPlatform(userData);
  expect(await next.partition('persist:a').cookies()).toMatchObject([{ name: 'seen', value: '1' }]);
});

test("a killed shell's browser makes room for the next one", async () => {
  const profile = temporaryFolder();
  const options = { program: findBrowser() ?? '', profile, headless: true, resolverRules: '' };
  const leftover = await startBrowser(options);
  // As when the shell was killed: its end of the pipe closes, and nobody says a word.
  leftover.connection.hangUp();
  // Same profile, while the first browser may still be shutting down. The start has to cope with
  // that by itself; the first one's end is awaited only afterwards.
  const next = await startBrowser(options);
  await leftover.ended;
  await next.close();

  mkdirSync(profile, { recursive: true });
  // A lock as another machine would leave it: host "another-name", process 999999. The socket link
  // beside it points into a folder elsewhere, and the start must clear that folder away as well.
  symlinkSync('another-name-999999', join(profile, 'SingletonLock'));
  const socketFolder = join(temporaryFolder(), 'socket');
  mkdirSync(socketFolder);
  writeFileSync(join(socketFolder, 'SingletonSocket'), '');
  symlinkSync(join(socketFolder, 'SingletonSocket'), join(profile, 'SingletonSocket'));
  const last = await startBrowser(options);
  expect(existsSync(socketFolder)).toBe(false);
  await last.close();
});

test('the size of the caches is known, and they can be emptied without signing anybody out', async () => {
  // The body of 400,000 characters may be cached for 9,999 seconds, so the cache has to grow by at
  // least that much. The cookie stands for being signed in.
  const url = await serve({
    '/': (_request, response) =>
      response
        .writeHead(200, {
          'content-type': 'text/html',
          'cache-control': 'max-age=9999',
          'set-cookie': 'a=1; Max-Age=99',
        })
        .end('x'.repeat(400_000)),
  });
  const platform = await startPlatform();
  const page = await platform.openHiddenPage({
    partition: 'persist:a',
    width: 800,
    height: 600,
    guard: open,
  });
  await page.load(url('page'));
  const session = platform.partition('persist:a');
  await vi.waitFor(async () => expect(await session.cacheSize()).toBeGreaterThan(400_000), patient);
  await session.clear(['http-cache', 'code-cache']);
  // Far below the size of the body, so the page can no longer be in the cache; the bound does not
  // ask for exactly nothing.
  await vi.waitFor(async () => expect(await session.cacheSize()).toBeLessThan(100_000), patient);
  expect(await session.cookies()).toHaveLength(1);
});

/*
 * Drives the updater through its states against a signed feed on local HTTP and real folders on
 * disk, while a fake clock decides when checks are due. Each test builds its own feed, app folder
 * and updater, then publishes releases, spoils them or moves the clock. The restart is only a
 * mock, so a test that installs has to call finishInstallation itself, as the last step after
 * installUpdate.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { fakeClock } from '../../testing/fake-clock.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import type { UpdateState } from '../../shared/desktop-bridge.ts';
import { createInstallation } from './installation.ts';
import { createReleaseFeed, isNewer } from './release-feed.ts';
import { startTestFeed, writeApp } from './testing/test-feed.ts';
import { createUpdater, getUpdateChannel } from './updater.ts';

interface Installed {
  packaged?: boolean;
  channel?: string | null;
  enabled?: boolean;
}

/**
 * The app lies one level inside the temporary folder, so the updater's work folder beside it,
 * dovra.update, stays in there too. A channel of null is kept, since defaults replace only
 * undefined.
 */
async function installedApp({ packaged = true, channel = 'win', enabled = true }: Installed = {}) {
  const feed = await startTestFeed();
  const appRoot = join(temporaryFolder(), 'dovra');
  writeApp(appRoot, '1.2.3');
  const clock = fakeClock();
  const states: UpdateState[] = [];
  const restart = vi.fn();
  const updater = createUpdater({
    clock,
    log: () => undefined,
    appVersion: '1.2.3',
    packaged,
    channel,
    enabled,
    feed: createReleaseFeed({ ...feed, http: fetch }),
    installation: createInstallation(appRoot),
    publish: (state) => states.push(state),
    restart,
  });
  // Cuts off the three characters that writeApp puts before the version.
  const installedVersion = () => readFileSync(join(appRoot, 'build/desktop/main.js'), 'utf8').slice(3);
  return { feed, appRoot, clock, states, restart, updater, installedVersion };
}

test('an update is found, downloaded, and takes the place of the app when the user restarts', async () => {
  // Installing moves the process to the app's parent folder, so the old working directory is kept
  // for the tests that follow.
  const home = process.cwd();
  const { feed, clock, states, restart, updater, installedVersion, appRoot } = await installedApp();
  await feed.publish('1.10.0');
  updater.configureAutoUpdates();
  // Exactly the delay of the first automatic check.
  clock.advance(1_500);
  await vi.waitFor(() => expect(updater.getState().status).toBe('available'));

  // What waits for the user is not asked for again, and can't be installed yet.
  clock.advance(60 * 60_000);
  // The hour covers several ten-minute intervals, but a check that comes due returns early while
  // the status is available. The feed has therefore still seen one request.
  expect(updater.installUpdate()).toEqual({ ok: false, state: states.at(-1) });
  expect(feed.requests).toHaveLength(1);

  const download = updater.downloadUpdate();
  // The status turns to downloading before downloadUpdate first waits, so this check returns at
  // once and doesn't wait for the download.
  expect(await updater.checkForUpdates()).toMatchObject({
    status: 'downloading',
    availableVersion: '1.10.0',
  });
  expect(await download).toMatchObject({ status: 'downloaded', percent: 100 });
  // This check does ask the feed. It finds 1.10.0, the version already downloaded, and goes back
  // to downloaded instead of offering it again.
  expect(await updater.checkForUpdates()).toMatchObject({ status: 'downloaded' });

  expect(updater.installUpdate()).toMatchObject({ ok: true, state: { status: 'installing' } });
  // The restart is put off with setImmediate, so it can't have run when installUpdate returns.
  expect(restart).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(restart).toHaveBeenCalledOnce());
  expect(installedVersion()).toBe('1.2.3');
  try {
    await updater.finishInstallation();
  } finally {
    process.chdir(home);
  }
  expect(installedVersion()).toBe('1.10.0');

  // The next start removes the old app.
  updater.configureAutoUpdates();
  // The replaced app was moved into this folder. Its removal isn't awaited by
  // configureAutoUpdates, so the test has to poll.
  await vi.waitFor(() => expect(existsSync(`${appRoot}.update`)).toBe(false));
});

// Each case stops at a later or earlier guard of the feed: the signature, then the channel inside
// a validly signed text, the shape of the document, and the HTTP status.
test.each<[string, (feed: Awaited<ReturnType<typeof startTestFeed>>) => Promise<unknown>, RegExp]>([
  ['a forged signature', (feed) => feed.publish('2.0.0', { signature: 'AAAA' }), /not signed/],
  ['a release for another system', (feed) => feed.publish('2.0.0', { channel: 'mac-x64' }), /another system/],
  [
    'an answer that is no release',
    async (feed) => feed.files.set('/updates/win/release.json', '<html>'),
    /read/,
  ],
  ['no answer', async () => undefined, /404/],
])('%s is an error', async (_, prepare, message) => {
  const { feed, updater } = await installedApp();
  await prepare(feed);
  expect(await updater.checkForUpdates()).toMatchObject({
    status: 'error',
    availableVersion: null,
    error: expect.stringMatching(message),
  });
});

// Each fault meets another guard. One flipped bit keeps the size and fails the hash, 99 bytes fall
// short of the signed size, and a doubled file is stopped as soon as it exceeds that size.
test.each(['altered', 'cut short', 'longer'])(
  'a file that came %s leaves the app as it is',
  async (fault) => {
    const { feed, updater, installedVersion, appRoot } = await installedApp();
    await feed.publish('2.0.0');
    const path = '/updates/win/dovra-2.0.0.tgz';
    const file = Buffer.from(feed.files.get(path)!);
    if (fault === 'altered') file[40]! ^= 1;
    feed.files.set(
      path,
      fault === 'longer'
        ? Buffer.concat([file, file])
        : file.subarray(0, fault === 'altered' ? undefined : 99),
    );

    await updater.checkForUpdates();
    // A failure changes only the status and the error, so the version found before stays visible.
    expect(await updater.downloadUpdate()).toMatchObject({ status: 'error', availableVersion: '2.0.0' });
    expect(existsSync(`${appRoot}.update`)).toBe(false);
    // Does nothing here, because the status is error and not installing.
    await updater.finishInstallation();
    expect(installedVersion()).toBe('1.2.3');

    feed.files.set(path, 'irrelevant');
    await feed.publish('2.0.0');
    // A download starts only from available, so after an error a new check has to come first.
    await updater.checkForUpdates();
    expect(await updater.downloadUpdate()).toMatchObject({ status: 'downloaded' });
  },
);

test('a check runs when it is due, and not more often than once a minute', async () => {
  const { feed, clock, updater } = await installedApp();
  await feed.publish('1.2.3');
  expect(await updater.checkForUpdates()).toMatchObject({
    status: 'up-to-date',
    lastCheckedAt: clock.millis(),
  });
  // Two steps of 30,000 ms: after the first, 30,000 is below the gap of 60,000 and nothing
  // happens; after the second, 60,000 no longer is, and the check starts.
  clock.advance(30_000);
  updater.checkForUpdatesWhenDue();
  expect(updater.getState().status).toBe('up-to-date');
  clock.advance(30_000);
  updater.checkForUpdatesWhenDue();
  expect(updater.getState().status).toBe('checking');
  await vi.waitFor(() => expect(feed.requests).toHaveLength(2));
});

// The first two cases return before the check begins. The third enters it and throws just before
// the feed would be asked. None of them sets a timer, so the hour that passes changes nothing.
test.each([
  [{ packaged: false }, { status: 'development', error: null }],
  [{ channel: null }, { status: 'unsupported', channel: null }],
  [{ enabled: false }, { status: 'error', error: 'Updates are switched off on this computer' }],
])('with %o the feed is never asked', async (installation, expected) => {
  const { feed, clock, updater } = await installedApp(installation);
  updater.configureAutoUpdates();
  expect(await updater.checkForUpdates()).toMatchObject(expected);
  expect(await updater.downloadUpdate()).toMatchObject(expected);
  clock.advance(3_600_000);
  expect(feed.requests).toEqual([]);
});

test('channels and versions', () => {
  expect([
    getUpdateChannel('win32', 'x64'),
    getUpdateChannel('darwin', 'arm64'),
    getUpdateChannel('darwin', 'x64'),
  ]).toEqual(['win', 'mac-arm64', 'mac-x64']);
  expect(getUpdateChannel('linux', 'x64')).toBeNull();
  // Parts are compared as numbers: the first difference is 10 against 9, where a comparison of
  // text would put 1.9.9 later.
  expect(isNewer('1.10.0', '1.9.9')).toBe(true);
  expect(isNewer('1.2.3', '1.2.3')).toBe(false);
  // The first difference decides, 1 against 2; the larger parts after it don't count.
  expect(isNewer('1.2.2', '2.0.0')).toBe(false);
});

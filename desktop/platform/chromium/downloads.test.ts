/*
 * Runs the download hand-over on real temporary folders. The connection is made of two idle
 * streams and the browser's send is stubbed, so no engine takes part. In its place the test writes
 * the saved file and emits the two events by hand, the beginning before the completion.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../../testing/temporary-folder.ts';
import { Connection } from './connection.ts';
import { followDownloads } from './downloads.ts';

test("a download gets a free name in the user's folder, and what a crash cut short is removed", async () => {
  const home = temporaryFolder();
  // homedir() goes by HOME on Unix and by USERPROFILE on Windows, so with both set the file lands
  // in the temporary home.
  vi.stubEnv('HOME', home).stubEnv('USERPROFILE', home).stubEnv('XDG_CONFIG_HOME', '');
  onTestFinished(() => void vi.unstubAllEnvs());
  const [work, downloads] = [join(home, 'work'), join(home, 'Downloads')];
  for (const folder of [work, downloads]) mkdirSync(folder);
  writeFileSync(join(work, 'old.crdownload'), 'half');
  writeFileSync(join(downloads, 'list.txt'), 'mine');

  const connection = new Connection(new PassThrough(), new PassThrough());
  const { browser } = connection;
  vi.spyOn(browser, 'send').mockResolvedValue(undefined);
  await followDownloads(connection, work, async () => true);
  expect(readdirSync(work)).toEqual([]);

  writeFileSync(join(work, 'guid'), 'new');
  const download = { guid: 'guid', frameId: '', url: '', suggestedFilename: 'list.txt' };
  browser.emit('Browser.downloadWillBegin', download);
  browser.emit('Browser.downloadProgress', {
    guid: 'guid',
    totalBytes: 3,
    receivedBytes: 3,
    state: 'completed',
  });
  // The event handler returns nothing to wait for. The source file is removed after the copy has
  // succeeded, so an empty work folder means that the hand-over is done.
  await vi.waitFor(() => expect(readdirSync(work)).toEqual([]));
  expect(readFileSync(join(downloads, 'list.txt'), 'utf8')).toBe('mine');
  expect(readFileSync(join(downloads, 'list (1).txt'), 'utf8')).toBe('new');
});

/** Puts what pages may save into the user's own folder, under a name that is still free there. */
import { copyFile, constants, mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, join, parse } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import type { Connection } from './connection.ts';

export type Download = Protocol.Browser.DownloadWillBeginEvent;

export async function followDownloads(
  { browser }: Connection,
  workFolder: string,
  maySave: (download: Download) => Promise<boolean>,
): Promise<void> {
  const downloads = new Map<string, { name: string; allowed: Promise<boolean> }>();
  await mkdir(workFolder, { recursive: true });
  // What a browser that was killed had begun. Whole files stay: they are all that is left of a hand-over that failed.
  for (const name of await readdir(workFolder)) {
    if (name.endsWith('.crdownload')) await rm(join(workFolder, name), { force: true });
  }
  browser.on('Browser.downloadWillBegin', (download) => {
    const { guid, suggestedFilename: name } = download;
    const allowed = maySave(download).catch(() => false);
    downloads.set(guid, { name, allowed });
    void allowed.then((may) => {
      // It may have ended already.
      if (!may) browser.send('Browser.cancelDownload', { guid }).catch(() => undefined);
    });
  });
  browser.on('Browser.downloadProgress', ({ guid, state }) => {
    const download = downloads.get(guid);
    if (state === 'inProgress' || !download) return;
    downloads.delete(guid);
    const file = join(workFolder, guid);
    if (state !== 'completed') return;
    const { name, allowed } = download;
    allowed
      .then((may) => (may ? handOver(file, name) : rm(file, { force: true })))
      .catch((error: Error) => {
        console.warn(`[dovra] The download ${name} stayed at ${file}: ${error.message}`);
      });
  });
  // The engine would replace a file of the same name, so it saves under numbers of its own.
  await browser.send('Browser.setDownloadBehavior', {
    behavior: 'allowAndName',
    downloadPath: workFolder,
    eventsEnabled: true,
  });
}

async function handOver(file: string, suggested: string) {
  const folder = await downloadFolder();
  await mkdir(folder, { recursive: true });
  const { name, ext } = parse(basename(suggested) || 'download');
  for (let copy = 0; ; copy++) {
    const target = join(folder, copy ? `${name} (${copy})${ext}` : `${name}${ext}`);
    try {
      await copyFile(file, target, constants.COPYFILE_EXCL);
      return await rm(file, { force: true });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

async function downloadFolder(): Promise<string> {
  const home = homedir();
  // Linux lets the user choose, and names the folder in the user's language.
  const settings = join(process.env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs');
  const chosen = /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(await readFile(settings, 'utf8').catch(() => ''))?.[1];
  return chosen?.replace('$HOME', home) ?? join(home, 'Downloads');
}

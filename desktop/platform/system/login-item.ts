/*
 * Adds or removes what starts the app at login: a value under the user's `Run` key on Windows, a
 * launch agent file on macOS. Other platforms fall through without an error. Both directions can
 * be repeated, since adding overwrites and removing tolerates an entry that is already gone.
 * `hidden` reaches macOS alone.
 */
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { ownCommand, run } from './programs.ts';

/** Opens the app when the user logs in, or no longer. Windows and macOS only. */
export async function setOpenAtLogin(appName: string, open: boolean, hidden: boolean): Promise<void> {
  if (process.platform === 'win32') await setOnWindows(appName, open);
  if (process.platform === 'darwin') await setOnMac(appName, open, hidden);
}

async function setOnWindows(appName: string, open: boolean) {
  const entry = ['HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run', '/v', appName];
  const command = ownCommand()
    .map((part) => `"${part}"`)
    .join(' ');
  // `/f` keeps `reg` from asking before it overwrites an existing value.
  if (open) return void (await run('reg', ['add', ...entry, '/d', command, '/f']));
  // It fails when there is no entry, which is what was wanted.
  await run('reg', ['delete', ...entry, '/f']).catch(() => undefined);
}

async function setOnMac(appName: string, open: boolean, hidden: boolean) {
  const label = `app.${appName.toLowerCase()}.login`;
  const folder = join(homedir(), 'Library/LaunchAgents');
  const file = join(folder, `${label}.plist`);
  if (!open) return rm(file, { force: true });

  // Only an installed app bundle can be opened hidden.
  const bundle = /^.*?\.app(?=\/)/.exec(process.execPath)?.[0];
  // For `/Applications/A.app/Contents/MacOS/A` the bundle is `/Applications/A.app`; the lazy match
  // stops at the outermost one. Without a bundle the plain command is used and `hidden` has no
  // effect.
  const command = bundle ? ['/usr/bin/open', ...(hidden ? ['-j'] : []), '-a', bundle] : ownCommand();
  const strings = command.map((part) => `<string>${escapeXml(part)}</string>`);
  await mkdir(folder, { recursive: true });
  // Nothing is started here: launchd picks the file up at the next login.
  await writeFile(
    file,
    `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
<key>Label</key><string>${label}</string>
<key>ProgramArguments</key><array>${strings.join('')}</array>
<key>RunAtLoad</key><true/>
</dict></plist>
`,
  );
}

const escapeXml = (text: string) =>
  text.replace(/[&<>]/g, (character) => ({ '&': '&amp;', '<': '&lt;', '>': '&gt;' })[character] ?? '');

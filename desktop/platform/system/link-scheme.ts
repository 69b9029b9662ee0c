/*
 * Makes the app the opener of a link scheme, with registry keys on Windows, a desktop entry plus
 * `xdg-mime` on Linux, and no action elsewhere. Both routes build the launch command from
 * `ownCommand` and end it with a placeholder that the system replaces with the link. Their steps
 * run one after the other, so a failing one rejects the call and leaves the later ones undone.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { ownCommand, run } from './programs.ts';

/** Has the system open links of a scheme with this app. On macOS the app bundle itself declares its schemes. */
export async function registerLinkScheme(scheme: string, appName: string): Promise<void> {
  if (process.platform === 'win32') await registerOnWindows(scheme, appName);
  if (process.platform === 'linux') await registerOnLinux(scheme, appName);
}

async function registerOnLinux(scheme: string, appName: string) {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications');
  const file = `${scheme}-link.desktop`;
  const entry = [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${appName}`,
    `Exec=${ownCommand().map(quoteForDesktopEntry).join(' ')} %u`,
    'NoDisplay=true',
    `MimeType=x-scheme-handler/${scheme};`,
  ];
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, file), `${entry.join('\n')}\n`);
  await run('xdg-mime', ['default', file, `x-scheme-handler/${scheme}`]);
}

/**
 * Backslashes for the quoting come first, then all are doubled for the file's own string escaping:
 * `a$b` turns into `a\$b`, then `a\\$b`. A lone percent sign would start a field code like `%u`.
 */
const quoteForDesktopEntry = (argument: string) =>
  `"${argument
    .replace(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`;

async function registerOnWindows(scheme: string, appName: string) {
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  const command = [...ownCommand().map((part) => `"${part}"`), '"%1"'].join(' ');
  await run('reg', ['add', key, '/ve', '/d', `URL:${appName}`, '/f']);
  await run('reg', ['add', key, '/v', 'URL Protocol', '/d', '', '/f']);
  await run('reg', ['add', `${key}\\shell\\open\\command`, '/ve', '/d', command, '/f']);
}

/*
 * Runs `showSystemMessageBox` against shell scripts that stand in for the system's dialog
 * programs. Each script records its arguments in a file and then ends as the case dictates, so a
 * test can check both the answered button and the text that reached the program. The platform is
 * passed in, which lets one machine cover the branches of all three systems.
 */
import { chmodSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../../testing/temporary-folder.ts';
import { showSystemMessageBox } from './message-box.ts';

/**
 * `primary` and `cancel` leave index 1 as the extra button, so the three outcomes can be told
 * apart.
 */
const box = {
  kind: 'error' as const,
  title: 'Dovra could not start',
  message: '$(touch hacked) `touch hacked`; "touch" <b>hacked</b>',
  detail: 'Error code: X',
  buttons: ['Restart', 'Open folder', 'Quit'],
  primary: 0,
  cancel: 2,
};

/** A system with these programs alone, each of which notes its arguments and answers as told. */
function systemWith(programs: Record<string, string>) {
  const folder = temporaryFolder();
  mkdirSync(join(folder, 'bin'));
  for (const [name, answer] of Object.entries(programs)) {
    const file = join(folder, 'bin', name);
    writeFileSync(file, `#!/bin/sh\nprintf '%s\\n' "$@" > ${folder}/${name}\n${answer}\n`);
    chmodSync(file, 0o755);
  }
  // PATH is replaced, not extended, so a real dialog program can't answer. In the `kdialog` case,
  // `zenity` fails to spawn and the next candidate gets its turn.
  vi.stubEnv('PATH', [join(folder, 'bin')].join(delimiter));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true, force: true });
  });
  return (name: string) => readFileSync(join(folder, name), 'utf8');
}

// The expected index follows each program's own convention: `xmessage` counts from 101, so 102
// gives 1, while `kdialog` returns the index itself. The scripts need `/bin/sh`, hence the skip on
// Windows.
test.skipIf(process.platform === 'win32').each([
  ['linux', 'zenity', 'exit 0', 0],
  ['linux', 'zenity', 'echo "Open folder"; exit 1', 1],
  ['linux', 'zenity', 'exit 1', 2],
  ['linux', 'kdialog', 'exit 1', 1],
  ['linux', 'xmessage', 'exit 102', 1],
  ['linux', 'xmessage', 'exit 1', 2],
  ['darwin', 'osascript', 'echo "button returned:Open folder"', 1],
  ['darwin', 'osascript', 'exit 1', 2],
  ['win32', 'powershell.exe', 'exit 0', 2],
] as const)(
  'on %s the box of %s that ends with "%s" answers %i',
  async (system, program, answer, expected) => {
    const argumentsOf = systemWith({ [program]: answer });
    expect(await showSystemMessageBox(box, system)).toBe(expected);
    // The text is one argument, or no part of the command at all.
    if (system === 'win32') expect(argumentsOf(program)).not.toContain('hacked');
    else expect(argumentsOf(program)).toMatch(/^(--text=)?\$\(touch hacked\)[^]*Error code: X\n/m);
  },
);

test('a system without any such program says so', async () => {
  systemWith({});
  expect(await showSystemMessageBox(box, 'linux')).toBeNull();
});

/**
 * A box of the system's own, for when no window of ours can hold one. Texts go to each program as arguments or through
 * its environment, and never into a command or a script.
 */
import { spawn } from 'node:child_process';
import type { MessageBox } from '../platform.ts';

interface BoxProgram {
  program: string;
  args: readonly string[];
  env?: Record<string, string>;
  /** The index of the button; null when the program could not show the box. */
  answer: (code: number, printed: string) => number | null;
}

/** Answers the index of the button, or null where the system has no such program. */
export async function showSystemMessageBox(
  box: MessageBox,
  system: NodeJS.Platform = process.platform,
): Promise<number | null> {
  for (const candidate of programsFor(system, box)) {
    const answer = await ask(candidate, box.cancel);
    if (answer !== null) return answer;
  }
  return null;
}

function programsFor(system: NodeJS.Platform, box: MessageBox): BoxProgram[] {
  const text = [box.message, box.detail].filter(Boolean).join('\n\n');
  if (system === 'win32') return [windowsBox(box, text)];
  if (system === 'darwin') return [macBox(box, text)];
  return [zenity(box, text), kdialog(box, text), xmessage(box, text)];
}

function zenity({ title, buttons, primary, cancel }: MessageBox, text: string): BoxProgram {
  const others = buttons.filter((_label, index) => index !== primary && index !== cancel);
  const single = primary === cancel;
  return {
    program: 'zenity',
    args: [
      single ? '--info' : '--question',
      '--no-markup',
      '--width=480',
      `--title=${title}`,
      `--text=${text}`,
      `--ok-label=${buttons[primary]}`,
      ...(single ? [] : [`--cancel-label=${buttons[cancel]}`]),
      ...others.map((label) => `--extra-button=${label}`),
    ],
    answer: (code, printed) => {
      if (code === 0) return primary;
      const other = buttons.indexOf(printed);
      // Without a display it fails in the same way, and says so.
      return code === 1 ? (other >= 0 ? other : cancel) : null;
    },
  };
}

function kdialog({ title, buttons, cancel }: MessageBox, text: string): BoxProgram {
  const labels = ['--yes-label', '--no-label', '--cancel-label'];
  const kind = ['--msgbox', '--warningyesno', '--warningyesnocancel'][buttons.length - 1] ?? '--msgbox';
  return {
    program: 'kdialog',
    args: [
      ...['--title', title, kind, text],
      ...(buttons.length > 1 ? buttons.flatMap((label, index) => [labels[index] ?? '', label]) : []),
    ],
    answer: (code) => (code > 2 ? null : code < buttons.length ? code : cancel),
  };
}

function xmessage({ title, buttons, primary, cancel }: MessageBox, text: string): BoxProgram {
  const first = 101;
  return {
    program: 'xmessage',
    args: [
      ...['-center', '-title', title],
      ...['-buttons', buttons.map((label, index) => `${label}:${first + index}`).join()],
      // It breaks no lines by itself.
      ...['-default', buttons[primary] ?? '', text.replace(/(.{1,80})(?: +|$)/gm, '$1\n')],
    ],
    // 1 is both a closed box and a display that can't be reached; nobody sees the difference.
    answer: (code) => (code >= first ? code - first : cancel),
  };
}

const macBox = ({ title, buttons, primary, cancel }: MessageBox, text: string): BoxProgram => ({
  program: 'osascript',
  args: [
    ...['-e', 'on run argv'],
    ...['-e', 'set labels to items 4 thru -1 of argv'],
    ...['-e', 'set chosen to (item 3 of argv) as integer'],
    ...[
      '-e',
      'display dialog (item 2 of argv) with title (item 1 of argv) buttons labels default button chosen with icon stop',
    ],
    ...['-e', 'end run'],
    ...[title, text, String(primary + 1), ...buttons],
  ],
  answer: (code, printed) => {
    const chosen = buttons.indexOf(printed.replace(/^button returned:/, ''));
    return code === 0 && chosen >= 0 ? chosen : cancel;
  },
});

/** Windows brings a box whose buttons can't be named, so this one only tells. */
const windowsBox = ({ title, cancel }: MessageBox, text: string): BoxProgram => ({
  program: 'powershell.exe',
  args: [
    '-NoProfile',
    '-Command',
    "Add-Type -AssemblyName PresentationFramework; [void][System.Windows.MessageBox]::Show($env:DOVRA_BOX_TEXT, $env:DOVRA_BOX_TITLE, 'OK', 'Error')",
  ],
  env: { DOVRA_BOX_TITLE: title, DOVRA_BOX_TEXT: text },
  answer: (code) => (code === 0 ? cancel : null),
});

function ask({ program, args, env, answer }: BoxProgram, cancel: number): Promise<number | null> {
  return new Promise((resolve) => {
    const child = spawn(program, args, {
      stdio: ['ignore', 'pipe', 'ignore'],
      env: { ...process.env, ...env },
      windowsHide: true,
    });
    let printed = '';
    child.stdout.on('data', (chunk: Buffer) => (printed += chunk.toString()));
    child.on('error', () => resolve(null));
    // Whoever ends the program has closed the box.
    child.on('close', (code) => resolve(code === null ? cancel : answer(code, printed.trim())));
  });
}

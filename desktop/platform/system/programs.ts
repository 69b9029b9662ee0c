/** The programs of the system that do what a web engine can't. */
import { execFile, spawn, type ChildProcess } from 'node:child_process';
import { promisify } from 'node:util';

export const run = promisify(execFile);

/** Starts a program that lives on its own. Failures are logged: nothing waits for it. */
export function start(
  program: string,
  args: readonly string[],
  env: Readonly<Record<string, string>> = {},
): ChildProcess {
  const child = spawn(program, args, {
    stdio: 'ignore',
    detached: true,
    windowsHide: true,
    env: { ...process.env, ...env },
  });
  child.on('error', (error) => console.warn(`[dovra] ${program} could not be started: ${error.message}`));
  child.unref();
  return child;
}

/** Opens an address or a folder with the program that the user has chosen for it. */
export function openWithSystem(target: string): void {
  if (process.platform === 'win32') start('rundll32', ['url.dll,FileProtocolHandler', target]);
  else start(process.platform === 'darwin' ? 'open' : 'xdg-open', [target]);
}

/** How the system starts this app again: the program, then its arguments. */
export function ownCommand(): string[] {
  return [process.execPath, ...process.execArgv, ...process.argv.slice(1, 2)];
}

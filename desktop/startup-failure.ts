import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PlatformError, type Desktop } from './platform/platform.ts';
import type { WriteRuntimeLog } from './runtime/log.ts';

export type FailureChoice = 'restart' | 'diagnostics' | 'quit';

export const failureButtons = ['Restart Dovra', 'Open diagnostics folder', 'Quit'];
export const failureChoices: readonly FailureChoice[] = ['restart', 'diagnostics', 'quit'];

/** Tells the user, once and with a code for support, that the app could not start. Answers what to do next. */
export async function reportStartupFailure(
  failure: unknown,
  userDataPath: string,
  desktop: Pick<Desktop, 'showMessageBox'>,
  log: WriteRuntimeLog,
): Promise<FailureChoice> {
  console.error('[dovra] Startup failed:', failure);
  const code = startupErrorCode(failure);
  const text = failure instanceof Error ? failure.message : String(failure);
  log('startup-failed', `${code}: ${text.slice(0, 500)}`);

  const choice = await desktop.showMessageBox({
    kind: 'error',
    title: 'Dovra could not start',
    message:
      obstacle(text, userDataPath) ??
      // What is wrong with the browser only its own message can tell.
      (failure instanceof PlatformError ? text : 'Dovra could not start its secure local service.'),
    detail:
      'No CRM data was changed. Restart Dovra to retry. If the problem continues, open the diagnostics folder and ' +
      `send the latest log to support.\n\nError code: ${code}`,
    buttons: failureButtons,
    primary: 0,
    cancel: 2,
  });
  return failureChoices[choice] ?? 'quit';
}

/** What the user can clear away, whichever part of the app has stumbled over it; null when it is nothing of that kind. */
function obstacle(text: string, userDataPath: string): string | null {
  const [, port] = /^DOVRA_PORT_IN_USE: .*port (\d+)/i.exec(text) ?? [];
  if (port) {
    return `Another program uses port ${port}, which Dovra needs. Close that program, or choose another port in the setting PORT.`;
  }
  if (text.startsWith('DOVRA_PORT_')) return text.replace(/^\w+: /, '');
  const writing = writingFault(userDataPath);
  if (/ENOSPC|EDQUOT|SQLITE_FULL|disk is full|no space left/i.test(`${text} ${writing}`)) {
    return 'The disk of this computer is full. Free some space, then start Dovra again.';
  }
  // Other things may be refused as well, such as to run the browser.
  if (
    writing ||
    /EROFS|E(ACCES|PERM): [^,]*, (open|mkdir|rename|unlink|copyfile)|readonly database/.test(text)
  ) {
    return `Dovra may not write to its folder, ${userDataPath}. Allow it to, or choose another folder in the setting DOVRA_USER_DATA_PATH.`;
  }
  return null;
}

/** Many a failure hides its cause, so a file of some size is tried: the code of what went wrong, or nothing. */
function writingFault(folder: string): string {
  const file = join(folder, `trial-${process.pid}`);
  try {
    mkdirSync(folder, { recursive: true });
    writeFileSync(file, Buffer.alloc(1024 * 1024));
    return '';
  } catch (error) {
    return (error as NodeJS.ErrnoException).code ?? '';
  } finally {
    rmSync(file, { force: true });
  }
}

/** The head of the failure's message, in characters that survive a log, a mail and a phone call. */
function startupErrorCode(failure: unknown): string {
  if (failure instanceof PlatformError) return failure.code;
  const message = (failure instanceof Error && failure.message) || 'startup_failed';
  return (message.split(':')[0] ?? '').replace(/[^A-Za-z0-9_-]/g, '_').slice(0, 60);
}

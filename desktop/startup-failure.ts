import { PlatformError, type Desktop } from './platform/platform.ts';
import type { WriteRuntimeLog } from './runtime/log.ts';

export type FailureChoice = 'restart' | 'diagnostics' | 'quit';

const choices: readonly FailureChoice[] = ['restart', 'diagnostics', 'quit'];

/** Tells the user, once and with a code for support, that the app could not start. Answers what to do next. */
export async function reportStartupFailure(
  failure: unknown,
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
    // What is wrong with the browser only its own message can tell.
    message: failure instanceof PlatformError ? text : 'Dovra could not start its secure local service.',
    detail:
      'No CRM data was changed. Restart Dovra to retry. If the problem continues, open the diagnostics folder and ' +
      `send the latest log to support.\n\nError code: ${code}`,
    buttons: ['Restart Dovra', 'Open diagnostics folder', 'Quit'],
    primary: 0,
    cancel: 2,
  });
  return choices[choice] ?? 'quit';
}

/** The head of the failure's message, in characters that survive a log, a mail and a phone call. */
function startupErrorCode(failure: unknown): string {
  if (failure instanceof PlatformError) return failure.code;
  const message = (failure instanceof Error && failure.message) || 'startup_failed';
  return (message.split(':')[0] ?? '').replace(/[^A-Za-z0-9_-]/g, '_').slice(0, 60);
}

import { createRedactor } from '../../shared/redact.ts';

export interface Log {
  info(message: string): void;
  warn(message: string, details?: unknown): void;
  error(message: string, details?: unknown): void;
}

type Console = Pick<typeof console, 'info' | 'warn' | 'error'>;

/**
 * The service's one way out for log lines. Whatever a caller hands over, known secrets and anything that looks
 * like a token or a password in an address leaves as "[redacted]".
 */
export function createLog(secrets: string[], output: Console = console): Log {
  const clean = createRedactor(secrets);
  const write = (level: keyof Console, message: string, details?: unknown) => {
    if (details === undefined) output[level](clean(message));
    else output[level](clean(message), clean(describe(details)));
  };
  return {
    info: (message) => write('info', message),
    warn: (message, details) => write('warn', message, details),
    error: (message, details) => write('error', message, details),
  };
}

function describe(details: unknown): string {
  if (details instanceof Error) return details.message;
  return typeof details === 'string' ? details : JSON.stringify(details);
}

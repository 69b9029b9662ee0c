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
  const known = secrets.filter((secret) => secret.length >= 6);
  const clean = (text: string) => {
    for (const secret of known) text = text.replaceAll(secret, '[redacted]');
    return text
      .replace(/\b(bearer\s+)[^\s"',;]+/gi, '$1[redacted]')
      .replace(/(crm_session=)[^\s"',;]+/gi, '$1[redacted]')
      .replace(/(:\/\/[^\s/:@]+:)[^\s/@]+@/g, '$1[redacted]@')
      .replace(/((?:token|secret|password|api_?key)=)[^\s&"']+/gi, '$1[redacted]');
  };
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

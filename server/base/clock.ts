/** Time as the service sees it. Tests bring their own, so that days and time-outs pass at once. */
export interface Clock {
  /** Milliseconds since the epoch. */
  millis(): number;
  /** The current instant as every stored time is written: ISO-8601 UTC with milliseconds. */
  now(): string;
  /** Runs `work` once after the delay. The timer alone never keeps the process alive. */
  after(delayMs: number, work: () => void): Timer;
}

export interface Timer {
  cancel(): void;
}

export const systemClock: Clock = {
  millis: () => Date.now(),
  now: () => new Date().toISOString(),
  after(delayMs, work) {
    const handle = setTimeout(work, delayMs);
    handle.unref();
    return { cancel: () => clearTimeout(handle) };
  },
};

/** The calendar day (`YYYY-MM-DD`) of an instant on this machine's own calendar. */
export function localDay(instant: Date | number): string {
  const date = new Date(instant);
  const two = (part: number) => String(part).padStart(2, '0');
  return `${date.getFullYear()}-${two(date.getMonth() + 1)}-${two(date.getDate())}`;
}

/**
 * Milliseconds of a stored instant, NaN when it is unreadable. Stored times come in two forms: ours (ISO-8601)
 * and the database's own default, `YYYY-MM-DD HH:MM:SS`, which is UTC without saying so.
 */
export function parseInstant(text: string | null | undefined): number {
  if (!text) return NaN;
  const databaseForm = /^(\d{4}-\d\d-\d\d) (\d\d:\d\d:\d\d(?:\.\d+)?)$/.exec(text);
  return Date.parse(databaseForm ? `${databaseForm[1]}T${databaseForm[2]}Z` : text);
}

import { appendFileSync, mkdirSync, renameSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { Clock } from '../../shared/clock.ts';
import { createRedactor } from '../../shared/redact.ts';

/** Above this size the file makes room for a new one, and one older file is kept. */
const maxBytes = 2 * 1024 * 1024;

/** Writes one line to the runtime log. It never fails: no log is worth a creator's session. */
export type WriteRuntimeLog = (scope: string, message?: string) => void;

interface RuntimeLogOptions {
  folder: string;
  clock: Clock;
  secrets: readonly string[];
  print?: (line: string) => void;
}

/** What support needs to know of a run goes to `sync.log` in the logs folder, and to the console as well. */
export function createRuntimeLog({ folder, clock, secrets, print }: RuntimeLogOptions): WriteRuntimeLog {
  const file = join(folder, 'sync.log');
  const previous = `${file}.previous`;
  const redact = createRedactor(secrets);
  const echo = print ?? ((line) => process.env.NODE_ENV !== 'test' && console.log(line));

  return (scope, message = '') => {
    // One line for each call: a text from outside must not pass for lines of the shell's own.
    const line = redact(`${clock.now()} [${scope}] ${message.replace(/[\r\n]+/g, ' ')}\n`);
    try {
      mkdirSync(folder, { recursive: true });
      if ((statSync(file, { throwIfNoEntry: false })?.size ?? 0) > maxBytes) {
        rmSync(previous, { force: true });
        renameSync(file, previous);
      }
      appendFileSync(file, line, { mode: 0o600 });
    } catch {
      // A line is missing then.
    }
    echo(line.trim());
  };
}

/** Notes how something stands, with `state` in place of the message where that holds figures. */
export type NoteState = (subject: string | number, message: string, state?: string) => void;

/** A state is news only when it has changed. Said again with every look, it would push the log's earlier days out. */
export function notesOfStates(write: (message: string) => void): NoteState {
  const states = new Map<string | number, string>();
  return (subject, message, state = message) => {
    if (states.get(subject) === state) return;
    states.set(subject, state);
    write(message);
  };
}

import type { Writer } from './database.ts';

/**
 * Puts one kind of record in order after the work of two machines has come together. What either of them looked up as it
 * wrote, a buyer by name or a sale's offer, may have another answer now.
 *
 * Every machine does the same with the same rows, and doing it again changes nothing. Rows that are right already must
 * not be written, or two machines would send them to and fro.
 */
export interface Settlement {
  /** For the log, when it fails: "Can't settle <name>". */
  name: string;
  settle(db: Writer, agencyId: number): void;
}

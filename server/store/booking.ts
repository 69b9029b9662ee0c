import type { Writer } from './database.ts';

/**
 * Work that books money for a creator. Other devices may have booked the same: then it is done once more on top of their
 * books, with the id that the creator has there, perhaps after a restart. So all that it needs is in `input`, which is
 * kept as JSON, and `name` mustn't change. Ids of agencies and people hold for one run only: an `agencyId` in `input` is
 * renewed, and nothing else there may depend on one. An `event` in its result is followed too.
 */
export interface Booking<Input extends object = object, Result = unknown> {
  name: string;
  work(db: Writer, creatorId: number, input: Input): Result;
  /** What does the same as both did, an earlier one of its kind and then this: only that is kept to be done again. */
  together?(input: Input, earlier: Input): Input | undefined;
}

/** What may have been reported for money that is in the books already. */
export interface StoredReports {
  event(id: number): { booking: Booking; input: object };
  /** Days of one creator's income, by the ids of their rows. */
  days(ids: readonly number[]): { booking: Booking; input: object };
}

/** Does it now, all of the work or nothing. */
export type Book = <Input extends object, Result>(
  booking: Booking<Input, Result>,
  creatorId: number,
  input: Input,
) => Result;

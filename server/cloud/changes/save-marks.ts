import { randomBytes } from 'node:crypto';
import type { Clock } from '../../base/clock.ts';
import type { Writer } from '../../store/database.ts';

// The answer to a save may get lost, and others may save on top of it before anybody here asks again. So each copy names
// the latest save of every machine that it holds. What was changed before that save isn't made again: it would undo what
// others have changed since, and bring back what they have deleted.

/** Copies name no more runs than this. */
const mostRuns = 100;

export type SaveMarks = ReturnType<typeof createSaveMarks>;

export function createSaveMarks({ db, clock }: { db: Writer; clock: Clock }) {
  /** This run of the service. Later runs have later names. */
  const run = `${clock.millis()}-${randomBytes(4).toString('hex')}`;
  // Changes that an earlier run has sent keep their numbers.
  let last = db.value<number>('SELECT MAX(is_sent) FROM own_changes') ?? 0;
  return {
    run,
    /** The number of the latest save, whatever became of it. */
    get last() {
      return last;
    },
    /** Right before the agency's workspace is written for an upload. Answers the save's number. */
    board(agencyId: number): number {
      last += 1;
      db.run(
        `INSERT INTO workspace_saves (agency_id, saved_by, number) VALUES (?, ?, ?)
         ON CONFLICT DO UPDATE SET number = excluded.number`,
        [agencyId, run, last],
      );
      db.run(
        `DELETE FROM workspace_saves WHERE agency_id = @agencyId AND saved_by NOT IN (
           SELECT saved_by FROM workspace_saves WHERE agency_id = @agencyId ORDER BY saved_by DESC LIMIT @mostRuns)`,
        { agencyId, mostRuns },
      );
      return last;
    },
  };
}

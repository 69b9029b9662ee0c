import type { Clock } from '../../base/clock.ts';
import type { Writer } from '../../store/database.ts';
import type { CloudAccountClient } from '../account-service/client.ts';
import { drafts } from '../changes/drafts.ts';
import type { OwnChanges } from '../changes/own-changes.ts';
import type { Tie } from './ties.ts';

// A machine that needs a minute for an upload gets none through while another one saves every half minute. It can't tell
// anybody, since only saves reach the others. So a big workspace is saved in rounds, and each round ends with a pause.
//
// - The copy says when the pause is, by the cloud's clock: those of the machines differ.
// - In it only they go on who were waiting when it began, and have had no turn of late.
// - It ends early once nobody has saved for as long as a slow machine needs, so it costs nothing where saves are that far
//   apart anyway. The next save begins the next round.
// - Who gets two pauses in a row lets the second one go on afterwards: a still slower machine may have lost both.
// - Fans wait for no pause, and neither does somebody who leaves. Such a save begins the next round as well.

/** Any line carries this in an instant, so that nobody has to wait for anybody. */
export const smallBytes = 250_000;
/** Room is made for an upload at half a megabit a second, as far as that takes no more than a minute. */
const slowest = { bytesPerMs: 62.5, uploadMs: 60_000 };
/** To notice the last save, to take it in and to write the copy. */
const spareMs = 15_000;
/** For saves that are on their way when the pause begins. */
const landingMs = 30_000;
/** Five minutes, less a margin. */
const turnWithinMs = 280_000;
/** Enough for a few machines to save in turn. */
const leastWorkMs = 70_000;

/** Before its upload a machine may have to end one download and do another, each four times as quick. */
const quietFor = (bytes: number) =>
  bytes > smallBytes ? Math.round(1.5 * Math.min(slowest.uploadMs, bytes / slowest.bytesPerMs)) + spareMs : 0;
/** At worst a machine waits for one quiet time before a pause, one in it and one in the next, and for the work between. */
const workFor = (quietMs: number) => Math.max(leastWorkMs, turnWithinMs - 3 * quietMs);

/** Its moments are by the cloud's clock. */
interface Pause {
  beginsAt: number;
  endsBy: number;
  quietMs: number;
}

export type WorkspacePauses = ReturnType<typeof createWorkspacePauses>;

export function createWorkspacePauses(deps: {
  db: Writer;
  clock: Clock;
  cloudAccount: Pick<CloudAccountClient, 'millis'>;
  ownChanges: Pick<OwnChanges, 'hasIn'>;
}) {
  const { db, clock, cloudAccount } = deps;

  /** The round that the copy is in, and this machine's part in it. */
  function roundOf(tie: Tie) {
    const pause = db.get<Pause>(
      `SELECT pause_begins_at AS beginsAt, pause_ends_by AS endsBy, pause_quiet_ms AS quietMs
       FROM workspace_saves WHERE agency_id = ? ORDER BY pause_ends_by DESC`,
      [tie.agencyId],
    ) ?? { beginsAt: 0, endsBy: 0, quietMs: 0 };
    const [now, steady] = [cloudAccount.millis(), clock.steady()];
    const pauseAt = steady + pause.beginsAt - now;
    const leftMs = Math.min(pause.endsBy - now, tie.changedAt + pause.quietMs - steady);
    // No round is that long, unless the cloud's clock was set back.
    const isOver = leftMs <= 0 || pauseAt - steady > turnWithinMs;
    const isPaused = !isOver && steady >= pauseAt;
    const workMs = workFor(pause.quietMs);
    const hasSavedOfLate = tie.savedAt >= pauseAt - Math.min(workMs, pause.quietMs);
    const isOwn = isPaused && !hasSavedOfLate && (tie.unsavedSince ?? Infinity) < pauseAt;
    const isOwedTurn = isOwn || (!isOver && tie.savedAt < pauseAt - workMs);
    return { pause, leftMs, isOver, isPaused, isOwedTurn, isOwn };
  }

  function nextPause(quietMs: number): Pause {
    const beginsAt = cloudAccount.millis() + workFor(quietMs);
    return { beginsAt, endsBy: beginsAt + landingMs + quietMs, quietMs };
  }

  /** Without word of the agent's drafts the others would take this machine for lost, and write them again. */
  const isUrgent = (tie: Tie) =>
    tie.hurries > 0 || tie.passengers.size > 0 || deps.ownChanges.hasIn(tie.agencyId, drafts);

  return {
    /** Others have saved in this round and this machine hasn't, or the pause is for it. */
    isOwedTurn: (tie: Tie) => roundOf(tie).isOwedTurn,
    /** How long this machine has to hold its save back, unless another one arrives meanwhile. */
    leftMs(tie: Tie): number {
      const { leftMs, isPaused, isOwn } = roundOf(tie);
      return isPaused && !isOwn && !isUrgent(tie) ? leftMs : 0;
    },
    /** Right before the workspace is written for an upload, once it has the save's mark. Answers whether in its pause. */
    board(tie: Tie): boolean {
      const { isOver, isPaused, isOwn, pause: last } = roundOf(tie);
      const isNewRound = isOver || (isPaused && !isOwn);
      const pause = isNewRound ? nextPause(tie.bytes ? quietFor(tie.bytes) : last.quietMs) : last;
      if (isOwn && tie.pausesInRow % 2 === 1) {
        pause.endsBy = Math.max(pause.endsBy, cloudAccount.millis() + tie.saveMs + pause.quietMs);
      }
      db.run(
        `UPDATE workspace_saves SET pause_begins_at = @beginsAt, pause_ends_by = @endsBy, pause_quiet_ms = @quietMs
         WHERE agency_id = @agencyId`,
        { ...pause, agencyId: tie.agencyId },
      );
      return isOwn;
    },
  };
}

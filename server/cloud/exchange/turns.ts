import type { Clock } from '../../base/clock.ts';
import { type WorkspacePauses, smallBytes } from './pauses.ts';
import type { WorkspacePulls } from './pulls.ts';
import type { Tie, Upload } from './ties.ts';

const mostLooks = 5;
const betweenLooksMs = { least: 1000, most: 5000 };
const betweenPullsMs = 10_000;
/** However slow this machine's own line is. */
const longestRestMs = 60_000;

export type WorkspaceTurns = ReturnType<typeof createWorkspaceTurns>;

/**
 * The cloud takes a save only from a machine that knows the one before. Where several are at work on slow lines, the
 * quickest would shut the others out, so each makes room once it has got through. On a fast line that is no time at all.
 */
export function createWorkspaceTurns(deps: { clock: Clock; pulls: WorkspacePulls; pauses: WorkspacePauses }) {
  const { clock, pulls, pauses } = deps;

  /** Ends at once when somebody is about to leave. */
  function wait(tie: Tie, ms: number): Promise<void> | undefined {
    if (ms <= 0 || tie.hurries > 0) return undefined;
    return new Promise((resolve) => {
      const timer = clock.after(ms, resolve);
      tie.endWait = () => {
        timer.cancel();
        resolve();
      };
    });
  }

  /** What the others save meanwhile comes here, and tells how long the pause goes on. */
  async function sitOut(tie: Tie): Promise<void> {
    for (let leftMs = pauses.leftMs(tie); leftMs > 0; leftMs = pauses.leftMs(tie)) {
      const waiting = wait(tie, Math.min(leftMs, betweenPullsMs));
      tie.wake = tie.endWait;
      await waiting;
      tie.wake = undefined;
      if (!pauses.leftMs(tie)) return;
      // What is wrong, the save itself will tell.
      const pulled = await pulls.refreshDesktopStateFromCloud(tie.agencyId, { force: true }).catch(() => {});
      if (!pulled?.ok) return;
    }
  }

  /** What another machine needs to take a save up and to put its own on top, if its line is like this one. */
  const roundMs = (tie: Tie) => tie.saveMs && Math.min(longestRestMs, tie.pullMs + tie.saveMs);
  const sinceSaved = (tie: Tie) => clock.steady() - tie.savedAt;

  return {
    /** The cloud has taken a save. */
    noteSave(tie: Tie, { beganAt, bytes, isInPause }: Readonly<Upload>): void {
      tie.savedAt = clock.steady();
      tie.pausesInRow = isInPause ? tie.pausesInRow + 1 : 0;
      tie.saveMs = bytes > smallBytes ? tie.savedAt - beganAt : 0;
    },
    /** Before a save: whoever has just saved leaves the others the time for theirs. */
    rest: (tie: Tie) => wait(tie, roundMs(tie) - sinceSaved(tie)),
    /** Before each try: lines that are much slower than this one get through in a common pause. */
    pause: (tie: Tie) => (pauses.leftMs(tie) > 0 ? sitOut(tie) : undefined),
    /** Before another try on top of somebody else's save: whose last one is the longest ago goes first. */
    giveWay(tie: Tie) {
      if (pauses.isOwedTurn(tie)) return undefined;
      const share = tie.saveMs && 1 - sinceSaved(tie) / (4 * roundMs(tie));
      return wait(tie, share > 0 ? share * Math.min(longestRestMs, tie.saveMs) : 0);
    },
    /**
     * Calls `giveUp` when somebody else has saved while an upload is on its way, which the cloud would only refuse at its
     * end. Answers how to stop looking.
     */
    watch(tie: Tie, upload: Readonly<Upload>, giveUp: () => void): () => void {
      if (upload.bytes <= smallBytes) return () => {};
      const { least, most } = betweenLooksMs;
      const pauseMs = tie.saveMs ? Math.min(most, Math.max(least, tie.saveMs / mostLooks)) : most;
      let isOver = false;
      const look = async () => {
        const isInVain = await pulls.isOvertaken(tie).catch(() => false);
        // Once it has left, the newer save may be this one.
        if (isOver || upload.sent === upload.bytes) return;
        if (isInVain) giveUp();
        else timer = clock.after(pauseMs, () => void look());
      };
      let timer = clock.after(tie.saveMs > least ? 0 : pauseMs, () => void look());
      return () => {
        isOver = true;
        timer.cancel();
      };
    },
  };
}

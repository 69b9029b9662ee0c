import type { Clock } from '../base/clock.ts';
import { errorMessage } from '../base/errors.ts';
import type { Log } from '../base/log.ts';
import type { Claim } from '../base/ports.ts';
import type { WorkspaceSaves } from './workspace-saves.ts';
import type { WorkspaceTies } from './workspace-ties.ts';

/** Where others save all the time, it may take a few rounds to get through. */
const longestMs = 60_000;

/**
 * The cloud takes a save only from a machine that knows all that was saved before. So a note that it takes is the first
 * of its kind, and each machine that comes later sees it before its own can be taken.
 */
export function createClaim(deps: {
  clock: Clock;
  log: Log;
  ties: Pick<WorkspaceTies, 'get'>;
  saves: Pick<WorkspaceSaves, 'saveWith'>;
}): Claim {
  return async (agencyId, note, { patienceMs } = {}) => {
    const tie = deps.ties.get(agencyId);
    if (!tie) {
      // Nobody shares this workspace.
      note();
      return true;
    }
    return new Promise((resolve, reject) => {
      let takeBack: (() => void) | undefined;
      let isDecided = false;
      const decide = (answer: () => void) => {
        if (isDecided) return;
        isDecided = true;
        patience.cancel();
        answer();
      };
      const tryNote = () => {
        try {
          takeBack = note();
          if (!takeBack) decide(() => resolve(true));
        } catch (error) {
          const refusal = error as Error;
          decide(() => reject(refusal));
        }
      };
      const giveUp = () => {
        if (patienceMs === undefined) {
          if (!isDecided) takeBack?.();
          decide(() => resolve(false));
          return;
        }
        if (!isDecided && !takeBack) tryNote();
        decide(() => resolve(true));
      };
      const patience = deps.clock.after(patienceMs ?? longestMs, giveUp);
      const cargo = {
        load() {
          if (isDecided) return true;
          tryNote();
          return !isDecided;
        },
        unload() {
          if (isDecided) return;
          takeBack?.();
          takeBack = undefined;
        },
      };
      deps.saves.saveWith(tie, cargo).then(
        ({ skipped }) => (skipped ? giveUp() : decide(() => resolve(true))),
        (error: unknown) => {
          deps.log.warn(`Cloud workspace save failed: ${errorMessage(error)}`);
          giveUp();
        },
      );
    });
  };
}

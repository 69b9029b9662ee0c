import type { Clock } from '../base/clock.ts';
import { errorMessage } from '../base/errors.ts';
import type { Log } from '../base/log.ts';
import type { Claim } from '../base/ports.ts';
import type { WorkspaceSaves } from './workspace-saves.ts';
import type { WorkspaceTies } from './workspace-ties.ts';

const mostRounds = 6;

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
      let rounds = 0;
      let isDecided = false;
      const decide = (answer: () => void) => {
        if (isDecided) return;
        isDecided = true;
        patience?.cancel();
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
      const patience = patienceMs === undefined ? undefined : deps.clock.after(patienceMs, giveUp);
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
          if (++rounds === mostRounds) giveUp();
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

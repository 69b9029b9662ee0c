import type { Clock } from '../../base/clock.ts';
import { errorMessage } from '../../base/errors.ts';
import type { Log } from '../../base/log.ts';
import { ageOf } from '../../base/moments.ts';
import type { Claim } from '../../base/ports.ts';
import type { WorkspaceSaves } from './saves.ts';
import type { WorkspaceTies } from './ties.ts';

/**
 * The cloud takes a save only from a machine that knows all that was saved before. So a note that it takes is the first
 * of its kind, and each machine that comes later sees it before its own can be taken.
 *
 * An upload may last a minute, and nobody gives up while it moves. What the cloud doesn't answer fails by itself.
 */
export function createClaim(deps: {
  clock: Clock;
  log: Log;
  ties: Pick<WorkspaceTies, 'get'>;
  saves: Pick<WorkspaceSaves, 'saveWith'>;
}): Claim {
  return async (agencyId, note, { evenAlone = false } = {}) => {
    const tie = deps.ties.get(agencyId);
    if (!tie) {
      // Nobody shares this workspace.
      note();
      return { knownForMs: 0 };
    }
    return new Promise((resolve, reject) => {
      let takeBack: (() => void) | undefined;
      let isDecided = false;
      const load = () => {
        try {
          takeBack = note();
          if (!takeBack) resolve({ knownForMs: 0 });
        } catch (error) {
          takeBack = undefined;
          reject(error instanceof Error ? error : new Error(String(error)));
        }
        isDecided = !takeBack;
        return !isDecided;
      };
      const unload = () => {
        takeBack?.();
        takeBack = undefined;
      };
      const goOnAlone = () => {
        if (isDecided) return;
        if (!evenAlone) {
          unload();
          resolve(undefined);
        } else if (takeBack ?? load()) resolve({ knownForMs: 0 });
      };
      deps.saves.saveWith(tie, { load, unload }).then(
        ({ skipped }) => (skipped ? goOnAlone() : resolve({ knownForMs: ageOf(deps.clock, tie.leftAt) })),
        (error: unknown) => {
          deps.log.warn(`Cloud workspace save failed: ${errorMessage(error)}`);
          goOnAlone();
        },
      );
    });
  };
}

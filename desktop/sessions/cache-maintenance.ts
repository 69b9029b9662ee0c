import type { Clock, Timer } from '../../shared/clock.ts';
import { isLinkPartition } from '../../shared/fansly/partitions.ts';
import type { IsFanslyUrl } from '../../shared/fansly/site.ts';
import {
  clearFanslyPartitionStorage,
  enforceFanslyCacheBudget,
  listPersistentFanslyPartitions,
} from '../fansly-storage.ts';
import type { Platform } from '../platform/platform.ts';
import type { WriteRuntimeLog } from '../runtime/log.ts';
import type { SessionKeeper } from './keeper.ts';

const delay = 30_000;

interface MaintenanceOptions {
  platform: Pick<Platform, 'partition' | 'pages'>;
  userDataPath: string;
  isFanslyUrl: IsFanslyUrl;
  sessions: Pick<SessionKeeper, 'checkpointAllFanslySessions'>;
  clock: Clock;
  log: WriteRuntimeLog;
}

/**
 * Once in a run, when the start is over, the Fansly caches are brought back to their limits. Sign-ins that were begun
 * for a new creator and cut off, as by a crash, are erased: nobody would find them again.
 */
export function createCacheMaintenance(options: MaintenanceOptions) {
  const { platform, userDataPath, isFanslyUrl, sessions, clock, log } = options;
  let pending: Timer | undefined;

  const isShown = (name: string) =>
    platform.pages().some(({ partition, url }) => partition?.name === name && isFanslyUrl(url));

  async function eraseUnfinishedSignIns() {
    for (const name of listPersistentFanslyPartitions(userDataPath)) {
      if (!isLinkPartition(name) || isShown(name)) continue;
      await clearFanslyPartitionStorage(platform.partition(name), { preserveSignIn: false });
    }
  }

  async function maintain() {
    await eraseUnfinishedSignIns();
    await sessions.checkpointAllFanslySessions('before-cache-maintenance');
    await enforceFanslyCacheBudget({
      userDataPath,
      sessionFromPartition: (name) => platform.partition(name),
      shouldSkipPartition: isShown,
      log: (message) => log('storage', message),
    });
  }

  return {
    scheduleFanslyCacheMaintenance() {
      pending?.cancel();
      pending = clock.after(delay, () => {
        maintain().catch((error: Error) => log('storage', `Cache maintenance failed: ${error.message}`));
      });
    },
    stop: () => pending?.cancel(),
  };
}

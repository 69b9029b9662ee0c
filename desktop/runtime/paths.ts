/** Where the shell and the service keep their files, and what the service is told of it. */
import { copyFileSync, existsSync, mkdirSync, renameSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Clock } from '../../shared/clock.ts';
import { legacyDatabasePath } from '../../shared/legacy-profile.ts';

export interface RuntimePathOptions {
  env: NodeJS.ProcessEnv;
  /** An installed app, as opposed to one that runs from its source tree. */
  packaged: boolean;
  userDataPath: string;
  home: string;
  clock: Clock;
}

export interface RuntimePaths {
  /** A file, or `:memory:`. */
  databasePath: string;
  /** What the service finds in its environment. */
  serviceEnvironment: Record<
    | 'CRM_DATABASE_PATH'
    | 'DOVRA_CLOUD_ONLY'
    | 'DOVRA_SKIP_LEGACY_CREATOR_MIGRATION'
    | 'DOVRA_UNSAVED_WORK_PATH',
    string
  >;
}

export const inMemory = ':memory:';

type Location = Pick<RuntimePathOptions, 'env' | 'packaged' | 'userDataPath'>;

function getRuntimeDatabasePath({ env, packaged, userDataPath }: Location): string {
  if (env.CRM_DATABASE_PATH) return env.CRM_DATABASE_PATH;
  if (packaged && env.DOVRA_CLOUD_ONLY !== '0') return inMemory;
  return join(userDataPath, 'data', 'crm.sqlite');
}

/** Makes the folders and brings older data to its place. A second run finds everything done. */
export function prepareRuntimePaths(options: RuntimePathOptions): RuntimePaths {
  const { env, packaged, userDataPath, home, clock } = options;
  const databasePath = getRuntimeDatabasePath(options);
  if (databasePath === inMemory) {
    retireDatabaseFiles(join(userDataPath, 'data'), clock);
  } else {
    mkdirSync(dirname(databasePath), { recursive: true });
    if (!packaged) copyLegacyDatabase(legacyDatabasePath(home), databasePath);
  }
  return {
    databasePath,
    serviceEnvironment: {
      CRM_DATABASE_PATH: databasePath,
      DOVRA_CLOUD_ONLY: env.DOVRA_CLOUD_ONLY || (packaged ? '1' : '0'),
      DOVRA_SKIP_LEGACY_CREATOR_MIGRATION:
        env.DOVRA_SKIP_LEGACY_CREATOR_MIGRATION || (databasePath === inMemory ? '1' : '0'),
      DOVRA_UNSAVED_WORK_PATH: databasePath === inMemory ? join(userDataPath, 'unsaved-work') : '',
    },
  };
}

/**
 * The newest changes of a database that was not closed are in its write-ahead file alone, so both are copied. The
 * database takes its name last: a copy that was cut short starts anew.
 */
function copyLegacyDatabase(from: string, to: string) {
  if (existsSync(to) || !existsSync(from)) return;
  const unfinished = `${to}.copy`;
  if (existsSync(`${from}-wal`)) copyFileSync(`${from}-wal`, `${to}-wal`);
  copyFileSync(from, unfinished);
  renameSync(unfinished, to);
}

const retiredFiles = ['crm.sqlite', 'network-events.sqlite'].flatMap((name) => [
  name,
  `${name}-wal`,
  `${name}-shm`,
]);

/**
 * With the workspace in the cloud the local files are out of use. They are kept: nobody knows yet whether the cloud
 * has all that they hold. Each time gets a folder of its own, so that nothing is ever overwritten.
 */
function retireDatabaseFiles(dataFolder: string, clock: Clock) {
  const retired = join(dataFolder, 'retired', clock.now().replace(/[:.]/g, '-'));
  for (const name of retiredFiles.filter((name) => existsSync(join(dataFolder, name)))) {
    try {
      mkdirSync(retired, { recursive: true });
      renameSync(join(dataFolder, name), join(retired, name));
    } catch (error) {
      console.warn(`[dovra] could not retire obsolete local cache ${name}: ${String(error)}`);
    }
  }
}

import { homedir } from 'node:os';
import { join } from 'node:path';

export interface AppFolders {
  /** Everything that the app keeps for this user. */
  userData: string;
  logs: string;
}

/** Where the system wants an app to keep its files; the setting `DOVRA_USER_DATA_PATH` names another place. */
export function appFolders(
  appName: string,
  env: NodeJS.ProcessEnv = process.env,
  system: NodeJS.Platform = process.platform,
  home = homedir(),
): AppFolders {
  const own = env.DOVRA_USER_DATA_PATH;
  if (own) return { userData: own, logs: join(own, 'logs') };
  if (system === 'darwin') {
    return {
      userData: join(home, 'Library/Application Support', appName),
      logs: join(home, 'Library/Logs', appName),
    };
  }
  const configuration =
    system === 'win32'
      ? (env.APPDATA ?? join(home, 'AppData/Roaming'))
      : env.XDG_CONFIG_HOME || join(home, '.config');
  const userData = join(configuration, appName);
  return { userData, logs: join(userData, 'logs') };
}

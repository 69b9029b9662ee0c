import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

/**
 * Makes the browser's profile before its first start. The browser would enter the host app in the system's list of apps,
 * from where it opens without the shell; only this setting, which it reads at the installation, keeps it from that.
 */
export async function prepareProfile(profile: string, hostOrigin: string): Promise<void> {
  const folder = join(profile, 'Default');
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const hostApp = {
    manifest_id: `${hostOrigin}/`,
    run_on_os_login: 'blocked',
    force_unregister_os_integration: true,
  };
  const preferences = JSON.stringify({ profile: { web_app: { policy_settings: [hostApp] } } });
  await writeFile(join(folder, 'Preferences'), preferences, { flag: 'wx', mode: 0o600 }).catch(
    (error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error;
    },
  );
}

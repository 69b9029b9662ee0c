import { join } from 'node:path';

/**
 * Where development builds kept their database before the app had a folder of its own: the profile that the web-view
 * shell shared among apps without a name. Only macOS had it. The shell copies the file; the service reads it.
 */
export const legacyDatabasePath = (home: string): string =>
  join(home, 'Library/Application Support/Web Shell/data/crm.sqlite');

/**
 * Lies beside the database: the service leaves it when it has taken over creators of that older one, and the shell
 * carries their Fansly sign-ins to the partitions of their new ids.
 */
export const sessionManifestName = 'fansly-session-migrations.json';

export interface SessionManifest {
  version: 1;
  createdAt: string;
  migrations: { creatorId: number; from: string; to: string }[];
}

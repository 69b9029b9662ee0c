import { join } from 'node:path';

/**
 * Where development builds kept their database before the app had a folder of its own: the profile that the web-view
 * shell shared among apps without a name. Only macOS had it. The shell copies the file; the service reads it.
 */
export const legacyDatabasePath = (home: string): string =>
  join(home, 'Library/Application Support/Web Shell/data/crm.sqlite');

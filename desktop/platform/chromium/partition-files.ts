import { createHash } from 'node:crypto';
import { mkdir, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';

/** Enters a session in the list of those that exist: a folder of its name. The engine keeps the data elsewhere. */
export async function enterPartition(userDataPath: string, folder: string): Promise<void> {
  await mkdir(join(userDataPath, 'Partitions', folder), { recursive: true });
}

/** The bytes of a session's caches on disk; 0 when it has none. */
export async function cacheSize(profile: string, folder: string): Promise<number> {
  const data = await findFolder(join(profile, 'Default/Storage/ext'), engineName(folder));
  if (!data) return 0;
  const sizes = await Promise.all(['Cache', 'Code Cache'].map((cache) => folderSize(join(data, cache))));
  return sizes.reduce((sum, size) => sum + size, 0);
}

/** The engine names a session's folder by the first six bytes of a hash. */
const engineName = (folder: string) =>
  createHash('sha256').update(folder).digest('hex').slice(0, 12).toUpperCase();

/** Sessions lie a few folders deep, below the parts of the host app's name. */
async function findFolder(parent: string, name: string, depth = 4): Promise<string | null> {
  const folders = (await entries(parent)).filter((entry) => entry.isDirectory());
  if (folders.some((folder) => folder.name === name)) return join(parent, name);
  if (depth === 1) return null;
  for (const folder of folders) {
    const found = await findFolder(join(parent, folder.name), name, depth - 1);
    if (found) return found;
  }
  return null;
}

async function folderSize(folder: string): Promise<number> {
  const sizes = (await entries(folder)).map((entry) => {
    const path = join(folder, entry.name);
    // The engine removes files at any time.
    return entry.isDirectory()
      ? folderSize(path)
      : stat(path).then(
          ({ size }) => size,
          () => 0,
        );
  });
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0);
}

const entries = (folder: string) => readdir(folder, { withFileTypes: true }).catch(() => []);

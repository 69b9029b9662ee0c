/**
 * Puts a release in the place of the app. All that can go wrong slowly happens beside the app, while it runs; what is
 * left for the end are two renames, the first of which is taken back if the second fails.
 */
import { existsSync } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { extract } from 'tar';

/** Without it a folder is no app that could start. */
const entryPoint = 'build/desktop/main.js';

export type Installation = ReturnType<typeof createInstallation>;

export function createInstallation(appRoot: string) {
  // Beside the app, since a folder can be renamed only within its disk.
  const work = `${appRoot}.update`;
  const archive = join(work, 'release.tgz');
  const next = join(work, 'app');
  const previous = join(work, 'previous');

  return {
    /** Where the release's file goes. What an earlier update has left is removed. */
    async prepare(): Promise<string> {
      await rm(work, { recursive: true, force: true });
      await mkdir(work, { recursive: true });
      return archive;
    },
    /** Unpacks the release beside the app. */
    async unpack(): Promise<void> {
      await mkdir(next);
      await extract({ file: archive, cwd: next, strict: true });
      if (!existsSync(join(next, entryPoint))) throw new Error('The update holds no app');
      await rm(archive);
    },
    /** Makes the unpacked release the app. Nothing of the app may run from its folder any more. */
    async replace(): Promise<void> {
      // Windows keeps a folder in place while a process works in it.
      process.chdir(dirname(appRoot));
      await rename(appRoot, previous);
      try {
        await rename(next, appRoot);
      } catch (error) {
        await rename(previous, appRoot);
        throw error;
      }
    },
    discard: () => rm(work, { recursive: true, force: true }),
  };
}

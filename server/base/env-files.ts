import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { parseEnv } from 'node:util';

/**
 * The nearest folder above the running code that holds `package.json`, so that the settings files, the data folder
 * and the built front end are found alike from the sources and from a build folder.
 */
export function findAppRoot(start: string): string {
  for (let folder = start; ; folder = dirname(folder)) {
    if (existsSync(join(folder, 'package.json'))) return folder;
    if (dirname(folder) === folder) throw new Error(`No package.json above ${start}`);
  }
}

/** The environment filled up from `.env.local` and then `.env`. A variable that is set, even to nothing, stays. */
export function loadEnvironment(appRoot: string, environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const files = ['.env.local', '.env'].map((name) => join(appRoot, name)).filter((file) => existsSync(file));
  return files.reduce<NodeJS.ProcessEnv>(
    (filled, file) => ({ ...parseEnv(readFileSync(file, 'utf8')), ...filled }),
    environment,
  );
}

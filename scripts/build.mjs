import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import { pageScripts } from './page-script.mjs';
import { root, runTool } from './process.mjs';

const stampFile = join(root, 'build/stamps.json');

// What each bundle is made of, and how it is built into a folder. Only parts whose sources have changed are.
const nodeBundle = (name, folders) => ({
  name,
  folders,
  output: `build/${name}/main.js`,
  async build(folder) {
    const { build } = await import('esbuild');
    await build({
      entryPoints: [join(root, name, 'main.ts')],
      outfile: join(folder, 'main.js'),
      bundle: true,
      platform: 'node',
      format: 'esm',
      target: 'node20',
      packages: 'external',
      plugins: [pageScripts],
      sourcemap: true,
      logLevel: 'warning',
    });
  },
});

const parts = [
  nodeBundle('server', ['server', 'shared']),
  nodeBundle('desktop', ['desktop', 'page-bridge', 'shared']),
  nodeBundle('testing', ['testing', 'server', 'desktop', 'page-bridge', 'shared']),
  nodeBundle('bench', ['bench', 'testing', 'server', 'desktop', 'page-bridge', 'shared']),
  {
    name: 'renderer',
    folders: ['renderer', 'shared'],
    output: 'dist/index.html',
    // In a process of its own, since it makes NODE_ENV "production" for all that comes after.
    // Its lock keeps builds out of each other's output, which is a folder for each here.
    build: (folder) =>
      runTool('vite', [
        'build',
        ...['--config', 'vite.config.ts', '--logLevel', 'warn'],
        ...['--outDir', folder, '--bypass-lock'],
      ]),
  },
];

/** Builds what has changed: every part, or those that are named. */
export async function build(names = parts.map(({ name }) => name)) {
  const stamps = readStamps();
  await Promise.all(
    parts.map(async (part) => {
      if (!names.includes(part.name) || !existsSync(join(root, part.folders[0]))) return;
      const stamp = fingerprint(part.folders);
      if (stamps[part.name] === stamp && existsSync(join(root, part.output))) return;
      // As deep as its place, or the source maps would lead astray.
      const draft = join(root, `build/${part.name}.${process.pid}`);
      try {
        await part.build(draft);
        publish(draft, join(root, part.output));
      } finally {
        rmSync(draft, { recursive: true, force: true });
      }
      keepStamp(part.name, stamp);
    }),
  );
}

/**
 * Puts a finished build in the place of the old one, file by file and the entry last: another build may end at the same
 * time and an app may be starting, but nobody ever finds an entry without all that it needs.
 */
export function publish(draft, entry) {
  const place = dirname(entry);
  const files = filesOf(draft).sort((a, b) => Number(a === basename(entry)) - Number(b === basename(entry)));
  for (const file of files) {
    mkdirSync(dirname(join(place, file)), { recursive: true });
    renameSync(join(draft, file), join(place, file));
  }
  for (const file of filesOf(place)) if (!files.includes(file)) rmSync(join(place, file), { force: true });
}

const filesOf = (folder) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)));

/** What each part was last built from. An unreadable file only costs a build. */
export function readStamps(file = stampFile) {
  try {
    const stamps = JSON.parse(readFileSync(file, 'utf8'));
    return stamps && typeof stamps === 'object' ? stamps : {};
  } catch {
    return {};
  }
}

/** Other builds may run at the same time: theirs stay, and nobody ever finds half a file. */
export function keepStamp(name, stamp, file = stampFile) {
  mkdirSync(dirname(file), { recursive: true });
  const draft = `${file}.${process.pid}`;
  writeFileSync(draft, JSON.stringify({ ...readStamps(file), [name]: stamp }, null, 2));
  renameSync(draft, file);
}

/** A hash over the sources' names and contents; tests are no part of a bundle. */
function fingerprint(folders) {
  const hash = createHash('sha256');
  const common = ['package-lock.json', 'vite.config.ts', 'scripts/build.mjs', 'scripts/page-script.mjs'];
  const sources = folders
    .filter((folder) => existsSync(join(root, folder)))
    .flatMap((folder) => filesOf(join(root, folder)).map((file) => join(root, folder, file)))
    .filter((file) => !basename(file).includes('.test.'));
  for (const file of [...common.map((name) => join(root, name)), ...sources.sort()]) {
    if (existsSync(file)) hash.update(file.slice(root.length)).update(readFileSync(file));
  }
  return hash.digest('hex');
}

import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pageScripts } from './page-script.mjs';
import { root, runTool } from './process.mjs';

const stampFile = join(root, 'build/stamps.json');

// What each bundle is made of. A part is built anew only when one of its sources has changed.
const nodeBundle = (name, folders) => ({
  name,
  folders,
  output: `build/${name}/main.js`,
  async build() {
    const { build } = await import('esbuild');
    await build({
      entryPoints: [join(root, name, 'main.ts')],
      outfile: join(root, `build/${name}/main.js`),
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
    build: () => runTool('vite', ['build', '--config', 'vite.config.ts', '--logLevel', 'warn']),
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
      await part.build();
      keepStamp(part.name, stamp);
    }),
  );
}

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
    .flatMap((folder) =>
      readdirSync(join(root, folder), { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile() && !entry.name.includes('.test.'))
        .map((entry) => join(entry.parentPath, entry.name)),
    );
  for (const file of [...common.map((name) => join(root, name)), ...sources.sort()]) {
    if (existsSync(file)) hash.update(file.slice(root.length)).update(readFileSync(file));
  }
  return hash.digest('hex');
}

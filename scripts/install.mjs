import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './process.mjs';

/** Installs the packages when the lock file or the Node.js version is not the one they were installed for. */
export function installPackages() {
  const stampFile = join(root, 'node_modules/.installed');
  const wanted = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .update(process.version)
    .digest('hex');
  if (readOrEmpty(stampFile) === wanted) return;
  console.log('Installing packages …');
  // Outside an npm script its command is found by the shell: on Windows it is no program of its own.
  const ownScript = process.env.npm_execpath;
  const npm = ownScript ? [process.execPath, ownScript] : ['npm'];
  // On top of an older installation only what differs is fetched and compiled.
  const install = existsSync(join(root, 'node_modules/.package-lock.json'))
    ? ['install', '--no-save']
    : ['ci'];
  const args = [...npm.slice(1), ...install, '--include=dev', '--no-audit', '--no-fund', '--loglevel=error'];
  const { status, error } = spawnSync(npm[0], args, {
    cwd: root,
    stdio: 'inherit',
    shell: !ownScript,
  });
  if (status !== 0) throw new Error(`Installing the packages failed${error ? `: ${error.message}` : ''}`);
  writeFileSync(stampFile, wanted);
}

function readOrEmpty(file) {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

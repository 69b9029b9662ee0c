// The one entry of every npm script. It needs nothing but Node.js: it first installs what is missing and
// builds what has changed, then does the task, so each command works as the first one after a clone.
import { spawn } from 'node:child_process';
import { prepareBrowser } from './browser.mjs';
import { build } from './build.mjs';
import { installPackages } from './install.mjs';
import { runAll, runTool } from './process.mjs';

const [task, ...args] = process.argv.slice(2);

const checks = [
  // One configuration for each runtime, so that no page can use Node.js and no service a document.
  ...['node', 'page', 'tests'].map((name) => [`types: ${name}`, 'tsc', ['-p', `tsconfig.${name}.json`]]),
  // No cache: a file's findings also depend on the types in other files.
  ['lint', 'eslint', ['.']],
  ['format', 'prettier', ['--check', '--log-level', 'warn', '--cache', '.']],
];

const tasks = {
  async start() {
    await build();
    prepareBrowser();
    await keepRunning(['build/desktop/main.js', ...args]);
  },
  /** Not for users; testing/main.ts tells what it is. */
  async 'stand-in'() {
    await build();
    prepareBrowser();
    await keepRunning(['build/testing/main.js', ...args]);
  },
  async service() {
    await build(['server', 'renderer']);
    await keepRunning(['build/server/main.js', ...args]);
  },
  async check() {
    await runAll(checks);
  },
  async test() {
    prepareBrowser();
    await runAll([...checks, ['build', () => build()]]);
    await runTool('vitest', ['run', ...args]);
  },
  async bench() {
    await build();
    prepareBrowser();
    await keepRunning(['--expose-gc', 'build/bench/main.js', ...args]);
  },
};

/** Runs a program of ours in the foreground: signals reach it, and its exit code becomes ours. */
function keepRunning(args) {
  const child = spawn(process.execPath, ['--enable-source-maps', ...args], { stdio: 'inherit' });
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => child.kill(signal));
  return new Promise((resolve) => {
    child.on('exit', (code, signal) => {
      process.exitCode = code ?? (signal ? 1 : 0);
      resolve();
    });
  });
}

if (!Object.hasOwn(tasks, task)) {
  console.error(`Unknown task "${task}". Known: ${Object.keys(tasks).join(', ')}`);
  process.exit(2);
}
try {
  installPackages();
  await tasks[task]();
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exitCode = 1;
}

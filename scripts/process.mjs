import { spawn } from 'node:child_process';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';

export const root = join(import.meta.dirname, '..');
const require = createRequire(import.meta.url);

/** The script that a package's command runs, so that no shell or PATH look-up stands between. */
function commandFile(tool) {
  const packageName = { tsc: 'typescript' }[tool] ?? tool;
  const manifestFile = join(root, 'node_modules', packageName, 'package.json');
  const { bin } = require(manifestFile);
  return join(dirname(manifestFile), typeof bin === 'string' ? bin : bin[tool]);
}

export function runTool(tool, args, { stdio = 'inherit' } = {}) {
  const child = spawn(process.execPath, [commandFile(tool), ...args], { cwd: root, stdio });
  let output = '';
  child.stdout?.on('data', (chunk) => (output += chunk));
  child.stderr?.on('data', (chunk) => (output += chunk));
  return new Promise((resolve, reject) => {
    child.on('error', reject);
    child.on('exit', (code) => (code === 0 ? resolve(output) : reject(new Error(`${output}${tool} failed`))));
  });
}

/** Runs steps side by side; each is a tool with arguments or a function. All are reported before any failure ends the run. */
export async function runAll(steps) {
  const results = await Promise.allSettled(
    steps.map(async ([name, tool, args]) => {
      const start = Date.now();
      await (typeof tool === 'function' ? tool() : runTool(tool, args, { stdio: 'pipe' }));
      console.log(`✓ ${name} (${((Date.now() - start) / 1000).toFixed(1)} s)`);
    }),
  );
  const failures = results.flatMap((result, index) =>
    result.status === 'rejected' ? [`✗ ${steps[index][0]}\n${result.reason?.message ?? result.reason}`] : [],
  );
  if (failures.length) throw new Error(failures.join('\n\n'));
}

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { bigAgency, createAgency, smallAgency } from './agency.ts';
import { type Bench, benchCore, benchStart } from './core.ts';
import { type Result, holds } from './measure.ts';
import { startBenchService } from './service.ts';

// Benchmarks of the built service on a big agency and on one a hundredth of its size. `npm run bench -- core` runs
// only the groups that are named.
const groups: Record<string, (bench: Bench) => Promise<Result[]>> = {
  core: benchCore,
};

const wanted = process.argv.slice(2);
const folder = mkdtempSync(join(tmpdir(), 'dovra-bench-'));
const paths = { big: join(folder, 'big.sqlite'), small: join(folder, 'small.sqlite') };
const report = (results: Result[]) => {
  for (const result of results) {
    const mark = holds(result) ? '✓' : '✗';
    const limit = result.limit
      ? ` (${'atMost' in result.limit ? `at most ${result.limit.atMost}` : `at least ${result.limit.atLeast}`})`
      : '';
    console.log(`${mark} ${result.name}: ${result.ratio.toFixed(2)}${limit}; ${result.details}`);
    if (!holds(result)) process.exitCode = 1;
  }
};

try {
  console.log('Filling the databases …');
  createAgency(paths.big, bigAgency);
  createAgency(paths.small, smallAgency);
  if (!wanted.length || wanted.includes('start')) report([await benchStart(paths)]);

  const bench: Bench = {
    big: { path: paths.big, service: await startBenchService(paths.big, 4611) },
    small: { path: paths.small, service: await startBenchService(paths.small, 4612) },
  };
  try {
    for (const [name, run] of Object.entries(groups)) {
      if (!wanted.length || wanted.includes(name)) report(await run(bench));
    }
  } finally {
    await Promise.all([bench.big.service.stop(), bench.small.service.stop()]);
  }
} finally {
  rmSync(folder, { recursive: true, force: true });
}

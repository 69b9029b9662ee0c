import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { benchAgent, startAgentModel } from './agent.ts';
import { bigAgency, createAgency, smallAgency } from './agency.ts';
import { benchAnalytics } from './analytics.ts';
import { serveBareRoute } from './bare-route.ts';
import { benchChatting } from './chatting.ts';
import { benchCloud } from './cloud.ts';
import { benchSales } from './sales.ts';
import { type Bench, benchCore, benchStart } from './core.ts';
import { benchFans } from './fans.ts';
import { benchLongLists } from './long-lists.ts';
import { type Result, holds } from './measure.ts';
import { benchPageBridge } from './page-bridge.ts';
import { benchMonth } from './month.ts';
import { benchMonitors } from './monitors.ts';
import { benchPlatform } from './platform.ts';
import { benchPurchases } from './purchases.ts';
import { benchRenderer } from './renderer.ts';
import { benchRounds } from './rounds.ts';
import { benchSending } from './sending.ts';
import { startBenchService } from './service.ts';
import { benchWorkspace } from './workspace.ts';

// Benchmarks of the built service on a big agency and on one a hundredth of its size. `npm run bench -- core` runs
// only the groups that are named.
const groups: Record<string, (bench: Bench) => Promise<Result[]>> = {
  core: benchCore,
  fans: benchFans,
  purchases: benchPurchases,
  analytics: benchAnalytics,
  cloud: benchCloud,
  month: benchMonth,
  renderer: benchRenderer,
  'long-lists': benchLongLists,
  agent: benchAgent,
  'page-bridge': benchPageBridge,
  platform: benchPlatform,
  sales: benchSales,
  monitors: benchMonitors,
  workspace: benchWorkspace,
  rounds: benchRounds,
  chatting: benchChatting,
  sending: benchSending,
};

// With this as its first argument the process takes the other role: it serves the bare route with
// the next argument and runs no benchmark.
if (process.argv[2] === 'serve-bare-route') serveBareRoute(process.argv[3]!);
else await runBenchmarks(process.argv.slice(2));

async function runBenchmarks(wanted: string[]): Promise<void> {
  // Filling the databases takes a while: `DOVRA_BENCH_FOLDER` names a folder that keeps them for the next run.
  const kept = process.env.DOVRA_BENCH_FOLDER;
  const folder = kept ?? mkdtempSync(join(tmpdir(), 'dovra-bench-'));
  const paths = { big: join(folder, 'big.sqlite'), small: join(folder, 'small.sqlite') };
  const report = (results: Result[]) => {
    for (const result of results) {
      const mark = holds(result) ? '✓' : '✗';
      const limit = result.limit
        ? ` (${'atMost' in result.limit ? `at most ${result.limit.atMost}` : `at least ${result.limit.atLeast}`})`
        : '';
      console.log(`${mark} ${result.name}: ${result.ratio.toFixed(2)}${limit}; ${result.details}`);
      // Setting the code instead of exiting lets the other groups report and the `finally` blocks
      // run. A result without a limit always holds.
      if (!holds(result)) process.exitCode = 1;
    }
  };

  try {
    // The small database is made second, so once its file exists the filling of the big one has
    // come to its end.
    if (!existsSync(paths.small)) {
      console.log('Filling the databases …');
      createAgency(paths.big, bigAgency);
      createAgency(paths.small, smallAgency);
    }
    // The start isn't in `groups`, since it takes the paths and not running services. It has its
    // turn before the services below open the same files.
    if (!wanted.length || wanted.includes('start')) report([await benchStart(paths)]);

    const model = await startAgentModel();
    const bench: Bench = {
      big: { path: paths.big, service: await startBenchService(paths.big, model.env) },
      small: { path: paths.small, service: await startBenchService(paths.small, model.env) },
    };
    try {
      // The order is that of `groups`, not of the arguments: `fans core` still runs core first. A
      // name that fits no group runs nothing.
      for (const [name, run] of Object.entries(groups)) {
        if (!wanted.length || wanted.includes(name)) report(await run(bench));
      }
    } finally {
      await Promise.all([bench.big.service.stop(), bench.small.service.stop(), model.stop()]);
    }
  } finally {
    if (!kept) rmSync(folder, { recursive: true, force: true });
  }
}

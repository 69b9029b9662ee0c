import { startBareRoute } from './bare-route.ts';
import { type Result, compare, median } from './measure.ts';
import { type BenchService, createCaller, startBenchService } from './service.ts';

export interface Bench {
  big: { path: string; service: BenchService };
  small: { path: string; service: BenchService };
}

const inRow = async (times: number, work: () => Promise<unknown>) => {
  for (let index = 0; index < times; index++) await work();
};

/** What the pipeline costs over a bare route, and a list page over its statements. */
export async function benchCore({ big, small }: Bench): Promise<Result[]> {
  const bare = await startBareRoute(big.path);
  const askBare = createCaller(bare.port);
  const page = '/api/fans?limit=100';
  try {
    const row = await compare(
      'a fan by id over HTTP: time of a bare route with the same statements ÷ time of ours',
      { atLeast: 0.6 },
      () => inRow(100, () => askBare('GET', '/api/fans/7')),
      () => inRow(100, () => big.service.get('/api/fans/7')),
    );
    const pages = await compare(
      'a page of 100 fans: big agency ÷ small agency',
      { atMost: 1.5 },
      () => big.service.get(page),
      () => small.service.get(page),
    );
    return [row, pages];
  } finally {
    bare.process.kill();
  }
}

/** Starting on a filled database must not depend on how much it holds. */
export async function benchStart(paths: { big: string; small: string }): Promise<Result> {
  const times: Record<'big' | 'small', number[]> = { big: [], small: [] };
  for (let round = 0; round < 5; round++) {
    for (const size of ['big', 'small'] as const) {
      const service = await startBenchService(paths[size], 4610);
      times[size].push(service.startMs);
      await service.stop();
    }
  }
  const [big, small] = [median(times.big), median(times.small)];
  return {
    name: 'the start: big agency ÷ small agency',
    ratio: big / small,
    limit: { atMost: 5 },
    details: `${big.toFixed(0)} ms against ${small.toFixed(0)} ms`,
  };
}

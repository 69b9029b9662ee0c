import Database from 'better-sqlite3';
import { io } from 'socket.io-client';
import { sessionToken } from './agency.ts';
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
    const db = new Database(big.path, { readonly: true });
    const rawPage = pageStatements.map((sql) => db.prepare(sql));
    const raw = await compare(
      'a page of 100 fans: over HTTP ÷ its bare statements and JSON.stringify',
      { atMost: 3 },
      () => inRow(10, () => big.service.get(page)),
      () => inRow(10, async () => JSON.stringify(rawPage.map((statement) => statement.all()))),
    );
    db.close();
    return [row, pages, raw, await benchPush({ big, small })];
  } finally {
    bare.process.kill();
  }
}

const pageStatements = [
  'SELECT SUM(fan_count) FROM fan_totals',
  `SELECT f.*, c.display_name AS creator_name FROM fans f CROSS JOIN creators c ON c.id = f.creator_id
   ORDER BY f.total_spend_cents DESC, f.updated_at DESC, f.id LIMIT 101`,
];

/** From a note's request to the last of the pushes that follow it, in a window that listens. */
async function benchPush({ big, small }: Bench): Promise<Result> {
  const listen = async ({ service }: Bench['big']) => {
    const socket = io(service.address, {
      extraHeaders: { authorization: `Bearer ${sessionToken}` },
      transports: ['websocket'],
    });
    await new Promise((resolve) => socket.once('dashboard:update', resolve));
    const change = async () => {
      const heard = new Promise((resolve) => socket.once('fan:update', resolve));
      await service.post('/api/fans/7/notes', { body: 'Likes long walks' });
      await heard;
    };
    return { socket, change };
  };
  const windows = [await listen(big), await listen(small)] as const;
  try {
    return await compare(
      'the pushes after a change: big agency ÷ small agency',
      { atMost: 1.5 },
      windows[0].change,
      windows[1].change,
    );
  } finally {
    for (const { socket } of windows) socket.close();
  }
}

/** Starting on a filled database must not depend on how much it holds. */
export async function benchStart(paths: { big: string; small: string }): Promise<Result> {
  const times: Record<'big' | 'small', number[]> = { big: [], small: [] };
  for (let round = 0; round < 5; round++) {
    for (const size of ['big', 'small'] as const) {
      const service = await startBenchService(paths[size]);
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

import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import express from 'express';
import { openDatabase } from '../server/store/database.ts';
import { agencyId } from './agency.ts';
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
  const db = openDatabase(big.path, { readonly: true });
  const statement = 'SELECT * FROM creators WHERE id = ? AND agency_id = ?';
  const bare = createServer(
    express().get('/api/row', (_request, response) => void response.json(db.get(statement, [7, agencyId]))),
  );
  await new Promise<void>((resolve) => bare.listen(0, '127.0.0.1', resolve));
  const askBare = createCaller((bare.address() as AddressInfo).port);
  const page = '/api/fans?limit=100';
  try {
    const row = await compare(
      'a row by id over HTTP: time of the bare route ÷ time of ours',
      { atLeast: 0.6 },
      () => inRow(100, () => askBare('GET', '/api/row')),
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
    bare.close();
    db.close();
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

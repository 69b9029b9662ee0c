import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import express from 'express';
import { fanDetails } from '../server/crm/fans/fan-reads.ts';
import { openDatabase } from '../server/store/database.ts';
import { agencyId } from './agency.ts';

/** The measuring stick for the pipeline: one route with the same statements and nothing around it, in a process of its own. */
export async function startBareRoute(databasePath: string): Promise<{ port: number; process: ChildProcess }> {
  const child = fork(process.argv[1]!, ['serve-bare-route', databasePath]);
  const [port] = (await once(child, 'message')) as [number];
  return { port, process: child };
}

export function serveBareRoute(databasePath: string): void {
  const db = openDatabase(databasePath, { readonly: true });
  const server = express()
    .get('/api/fans/:id', (request, response) => {
      response.json(fanDetails(db, Number(request.params.id), agencyId));
    })
    .listen(0, '127.0.0.1', () => process.send!((server.address() as AddressInfo).port));
}

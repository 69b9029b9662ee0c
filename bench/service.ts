/*
 * Starts the built server as a child process on a free port, waits until its health path answers,
 * and hands back functions that call it. One caller serves both the health checks and the later
 * requests, so they share the session header and the kept-alive connection. Whoever starts a
 * service must stop it, or the child may run on.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { Agent, request } from 'node:http';
import { join } from 'node:path';
import { findAppRoot } from '../server/base/env-files.ts';
import { freePort } from '../testing/free-port.ts';
import { sessionToken } from './agency.ts';

/**
 * The child gets this token in its environment, and callers of internal paths send it in a header,
 * so both sides must use the same constant.
 */
export const internalToken = 'benchmark-internal';

/** The built service as a process of its own, as the shell runs it, and a caller with one kept-alive connection. */
export interface BenchService {
  address: string;
  /** Milliseconds from the process's start to its first healthy answer. */
  startMs: number;
  get(path: string): Promise<string>;
  post(path: string, body: unknown, headers?: Record<string, string>): Promise<string>;
  stop(): Promise<void>;
}

export async function startBenchService(
  databasePath: string,
  env: NodeJS.ProcessEnv = {},
): Promise<BenchService> {
  const port = await freePort();
  const root = findAppRoot(import.meta.dirname);
  const started = performance.now();
  // Of this process's environment the child gets PATH alone. The env argument is spread last and
  // can override the settings above it.
  const child = spawn(process.execPath, [join(root, 'build/server/main.js')], {
    env: {
      PATH: process.env.PATH,
      NODE_ENV: 'production',
      PORT: String(port),
      CRM_DATABASE_PATH: databasePath,
      DOVRA_INTERNAL_API_TOKEN: internalToken,
      DOVRA_SKIP_LEGACY_CREATOR_MIGRATION: '1',
      ...env,
    },
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  const send = createCaller(port, { authorization: `Bearer ${sessionToken}` });
  await untilHealthy(child, () => send('GET', '/api/health'));
  return {
    address: `http://127.0.0.1:${port}`,
    startMs: performance.now() - started,
    get: (path) => send('GET', path),
    post: (path, body, headers) => send('POST', path, body, headers),
    async stop() {
      child.kill('SIGTERM');
      // A child that has already exited with a code emits no further exit event, so waiting for
      // one would never end.
      if (child.exitCode === null) await once(child, 'exit');
    },
  };
}

async function untilHealthy(child: ChildProcess, ask: () => Promise<string>): Promise<void> {
  // A refused connection and an error status both reject and lead to another try. The pause is
  // short because its length adds to startMs.
  while (child.exitCode === null) {
    try {
      await ask();
      return;
    } catch {
      await new Promise((resolve) => setTimeout(resolve, 2));
    }
  }
  throw new Error(`The service ended with code ${child.exitCode}`);
}

export function createCaller(port: number, ownHeaders: Record<string, string> = {}) {
  // With a single socket, calls made at the same time queue up and run one after another.
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  return (
    method: string,
    path: string,
    body?: unknown,
    headers: Record<string, string> = {},
  ): Promise<string> =>
    new Promise((resolve, reject) => {
      // Only undefined counts as no body; null is sent as the JSON text null.
      const text = body === undefined ? '' : JSON.stringify(body);
      const sent = request(
        {
          host: '127.0.0.1',
          port,
          agent,
          method,
          path,
          headers: { ...ownHeaders, ...headers, ...(text ? { 'content-type': 'application/json' } : {}) },
        },
        (answer) => {
          let received = '';
          answer.setEncoding('utf8').on('data', (chunk: string) => (received += chunk));
          // Statuses below 400, redirects included, resolve with the raw text. From 400 on, the
          // promise rejects and the message carries the body.
          answer.on('end', () =>
            answer.statusCode! < 400
              ? resolve(received)
              : reject(new Error(`${method} ${path}: ${answer.statusCode} ${received}`)),
          );
        },
      );
      sent.on('error', reject).end(text);
    });
}

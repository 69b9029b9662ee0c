/**
 * One instance for each user data folder. The lock is an open transaction on a small database: every system gives it up
 * by itself when the process ends, however it ends. A second instance finds the first one through a local socket.
 */
import Database from 'better-sqlite3';
import { createHash } from 'node:crypto';
import { mkdirSync, rmSync } from 'node:fs';
import { createConnection, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

const TELL_TRIES = 20;
const TELL_PAUSE_MS = 100;
// The system's limit for the path of a socket is little more than this.
const MAX_SOCKET_PATH = 100;

export interface InstanceLock {
  release(): void;
}

/** Null when another instance has the lock; it has then been told the arguments, if it answers at all. */
export async function takeInstanceLock(
  userDataPath: string,
  args: readonly string[],
  onSecondStart: (args: string[]) => void,
): Promise<InstanceLock | null> {
  mkdirSync(userDataPath, { recursive: true, mode: 0o700 });
  const address = socketAddress(userDataPath);
  const database = lockDatabase(join(userDataPath, 'instance.lock'));
  if (!database) {
    await tellFirstInstance(address, args);
    return null;
  }
  const server = await listen(address, onSecondStart);
  return {
    release() {
      server.close();
      database.close();
    },
  };
}

function lockDatabase(file: string): Database.Database | null {
  const database = new Database(file, { timeout: 0 });
  try {
    database.exec('BEGIN EXCLUSIVE');
    return database;
  } catch (error) {
    database.close();
    const { code = '' } = error as { code?: string };
    if (code.startsWith('SQLITE_BUSY')) return null;
    if (code !== 'SQLITE_NOTADB') throw error;
    // A power cut may leave anything in the file, and nothing in it is of worth.
    rmSync(file);
    return lockDatabase(file);
  }
}

function socketAddress(userDataPath: string): string {
  const id = createHash('sha256').update(userDataPath).digest('hex').slice(0, 24);
  if (process.platform === 'win32') return `\\\\.\\pipe\\dovra-${id}`;
  const path = join(userDataPath, 'instance.sock');
  return Buffer.byteLength(path) <= MAX_SOCKET_PATH ? path : join(tmpdir(), `dovra-${id}.sock`);
}

async function listen(address: string, onSecondStart: (args: string[]) => void): Promise<Server> {
  // With the lock in hand, a socket that is there belongs to an instance that was killed.
  if (process.platform !== 'win32') rmSync(address, { force: true });
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    let message = '';
    socket.setEncoding('utf8');
    socket.on('data', (chunk: string) => (message += chunk));
    socket.on('error', () => undefined);
    socket.on('end', () => {
      socket.end('ok');
      try {
        const args: unknown = JSON.parse(message);
        if (Array.isArray(args)) onSecondStart(args.map(String));
      } catch (error) {
        console.warn(`[dovra] A second start was not understood: ${(error as Error).message}`);
      }
    });
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(address, resolve));
  server.unref();
  return server;
}

/** The first instance may have only just started, and not listen yet. */
async function tellFirstInstance(address: string, args: readonly string[]): Promise<void> {
  for (let tries = 0; tries < TELL_TRIES; tries++) {
    const told = await new Promise<boolean>((resolve) => {
      const socket = createConnection(address, () => socket.end(JSON.stringify(args)));
      socket.setTimeout(2_000, () => socket.destroy());
      socket.on('error', () => resolve(false));
      socket.on('data', () => resolve(true));
      socket.on('close', () => resolve(false));
    });
    if (told) return;
    await sleep(TELL_PAUSE_MS);
  }
}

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

const PAUSE_MS = 100;
/** An instance that says nothing for so long hangs, and only the user can end it. */
const SILENCE_TRIES = 100;
// The system's limit for the path of a socket is little more than this.
const MAX_SOCKET_PATH = 100;

/** What the first instance answers to a second one. */
const HEARD = 'ok';
const LEAVING = 'leaving';

export interface InstanceLock {
  /** This instance is about to end, and the next one waits for that. */
  leave(): void;
  release(): void;
}

/**
 * Waits for an instance that is about to end. Null when another one keeps the lock; it has then been told the arguments, if
 * it answers at all.
 */
export async function takeInstanceLock(
  userDataPath: string,
  args: readonly string[],
  onSecondStart: (args: string[]) => void,
): Promise<InstanceLock | null> {
  mkdirSync(userDataPath, { recursive: true, mode: 0o700 });
  const address = socketAddress(userDataPath);
  let silent = 0;
  let isHeard = false;
  for (;;) {
    const database = lockDatabase(join(userDataPath, 'instance.lock'));
    if (database) return holdLock(database, address, onSecondStart);
    const answer = await tellFirstInstance(address, isHeard ? null : args);
    isHeard ||= answer !== '';
    silent = answer ? 0 : silent + 1;
    // One that has only just started may not listen yet, and one that has just ended listens no more.
    if (answer === HEARD || silent === SILENCE_TRIES) return null;
    await sleep(PAUSE_MS);
  }
}

async function holdLock(
  database: Database.Database,
  address: string,
  onSecondStart: (args: string[]) => void,
): Promise<InstanceLock> {
  let leaving = false;
  const server = await listen(address, (args) => {
    if (args) onSecondStart(args);
    return leaving ? LEAVING : HEARD;
  });
  return {
    leave: () => void (leaving = true),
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

async function listen(address: string, hear: (args: string[] | null) => string): Promise<Server> {
  // With the lock in hand, a socket that is there belongs to an instance that was killed.
  if (process.platform !== 'win32') rmSync(address, { force: true });
  const server = createServer((socket) => {
    let message = '';
    socket.setEncoding('utf8');
    socket.on('error', () => undefined);
    socket.on('data', (chunk: string) => {
      message += chunk;
      if (!message.endsWith('\n')) return;
      try {
        const args: unknown = JSON.parse(message);
        socket.end(hear(Array.isArray(args) ? args.map(String) : null));
      } catch (error) {
        socket.destroy();
        console.warn(`[dovra] A second start was not understood: ${(error as Error).message}`);
      }
    });
  });
  await new Promise<void>((resolve, reject) => server.once('error', reject).listen(address, resolve));
  server.unref();
  return server;
}

/** Without arguments it only asks whether the other is still there. Empty when nobody answers. */
function tellFirstInstance(address: string, args: readonly string[] | null): Promise<string> {
  return new Promise((resolve) => {
    let answer = '';
    // A line break ends the message. Windows' pipes can't be closed by half, so no answer would get back after an end.
    const socket = createConnection(address, () => socket.write(`${JSON.stringify(args)}\n`));
    socket.setTimeout(2_000, () => socket.destroy());
    socket.on('error', () => undefined);
    socket.on('data', (chunk: Buffer) => (answer += chunk.toString()));
    socket.on('close', () => resolve(answer));
  });
}

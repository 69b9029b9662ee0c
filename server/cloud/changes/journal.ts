import { type FileHandle, mkdir, open, readFile, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { type JsonObject, isRecord, safeJson } from '../../base/values.ts';

/** One line of a journal. Of several with one key the last counts. */
export interface Piece {
  key: string;
  /** Absent when nothing is left of it. */
  work?: JsonObject;
  /** The number of the last upload that had begun when it was written. */
  after?: number;
}

/** A piece as it is read. */
export interface LeftPiece extends Piece {
  /** What an upload that has arrived took along of it. */
  arrived?: JsonObject;
}

export type Journal = ReturnType<typeof openJournal>;

/**
 * A file that only this user may read, for work that exists nowhere else. What `add` and `replace` have promised is on
 * the disk, whatever happens to the process or the machine. Calls that come together share the wait for the disk.
 */
export function openJournal(path: string) {
  let file: FileHandle | undefined;
  let isEmpty = false;
  let last: Promise<unknown> = Promise.resolve();
  let next: { lines: string; done: Promise<void> } | undefined;

  const inTurn = <Result>(work: () => Promise<Result>): Promise<Result> => {
    const turn = last.then(work);
    last = turn.catch(() => undefined);
    return turn;
  };
  const opened = async () => (file ??= await create(path, 'a'));

  async function append(lines: string): Promise<void> {
    const target = await opened();
    isEmpty = false;
    await target.appendFile(lines);
    await target.datasync();
  }

  async function putInPlace(lines: string): Promise<void> {
    const target = await opened();
    if (!lines) {
      if (isEmpty) return;
      // Windows lets nobody shorten a file through a handle for appending.
      const emptied = await open(path, 'w', 0o600);
      await emptied.datasync().finally(() => emptied.close());
      isEmpty = true;
      return;
    }
    const temporary = `${path}.new`;
    const successor = await create(temporary, 'w');
    await successor.appendFile(lines);
    await successor.sync();
    await successor.close();
    await target.close();
    file = undefined;
    await rename(temporary, path);
    await syncFolder(path);
  }

  return {
    path,
    add(pieces: readonly Piece[]): Promise<void> {
      const lines = pieces.map(toLine).join('');
      if (next) {
        next.lines += lines;
        return next.done;
      }
      const batch = { lines, done: Promise.resolve() };
      next = batch;
      return (batch.done = inTurn(() => {
        if (next === batch) next = undefined;
        return append(batch.lines);
      }));
    },
    /** These are all that is left. */
    replace(pieces: readonly Piece[]): Promise<void> {
      next = undefined;
      return inTurn(() => putInPlace(pieces.map(toLine).join('')));
    },
    read: (saved: number) => inTurn(() => readJournal(path, saved)),
    close: (): Promise<void> =>
      inTurn(async () => {
        await file?.close();
        file = undefined;
        if (isEmpty) await rm(path, { force: true });
      }),
  };
}

/** What is left once the upload with that number has arrived, in the order in which it first came. */
export async function readJournal(path: string, saved = 0): Promise<LeftPiece[]> {
  const text = await readFile(path, 'utf8').catch(ifMissing(''));
  const pieces = new Map<string, LeftPiece>();
  for (const line of text.split('\n')) {
    const piece = line && safeJson(line);
    if (!isRecord(piece) || typeof piece.key !== 'string') continue;
    const { key, work, after = Infinity } = piece as unknown as Piece;
    pieces.set(
      key,
      after < saved ? { key, arrived: work } : { key, work, arrived: pieces.get(key)?.arrived },
    );
  }
  return [...pieces.values()].filter(({ work }) => work);
}

/** A disk that was full may have taken half a line, which was promised to nobody. So each begins anew. */
const toLine = (piece: Piece) => `\n${JSON.stringify(piece)}`;

/** Other failures say nothing about what is there. */
export const ifMissing =
  <Value>(value: Value) =>
  (error: NodeJS.ErrnoException): Value => {
    if (error.code === 'ENOENT') return value;
    throw error;
  };

async function create(path: string, flags: 'a' | 'w'): Promise<FileHandle> {
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  const file = await open(path, flags, 0o600);
  await syncFolder(path);
  return file;
}

/** A new name is on the disk only then. Windows can't do it, and doesn't need it. */
async function syncFolder(path: string): Promise<void> {
  if (process.platform === 'win32') return;
  const folder = await open(dirname(path), 'r');
  try {
    await folder.sync();
  } finally {
    await folder.close();
  }
}

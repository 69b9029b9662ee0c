import { type JsonObject, isRecord } from '../../base/values.ts';

const batchBytes = 256 * 1024;
const [quote, backslash, comma] = [0x22, 0x5c, 0x2c];
const [openArray, closeArray, openObject, closeObject] = [0x5b, 0x5d, 0x7b, 0x7d];
/** The envelope and the state object are open: an array that begins here is one of the state's lists. */
const inState = 2;

/** A workspace as it came from the cloud: the rows of its lists, still as text. */
export interface ReceivedState {
  /** Parses the rows in batches, anew at each call. A member that is no list has none. */
  rows(key: string): Iterable<unknown>;
}

/** What the cloud holds of a workspace that was never saved. */
export const noRows: ReceivedState = { rows: () => [] };

export interface ReceivedEnvelope {
  /** 0 when the cloud holds no state. */
  revision: number;
  /** Absent when the cloud holds none, or when it wasn't wanted. */
  state?: ReceivedState;
}

/**
 * Reads `{revision, state}` while it arrives. The state of a big agency is close to the longest text that JavaScript
 * can hold and as objects it would fill the heap, so the rows of its lists are cut out as they pass, and only what
 * stays between them is parsed as a whole. The rest of a state that isn't wanted doesn't even have to arrive.
 */
export async function readEnvelope(
  content: AsyncIterable<Uint8Array>,
  isWanted: (revision: number) => boolean = () => true,
): Promise<ReceivedEnvelope> {
  const lists: Uint8Array[][] = [];
  const frame: Uint8Array[] = [];
  let pending: Uint8Array[] = [];
  let pendingBytes = 0;
  let depth = 0;
  let inText = false;
  let escaped = false;
  let list: Uint8Array[] | undefined;

  const take = (piece: Uint8Array) => {
    pending.push(piece);
    pendingBytes += piece.length;
  };
  const endBatch = () => {
    if (pendingBytes) list!.push(Buffer.concat(pending));
    pending = [];
    pendingBytes = 0;
  };

  for await (const chunk of content) {
    let start = 0;
    for (let index = 0; index < chunk.length; index++) {
      const byte = chunk[index]!;
      if (inText) {
        if (escaped) escaped = false;
        else if (byte === backslash) escaped = true;
        else if (byte === quote) inText = false;
      } else if (byte === quote) {
        inText = true;
      } else if (byte === openObject || byte === openArray) {
        if (depth === 1) {
          const opening = Buffer.concat([...frame, chunk.subarray(start, index)]).toString();
          const revision = /"revision"\s*:\s*(\d+)/.exec(opening)?.[1];
          if (revision !== undefined && !isWanted(Number(revision))) return { revision: Number(revision) };
        }
        if (byte === openArray && depth === inState && !list) {
          // The list's number stands in for its rows.
          frame.push(chunk.subarray(start, index + 1), Buffer.from(String(lists.length)));
          lists.push((list = []));
          start = index + 1;
        }
        depth += 1;
      } else if (byte === closeObject || byte === closeArray) {
        depth -= 1;
        if (list && depth === inState) {
          take(chunk.subarray(start, index));
          endBatch();
          list = undefined;
          start = index;
        }
      } else if (byte === comma && list && depth === inState + 1) {
        if (pendingBytes + index - start < batchBytes) continue;
        take(chunk.subarray(start, index));
        endBatch();
        start = index + 1;
      }
    }
    if (list) take(chunk.subarray(start));
    else frame.push(chunk.subarray(start));
  }

  const { state, ...rest } = parseObject(Buffer.concat(frame).toString());
  const revision = Number(rest.revision) || 0;
  if (state === undefined || state === null) return { revision };
  if (!isRecord(state)) throw new Error('The cloud workspace is unreadable');
  return { revision, state: { rows: (key) => rowsOf(state[key], lists) } };
}

/** A page of some network in between or half an answer is no workspace, and it must not count as an empty one. */
function parseObject(text: string): JsonObject {
  try {
    const value: unknown = JSON.parse(text);
    if (isRecord(value)) return value;
  } catch {
    // Refused below.
  }
  throw new Error('The cloud workspace is unreadable');
}

function* rowsOf(member: unknown, lists: Uint8Array[][]): Iterable<unknown> {
  if (!Array.isArray(member)) return;
  for (const batch of lists[Number(member[0])] ?? []) {
    yield* JSON.parse(
      `[${Buffer.from(batch.buffer, batch.byteOffset, batch.length).toString()}]`,
    ) as unknown[];
  }
}

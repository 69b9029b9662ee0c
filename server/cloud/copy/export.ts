import { inSlices } from '../../base/slices.ts';
import type { FrozenReader, Reader, Store } from '../../store/database.ts';
import { type StateKey, desktopStateTables, workspaceQuery } from './tables.ts';

const chunkCharacters = 256 * 1024;

/**
 * The agency's workspace as it is at the moment of the call, written as one JSON document.
 *
 * A big agency has a million messages, which make some 400 MB of text and take seconds to write. The work is done on
 * a frozen copy and in short slices, so requests are answered meanwhile. SQLite writes the rows' JSON itself, three
 * times faster than JavaScript objects would be made and written.
 */
export async function desktopStateRows(
  db: Store,
  agencyId: number,
  omitted: readonly StateKey[] = [],
): Promise<Blob> {
  const frozen = db.freeze();
  try {
    const parts: Uint8Array<ArrayBuffer>[] = [];
    await inSlices(encode(documentText(frozen, agencyId, omitted), parts));
    return new Blob(parts, { type: 'application/json' });
  } finally {
    frozen.close();
  }
}

function* encode(texts: Iterable<string>, parts: Uint8Array<ArrayBuffer>[]): Iterable<void> {
  const encoder = new TextEncoder();
  for (const text of texts) yield void parts.push(encoder.encode(text));
}

/** The order of the document; readers look each list up by its key. */
const written = [...desktopStateTables].sort(([a], [b]) => rank(a) - rank(b));
function rank(key: StateKey): number {
  return ['creators', 'scripts'].indexOf(key) >>> 0;
}

function* documentText(
  frozen: FrozenReader,
  agencyId: number,
  omitted: readonly StateKey[],
): Iterable<string> {
  let text = '{"version":1';
  for (const [key, table] of written) {
    if (omitted.includes(key)) continue;
    text += `,"${key}":[`;
    let separator = '';
    for (const { row } of frozen.each<{ row: string }>(rowsAsJson(frozen, table), { agencyId })) {
      text += separator + row;
      separator = ',';
      if (text.length < chunkCharacters) continue;
      yield text;
      text = '';
    }
    text += ']';
  }
  yield `${text},"uiPreferences":{}}`;
}

function rowsAsJson(db: Reader, table: string): string {
  const { columns, values, from } = workspaceQuery(db, table);
  const members = columns.map((name) => {
    // The preview address of a medium holds for the device that read it.
    const value = table === 'vault_items' && name === 'local_path' ? 'NULL' : values[name];
    return `'${name}', ${value}`;
  });
  return `SELECT json_object(${members.join(', ')}) AS row ${from}`;
}
